import type { KelvoDesktop } from "../../../../common/channels";
import type { FilmTranscript } from "../../../../common/channels/video-tools";
import {
  CHARACTER_TRANSFER_VIDEO_MODEL,
  KELVO_DEFAULT_VIDEO_MODEL,
  LONGFILM_CHAIN_MODEL,
} from "../../../../common/models/catalogue";
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import type { ReferenceRecord } from "../../../../common/models/types";
import { SENTENCES, splitDialogueEvenly } from "../../../../common/planning/replicate/dialogue";
import { readScript, type Script, scriptQuestion } from "../../../../common/planning/replicate/script";
import { planShotSchedule, type ScheduleOptions } from "../../../../common/planning/shot-schedule";
import { withoutShotHeads } from "../../../../common/prompts/speech";
import { shownBy } from "../../../../common/prompts/subject-words";
import { isLine, lineReader } from "../../../../common/prompts/turns";
import type { ShotFrame } from "../../../../common/records/shots";
import { reasonOf } from "../../../../common/values";
import { dataOf } from "../../../answer";
import { type Canvas, innerPart } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { isMadeFrom } from "../../generation/made-from";
import type { GroupWork } from "../group-work";
import { mediaSizeOf } from "../laying";

/* What the planners learn about a source film. */

export interface SourceInfo {
  /** 0 when it cannot be read; so are the sides. */
  duration: number;
  width: number;
  height: number;
  hasAudio: boolean;
  /** Why no film can be read on this computer. */
  problem?: string;
}

export interface Listened {
  /** Null when nothing usable was heard. */
  transcript: FilmTranscript | null;
  /** One line for the plan panel. */
  note: string;
}

export const NO_DURATION = "读不出原片时长：先确认这条视频能播放";
const FRAMES_AT_ONCE = 12;

export function videoToolsOf({ bridge }: Canvas): KelvoDesktop["videoTools"] {
  if (!bridge) throw new Error("视频工具需要在桌面版里使用");
  return bridge.videoTools;
}

const memory = innerPart<{ paid?: Map<string, Promise<unknown>> }>();

/**
 * What a model was paid to say about a film is asked once: a closed panel or a second variant must not cost it again,
 * nor a page that was loaded anew, for which the main process keeps what was asked with `once`. A failure is never kept,
 * nor an answer that `isUsable` refuses.
 */
export function paidOnce<T>(
  canvas: Canvas,
  key: string,
  ask: (once: string) => Promise<T>,
  isUsable = (_: T) => true,
): Promise<T> {
  const paid = (memory(canvas).paid ??= new Map());
  const known = paid.get(key);
  if (known) return known;
  const asked = ask(key);
  paid.set(key, asked);
  void asked
    .then(isUsable, () => false)
    .then((isKept) => {
      if (!isKept) {
        paid.delete(key);
        void canvas.bridge?.videoTools.forget({ once: key });
      }
      void canvas.ui.refreshAccountSession();
    });
  return asked;
}

/** Never fails: what the probe cannot tell is taken from the node. `url` is the film's `videoLocalUrl`. */
async function replicateSourceInfo(
  canvas: Canvas,
  node: CanvasNode,
  url: string,
  project = canvas.projectMark(),
): Promise<SourceInfo> {
  const answer = await canvas.bridge?.videoTools.probe({ url }).catch(() => undefined);
  const probed = answer?.ok && answer.data.durationSec > 0 ? answer.data : undefined;
  if (probed) {
    await canvas.workIn(project, () => {
      const present = canvas.nodeById(node.id);
      if (present)
        setFields(present, { durationSec: Math.round(probed.durationSec * 10) / 10 }, mediaSizeOf(probed));
    });
  }
  const view = canvas.nodeElement(node.id)?.querySelector("video");
  return {
    duration: probed?.durationSec || node.durationSec || 0,
    width: probed?.width || node.mediaWidth || view?.videoWidth || 0,
    height: probed?.height || node.mediaHeight || view?.videoHeight || 0,
    hasAudio: probed?.hasAudio !== false,
    ...(answer && !answer.ok && answer.error.code === "NO_FFMPEG" && { problem: answer.error.message }),
  };
}

/** The film's address and facts. One that cannot be read is thrown, before anything is paid for. */
export async function readSource(canvas: Canvas, node: CanvasNode, project: string) {
  const sourceUrl = await canvas.videoLocalUrl(node);
  // The node still remembers the length of a file that has gone.
  const info = await replicateSourceInfo(canvas, { ...node, durationSec: 0 }, sourceUrl, project);
  if (!info.duration) throw new Error(info.problem ?? NO_DURATION);
  if (!info.width) throw new Error("这个素材没有画面：换一条有画面的视频再试");
  return { sourceUrl, info };
}

/** Has the first `seconds` transcribed, or all. Never fails: what goes wrong becomes the note. */
export async function replicateListen(
  canvas: Canvas,
  url: string,
  { tell, seconds = 0 }: Pick<GroupWork, "tell"> & { seconds?: number },
): Promise<Listened> {
  try {
    const heard = await paidOnce(canvas, `speech ${seconds} ${url}`, async (once) => {
      tell("听原片台词…");
      const limit = seconds ? `（前 ${replicateTimeLabel(seconds)}）` : "";
      canvas.toast(`正在云端转写原片台词${limit}，通常几秒出结果`, "clock");
      return dataOf(videoToolsOf(canvas).transcribe({ url, seconds, once }), "转写没成功");
    });
    const trimmed = heard.trimmed
      ? `只转写了前 ${replicateTimeLabel(heard.transcribedSec)}（网关单次上限 10 分钟）；`
      : "";
    if (heard.words.length === 0)
      return { transcript: null, note: `${trimmed}原片里没听到人声，这一段按秒数切` };
    return { transcript: heard, note: `${trimmed}已转写 ${heard.words.length} 个词` };
  } catch (error) {
    return { transcript: null, note: `${reasonOf(error) || "转写失败"}，这一段按秒数切` };
  }
}

/** The shots of a film for the model that will make them anew. */
export const scheduleFor = (canvas: Canvas, modelId: string, options: Omit<ScheduleOptions, "range">) =>
  planShotSchedule({
    ...options,
    range: canvas.videoSecondsRange({ type: "video", modelId, videoSeconds: 1 }),
  });

/** The addresses of a film's pictures at so many moments, however many. */
export async function grabFrames(
  canvas: Canvas,
  url: string,
  times: number[],
  otherwise = "抽帧失败",
): Promise<string[]> {
  const frames: ShotFrame[] = [];
  for (let at = 0; at < times.length; at += FRAMES_AT_ONCE) {
    const batch = times.slice(at, at + FRAMES_AT_ONCE);
    frames.push(...(await dataOf(videoToolsOf(canvas).frames({ url, times: batch }), otherwise)).frames);
  }
  return frames.map(({ mediaUrl }) => mediaUrl).filter(Boolean);
}

/**
 * Who is to take over in a film: a picture that came after it goes before those that it was made from, and one of a
 * person before that of a thing.
 */
export function newPersonFor(canvas: Canvas, film: CanvasNode) {
  const rank = (picture: ReferenceRecord & { shows: string }) =>
    (isMadeFrom(film, picture) ? 0 : 2) + (picture.shows === "character" ? 1 : 0);
  return canvas
    .connectedImageReferences(film)
    .map((picture) => ({ ...picture, shows: shownBy(picture.title || picture.name || "") }))
    .toSorted((a, b) => rank(b) - rank(a))[0];
}

/** What of a script is said; all of it where no model tells. */
async function spokenShots(canvas: Canvas, script: string, tell: GroupWork["tell"]): Promise<Script> {
  const plain = { shots: [script], speakers: [] };
  const question = scriptQuestion(script);
  if (!question) return plain;
  const ask = async () => {
    tell("读脚本里的台词…");
    const reply = await canvas.bridge?.mirabo.planChat(question);
    return readScript(reply?.content ?? "", script);
  };
  const read = await paidOnce(canvas, `script ${script}`, ask, Boolean).catch(() => undefined);
  return read ?? plain;
}

/**
 * What the user has written for a film: the text nodes wired into it. A script that is divided into shots keeps its
 * division. Other lines go one to a shot, and the last takes the rest; fewer lines than shots are divided by sentences.
 * Nothing when there is no text.
 */
export async function replicateDialogueParts(
  canvas: Canvas,
  node: CanvasNode,
  count: number,
  { tell }: Pick<GroupWork, "tell">,
): Promise<{ lines: string[]; speakers: string[] }> {
  const written = canvas
    .connectedNodes(node)
    .filter((source) => source.type === "text" && !isMadeFrom(node, source))
    .map(({ text = "" }) => text.trim())
    .filter(Boolean);
  if (written.length === 0) return { lines: [], speakers: [] };
  const { shots, speakers } = await spokenShots(canvas, written.join("\n"), tell);
  return { lines: linesFor(shots, count), speakers };
}

function linesFor(spoken: string[], count: number): string[] {
  const own = spoken.length > 1 ? spoken : spoken[0].split("\n").map((line) => line.trim());
  const lines = withoutShotHeads(own.filter(Boolean), count);
  // 全程无对白 is true of every shot.
  if (!lines.some(isLine)) return Array.from({ length: count }, () => lines.join("\n"));
  if (lines.length >= count) {
    const rest = lines.slice(count - 1);
    // Beside other lines 无台词 would be said.
    return [...lines.slice(0, count - 1), rest.filter(isLine).join("\n") || rest[0]];
  }
  if (spoken.length > 1) return Array.from({ length: count }, (_, at) => lines[at] ?? "");
  const read = lineReader([], { lines });
  if (lines.length === 1) {
    // Behind a narrator somebody else may speak: 旁白：三年后。林夏：到了。
    const isOnes = lines[0].split(/[:：]/).length < 3;
    return splitDialogueEvenly(lines[0], count, isOnes ? read : undefined, SENTENCES);
  }
  const sentences = lines.flatMap((line) =>
    splitDialogueEvenly(line, line.length, read, SENTENCES).filter(Boolean),
  );
  return splitDialogueEvenly(sentences.join("\n"), count, undefined, SENTENCES);
}

/** The one needs a film to follow, and the other ends on the second picture: neither can make a shot anew. */
const NOT_FOR_SHOTS = [CHARACTER_TRANSFER_VIDEO_MODEL, LONGFILM_CHAIN_MODEL];

/** The shots of a film are made by its own model. */
export const sourceModelOf = ({ modelId }: CanvasNode, otherwise = KELVO_DEFAULT_VIDEO_MODEL) =>
  modelId && NOT_FOR_SHOTS.includes(modelId) ? KELVO_DEFAULT_VIDEO_MODEL : modelId || otherwise;
