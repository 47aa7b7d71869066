/*
 * Turns a speech request into the JSON body for its model family, together with the format the
 * result should have. speechBody picks a builder by the resolved model. The builder takes options
 * from the request, but text, model and recordings from the input, which must be resolved first.
 * Nothing is sent from here, so a request without a workable voice fails before a submission.
 */
import type { MiraboAudioRequest } from "../../common/gateway";
import {
  CLONE_AUDIO_MODEL,
  DEFAULT_AUDIO_MODEL,
  MINIMAX_AUDIO_MODELS,
  SEED_AUDIO_MODEL,
} from "../../common/models/catalogue";
import { isGiven, trimmedText } from "../../common/values";
import { MiraboError } from "./errors";

/** What was resolved for the request: recordings as data addresses. */
export interface SpeechInput {
  model: string;
  prompt: string;
  /**
   * Read by the qwen form alone, while emotionAudio is read by the clone form alone.
   */
  references: string[];
  emotionAudio: string | undefined;
}

export interface SpeechBody {
  body: Record<string, unknown>;
  /** Names a finished file when the reply does not. */
  format: string;
}

/**
 * Whatever does not convert to the number 2 becomes mono: "2" gives 2, a missing value gives 1.
 */
const channelsOf = ({ channels }: MiraboAudioRequest) => (Number(channels) === 2 ? 2 : 1);
const descriptionOf = (request: MiraboAudioRequest) => trimmedText(request.voiceDesc ?? request.voice_desc);

/**
 * The camel-case field wins even when it is empty, because ?? passes over null and undefined only.
 */
export const voiceIdOf = (request: MiraboAudioRequest) => trimmedText(request.voiceId ?? request.voice_id);

function qwenBody(request: MiraboAudioRequest, { model, prompt, references }: SpeechInput): SpeechBody {
  // The match is exact, so "MP3" falls back to wav just as a missing format does.
  const format = ["wav", "mp3", "pcm"].find((known) => known === request.format) ?? "wav";
  const input: Record<string, unknown> = {
    text_prompt: prompt,
    format,
    sample_rate: Number(request.sampleRate) || 24000,
    channels: channelsOf(request),
  };
  if (references.length > 0) input.references = references.map((audio) => ({ audio_data: audio }));
  const { volume, rate, seed, enable_aigc_tag, enable_cbr, bit_rate, quality } = request;
  // For wav and pcm this is false, and spreading false adds nothing, so the compression settings
  // leave with mp3 only.
  const compressedOnly = format === "mp3" && { enable_cbr, bit_rate, quality };
  const asTheyAre = { volume, rate, seed, enable_aigc_tag, ...compressedOnly };
  for (const [name, value] of Object.entries(asTheyAre)) if (isGiven(value)) input[name] = value;
  const description = descriptionOf(request);
  if (description) input.voice_desc = description;
  return { body: { model, input }, format };
}

function seedSpeechBody(request: MiraboAudioRequest, { model, prompt }: SpeechInput): SpeechBody {
  const description = descriptionOf(request);
  // One quotation mark is taken off each end, since the sentence below adds its own: “你好” with the
  // description 温柔 becomes 温柔 说：“你好”.
  const spoken = prompt.replace(/^[“"]/, "").replace(/[”"]$/, "");
  const format = request.format === "wav" ? "wav" : "mp3";
  // A missing or unreadable pitch gives NaN, which || turns into 0. A pitch of 3.6 becomes 4, and
  // 20 is cut to 12 by the clamp below.
  const pitch = Math.round(Number(request.pitch ?? request.pitchRate ?? request.pitch_rate)) || 0;
  const body = {
    model,
    input: prompt,
    text_prompt: description && !prompt.includes(description) ? `${description} 说：“${spoken}”` : prompt,
    audio_config: {
      format,
      sample_rate: Number(request.sampleRate ?? request.sample_rate) || 48000,
      pitch_rate: Math.min(12, Math.max(-12, pitch)),
      speech_rate: Number(request.speechRate ?? request.speech_rate) || 0,
      loudness_rate: Number(request.loudnessRate ?? request.loudness_rate) || 0,
    },
  };
  return { body, format };
}

function minimaxAudioBody(request: MiraboAudioRequest, { model, prompt }: SpeechInput): SpeechBody {
  const description = descriptionOf(request);
  const voiceId = voiceIdOf(request);
  if (!description && !voiceId) {
    throw new MiraboError("请输入角色音色描述，或选择一个系统/已生成的 MiniMax 音色", {
      code: "VOICE_REQUIRED",
    });
  }
  // The body below prefers the description, so without this check a voice id sent with it would be
  // dropped silently.
  if (description && voiceId) {
    throw new MiraboError("角色音色描述与已有 voice_id 不能同时传，请二选一", { code: "BAD_REQUEST" });
  }
  const format = request.format === "wav" ? "wav" : "mp3";
  const { previewText, sampleRate, bitrate, vol, pitch, enable_aigc_tag } = request;
  const speed = request.speed ?? request.rate;
  const emotion = trimmedText(request.emotion).toLowerCase();
  const language = trimmedText(request.languageBoost || request.language);
  // Optional settings are spread in only when present. The bit rate needs mp3, and a pitch of 0 or
  // one that is no number is left out.
  const body = {
    model,
    input: prompt,
    ...(description ? { voice_desc: description } : { voice_id: voiceId }),
    format,
    channels: channelsOf(request),
    ...(trimmedText(previewText) && { preview_text: trimmedText(previewText) }),
    ...(isGiven(sampleRate) && { sample_rate: Number(sampleRate) }),
    ...(isGiven(bitrate) && format === "mp3" && { bitrate: Number(bitrate) }),
    ...(isGiven(speed) && { speed: Number(speed) }),
    ...(isGiven(vol) && { vol: Number(vol) }),
    ...(Number(pitch) && { pitch: Number(pitch) }),
    ...(emotion && { emotion }),
    ...(language && { language_boost: language }),
    ...(typeof enable_aigc_tag === "boolean" && { enable_aigc_tag }),
  };
  return { body, format };
}

function cloneBody(request: MiraboAudioRequest, { model, prompt, emotionAudio }: SpeechInput): SpeechBody {
  const voice = voiceIdOf(request);
  // Other models that reach this form may go without a voice.
  if (model === CLONE_AUDIO_MODEL && !voice) {
    throw new MiraboError("先选择或克隆一个音色", { code: "VOICE_REQUIRED" });
  }
  const body = {
    model,
    input: prompt,
    voice,
    response_format: "wav",
    emo_method: request.emotionMode || "与音色参考音频相同",
    ...(emotionAudio && { emo_ref_audio: emotionAudio }),
    ...(isGiven(request.emotionVector) && { emo_vector: request.emotionVector }),
  };
  return { body, format: "wav" };
}

/** The body of a speech request in the form of its model family. */
export function speechBody(request: MiraboAudioRequest, input: SpeechInput): SpeechBody {
  // The last line takes every model not matched before it, so a new family needs its own branch
  // above, or it is sent in the clone form.
  if (input.model === DEFAULT_AUDIO_MODEL) return qwenBody(request, input);
  if (input.model === SEED_AUDIO_MODEL) return seedSpeechBody(request, input);
  if (MINIMAX_AUDIO_MODELS.includes(input.model)) return minimaxAudioBody(request, input);
  return cloneBody(request, input);
}
