import { clamp } from "../values";
import {
  LONGFILM_SHOT_TARGET,
  LONGFILM_UPSTREAM_CAP,
  LONGFORM_SHOT_MAX_SECONDS,
  LONGFORM_VIDEO_MODEL,
} from "./catalogue";
import { isInternalModel, modelListFor, videoCapsOf } from "./catalogue-rules";
import { type FilmMode, type FilmSource, longfilmSingleShot } from "./longfilm";
import { longfilmPlanMax, longfilmShotModel } from "./longfilm-quote";
import type { GenerationRecord, Scene, VideoCaps } from "./types";
import { videoTierMaxSeconds } from "./video-rules";

/* The model that makes a long video's segments, and what can be said of them before there is a plan. */

export const LONGFORM_TARGET_SPAN = 12;
export const LONGFORM_MIN_SPAN = 9;

export interface ModelChoice {
  modelId: string;
  label: string;
  /** It is not the node's own. */
  forced?: boolean;
  /** No model follows a slice; the segments are made from their frames alone. */
  noRefVideo?: boolean;
}

const labelOf = (scene: Scene, id: string) =>
  modelListFor(scene, "video").find((entry) => entry.id === id)?.displayName || videoCapsOf(id)?.label || id;

/** A re-shoot goes to one model, whatever its source was made with: each segment follows its slice. */
export function longformModelFor(scene: Scene, node: GenerationRecord): ModelChoice {
  const follows = (id: string) => Boolean(videoCapsOf(id)?.maxRefVideos);
  const isUsable = (id: string) => follows(id) && (scene.internalModelsUnlocked || !isInternalModel(id));
  const choose = (modelId: string) => ({
    modelId,
    label: labelOf(scene, modelId),
    forced: modelId !== node.modelId,
  });
  if (isUsable(LONGFORM_VIDEO_MODEL)) return choose(LONGFORM_VIDEO_MODEL);
  const { modelId = "" } = node;
  const own = { modelId, label: node.model || labelOf(scene, modelId) };
  if (follows(modelId)) return own;
  const other = ["video-value", ...modelListFor(scene, "video").map(({ id }) => id)].find(isUsable);
  return other ? choose(other) : { ...own, noRefVideo: true };
}

/** Beyond its window a model would not look at the slice. */
function longformModelMax(modelId: string): number {
  const caps = videoCapsOf(modelId);
  return clamp(Math.min(caps?.duration.max || 30, caps?.refVideoMaxSeconds || 30), 4, 30);
}

export const longformSegmentMax = (modelId: string) =>
  Math.min(longformModelMax(modelId), LONGFORM_SHOT_MAX_SECONDS);

export function longformEstimate(seconds: number, modelId: string) {
  const modelMax = longformModelMax(modelId);
  const count = Math.max(
    1,
    Math.round(seconds / Math.min(LONGFORM_TARGET_SPAN, longformSegmentMax(modelId))),
  );
  return { count, avgSeconds: clamp(Math.round(seconds / count), 4, modelMax), modelMax };
}

export interface SegmentModelInfo extends ModelChoice {
  caps: Partial<VideoCaps>;
  minSeconds: number;
  maxSeconds: number;
  /** 0 when the tier sets no limit. */
  tierMax: number;
}

/** `given` is the model of a re-shoot; a long film's follows from its mode. */
export function longformModelInfo(
  scene: Scene,
  node: GenerationRecord,
  mode: FilmMode,
  given = "",
  source?: FilmSource,
): SegmentModelInfo {
  const { modelId, label } = given
    ? { modelId: given, label: videoCapsOf(given)?.label || given }
    : longfilmShotModel(scene, node, mode, source);
  const caps = videoCapsOf(modelId);
  const { videoTier, videoResolution } = node;
  const bare = videoTierMaxSeconds(scene, { modelId, videoTier, videoResolution });
  const limits = [caps?.duration.max || 30, bare, LONGFILM_UPSTREAM_CAP[modelId]].filter(Boolean);
  const maxSeconds = given
    ? Math.max(4, Math.min(...limits))
    : longfilmPlanMax(scene, node, mode, false, source);
  // A bare record has no pictures, and some models make long takes only from pictures.
  const tierMax = bare && Math.max(bare, maxSeconds);
  return { modelId, label, caps: caps ?? {}, minSeconds: caps?.duration.min || 4, maxSeconds, tierMax };
}

export function longfilmEstimate(
  seconds: number,
  modelMax: number,
  { preferredSpan = LONGFILM_SHOT_TARGET, shotCount = 0 } = {},
) {
  const asked = Math.round(shotCount) || Math.ceil(seconds / clamp(preferredSpan, 4, modelMax));
  const count = longfilmSingleShot(seconds, modelMax) ? 1 : Math.max(1, asked);
  return { count, avg: clamp(Math.round(seconds / count), 4, modelMax), modelMax };
}
