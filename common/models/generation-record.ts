import { EMOTION_FROM_VOICE } from "./audio-roles";
import {
  DEFAULT_AUDIO_MODEL,
  KELVO_CATALOG,
  KELVO_DEFAULT_VIDEO_MODEL,
  VIDEO_LONGFILM_MAX_SECONDS,
} from "./catalogue";
import { isMinimaxAudioModel, modelListFor, videoCapsOf } from "./catalogue-rules";
import { imageSizeFor, ratioLabelFromSize } from "./image-size";
import { orientationOf, parseVideoResolution } from "./resolution";
import type { GenerationRecord, MediaKind, Scene } from "./types";
import {
  longfilmDurationAvailable,
  videoMode,
  videoModes,
  videoResolutionValue,
  videoSecondsRange,
  videoTierOf,
  videoTierOptions,
  wantedSeconds,
} from "./video-rules";
import { syncAudioNodeDefaults } from "./voices";

const isMedia = (type: unknown): type is MediaKind =>
  type === "image" || type === "video" || type === "audio";

/**
 * Brings a node's generation fields into one shape, in place. Records come from old projects, planners, tools and
 * agents; everything behind this function may rely on a known model and on parameters that the model takes. Doing it
 * twice changes nothing.
 */
export function ensureGeneration<Node extends GenerationRecord>(
  scene: Scene,
  node: Node,
): Node & GenerationRecord {
  const record: GenerationRecord = node;
  if (isMedia(record.type)) ensureModel(scene, record, record.type);
  if (record.type === "image") ensureImage(scene, record);
  if (record.type === "video") ensureVideo(scene, record);
  if (record.type === "audio") ensureAudio(record);

  record.params ??= "";
  if (!(Number(record.count) >= 1)) record.count = 1;
  if (!Array.isArray(record.references)) record.references = [];
  if (typeof record.prompt !== "string") record.prompt = "";
  return node;
}

function ensureModel(scene: Scene, node: GenerationRecord, type: MediaKind) {
  const label = type === "audio" ? scene.derivedAudioSourceLabel(node) : "";
  const offered = modelListFor(scene, type);
  const find = (id: unknown) =>
    KELVO_CATALOG[type].find((entry) => entry.id === id) ?? offered.find((entry) => entry.id === id);

  if (!node.modelId || !find(node.modelId)) {
    const preferred = {
      // The first entry of the list is some model; a paid run on it would surprise.
      video: [KELVO_DEFAULT_VIDEO_MODEL],
      audio: [isMinimaxAudioModel(node.modelId) ? undefined : scene.audioModelId, DEFAULT_AUDIO_MODEL],
      image: [],
    }[type];
    const entry = preferred.flatMap((id) => offered.find((one) => one.id === id) ?? []).at(0) ?? offered[0];
    node.modelId = entry.id;
    node.model = label || entry.displayName;
    if (type === "video") resetVideoParameters(node);
  } else if (label) {
    node.model = label;
  }
  node.model ||= label || find(node.modelId)?.displayName || node.modelId || "GPT-Image 2.6";
}

/** What was chosen for a withdrawn model must not reach another one. */
function resetVideoParameters(node: GenerationRecord) {
  const caps = videoCapsOf(node.modelId);
  if (!caps) return;
  const { min, max, default: usual } = caps.duration;
  node.videoTier = caps.defaultTier;
  node.videoRatio = caps.defaultRatio ?? node.videoRatio;
  node.videoOrientation = caps.defaultOrientation ?? node.videoOrientation;
  node.videoSeconds = Math.min(max, Math.max(min, Number(node.videoSeconds) || usual));
}

function ensureImage(scene: Scene, node: GenerationRecord) {
  // A picture that came out a little different is drawn anew as it was planned.
  const isPlanned = Boolean(node.imageRatio) && scene.isLaidOut(node);
  if (!isPlanned && !node.mediaRatioLabel && node.mediaWidth && node.mediaHeight) {
    node.mediaRatioLabel = ratioLabelFromSize(node.mediaWidth, node.mediaHeight);
  }
  node.imageRatio = node.mediaRatioLabel || node.imageRatio || "1:1";
  node.imageTier ||= "1k";
  node.imageQuality ||= "high";
  node.imageBackground ||= "auto";
  node.imageSize = imageSizeFor(node);
}

const ratioOfOrientation = (orientation: string) => (orientation === "portrait" ? "9:16" : "16:9");

function ensureVideo(scene: Scene, node: GenerationRecord) {
  const caps = videoCapsOf(node.modelId);
  // Older projects know their tier and orientation only from here.
  const stored = parseVideoResolution(node.videoResolution);

  node.videoOrientation ||=
    stored?.orientation ||
    caps?.defaultOrientation ||
    orientationOf(node.videoRatio || caps?.defaultRatio || "16:9");
  node.videoRatio ||= ratioOfOrientation(node.videoOrientation);
  // The request names both, so the one that the user cannot choose follows the other.
  if (caps?.ratios?.length) {
    if (!caps.ratios.includes(node.videoRatio)) node.videoRatio = caps.ratios[0];
    node.videoOrientation = orientationOf(node.videoRatio);
  } else if (caps?.orientations) {
    node.videoRatio = ratioOfOrientation(node.videoOrientation);
  }

  node.videoTier ||= videoTierOf(scene, node);
  const tiers = videoTierOptions(scene, node).map((tier) => tier.id);
  // A segment's plan and price were made for the tier that its model gives it.
  if (tiers.length > 0 && !tiers.includes(node.videoTier))
    node.videoTier = node.longform ? videoTierOf(scene, node) : tiers[0];

  // After tier and ratio, on which the longest take depends.
  const [min, max] = videoSecondsRange(scene, node);
  const ceiling = longfilmDurationAvailable(node) ? Math.max(max, VIDEO_LONGFILM_MAX_SECONDS) : max;
  const seconds = Math.round(wantedSeconds(node) || caps?.duration?.default || min);
  node.videoSeconds = Math.min(ceiling, Math.max(min, seconds || min));

  node.videoResolution = videoResolutionValue(scene, node);
  if (videoModes(node).length > 0) node.videoStyleMode = videoMode(node)?.id;
  node.videoSeed ??= "";
  if (!Array.isArray(node.videoRefOrder)) node.videoRefOrder = [];
  if (!Array.isArray(node.videoAudioOrder)) node.videoAudioOrder = [];
}

function ensureAudio(node: GenerationRecord) {
  syncAudioNodeDefaults(node);
  node.audioFormat ||= "wav";
  node.audioSampleRate ||= 24000;
  node.audioChannels ||= 1;
  node.audioVolume ??= 100;
  node.audioRate ??= 1;
  node.audioPitch ??= 0;
  node.audioBitRate ??= 128000;
  node.audioQuality ??= 5;
  node.audioSeed ??= "";
  node.audioEnableCbr ??= false;
  node.audioEnableAigcTag ??= false;
  node.audioEmotionMode ||= EMOTION_FROM_VOICE;
  node.audioEmotionVector ??= {};
}
