import { isScreenplay } from "../prompts/speech";
import { isStructuredVideoPrompt, spokenLength } from "../prompts/structured-prompt";
import { clamp } from "../values";
import {
  INTERNAL_MODEL_IDS,
  KELVO_VIDEO_CAPS,
  LONGFILM_SCRIPT_MIN_CHARS,
  LONGFILM_UPSTREAM_CAP,
} from "./catalogue";
import { modelListFor, videoCapsOf } from "./catalogue-rules";
import { connectedNodes } from "./inputs";
import {
  computeLongfilmSegmentMax,
  directorBand,
  evaluateDirect30sShortcut,
  type FilmMode,
  type FilmSource,
  longfilmRefShotCount,
  resolveLongfilmShotModel,
  type ShotModelChoice,
} from "./longfilm";
import { referenceAudiosFor, videoImageReferences, videoVideoReferences } from "./references";
import type { GenerationRecord, ReferenceRecord, Scene } from "./types";
import { longfilmDurationRequest, longfilmNodeRealMax, videoTierOf } from "./video-rules";

/** What a long film can be made from. A wired video counts whatever the node's model accepts. */
export function longfilmSourceOf(scene: Scene, node: GenerationRecord) {
  const videos = connectedNodes(scene, node).filter((source) => source.type === "video" && source.src);
  const refs: ReferenceRecord[] = videos.map((source) => ({
    id: String(source.id),
    name: source.title ?? "",
    src: source.src ?? "",
    poster: source.poster ?? "",
    kind: "video",
    durationSec: Number(source.durationSec) || 0,
  }));
  const prompt = (node.prompt ?? "").trim();
  return {
    refs,
    images: videoImageReferences(scene, node),
    prompt,
    chars: spokenLength(prompt),
    refNode: videos[0] ?? null,
    ref: refs[0] ?? null,
  };
}

/** What gives the film its skeleton, and how its segments join unless the user chooses otherwise. */
export function longfilmKindOf({ ref, prompt, chars }: ReturnType<typeof longfilmSourceOf>) {
  const isStructured = isStructuredVideoPrompt(prompt);
  const isPlayed = !isStructured && !ref && isScreenplay(prompt);
  const isScript = !isStructured && !isPlayed && chars >= LONGFILM_SCRIPT_MIN_CHARS;
  const source: FilmSource = ref ? "ref" : isScript ? "script" : "idea";
  const mode: FilmMode = ref ? "ref" : isScript || isStructured ? "anchor" : "hybrid";
  return { source, mode, isStructured, isPlayed };
}

const sourceOfMode = (mode: FilmMode): FilmSource => (mode === "ref" ? "ref" : "idea");

export const longfilmShotModel = (
  scene: Scene,
  node: GenerationRecord,
  mode: FilmMode = "anchor",
  source = sourceOfMode(mode),
): ShotModelChoice =>
  resolveLongfilmShotModel({
    nodeModelId: node.modelId,
    nodeLabel: node.model,
    mode,
    source,
    capsTable: KELVO_VIDEO_CAPS,
    listedModels: modelListFor(scene, "video"),
    blockedIds: scene.internalModelsUnlocked ? [] : INTERNAL_MODEL_IDS,
  });

/** The longest segment of a film that starts from this node. */
export function longfilmPlanMax(
  scene: Scene,
  node: GenerationRecord,
  mode: FilmMode = "anchor",
  forceSplit = false,
  source = sourceOfMode(mode),
): number {
  const { modelId } = longfilmShotModel(scene, node, mode, source);
  const follows = mode === "chain" || mode === "hybrid" || source === "ref";
  return computeLongfilmSegmentMax({
    shotModelId: modelId,
    tier: videoTierOf(scene, { ...node, modelId }),
    ratio: node.videoRatio || videoCapsOf(modelId)?.defaultRatio || "16:9",
    mode,
    source,
    // Every other film has a picture drawn where the user gave none.
    hasRefImages: !isStructuredVideoPrompt(node.prompt) || videoImageReferences(scene, node).length > 0,
    hasRefVideos: follows || videoVideoReferences(scene, node).length > 0,
    hasRefAudios: referenceAudiosFor(scene, node).length > 0,
    forceSplit,
    capsTable: KELVO_VIDEO_CAPS,
    upstreamCaps: LONGFILM_UPSTREAM_CAP,
  });
}

export interface LongfilmQuote {
  target: number;
  count: number;
  /** Average seconds of a segment. */
  avg: number;
  modelMax: number;
  shotModelId: string;
}

/** How the node's length will be split, by the planner's own defaults; nothing when one take gives it. */
export function longfilmQuote(scene: Scene, node: GenerationRecord): LongfilmQuote | null {
  const target = longfilmDurationRequest(scene, node);
  if (target === 0) return null;
  const { source, mode, isStructured } = longfilmKindOf(longfilmSourceOf(scene, node));
  const modelMax = longfilmPlanMax(scene, node, mode, false, source);
  const [least, most] = source === "idea" && !isStructured ? directorBand({ target, modelMax }) : [1, target];
  const count = clamp(longfilmRefShotCount(target, modelMax), least, most);
  return {
    target,
    count,
    avg: Math.max(4, Math.round(target / count)),
    modelMax,
    shotModelId: longfilmShotModel(scene, node, mode, source).modelId,
  };
}

/** What the card says about a length beyond one take, and the shortcuts that it offers. */
export function longfilmDurationHint(scene: Scene, node: GenerationRecord) {
  const request = longfilmDurationRequest(scene, node);
  if (request === 0) return { active: false, text: "", actions: [] };
  const realMax = longfilmNodeRealMax(scene, node);
  const { text, actions } = evaluateDirect30sShortcut({
    modelId: node.modelId,
    tier: videoTierOf(scene, node),
    ratio: node.videoRatio || videoCapsOf(node.modelId)?.defaultRatio || "16:9",
    targetSeconds: request,
    realMax,
    splitCount: longfilmQuote(scene, node)?.count ?? longfilmRefShotCount(request, realMax),
    refImagesCount: videoImageReferences(scene, node).length,
    refVideosCount: videoVideoReferences(scene, node).length,
    refAudiosCount: referenceAudiosFor(scene, node).length,
    capsTable: KELVO_VIDEO_CAPS,
  });
  return { active: true, text, actions };
}
