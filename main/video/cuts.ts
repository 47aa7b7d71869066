import { existsSync } from "node:fs";
import { rm } from "node:fs/promises";
import type { SliceRequest, Slices, TailClipRequest } from "../../common/channels/video-tools";
import { hundredths } from "../../common/values";
import { from, type Work } from "../media/ffmpeg";
import { AAC, type Bench, EVEN, FAST_START, H264, type MadeFilm, need, type Source } from "./bench";
import { numberWithin } from "./edits";

export interface Span {
  start: number;
  end: number;
}

const MIN_SPAN = 0.2;
const MIN_REFERENCE = 2;
const MAX_REFERENCE = 15;
/** Video models take no reference of less than two seconds. */
const MIN_TAIL = 2.05;
const MAX_TAIL = 4;
/** Each picture in it is written: the first holds few of a usual film, the second some of any. */
const LAST_SECONDS = [0.2, 1];

/** A recording of a still screen has hardly any pictures; a part of it gets this many a second. */
const [FEWEST, USUAL, MOST] = [12, 25, 60];

const time = (seconds: number) => seconds.toFixed(3);

/**
 * The arguments that draw a part of a film anew, all but the encoder's. It begins with the picture that was seen then,
 * however long that had been there, and holds the last one to its end.
 */
function partOf(
  { file, fps, colours }: Source,
  start: number,
  seconds: number,
  withSound?: boolean,
): string[] {
  const rate = fps < FEWEST ? USUAL : Math.min(fps, MOST);
  // Never less than was asked for: models refuse what is too short.
  const frames = Math.max(1, Math.ceil(seconds * rate - 0.05));
  const held = `fps=${rate},tpad=stop_mode=clone:stop=-1,fps=${rate}:start_time=0,trim=end_frame=${frames}`;
  const sound = ["-ss", time(start), "-t", time(seconds), ...from(file)];
  return [
    ...["-noaccurate_seek", "-ss", time(start), ...from(file), ...(withSound ? sound : []), "-map", "0:V:0"],
    ...(withSound ? ["-map", "1:a:0?", ...AAC] : []),
    ...["-vf", `${colours.filter},${held},${EVEN}`],
  ];
}

/** Pieces of films: single pictures, their sound, parts of them. */
export function createCuts({ ffmpeg, open, openFilm, save, saveTimed }: Bench) {
  async function extractFrame(
    { url, time: wanted, lastFrame }: { url: string; time?: number; lastFrame?: boolean },
    work?: Work,
  ) {
    const source = await openFilm(url);
    const at = lastFrame ? source.seconds : Math.max(0, Number(wanted) || 0);
    const quick = { ...work, quick: true };
    const saved = await save(lastFrame ? "frame-last" : "frame", ".png", async (file) => {
      const early = !lastFrame && (source.seconds === 0 || at < source.seconds);
      if (early) await ffmpeg.convert([...partOf(source, at, 0), "-update", "1", file], quick);
      // Past the last picture there is none; whoever asks for the end means that one.
      const last = [
        ...from(source.file),
        "-map",
        "0:V:0",
        "-vf",
        source.colours.filter,
        "-update",
        "1",
        file,
      ];
      for (const seconds of LAST_SECONDS)
        if (!existsSync(file))
          await ffmpeg.convert(["-sseof", `-${seconds}`, ...last], quick).catch(() => "");
      // The sound may go on long after the picture has ended.
      if (!existsSync(file)) await ffmpeg.convert(last, { ...work, seconds: source.seconds });
      need(existsSync(file) || !lastFrame, "未能从视频末尾截出有效帧", "EMPTY_LAST_FRAME");
      need(existsSync(file), "这个时间点没有画面", "EMPTY_FRAME");
    });
    return { ...saved, durationSec: 0, time: hundredths(source.seconds ? Math.min(at, source.seconds) : at) };
  }

  /** The sound track for the ear, or small and plain for a machine that listens. */
  async function extractAudio({ url, quality }: { url: string; quality?: string }, work?: Work) {
    const source = await open(url);
    const hint = "换一条有声音的视频；纯画面对不上音轨，也分离不出东西来";
    need(source.hasSound, "这个视频没有音轨", "NO_AUDIO", hint);
    const plain = quality === "asr";
    const how = plain ? ["-ac", "1", "-ar", "16000", "-c:a", "pcm_s16le"] : AAC;
    return saveTimed("audio", plain ? ".wav" : ".m4a", (file) =>
      ffmpeg.convert([...from(source.file), "-map", "0:a:0", ...how, file], {
        seconds: source.seconds,
        ...work,
      }),
    );
  }

  /** Cut to the frame, and therefore drawn anew. */
  async function sliceSegments(
    { url, segments, label, keepAudio }: SliceRequest,
    { signal, onProgress }: Work = {},
  ) {
    const wanted = (Array.isArray(segments) ? segments : [])
      .map(({ start, end }) => ({ start: Math.max(0, Number(start) || 0), end: Number(end) || 0 }))
      .filter(({ start, end }) => end > start);
    need(wanted.length > 0, "没有要切的片段", "EMPTY_SEGMENTS", "先做分段规划");
    const source = await openFilm(url);
    const clips: (MadeFilm & Slices["clips"][number])[] = [];
    async function cut({ start, end: asked }: Span, index: number) {
      const end = source.seconds ? Math.min(asked, source.seconds) : asked;
      const hint = `视频长 ${source.seconds.toFixed(1)} 秒`;
      need(end > start, `第 ${index + 1} 段从 ${start} 秒开始，视频到不了那里`, "OUT_OF_RANGE", hint);
      const span = Math.max(MIN_SPAN, hundredths(end - start));
      const number = String(index + 1).padStart(2, "0");
      const clip = await saveTimed(
        `${String(label || "seg").slice(0, 40)}-${number}`,
        ".mp4",
        (file) => {
          const part = partOf(source, start, span, keepAudio);
          return ffmpeg.convert([...part, ...H264, ...FAST_START, file], {
            seconds: span,
            signal,
            onProgress: (share) => onProgress?.((index + share) / wanted.length),
          });
        },
        hundredths,
      );
      clips.push({ ...clip, index, start, end: hundredths(start + span), span });
    }
    try {
      for (const [index, span] of wanted.entries()) await cut(span, index);
      const { seconds, width, height } = source;
      const total = hundredths(wanted.reduce((sum, { start, end }) => sum + end - start, 0));
      return { clips, total, source: { durationSec: hundredths(seconds), width, height } };
    } catch (error) {
      // Nobody gets to hear of those that were made.
      for (const { filePath } of clips) await rm(filePath, { force: true });
      throw error;
    }
  }

  /** A silent piece whose movement a new film follows. */
  async function whiteModelRef(
    { url, seconds, start }: { url: string; seconds?: number; start?: number },
    work?: Work,
  ) {
    const source = await openFilm(url);
    const begin = Math.max(0, Number(start) || 0);
    const wanted = Math.round(numberWithin(seconds, MIN_REFERENCE, MAX_REFERENCE, 4));
    const left = Math.max(0, source.seconds - begin);
    const hint = `可用 ${left.toFixed(1)} 秒，换一段长一点的`;
    need(left >= MIN_REFERENCE, "这个视频太短，取不出 2 秒以上的参考段", "TOO_SHORT", hint);
    const length = Math.min(wanted, left);
    const clip = await saveTimed("whitemodel-ref", ".mp4", (file) => {
      return ffmpeg.convert([...partOf(source, begin, length), ...H264, ...FAST_START, file], {
        seconds: length,
        ...work,
      });
    });
    return { ...clip, trimmed: length < wanted, sourceDurationSec: hundredths(source.seconds) };
  }

  /** The end of a film and its last picture, from which the next one goes on. */
  async function extractTailClip({ url, seconds, includeAudio, label }: TailClipRequest, work?: Work) {
    const source = await openFilm(url);
    need(source.seconds >= 0.4, "视频过短，无法提取尾段续写参考", "TOO_SHORT");
    const length = Math.min(source.seconds, numberWithin(seconds, MIN_TAIL, MAX_TAIL, MIN_TAIL));
    const begin = source.seconds - length;
    const clip = await saveTimed(String(label || "tail"), ".mp4", (file) => {
      const part = partOf(source, begin, length, includeAudio);
      const small = ["-maxrate", "2500k", "-bufsize", "5000k"];
      return ffmpeg.convert([...part, ...H264, ...small, ...FAST_START, file], { seconds: length, ...work });
    });
    const last = await extractFrame({ url, lastFrame: true }, { signal: work?.signal }).catch(
      async (error) => {
        await rm(clip.filePath, { force: true });
        throw error;
      },
    );
    return {
      ...clip,
      startSec: hundredths(begin),
      sourceDurationSec: hundredths(source.seconds),
      lastFrameUrl: last.mediaUrl,
      lastFrameName: last.name,
    };
  }

  return { extractFrame, extractAudio, sliceSegments, whiteModelRef, extractTailClip };
}
