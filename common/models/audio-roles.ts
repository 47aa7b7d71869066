import { CLONE_AUDIO_MODEL } from "./catalogue";
import { referenceAudiosFor } from "./references";
import type { GenerationRecord, ReferenceRecord, Scene } from "./types";

/** The cloning model speaks with one recording and may feel like another; nothing else that is wired in counts. */

export const EMOTION_FROM_AUDIO = "使用情感参考音频";
export const EMOTION_FROM_VOICE = "与音色参考音频相同";

const idsOf = (scene: Scene, node: GenerationRecord) =>
  referenceAudiosFor(scene, node).map((reference) => reference.id);

const firstOf = (ids: string[], ...wanted: (string | undefined)[]) =>
  wanted.find((id) => id !== undefined && ids.includes(id));

/** The recording that is, or is to become, the cloned voice; empty when there is none. */
export function audioVoiceSourceId(scene: Scene, node: GenerationRecord): string {
  const ids = idsOf(scene, node);
  return (
    firstOf(ids, node.audioVoiceReferenceId, node.audioVoiceCandidateId) ??
    ids.find((id) => id !== node.audioEmotionReferenceId) ??
    ""
  );
}

/** The recording whose emotion is sent along; empty when none is. */
export function audioEmotionReferenceId(scene: Scene, node: GenerationRecord): string {
  if (node.type !== "audio" || node.modelId !== CLONE_AUDIO_MODEL) return "";
  if (node.audioEmotionMode !== EMOTION_FROM_AUDIO) return "";
  const voice = audioVoiceSourceId(scene, node);
  const others = idsOf(scene, node).filter((id) => id !== voice);
  return firstOf(others, node.audioEmotionReferenceId) ?? others[0] ?? "";
}

/** Makes a recording the emotion reference, which also tells the model to listen to it. */
export function chooseEmotionReference(node: GenerationRecord, id: string) {
  node.audioEmotionReferenceId = id;
  node.audioEmotionMode = EMOTION_FROM_AUDIO;
}

type Role = "cloned" | "sample" | "emotion" | "";

function roleOf(scene: Scene, node: GenerationRecord, id: string): Role {
  if (id === audioVoiceSourceId(scene, node)) return node.audioVoiceReferenceId === id ? "cloned" : "sample";
  return id === audioEmotionReferenceId(scene, node) ? "emotion" : "";
}

/** The chip's tooltip; empty where the usual one applies. */
export function audioChipTitle(
  scene: Scene,
  node: GenerationRecord,
  reference: ReferenceRecord,
  connected: boolean,
): string {
  if (node.type !== "audio" || reference.kind !== "audio") return "";
  if (node.modelId !== CLONE_AUDIO_MODEL) {
    return connected ? "由连线自动引用为音色参考（最多 3 段）" : "手动引用的音色参考（最多 3 段）";
  }
  const name = node.audioVoiceName ? `：${node.audioVoiceName}` : "";
  return {
    cloned: `这段音频已克隆成音色${name}`,
    sample: "这段音频是音色样本，点「克隆当前参考音频」建成音色",
    emotion: "会作为情感参考音频送进 IndexTTS2",
    "": "IndexTTS2 只认已克隆音色，这段音频还没生效",
  }[roleOf(scene, node, reference.id)];
}

export interface ChipBadge {
  label: string;
  tone: "slot" | "voice" | "emotion" | "video" | "idle";
}

export function audioChipBadge(
  scene: Scene,
  node: GenerationRecord,
  reference: ReferenceRecord,
): ChipBadge | null {
  if (node.type !== "audio" || reference.kind !== "audio" || node.modelId !== CLONE_AUDIO_MODEL) return null;
  switch (roleOf(scene, node, reference.id)) {
    case "cloned":
      return { label: "音色", tone: "voice" };
    case "sample":
      return { label: "音色样本", tone: "voice" };
    case "emotion":
      return { label: "情感", tone: "emotion" };
    default:
      return null;
  }
}
