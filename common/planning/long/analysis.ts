import { numberIn, objectWithList, textIn } from "../../lenient-json";
import { longformClock, smallestPair, stretchesOf } from "../../seconds";
import { fieldsOf, hundredths, listOf, tenths } from "../../values";
import type { FrameSample } from "./boundaries";

/* How a film is shown to a model that looks: in a bounded number of windows, so that any length costs about the same. */

const LONGFILM_WINDOW_MAX_SECONDS = 20;
const LONGFILM_WINDOW_LIMIT = 8;
const LONGFILM_WINDOW_MAX_FRAMES = 6;

export interface AnalysisWindow {
  start: number;
  end: number;
}

export function longformAnalysisWindows(length: number, sceneCuts: number[]): AnalysisWindow[] {
  const cuts = sceneCuts.filter((cut) => cut > 1 && cut < length - 1).sort((a, b) => a - b);
  const windows = stretchesOf(cuts, length)
    .filter(({ start, end }) => end - start >= 0.8)
    .flatMap(({ start, end }) => {
      const count = Math.ceil((end - start) / LONGFILM_WINDOW_MAX_SECONDS);
      const edge = (at: number) => hundredths(start + (at * (end - start)) / count);
      return Array.from({ length: count }, (_, at) => ({ start: edge(at), end: edge(at + 1) }));
    });
  while (windows.length > LONGFILM_WINDOW_LIMIT) {
    const at = smallestPair(windows, ({ start, end }) => end - start);
    windows.splice(at, 2, { start: windows[at].start, end: windows[at + 1].end });
  }
  return windows;
}

/** One for each two seconds begun, at the middles of equal parts. */
export function longformWindowTimes({ start, end }: AnalysisWindow): number[] {
  const count = Math.min(LONGFILM_WINDOW_MAX_FRAMES, Math.ceil((end - start) / 2));
  return Array.from({ length: count }, (_, at) => hundredths(start + ((at + 0.5) * (end - start)) / count));
}

export const longformFramePrompt = (times: number[], { start, end }: AnalysisWindow) =>
  [
    `下面 ${times.length} 张图是同一条视频按时间顺序抽出的代表帧，时间依次是 ${times.map((time) => `${tenths(time)}s`).join(" / ")}。这一段是成片 ${tenths(start)}s–${tenths(end)}s。`,
    "逐帧客观描述，只写看得见的，不要揣测创作者的意图。",
    "1. scene：地点（室内外、哪个房间或场地），不超过 8 个字",
    "2. subject：画面主体是谁或什么，不超过 10 个字",
    "3. observed：画面里正在发生什么，不超过 24 个字",
    "4. change：比上一帧变了什么（换场、人物进出、动作阶段变化），没有明显变化写空字符串",
    "5. handoff：有没有人或物进入、离开、被交接，没有写空字符串",
    "6. role：这一帧在整片里的作用，只能是 开场/推进/转折/高潮/收束/持续 之一",
    '只输出一个 JSON 数组，不要解释，不要代码块，格式：[{"i":1,"scene":"","subject":"","observed":"","change":"","handoff":"","role":""}]',
  ].join("\n");

const NO_CHANGE =
  /^(?:画面|场景|人物|构图)?(?:(?:无|没有|未见)(?:明显|任何|人物?|物体|物|或|的)*(?:变化|交接|进出|进入|离开)|保持|静止|不变)/;
/** "没有明显变化" would pass for evidence that something changes; "无人离开，女孩走进画面" is some. */
const changeIn = (text: string) =>
  text.split(/[，,；;。\s]+/).every((clause) => !clause || NO_CHANGE.test(clause)) ? "" : text;

/** They belong to the frames by their place in the list; when there are more or fewer, by their numbers. */
export function samplesOf(times: number[], reply: string): FrameSample[] {
  const notes = listOf(objectWithList(reply, "frames")?.frames).map(fieldsOf);
  const isNumbered = notes.length !== times.length && notes.every((note) => times[numberIn(note, "i") - 1]);
  return notes
    .map((note, at) => ({
      time: times[isNumbered ? numberIn(note, "i") - 1 : at],
      scene: textIn(note, "scene"),
      subject: textIn(note, "subject"),
      observed: textIn(note, "observed"),
      change: changeIn(textIn(note, "change")),
      handoff: changeIn(textIn(note, "handoff")),
      role: textIn(note, "role"),
    }))
    .filter(({ time }) => time !== undefined)
    .filter(({ observed, scene, change, handoff }) => observed || scene || change || handoff);
}

/** The same reason for all, such as a missing key, is said once. */
export function failureNotes(failed: (AnalysisWindow & { message: string })[], windows: number): string[] {
  if (failed.length === 0) return [];
  const [{ message: first }] = failed;
  const notes = failed.every(({ message }) => message === first)
    ? [`${failed.length} 段都没看成：${first}`]
    : failed
        .slice(0, 3)
        .map(
          ({ start, end, message }) => `${longformClock(start)}–${longformClock(end)} 这段没看成：${message}`,
        );
  const seen = windows - failed.length;
  return seen > 0
    ? [...notes, `共 ${windows} 段，${failed.length} 段没看成，其余 ${seen} 段已用于事件推断`]
    : notes;
}
