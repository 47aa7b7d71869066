/*
 * Watches a film window by window and merges what was seen with what was heard into one list of
 * events. `studyClip` is the way in: `analyzeLongformClip` scans for cuts, splits the duration
 * into windows and sends each through `lookAt` in a pool, and `buildEvents` then takes the
 * samples, the cuts and the transcript. The order matters, because the windows are made from the
 * cuts and the events from both. A window that fails leaves its message behind instead of stopping
 * the rest.
 */
import {
  type AnalysisWindow,
  failureNotes,
  longformAnalysisWindows,
  longformFramePrompt,
  longformWindowTimes,
  samplesOf,
} from "../../../../../common/planning/long/analysis";
import { buildEvents } from "../../../../../common/planning/long/events";
import type { ClipEvidence } from "../../../../../common/planning/long/records";
import { normalizeWords } from "../../../../../common/planning/timed-words";
import { asNumber, reasonOf, sum } from "../../../../../common/values";
import { dataOf } from "../../../../answer";
import type { Canvas } from "../../../core/canvas";
import { runConcurrentPool } from "../../../generation/pool";
import type { GroupWork } from "../../group-work";
import { grabFrames, type Listened, paidOnce, videoToolsOf } from "../../plan/source";

/* What a film holds, before anybody decides where to cut it. Nothing here fails: what goes wrong becomes a note. */

const LONGFILM_DESCRIBE_CONCURRENCY = 3;

export interface ClipAnalysis extends ClipEvidence {
  /**
   * Counts the windows that were planned, also those whose description failed.
   */
  windows: number;
  /** Of the windows that were described. */
  frames: number;
  /**
   * Filled in by `studyClip`, as looking at the pictures tells nothing about the transcript.
   */
  hasWords: boolean;
}

type Telling = Pick<GroupWork, "tell">;

/**
 * The key joins the window's bounds and the film's address, so two windows of one film never share
 * an answer. The last callback marks an answer without samples as not worth keeping.
 */
const lookAt = (canvas: Canvas, url: string, window: AnalysisWindow) =>
  paidOnce(
    canvas,
    `look ${window.start} ${window.end} ${url}`,
    async (once) => {
      const times = longformWindowTimes(window);
      const images = await grabFrames(canvas, url, times);
      // Thrown before the request is made, so no description is asked for without pictures.
      if (images.length === 0) throw new Error("抽帧没有返回画面");
      const request = { images, prompt: longformFramePrompt(times, window), maxTokens: 1100, once };
      const { text, credits } = await dataOf(videoToolsOf(canvas).describeFrames(request), "画面描述失败");
      return { frames: images.length, credits: asNumber(credits), samples: samplesOf(times, text) };
    },
    ({ samples }) => samples.length > 0,
  );

/** Of the first `duration` seconds only. */
async function analyzeLongformClip(canvas: Canvas, url: string, duration: number, { tell }: Telling) {
  // A scan names only the clearest cuts, so none may come from what is not planned.
  const scan = await dataOf(videoToolsOf(canvas).shots({ url, seconds: duration }), "").catch(
    () => undefined,
  );
  // A failed scan counts as no cuts. A cut exactly at the end goes too: with a duration of 60,
  // 59.5 stays and 60 is dropped.
  const sceneCuts = (scan?.cuts ?? []).filter((cut) => cut < duration);
  const windows = longformAnalysisWindows(duration, sceneCuts);
  tell(`分段看画面（${windows.length} 段 / ${windows.flatMap(longformWindowTimes).length} 帧）…`);

  // Each entry has either `samples` or `message`, and that key tells the two apart below. Entries
  // are stored by window position, so the samples keep the order of the film although the windows
  // finish in any order.
  const seen: (Awaited<ReturnType<typeof lookAt>> | (AnalysisWindow & { message: string }))[] = [];
  const look = async (window: AnalysisWindow, at: number) => {
    // Caught for each window, so that one failure does not reject the whole pool.
    seen[at] = await lookAt(canvas, url, window).catch((error) => ({
      ...window,
      message: reasonOf(error) || "未知错误",
    }));
  };
  await runConcurrentPool(windows, LONGFILM_DESCRIBE_CONCURRENCY, look, 0);

  const described = seen.filter((one) => "samples" in one);
  const samples = described.flatMap((one) => one.samples);
  const notes = failureNotes(
    seen.filter((one) => "message" in one),
    windows.length,
  );
  // With neither a sample nor a failure note, nothing else would tell the user why the events rest
  // on speech and cuts alone.
  if (samples.length + notes.length === 0) notes.push("画面描述没解析出来，事件只按台词与镜头切换推断");
  return {
    sceneCuts,
    samples,
    notes,
    windows: windows.length,
    mode: samples.length > 0 ? ("visual" as const) : ("structural" as const),
    credits: { describe: sum(described.map(({ credits }) => credits)) },
    frames: sum(described.map(({ frames }) => frames)),
  };
}

/** Looks at a film that has been listened to, and tells it as events. */
export async function studyClip(
  canvas: Canvas,
  url: string,
  duration: number,
  heard: Listened,
  work: Telling,
) {
  const { transcript } = heard;
  const words = normalizeWords(transcript?.words);
  const analysis: ClipAnalysis = {
    ...(await analyzeLongformClip(canvas, url, duration, work)),
    hasWords: words.length > 0,
  };
  const { events } = buildEvents({ ...analysis, duration, transcript });
  // What listening had to say comes first. Empty notes are dropped, so the result is an empty
  // string when all went well.
  return { analysis, events, words, note: [heard.note, ...analysis.notes].filter(Boolean).join("；") };
}
export type ClipStudy = Awaited<ReturnType<typeof studyClip>>;
