import { coveringSeconds } from "../seconds";
import {
  CHARACTER_TRANSFER_VIDEO_MODEL,
  LONGFILM_UPSTREAM_CAP,
  VIDEO_LONGFILM_MAX_SECONDS,
  VIDEO_RATIOS,
  VIDEO_SECONDS_STEP,
} from "./catalogue";
import { currentModel, videoCapsOf } from "./catalogue-rules";
import { videoAudioReferences, videoImageReferences, videoVideoReferences } from "./references";
import { parseVideoResolution } from "./resolution";
import type { ContentMode, GenerationRecord, Orientation, Scene, VideoTier } from "./types";

/*
 * What a video node's model and its own choices allow. The card asks at every step of a drag, so all of this only
 * reads records. Planners also ask with bare records such as {modelId, videoTier}.
 */

const whole = (value: unknown) => Math.round(Number(value)) || 0;

/* ── Tier and frame ── */

export function videoTierOptions(scene: Scene, node: GenerationRecord): VideoTier[] {
  const own = videoCapsOf(node.modelId)?.tiers;
  if (own?.length) return own;
  const rows = currentModel(scene, { ...node, type: "video" })?.resolutions ?? [];
  const ids = new Set(rows.flatMap((row) => parseVideoResolution(row.value)?.tier ?? []));
  return [...ids].map((id) => ({ id, label: id }));
}

/** The user's pick counts before the stored wire value, which is only recomputed by the next normalising. */
export function videoTierOf(scene: Scene, node: GenerationRecord): string {
  const caps = videoCapsOf(node.modelId);
  if (caps?.kind === "motion") return videoOrientationOf(node) === "portrait" ? "464x832" : "832x464";
  const offered = videoTierOptions(scene, node).map((tier) => tier.id);
  const wanted = [node.videoTier, parseVideoResolution(node.videoResolution)?.tier, caps?.defaultTier];
  return wanted.find((tier) => tier && offered.includes(tier)) ?? offered.at(-1) ?? "768p";
}

const effectiveTier = (scene: Scene, node: GenerationRecord) => {
  const id = videoTierOf(scene, node);
  return videoCapsOf(node.modelId)?.tiers?.find((tier) => tier.id === id);
};

export function videoOrientationOf(node: GenerationRecord): Orientation {
  const picked = node.videoOrientation;
  if (picked === "portrait" || picked === "landscape") return picked;
  return (
    parseVideoResolution(node.videoResolution)?.orientation ||
    (node.videoRatio === "9:16" ? "portrait" : "landscape")
  );
}

export function videoAvailableRatios(scene: Scene, node: GenerationRecord): string[] {
  const ofTier = effectiveTier(scene, node)?.ratios;
  return ofTier?.length ? ofTier : (videoCapsOf(node.modelId)?.ratios ?? VIDEO_RATIOS);
}

/* ── Length ── */

const SHORT_TAKE = 15;

/** The longest take at the node's tier; 0 when the tier sets no limit. */
export function videoTierMaxSeconds(scene: Scene, node: GenerationRecord): number {
  const caps = videoCapsOf(node.modelId);
  const base = effectiveTier(scene, node)?.maxSeconds ?? 0;
  if (caps?.longDurationRule !== "prism") return base;
  if (!["720p", "768p"].includes(videoTierOf(scene, node))) return base;

  const ratio = node.videoRatio || caps.defaultRatio || "16:9";
  const fromImagesAlone =
    videoImageReferences(scene, node).length > 0 &&
    videoAudioReferences(scene, node).length === 0 &&
    videoVideoReferences(scene, node).length === 0;
  if (ratio === "16:9" && fromImagesAlone) return base;
  return base ? Math.min(base, SHORT_TAKE) : SHORT_TAKE;
}

export function videoSecondsRange(scene: Scene, node: GenerationRecord): [number, number] {
  const cap = videoTierMaxSeconds(scene, node) || Number.POSITIVE_INFINITY;
  const duration = videoCapsOf(node.modelId)?.duration;
  if (duration) return [duration.min, Math.max(duration.min, Math.min(duration.max, cap))];

  const pricing = currentModel(scene, { ...node, type: "video" })?.pricing;
  const range = pricing?.seconds_range;
  const isRange = Array.isArray(range) && range.length === 2;
  const min = Math.max(4, Number(isRange ? range[0] : pricing?.seconds_min) || 4);
  const max = isRange ? Math.min(30, Number(range[1]) || 15) : Number(pricing?.seconds_max) || 15;
  return [min, Math.max(min, Math.min(max, cap))];
}

/** Whether the duration control reaches into the lengths that are made in segments. */
export const longfilmDurationAvailable = (node: GenerationRecord): boolean =>
  node.type === "video" &&
  !node.longform &&
  node.modelId !== CHARACTER_TRANSFER_VIDEO_MODEL &&
  videoCapsOf(node.modelId)?.kind !== "motion";

export function videoDurationOptions(scene: Scene, node: GenerationRecord): number[] {
  const [min, max] = videoSecondsRange(scene, node);
  const start = Math.max(1, Math.round(min));
  const end = longfilmDurationAvailable(node)
    ? Math.max(Math.round(max), VIDEO_LONGFILM_MAX_SECONDS)
    : Math.round(max);
  const options: number[] = [];
  for (let seconds = start; seconds <= end; seconds += VIDEO_SECONDS_STEP) options.push(seconds);

  // A length that an agent or a planner set stays selectable.
  const own = whole(node.videoSeconds);
  if (own >= start && own <= VIDEO_LONGFILM_MAX_SECONDS && !options.includes(own)) {
    options.push(own);
    options.sort((a, b) => a - b);
  }
  return options;
}

/** The longest single take. Segments of a long film have a limit of their own. */
export function longfilmNodeRealMax(scene: Scene, node: GenerationRecord): number {
  const limits = [
    Math.max(4, videoCapsOf(node.modelId)?.duration?.max || SHORT_TAKE),
    videoTierMaxSeconds(scene, node),
    LONGFILM_UPSTREAM_CAP[node.modelId ?? ""] ?? 0,
  ];
  return Math.max(4, Math.round(Math.min(...limits.filter((limit) => limit > 0))));
}

/** The length of the film that the node asks for when one take cannot give it, else 0. */
export function longfilmDurationRequest(scene: Scene, node: GenerationRecord): number {
  const seconds = Number(node.videoSeconds) || 0;
  return longfilmDurationAvailable(node) && seconds > longfilmNodeRealMax(scene, node) ? seconds : 0;
}

/** A segment of a long video is as long as its span needs, whatever its node has been cut to meanwhile. */
export const wantedSeconds = ({ longform, videoSeconds }: GenerationRecord): number =>
  longform?.span ? coveringSeconds(longform.nextSpan || longform.span) : Number(videoSeconds) || 0;

/** Why a segment cannot be made in full as its node stands now; empty when it can. */
export function segmentLengthIssue(scene: Scene, node: GenerationRecord): string {
  const span = node.longform?.nextSpan || node.longform?.span || 0;
  const [, max] = videoSecondsRange(scene, node);
  if (span <= max + 0.051) return "";
  return `这一段要 ${span} 秒，当前模型、清晰度和参考素材最多出 ${max} 秒：换个模型，或重新规划`;
}

export function videoBillableSeconds(scene: Scene, node: GenerationRecord): number {
  const caps = videoCapsOf(node.modelId);
  if (caps?.kind === "motion") return whole(videoVideoReferences(scene, node)[0]?.durationSec) || 5;
  return node.videoSeconds ? videoPlannedSeconds(scene, node) : caps?.duration?.default || 5;
}

/**
 * The seconds that are sent: a take gets no longer than the video that it follows, unless the user insists. A character
 * transfer may go on after its video has ended, and so may a segment of a long video.
 */
export function videoPlannedSeconds(scene: Scene, node: GenerationRecord): number {
  const [min, max] = videoSecondsRange(scene, node);
  const picked = wantedSeconds(node) || min;
  const isFree = node.allowRefOverrun || node.longform || node.modelId === CHARACTER_TRANSFER_VIDEO_MODEL;
  const length = Number(videoVideoReferences(scene, node)[0]?.durationSec) || 0;
  const overruns = !isFree && length > 0 && picked > length + 0.5;
  return Math.min(max, Math.max(min, overruns ? Math.max(1, Math.floor(length)) : picked));
}

/* ── What is sent ── */

const SUFFIX = { portrait: "竖", landscape: "横" };

/** The resolution in the form that the model's family reads. */
export function videoResolutionValue(scene: Scene, node: GenerationRecord): string {
  const caps = videoCapsOf(node.modelId);
  const tier = videoTierOf(scene, node);
  switch (caps?.kind) {
    case "motion":
      return effectiveTier(scene, node)?.resolutionValue ?? "464*832px";
    case "h3-comfy":
      if (node.videoRatio === "1:1" && caps.ratios?.includes("1:1")) return `${tier}(1:1)`;
      return tier + SUFFIX[videoOrientationOf(node)];
    case "h3-multimode":
    case "h3-character-transfer":
      return tier + SUFFIX[videoOrientationOf(node)];
    default:
      return tier.toUpperCase();
  }
}

export const videoSquareSide = ({ w = 0, h = 0 }: Pick<VideoTier, "w" | "h">) => Math.round(Math.sqrt(w * h));

export function videoSizeValue(scene: Scene, node: GenerationRecord): string {
  const { w = 720, h = 1280 } = effectiveTier(scene, node) ?? {};
  const ratio = node.videoRatio || videoCapsOf(node.modelId)?.defaultRatio || "9:16";
  const side = videoSquareSide({ w, h });
  if (ratio === "1:1") return `${side}x${side}`;
  return ratio === "16:9" ? `${h}x${w}` : `${w}x${h}`;
}

/** The pixel size beside the frame control; empty when it is not known. */
export function videoPixelLabel(scene: Scene, node: GenerationRecord): string {
  const tier = effectiveTier(scene, node);
  if (!tier?.w || !tier.h) return "";
  const side = videoSquareSide(tier);
  if (node.videoRatio === "1:1") return `${side} × ${side}`;
  const isPortrait = videoOrientationOf(node) === "portrait";
  return isPortrait ? `${tier.w} × ${tier.h}` : `${tier.h} × ${tier.w}`;
}

/* ── Content modes ── */

export const videoModes = (node: GenerationRecord): ContentMode[] => videoCapsOf(node.modelId)?.modes ?? [];

export function videoMode(node: GenerationRecord): ContentMode | undefined {
  const modes = videoModes(node);
  const byId = (id: unknown) => modes.find((mode) => mode.id === Number(id));
  return byId(node.videoStyleMode) ?? byId(videoCapsOf(node.modelId)?.defaultMode) ?? modes[0];
}

export const videoModeShort = (node: GenerationRecord): string => videoMode(node)?.short ?? "";

/** One switch of the card at a time: the type, the act or the texture. */
export function pickVideoMode(
  node: GenerationRecord,
  patch: { type?: string; act?: string; realistic?: boolean },
): void {
  const current = videoMode(node);
  if (!current) return;
  const { type = current.type, act = current.act, realistic = current.realistic } = patch;
  const fitting = videoModes(node).filter((mode) => mode.type === type && mode.act === act);
  const chosen =
    fitting.find((mode) => type === "漫剧" || mode.realistic === realistic) ?? fitting[0] ?? current;
  node.videoStyleMode = chosen.id;
}
