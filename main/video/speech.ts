import { createHash } from "node:crypto";
import { readFile } from "node:fs/promises";
import { basename } from "node:path";
import type { Transcription, TranscriptionRequest } from "../../common/gateway";
import { hundredths } from "../../common/values";
import { createPaidAnswers } from "../base/paid-once";
import { removeWork, temporaryFile } from "../base/work-files";
import { ASR_MAX_SECONDS } from "../gateway/transcription";
import { from, type Work } from "../media/ffmpeg";
import { type Bench, need } from "./bench";

export type TranscribeAudio = (request: TranscriptionRequest) => Promise<Transcription>;

/** What is said must be heard at its time, also when the sound begins late or has holes. */
const IN_TIME = ["-af", "aresample=async=1:first_pts=0"];
const SMALL = [...IN_TIME, "-vn", "-ac", "1", "-ar", "16000", "-c:a", "libmp3lame", "-b:a", "32k"];
/** So many readings are remembered, the newest. */
const KEPT = 50;

/** Several tools need the words of one film. The same sound is sent, and paid, once. */
function createHearing(transcribeAudio: TranscribeAudio) {
  const paid = createPaidAnswers();
  const kept: string[] = [];

  async function ask(request: TranscriptionRequest) {
    try {
      return await transcribeAudio(request);
    } catch (error) {
      // Its code still says whether anything was charged.
      const failure: Error & { code?: string } = error instanceof Error ? error : new Error();
      failure.message = `转写失败：${failure.message || "未知错误"}`;
      failure.code ||= "TRANSCRIBE_FAILED";
      throw failure;
    }
  }

  return async function hear(request: TranscriptionRequest): Promise<Transcription> {
    const name = createHash("sha256").update(JSON.stringify(request)).digest("hex");
    let isNew = false;
    const heard = await paid.once(name, () => {
      isNew = true;
      return ask(request);
    });
    if (!isNew) return { ...heard, credits: 0 };
    if (!heard.text && heard.segments.length === 0) paid.forget(name);
    else if (kept.push(name) > KEPT) paid.forget(kept.shift()!);
    return heard;
  };
}

/** What is said in the first part of a film or a sound, as much as the gateway takes at once. */
export function createTranscribe({ ffmpeg, open }: Bench, transcribeAudio: TranscribeAudio) {
  const hear = createHearing(transcribeAudio);
  return async function transcribe(
    { url, seconds = 0, model = "" }: { url: string; seconds?: number; model?: string },
    work?: Work,
  ) {
    const source = await open(url);
    need(source.hasSound, "这段素材没有声音", "NO_AUDIO");
    const limit = Math.min(ASR_MAX_SECONDS, source.seconds || ASR_MAX_SECONDS);
    const length = seconds > 0 ? Math.min(seconds, limit) : limit;
    need(length > 0.2, "这段素材没有可转写的声音", "TOO_SHORT");
    const file = temporaryFile("asr", ".mp3");
    let sound: Buffer;
    try {
      const part = ["-t", length.toFixed(2), ...from(source.file), "-map", "0:a:0", ...SMALL];
      await ffmpeg.convert([...part, file], { ...work, seconds: length });
      sound = await readFile(file);
    } finally {
      await removeWork(file);
    }
    const heard = await hear({ audioBase64: sound.toString("base64"), model });
    return {
      ...heard,
      name: basename(source.file),
      transcribedSec: hundredths(length),
      sourceDurationSec: hundredths(source.seconds),
      trimmed: source.seconds - length > 0.05,
    };
  };
}
