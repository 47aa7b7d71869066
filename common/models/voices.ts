/*
 * Works out which voice a MiniMax speech node will use, as a status line for the user, and fills
 * in that node's missing settings. The status line looks to the nodes wired in only when the node
 * has neither a voice description nor a voice id of its own. Filling in changes the node in place,
 * and a second run changes nothing more.
 */
import { trimmedText } from "../values";
import { DEFAULT_MINIMAX_SYSTEM_VOICE_ID } from "./catalogue";
import { isMinimaxAudioModel } from "./catalogue-rules";
import { connectedNodes } from "./inputs";
import type { GenerationRecord, Scene } from "./types";

/** The voice that a MiniMax speech node takes over from the speech wired into it. */
export function upstreamMinimaxVoiceId(scene: Scene, node: GenerationRecord): string {
  const speakers = connectedNodes(scene, node).filter((source) => source.type === "audio");
  return (
    speakers
      .map((source) => trimmedText(source.audioVoiceId) || trimmedText(source.generatedVoiceId))
      .find(Boolean) ?? ""
  );
}

/**
 * The first source that has something wins: description, own id, upstream voice, last generated
 * voice, then the system default.
 */
export function minimaxVoiceStatusText(scene: Scene, node: GenerationRecord | null | undefined): string {
  if (!node) return "";
  if (trimmedText(node.audioVoiceDesc)) return "将按填写的描述设计音色";
  if (trimmedText(node.audioVoiceId)) return `当前使用音色：${trimmedText(node.audioVoiceId)}`;
  const upstream = upstreamMinimaxVoiceId(scene, node);
  if (upstream) return `将自动复用上游节点音色：${upstream}`;
  if (node.generatedVoiceId) return `本节点上次音色：${node.generatedVoiceId}（连线可给下游台词复用）`;
  return `默认使用系统音色 ${DEFAULT_MINIMAX_SYSTEM_VOICE_ID}（温暖闺蜜 · 零音色设计费）`;
}

const SAMPLE_RATES = [8000, 16000, 22050, 24000, 32000, 44100];

/** The defaults of MiniMax speech; every other node is left alone. */
export function syncAudioNodeDefaults(node: GenerationRecord): void {
  if (node.type !== "audio" || !isMinimaxAudioModel(node.modelId)) return;
  if (!node.audioFormat || node.audioFormat === "pcm") node.audioFormat = "mp3";
  // `Number` lets "44100" pass as text; a missing or unlisted rate becomes 32000.
  if (!SAMPLE_RATES.includes(Number(node.audioSampleRate))) node.audioSampleRate = 32000;
  node.audioVoiceDesc ??= "";
  node.audioEmotion ??= "";
  const hasFewerEmotions = /^speech-2\.8-/i.test(node.modelId ?? "");
  if (hasFewerEmotions && ["fluent", "whisper"].includes(node.audioEmotion)) node.audioEmotion = "";
  // `??=` keeps a volume or pitch of 0, whereas `||=` below also replaces an empty language or a
  // zero bitrate.
  node.audioMinimaxVol ??= 1;
  node.audioPitch ??= 0;
  node.audioLanguage ||= "Chinese";
  node.audioMinimaxBitrate ||= 128000;
}
