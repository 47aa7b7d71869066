/*
 * Turns a speech node into the order the gateway takes, and into a hash by which two orders can be
 * compared. The payload gathers script, output settings and reference recordings, and a helper
 * adds the voice fields that depend on the model. Building it can change the node's model and can
 * throw, so it belongs before anything is sent. The hash leaves out project and run but keeps the
 * node's id: the same node with the same settings gives the same hash in a later run.
 */
import type { MiraboAudioRequest } from "../../../common/gateway";
import { EMOTION_FROM_AUDIO, EMOTION_FROM_VOICE } from "../../../common/models/audio-roles";
import { CLONE_AUDIO_MODEL, DEFAULT_AUDIO_MODEL, SEED_AUDIO_MODEL } from "../../../common/models/catalogue";
import { isMinimaxAudioModel } from "../../../common/models/catalogue-rules";
import { shortHash } from "../../../common/planning/replicate/hashes";
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

/** What the node speaks, as the model that it names reads it. */
export function audioPayloadFor(node: CanvasNode, canvas: Canvas): MiraboAudioRequest {
  // The gateway no longer speaks with these; the node says from now on what it is spoken with.
  if (isMinimaxAudioModel(node.modelId)) {
    // This has to come before the payload is put together, because both the `model` field and
    // `voiceOf` read `node.modelId` afterwards.
    setFields(node, { modelId: DEFAULT_AUDIO_MODEL, model: "Qwen TTS" });
  }
  const references = canvas.referenceAudiosFor(node);
  // Zero is a seed like any other, so a plain truth test would lose it: 0 is sent as 0, while an
  // empty field, null or undefined leaves `seed` out.
  const hasSeed = node.audioSeed !== "" && node.audioSeed !== undefined && node.audioSeed !== null;
  return {
    model: node.modelId,
    prompt: canvas.audioNarration(node).script,
    format: node.audioFormat,
    sampleRate: node.audioSampleRate,
    channels: node.audioChannels,
    references: references.map(({ src }) => ({ audioData: src })),
    volume: Number(node.audioVolume),
    rate: Number(node.audioRate),
    enable_cbr: Boolean(node.audioEnableCbr),
    bit_rate: Number(node.audioBitRate),
    quality: Number(node.audioQuality),
    enable_aigc_tag: Boolean(node.audioEnableAigcTag),
    ...(hasSeed && { seed: Number(node.audioSeed) }),
    client: { nodeId: node.id, projectName: canvas.ownerProject(), runId: node.taskId },
    ...voiceOf(node, canvas),
  };
}

/** Tells one order from another. That of a copy is its own. */
export const speechOrderOf = ({ client, ...request }: MiraboAudioRequest) =>
  shortHash({ id: client?.nodeId, ...request });

function voiceOf(node: CanvasNode, canvas: Canvas): Partial<MiraboAudioRequest> {
  const voiceDesc = String(node.audioVoiceDesc ?? "").trim();
  if (node.modelId !== CLONE_AUDIO_MODEL) {
    return {
      ...(voiceDesc && { voiceDesc }),
      ...(node.modelId === SEED_AUDIO_MODEL && { pitch: Number(node.audioPitch) || 0 }),
    };
  }
  const voice = {
    voiceId: node.audioVoiceId,
    emotionMode: node.audioEmotionMode || EMOTION_FROM_VOICE,
    emotionVector: node.audioEmotionVector,
  };
  // The other modes need no recording; their vector goes along as the node has it, even when it is
  // undefined.
  if (voice.emotionMode !== EMOTION_FROM_AUDIO) return voice;
  const id = canvas.audioEmotionReferenceId(node);
  // Searched among the recordings the node refers to now, so a chosen id that is no longer there
  // ends in the error below instead of an order without its emotion.
  const emotionAudio = canvas.referenceAudiosFor(node).find((reference) => reference.id === id)?.src;
  if (emotionAudio) return { ...voice, emotionAudio };
  throw new Error("情感参考音频不见了：重新连一段音频，或把情感控制切回「与音色参考音频相同」");
}
