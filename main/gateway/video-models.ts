import { KELVO_VIDEO_CAPS } from "../../common/models/catalogue";
import { trimmedText } from "../../common/values";
import { MiraboError } from "./errors";
import { DIRECT_15S_VIDEO_MODELS } from "./models";
import type { MiraboModelEntry } from "./types";

/** Takes over when nothing is known of the gateway's models and none was asked for. */
const DEFAULT_VIDEO_SERVER_MODEL = KELVO_VIDEO_CAPS["video-fast"].upstreamId!;

/** The canvas and the workflows have names of their own for what the gateway sells under its ids. */
const VIDEO_SERVER_MODEL_ALIASES = new Map(
  Object.entries(KELVO_VIDEO_CAPS).flatMap(([id, { workflow, upstreamId }]): [string, string][] =>
    workflow && upstreamId
      ? [
          [id, upstreamId],
          [workflow, upstreamId],
        ]
      : [],
  ),
);

/**
 * The gateway's id of the wanted model. An unknown name is never replaced by a guess: it would be billed as another
 * model.
 */
export function resolveVideoModelId(
  { apiModel, model }: { apiModel?: unknown; model?: unknown },
  videoModels: readonly Pick<MiraboModelEntry, "id">[] = [],
): string {
  const ids = videoModels.map(({ id }) => id).filter(Boolean);
  const candidates = [trimmedText(apiModel), trimmedText(model)].filter(Boolean);
  for (const candidate of candidates) {
    if (ids.includes(candidate)) return candidate;
    const alias = VIDEO_SERVER_MODEL_ALIASES.get(candidate);
    if (alias && (ids.length === 0 || ids.includes(alias))) return alias;
  }
  if (ids.length === 0) return candidates[0] ?? DEFAULT_VIDEO_SERVER_MODEL;
  throw new MiraboError(`不支持的视频模型「${candidates[0] ?? "未指定"}」`, {
    code: "UNKNOWN_VIDEO_MODEL",
    hint: `可用：${ids.join(" / ")}`,
  });
}

export function secondsRange(entry: MiraboModelEntry | null | undefined): [number, number] {
  const range = entry?.pricing?.seconds_range;
  const [shortest, longest] = Array.isArray(range) && range.length === 2 ? range : [4, 15];
  const bounded = DIRECT_15S_VIDEO_MODELS.has(trimmedText(entry?.id));
  return [shortest, bounded ? Math.min(15, Number(longest) || 15) : longest];
}

export function clampSeconds(entry: MiraboModelEntry | undefined, seconds: unknown): number {
  const [shortest, longest] = secondsRange(entry);
  return Math.min(longest, Math.max(shortest, Number(seconds) || shortest));
}

/** Of any model. */
export const MOST_AUDIOS = 3;

/** How many references of each kind the model takes. */
export function referenceLimits(model: string, entry: MiraboModelEntry | undefined) {
  const { max_ref_images, max_ref_videos } = entry?.pricing ?? {};
  return {
    // First frame, then last frame; the gateway's list says 0 for it.
    images: model === "h3-frames" ? 2 : Number(max_ref_images) || 9,
    videos: Number(max_ref_videos) || (model === "h3-prism" ? 3 : 1),
    audios: MOST_AUDIOS,
  };
}
