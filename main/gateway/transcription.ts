/*
 * Turns speech into text with word and segment times in seconds, through one gateway request. The
 * audio is stripped and measured first, then the key gate is passed, and only then is the request
 * sent, so unusable input costs no request. A reply with neither a text nor a list of segments is
 * refused before it is normalized, since normalizing would make it look like silence.
 */
import type {
  TranscribedSegment,
  TranscribedWord,
  Transcription,
  TranscriptionRequest,
} from "../../common/gateway";
import { asNumber, at, type Fields, fieldsOf, recordsOf } from "../../common/values";
import { decodedBytes } from "./audio-references";
import { MiraboError, missingId } from "./errors";
import type { GatewayRequests } from "./types";

/** Billed by the second of audio. */
export const ASR_MODEL = "qwen-audio-3.0-asr-flash";
/** Callers cut their audio to this; nothing here measures it. */
export const ASR_MAX_SECONDS = 600;
/**
 * Compared with what decodedBytes answers, not with the text's length; exactly 14,680,064 still
 * passes. The error message spells out 14 MB, so change both together.
 */
const ASR_MAX_BASE64_BYTES = 14 * 1024 * 1024;
const TIMEOUT = 240_000;

const rounded = (seconds: number) => Math.round(seconds * 100) / 100;

/**
 * Both spellings are read as milliseconds. An end before its start is raised to it: 1500 and 1200
 * give 1.5 and 1.5.
 */
function timesOf(item: Fields) {
  const start = asNumber(item.start ?? item.start_ms) / 1000;
  const end = asNumber(item.end ?? item.end_ms) / 1000;
  return { start: rounded(start), end: rounded(Math.max(start, end)) };
}

export function normalizeTranscription(reply: unknown) {
  const answer = fieldsOf(reply);
  // Built before the segments, which pick their words from this list. A missing or zero prob
  // becomes 1.
  const words: TranscribedWord[] = recordsOf(answer.words)
    .map((item) => ({
      ...timesOf(item),
      word: String(item.text ?? item.word ?? ""),
      prob: Number(item.prob) || 1,
    }))
    .filter(({ word }) => word !== "");
  const segments: TranscribedSegment[] = recordsOf(answer.segments)
    .map((item) => {
      const { start, end } = timesOf(item);
      // A word belongs where its middle lies, and the end is exclusive: 1.5 to 2.5 goes to the
      // segment from 2 to 4, not to that from 0 to 2. The added 0.01 lets a segment without length
      // catch a word at its start.
      const spoken = words.filter((word) => {
        const middle = (word.start + word.end) / 2;
        return middle >= start && middle < Math.max(end, start + 0.01);
      });
      return { start, end, text: String(item.text ?? "").trim(), words: spoken };
    })
    .filter(({ start, end, text }) => end > start || text !== "");
  const length = asNumber(answer.duration_ms);
  // Stands in for the duration when the reply gives no positive one; 0 if both lists are empty.
  const last = [...segments, ...words].reduce((latest, { end }) => Math.max(latest, end), 0);
  return {
    text: String(answer.text ?? "").trim(),
    duration: length > 0 ? rounded(length / 1000) : last,
    segments,
    words,
  };
}

export interface TranscriptionOptions {
  requests: Pick<GatewayRequests, "apiRequest" | "refuseForeignKey" | "checkFirst">;
}

/** Speech to text, answered at once. */
export function createTranscription({ requests }: TranscriptionOptions) {
  return async function transcribeAudio(request: TranscriptionRequest): Promise<Transcription> {
    // Drops a data URL's header up to the first comma, which base64 itself does not contain.
    const audio = String(request?.audioBase64 ?? "")
      .replace(/^[^,]*,/, "")
      .replace(/\s+/g, "");
    if (!audio) throw new MiraboError("没有可转写的音频", { code: "NO_AUDIO" });
    const size = decodedBytes(audio);
    if (size > ASR_MAX_BASE64_BYTES) {
      throw new MiraboError(`音频有 ${(size / 1048576).toFixed(1)} MB，超过 14 MB 上限`, {
        code: "AUDIO_TOO_LARGE",
        hint: "先截短再转写；长视频只转你需要的那一段",
      });
    }
    requests.refuseForeignKey();
    const model = request.model || ASR_MODEL;
    const answer = await requests.apiRequest("/v1/audio/transcriptions", {
      method: "POST",
      body: { model, audio_base64: audio, language: request.language || "zh" },
      timeout: request.timeout || TIMEOUT,
    });
    // Silence is told by an empty text; half an answer tells nothing.
    if (typeof at(answer, "text") !== "string" && !Array.isArray(at(answer, "segments"))) {
      throw missingId(answer, requests.checkFirst, "转写结果不完整");
    }
    return {
      ...normalizeTranscription(answer),
      model,
      elapsedMs: asNumber(fieldsOf(answer).elapsed_ms),
      credits: asNumber(at(answer, "mirabo", "cost_credits") ?? at(answer, "mirabo", "billed_credits")),
    };
  };
}
