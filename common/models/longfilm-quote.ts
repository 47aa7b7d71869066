import { promptPartsOf } from "../prompts/prompt-parts";
import { replaceMarkers } from "../prompts/prompt-tokens";
import { isScreenplay } from "../prompts/speech";
import { isLaidOut, spokenLength } from "../prompts/structured-prompt";
import { clamp } from "../values";
import {
  INTERNAL_MODEL_IDS,
  KELVO_VIDEO_CAPS,
  LONGFILM_SCRIPT_MIN_CHARS,
  LONGFILM_UPSTREAM_CAP,
} from "./catalogue";
import { modelListFor, videoCapsOf } from "./catalogue-rules";
import { connectedNodes, connectedTextContext, wiredTexts } from "./inputs";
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

/**
 * What a long film can be made from: all that a single take would use. A wired video counts whatever the node's model
 * accepts.
 */
export function longfilmSourceOf(scene: Scene, node: GenerationRecord) {
  const videos = connectedNodes(scene, node).filter((source) => source.type === "video" && source.src);
  const added = videoVideoReferences(scene, node).filter(({ origin }) => origin !== "edge");
  const refs: ReferenceRecord[] = [
    ...videos.map((source) => ({
      id: String(source.id),
      name: source.title ?? "",
      src: source.src ?? "",
      poster: source.poster ?? "",
      durationSec: Number(source.durationSec) || 0,
    })),
    ...added,
  ].map((film) => ({ ...film, kind: "video" }));
  const images = videoImageReferences(scene, node);
  const own = (node.prompt ?? "").trim();
  const prompt = own || wiredTexts(scene, node);
  const named = [...images, ...refs, ...referenceAudiosFor(scene, node)];
  const names = new Map(named.map(({ id, name, title }) => [id, name || title]));
  const told = replaceMarkers(prompt, (id) => names.get(id) ?? "");
  return {
    refs,
    images,
    prompt,
    /** With the names of what it mentions. */
    told,
    /** What is wired in beside a prompt. */
    context: own ? connectedTextContext(scene, node).sections : [],
    chars: spokenLength(told),
    refNode: videos[0] ?? null,
    ref: refs[0] ?? null,
  };
}

/**
 * What gives the film its skeleton, and how its segments join unless the user chooses otherwise. A long text is read out
 * or filmed: what it looks like decides only until they have chosen.
 */
export function longfilmKindOf(
  { ref, prompt, chars }: Pick<ReturnType<typeof longfilmSourceOf>, "ref" | "prompt" | "chars">,
  isRead?: boolean,
) {
  const isStructured = isLaidOut(prompt);
  const isPlain = !isStructured && !ref;
  const isText = isPlain && chars >= LONGFILM_SCRIPT_MIN_CHARS;
  const looksRead = () => isText && !isScreenplay(prompt) && promptPartsOf(prompt).length === 0;
  const isScript = isPlain && (isRead ?? looksRead());
  const source: FilmSource = ref ? "ref" : isScript ? "script" : "idea";
  const mode: FilmMode = ref ? "ref" : isScript || isStructured ? "anchor" : "hybrid";
  return { source, mode, isStructured, isText };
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
    // Every other film has a picture drawn where the user gave none; in this one there may be nobody to draw.
    hasRefImages:
      !isLaidOut(node.prompt || wiredTexts(scene, node)) || videoImageReferences(scene, node).length > 0,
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
