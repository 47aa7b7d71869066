import { basename } from "node:path";
import type { Transcription } from "../../common/gateway";
import { hundredths } from "../../common/values";
import { from, type Work } from "../media/ffmpeg";
import { type Bench, need, type Source } from "./bench";
import { pickVoices, type VoiceLimits, type VoiceSpan } from "./dialogue";

interface SoundForm {
  sampleRate?: number;
  channels?: number;
}
export type AudioClipsRequest = SoundForm & { url: string; clips?: Record<string, unknown>[] };

export interface VoicesRequest extends VoiceLimits {
  url: string;
  /** Names, or records with a name, a line that this person says, and where. */
  roles?: unknown;
  /** Where the voices are; then nobody needs to listen, and nothing is paid. */
  clips?: Record<string, unknown>[];
  /** Only the beginning is listened to; 0 is all of it. */
  seconds?: number;
}

type Listen = (
  request: { url: string; seconds?: number },
  work?: Work,
) => Promise<Pick<Transcription, "text" | "segments" | "credits">>;

const SHORTEST = 0.25;
const FADE = 0.03;
const speech = ({ sampleRate, channels }: SoundForm) => [
  ...["-ac", String(Number(channels) || 1), "-ar", String(Number(sampleRate) || 24_000)],
  ...["-c:a", "pcm_s16le"],
];
const thousandths = (seconds: number) => Number(seconds.toFixed(3));

const spansOf = (clips: Record<string, unknown>[]): VoiceSpan[] =>
  clips.map((clip, index) => ({
    label: String(clip?.label || clip?.name || `角色${index + 1}`),
    text: String(clip?.text ?? ""),
    start: Number(clip?.start ?? clip?.start_sec) || 0,
    end: Number(clip?.end ?? clip?.end_sec) || 0,
  }));

/** Short recordings of the people in a film, by which later speech takes on their voices. */
export function createVoices({ ffmpeg, open, saveTimed }: Bench, transcribe: Listen) {
  async function extractDialogueVoices(
    { url, roles, clips, seconds = 0, ...limits }: VoicesRequest,
    work: Work = {},
  ) {
    const source = await open(url);
    need(source.hasSound, "这个视频没有音轨", "NO_AUDIO", "请先生成带原声对白的视频再提取角色音色");
    if (clips?.length) {
      return { ...(await cut(source, spansOf(clips), work)), transcript: "", segments: [], credits: 0 };
    }
    const { text: transcript, segments, credits } = await transcribe({ url, seconds }, work);
    try {
      const spans = pickVoices(segments, roles, source.seconds, limits);
      const hint = transcript && `识别内容：${transcript}`;
      need(spans.length > 0, "未能从视频音轨识别到清晰的对白片段", "NO_DIALOGUE", hint);
      // Paid for by now, so a stop comes too late.
      return { ...(await cut(source, spans, {})), transcript, segments, credits };
    } catch (error) {
      // Listening again would be paid again.
      throw Object.assign(error as Error, { noRetrySameRequest: true, credits });
    }
  }

  async function extractAudioClips({ url, clips, ...form }: AudioClipsRequest, work: Work = {}) {
    const source = await open(url);
    need(source.hasSound, "这个视频没有音轨", "NO_AUDIO", "需要带原声对白的视频才能截取角色参考音");
    need(Array.isArray(clips) && clips.length > 0, "缺少截取片段时间范围 clips", "BAD_CLIP_LIST");
    return cut(source, spansOf(clips), work, form);
  }

  async function cut(source: Source, spans: VoiceSpan[], { signal }: Work, form: SoundForm = {}) {
    const made = [];
    for (const { label, text, ...span } of spans) {
      const start = Math.max(0, span.start);
      const end = source.seconds ? Math.min(span.end, source.seconds) : span.end;
      const length = end - start;
      if (!(length >= SHORTEST)) continue;
      const fadeOut = `afade=t=out:st=${Math.max(0, length - FADE).toFixed(3)}:d=${FADE}`;
      const filter = `atrim=start=${start.toFixed(3)}:end=${end.toFixed(3)},asetpts=PTS-STARTPTS,highpass=f=85,afade=t=in:d=${FADE},${fadeOut}`;
      const file = await saveTimed("voice", ".wav", (path) =>
        ffmpeg.convert([...from(source.file), "-map", "0:a:0", "-af", filter, ...speech(form), path], {
          signal,
          seconds: source.seconds,
        }),
      );
      const { mediaUrl, name, bytes, filePath } = file;
      made.push({
        mediaUrl,
        name,
        bytes,
        filePath,
        durationSec: hundredths(length),
        label,
        text,
        start: thousandths(start),
        end: thousandths(end),
      });
    }
    need(made.length > 0, "没有可截取的有效音频区间", "NO_VALID_CLIPS");
    return {
      name: basename(source.file),
      sourceDurationSec: hundredths(source.seconds),
      totalClipDurationSec: hundredths(made.reduce((sum, { durationSec }) => sum + durationSec, 0)),
      clips: made,
    };
  }

  return { extractDialogueVoices, extractAudioClips };
}
