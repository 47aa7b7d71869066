import { EMOTION_FROM_VOICE } from "./audio-roles";
import { CHARACTER_TRANSFER_VIDEO_MODEL, CLONE_AUDIO_MODEL, MINIMAX_EMOTION_LABELS } from "./catalogue";
import { isMinimaxAudioModel, modelListFor, videoCapsOf } from "./catalogue-rules";
import { qualityLabel, tierOf } from "./image-size";
import { offeredVideos } from "./references";
import { orientationOf } from "./resolution";
import type { CatalogEntry, GenerationRecord, Scene, VideoCaps } from "./types";
import { videoModeShort, videoResolutionValue } from "./video-rules";
import { syncAudioNodeDefaults, upstreamMinimaxVoiceId } from "./voices";

const switched = (name: string, previous: string) =>
  `已切换到 ${name}${previous && previous !== name ? `（原 ${previous}）` : ""}`;

/** Takes over another model's name; the previous one, or nothing when there is nothing to switch. */
function takeModel(node: GenerationRecord | null | undefined, next: CatalogEntry | null | undefined) {
  if (!node || !next || node.modelId === next.id) return null;
  const previous = node.model || node.modelId || "";
  node.modelId = next.id;
  node.model = next.displayName || next.id;
  return { previous };
}

/** Where a model names no ratios, the frame is upright or wide. */
const ratiosOf = (caps: VideoCaps | undefined) => caps?.ratios ?? ["9:16", "16:9"];

/** The shape that the user has picked, or that a picture has given; not one that only came with the model. */
function chosenRatio({ modelId, videoRatio = "", videoShapeChosen }: GenerationRecord): string {
  const caps = videoCapsOf(modelId);
  const isChosen = videoShapeChosen || videoRatio !== (caps?.defaultRatio ?? "16:9");
  return isChosen && ratiosOf(caps).includes(videoRatio) ? videoRatio : "";
}

/** Whether a film lies or stands, as far as that is known; one that is still to be made, as it is ordered. */
export function filmRatio({ type, src, mediaWidth = 0, mediaHeight = 0, videoRatio = "" }: GenerationRecord) {
  const [w, h] = src ? [mediaWidth, mediaHeight] : videoRatio.split(":").map(Number);
  if (type !== "video" || !w || !h || w === h) return "";
  return w > h ? "16:9" : "9:16";
}

/** Where people are only exchanged, the film keeps its shape unless the user has picked another. */
function keptRatio(scene: Scene, node: GenerationRecord, next: CatalogEntry | undefined): string {
  const isTransfer = next?.id === CHARACTER_TRANSFER_VIDEO_MODEL && !node.videoShapeChosen;
  const [film] = isTransfer ? offeredVideos(scene, node) : [];
  const shown = film && (scene.nodeById(film.id) ?? { ...film, type: film.kind });
  return filmRatio(shown ?? {}) || chosenRatio(node);
}

/**
 * Switches a video node. Tiers, lengths and modes of two models are not comparable, so the new model's defaults replace
 * them all; only a chosen shape stays where the new model has it. References stay, too: those that the model does not
 * take are told on the card. Answers what to tell the user, or nothing when nothing changed.
 */
export function switchVideoModel(
  scene: Scene,
  node: GenerationRecord,
  next: CatalogEntry | undefined,
): string {
  const chosen = keptRatio(scene, node, next);
  const taken = takeModel(node, next);
  if (!taken) return "";
  const caps = videoCapsOf(node.modelId);
  if (caps) {
    const { min, max, default: usual } = caps.duration;
    const isKept = ratiosOf(caps).includes(chosen);
    const ratio = isKept ? chosen : caps.defaultRatio;
    node.videoShapeChosen = isKept;
    node.videoTier = caps.defaultTier;
    node.videoOrientation = (isKept ? undefined : caps.defaultOrientation) ?? orientationOf(ratio ?? "16:9");
    const followsOrientation = caps.kind === "motion" || (caps.orientations && !caps.ratios);
    if (followsOrientation) node.videoRatio = node.videoOrientation === "portrait" ? "9:16" : "16:9";
    else if (ratio) node.videoRatio = ratio;
    node.videoSeconds = Math.min(max, Math.max(min, usual));
    if (caps.kind === "h3-multimode") node.videoStyleMode = caps.defaultMode;
    node.videoResolution = videoResolutionValue(scene, node);
  }
  return switched(node.model ?? "", taken.previous);
}

/** The value version makes in one take what others must split; the wanted length survives the switch. */
export function switchToValueDirect(scene: Scene, node: GenerationRecord): string {
  const seconds = node.videoSeconds;
  const value = modelListFor(scene, "video").find((entry) => entry.id === "video-value");
  const told = switchVideoModel(scene, node, value);
  if (told) node.videoSeconds = seconds;
  return told;
}

/** Switches an image or audio node, which keeps its parameters. */
export function switchGenerationModel(node: GenerationRecord, next: CatalogEntry | undefined): string {
  const taken = takeModel(node, next);
  if (!taken) return "";
  const limit = next?.maxRefImages ?? 0;
  if (limit > 0) node.references = node.references?.slice(0, limit);
  if (node.type === "audio") syncAudioNodeDefaults(node);
  return switched(node.model ?? "", taken.previous);
}

/** The one-line summary on the card's parameter button. */
export function paramsLabel(scene: Scene, node: GenerationRecord): string {
  const parts = {
    video: () => videoParts(scene, node),
    image: () => [
      node.imageRatio || "1:1",
      tierOf(node).label,
      qualityLabel(node.imageQuality),
      `×${node.count || 1}`,
    ],
    audio: () => audioParts(scene, node),
  }[node.type ?? ""];
  return parts ? parts().filter(Boolean).join(" · ") : (node.params ?? "");
}

function videoParts(scene: Scene, node: GenerationRecord) {
  const kind = videoCapsOf(node.modelId)?.kind ?? "";
  const namesFrame = ["h3-multimode", "h3-character-transfer"].includes(kind);
  return [
    videoResolutionValue(scene, node),
    namesFrame ? "" : node.videoRatio || "16:9",
    videoModeShort(node),
    `${node.videoSeconds || 4}s`,
  ];
}

function audioParts(scene: Scene, node: GenerationRecord) {
  if (node.modelId === CLONE_AUDIO_MODEL) return [node.audioEmotionMode || EMOTION_FROM_VOICE];
  if (!isMinimaxAudioModel(node.modelId)) {
    return [node.audioFormat || "wav", `${node.audioSampleRate || 24000} Hz`];
  }
  const reuses = node.audioVoiceId || node.generatedVoiceId || upstreamMinimaxVoiceId(scene, node);
  const voice = node.audioVoiceDesc?.trim() ? "已设音色描述" : reuses ? "复用音色" : "默认音色";
  const emotion = node.audioEmotion && (MINIMAX_EMOTION_LABELS[node.audioEmotion] ?? node.audioEmotion);
  return [voice, emotion, node.audioFormat || "mp3"];
}
