/*
 * Asks a model for the segments of a film and turns its answer into shots, or into a reason why
 * not. The message tells the limits and the cuts, the parser takes the list of segments out of the
 * reply, and normalizeGeminiPlan checks it. There the segments are first closed end to start, then
 * a copy of their borders is moved onto nearby cuts. The rules are tested on the closed times,
 * while the shots are made from the moved ones. A broken rule throws Rejected, which ends the
 * whole plan: no part of it is kept.
 */
import { objectWithList, secondsIn, textIn } from "../../lenient-json";
import { cutTo, type Fields, hundredths, recordsOf, tenths, trimmedText } from "../../values";
import { joinSpeech, type TimedWord } from "../timed-words";
import type { FrameSample } from "./boundaries";
import type { Border } from "./shot-pieces";
import { type InShotCut, makeShot, type PlannedShot } from "./shot-planner";

/* A model lays out the segments of a re-shoot. Its answer counts only when it keeps every rule. */

export interface PlanQuestion {
  duration: number;
  modelMax: number;
  cuts: number[];
  multiShot?: boolean;
}

export interface ModelPlan {
  shots: (PlannedShot & { prompt: string })[];
  total: number;
  strategy: "gemini";
  notes: string[];
}

/**
 * What is told here is a little stricter than what is checked: 4 s against SHORTEST, and "exactly
 * full" against a tolerance of 0.3 s. A change of a rule belongs in both places.
 */
export const LONGFORM_PLAN_SYSTEM = [
  "你是长视频生成规划器。把一条素材排成若干次视频生成，遵守：",
  "1. 段边界只能落在给出的可信切点上；只有为了不超过单条生成上限，才可以在任意位置断开，并在 reason 里写明这是容量断开；断开前的那一段必须正好排满上限，除非后一段因此不足 4 秒，那就把这两段对半分。",
  "2. 每段不短于 4 秒、不超过单条生成上限，首尾相接，覆盖整条素材。",
  "3. 每个 prompt 必须自包含：主体、动作、场景、景别、运镜、光线；禁止写「同上」「继续」「接着上一段」。",
  "4. 不要编台词；素材里没有台词就留空。",
  "5. 不要描述文字、字幕、水印、logo。",
].join("\n");

export const LONGFORM_PLAN_RETRY =
  "上一次没有返回可解析的 JSON。这次只输出 JSON 本体，不要任何解释、不要 Markdown、不要状态文字。";

/**
 * The keys are those that `stretches` and `planOf` read, so they have to be renamed together.
 */
const SHAPE =
  '{"segments":[{"start":0,"end":30,"reason":"为什么在这里断","shots":[{"from":0,"to":15,"prompt":"画面：主体+动作+场景+景别+运镜+光线"}],"prompt":"这一段的整体画面描述"}],"notes":["取舍说明"]}';

/**
 * Cuts within half a second of either end are left out, as a segment could not begin there. 12.38
 * is told as 12.4.
 */
const trustedCuts = ({ cuts, duration }: PlanQuestion) =>
  cuts.map(tenths).filter((cut) => cut > 0.5 && cut < duration - 0.5);

export function longformPlanMessage(
  question: PlanQuestion,
  samples: FrameSample[],
  words: TimedWord[],
): string {
  const cuts = trustedCuts(question).map((cut) => `${cut}s`);
  const evidence = samples.slice(0, 60).map(({ time, scene, subject, observed, change }) => {
    const seen = [scene, subject, observed, change && `变化：${change}`].filter(Boolean);
    return `${tenths(time)}s ${seen.join("｜")}`;
  });
  const said = cutTo(joinSpeech(words.map(({ word }) => word)).trim(), 1200);
  return [
    `素材总长：${hundredths(question.duration)} 秒。`,
    `单条生成上限：${question.modelMax} 秒。`,
    cuts.length > 0
      ? `可信切点（本机 ffmpeg 检测，唯一允许作为段边界的内容位置）：${cuts.join("、")}。`
      : "本机 ffmpeg 没有检测到剪辑点。",
    `切镜方式：${question.multiShot ? "允许一条生成里含多个镜头，段内用硬切，写清第几秒切" : "每个剪辑点单独生成一段，段内不要有剪辑"}。`,
    "逐帧画面证据：",
    evidence.join("\n") || "（没有画面描述）",
    said ? `台词（只用于对齐节奏，不要改写）：${said}` : "台词：无。不要编台词。",
    `输出 JSON（只输出 JSON，不要解释）：${SHAPE}`,
  ].join("\n");
}

export function parseLongformPlanJson(reply: string): Fields[] | null {
  const segments = objectWithList(reply, "segments")?.segments;
  return Array.isArray(segments) ? recordsOf(segments) : null;
}

/**
 * Carries a reason out of the nested checks; normalizeGeminiPlan turns its message into the
 * result.
 */
class Rejected extends Error {}

const SHORTEST = 3.5;
/** A boundary that is not farther from a cut is meant to be on it. */
const NEAR_CUT = 0.7;

const timeIn = (record: Fields, name: string) => hundredths(secondsIn(textIn(record, name))[0]);
/**
 * Serves segments and the shots within them, which differ in the names of their times. Whatever
 * does not end after its start is dropped, also where a time is NaN, so later numbering counts
 * only what is left.
 */
const stretches = (written: Fields[], from: string, to: string) =>
  written
    .map((one) => ({
      start: timeIn(one, from),
      end: timeIn(one, to),
      prompt: trimmedText(one.prompt),
      reason: trimmedText(one.reason),
      shots: recordsOf(one.shots),
    }))
    .filter(({ start, end }) => end > start);
type Segment = ReturnType<typeof stretches>[number];

/**
 * Rounded, since 12.5 - 12.3 is 0.1999… in floating point and would blur the limits.
 */
const apart = (a: number, b: number) => hundredths(Math.abs(a - b));

/** What is nearly end to start is made exactly so; the film is laid over one track. */
function coveringSegments(written: Fields[], total: number): Segment[] {
  const segments = stretches(written, "start", "end").sort((a, b) => a.start - b.start);
  if (segments.length === 0) throw new Rejected("没有可用的分段");
  const [{ start: first }, { end: last }] = [segments[0], segments[segments.length - 1]];
  if (apart(first, 0) > 0.25) throw new Rejected(`第一段从 ${first}s 开始，没覆盖片头`);
  if (apart(last, total) > 0.5) throw new Rejected(`最后一段停在 ${last}s，片长 ${total}s`);
  if (segments.slice(1).some(({ start }, before) => apart(start, segments[before].end) > 0.25))
    throw new Rejected("分段之间有缺口或重叠");
  // The end of the one before wins over a segment's own start: 12.5 behind 12.3 becomes 12.3. The
  // outer ends become exactly 0 and `total`, which `borderAt` relies on when it compares with ===.
  return segments.map((segment, at) => ({
    ...segment,
    start: segments[at - 1]?.end ?? 0,
    end: at === segments.length - 1 ? total : segment.end,
  }));
}

/** It is told its cuts in tenths. A segment that began a picture too early would show the shot before. */
function placedOnCuts(segments: Segment[], { cuts, modelMax }: PlanQuestion) {
  // Copies, because the loop changes them, while `planOf` still needs the times before the move.
  const placed = segments.map(({ start, end }) => ({ start, end }));
  const isPossible = (span: number) => span >= SHORTEST && hundredths(span - modelMax) <= 0.05;
  for (const [before, segment] of placed.slice(1).entries()) {
    const earlier = placed[before];
    // The nearest cut that leaves both neighbours a possible length. For 12.3 it is 12.38: 12.38 s
    // before it and 27.1 - 12.38 = 14.72 s behind it both fit into 15. Since the loop runs
    // forward, `earlier.start` may have been moved already.
    const cut = cuts
      .map(hundredths)
      .filter((one) => apart(one, segment.start) <= NEAR_CUT)
      .filter(
        (one) => isPossible(hundredths(one - earlier.start)) && isPossible(hundredths(segment.end - one)),
      )
      .sort((a, b) => apart(a, segment.start) - apart(b, segment.start))
      .at(0);
    if (cut !== undefined) earlier.end = segment.start = cut;
  }
  return placed;
}

function innerShots({ start, end, shots, prompt }: Segment, name: string, multiShot = false) {
  const inner = stretches(shots, "from", "to");
  // Tested before `multiShot`, so a single shot passes in either mode.
  if (inner.length < 2) return { cuts: [], prompt };
  if (!multiShot) throw new Rejected(`${name}里排了 ${inner.length} 个镜头，但当前是「每个剪辑点单独生成」`);
  if (apart(inner[0].start, start) > 0.6 || apart(inner[inner.length - 1].end, end) > 0.6)
    throw new Rejected(`${name}的镜头没有铺满这一段`);
  const cuts = inner.slice(1).map(({ start: at }, before): InShotCut => {
    const offset = hundredths(at - start);
    // Signed, unlike `apart`: only an overlap is refused here, not a gap.
    if (hundredths(inner[before].end - at) > 0.3) throw new Rejected(`${name}的镜头时间重叠`);
    if (offset < 1.5 || hundredths(end - at) < 1.5) throw new Rejected(`${name}的段内剪辑点太靠边`);
    return { at, offset, label: "段内硬切", kinds: [] };
  });
  // The prompt counts from the start of its own segment, not of the film.
  const own = (time: number) => `${tenths(time - start).toFixed(1)}s`;
  const told = inner.map((one, at) => `[Shot ${at + 1}] ${own(one.start)}–${own(one.end)}：${one.prompt}`);
  return { cuts, prompt: prompt || told.join("\n") };
}

function planOf(written: Fields[], question: PlanQuestion): ModelPlan {
  const { modelMax, multiShot } = question;
  const total = hundredths(question.duration);
  const segments = coveringSegments(written, total);
  const isCut = (time: number) => trustedCuts(question).some((cut) => apart(cut, time) <= NEAR_CUT);
  const borderAt = (time: number): Border => {
    if (time === 0 || time === total) return { time, reason: time === 0 ? "start" : "end" };
    return isCut(time)
      ? { time, reason: "event", mark: { time, weight: 3, kinds: ["cut"], notes: [] } }
      : { time, reason: "model-limit" };
  };
  const placed = placedOnCuts(segments, question);

  const shots = segments.map((segment, index): ModelPlan["shots"][number] => {
    const { start, end } = segment;
    const [name, span] = [`第 ${index + 1} 段`, hundredths(end - start)];
    if (span < SHORTEST) throw new Rejected(`${name}只有 ${span}s`);
    if (hundredths(span - modelMax) > 0.05) throw new Rejected(`${name} ${span}s 超过上限 ${modelMax}s`);
    const [from, to] = [borderAt(start), borderAt(end)];
    // Where the segment before would end if it were full. A break without a cut may come earlier
    // only if at most 4 s of this segment would lie behind that point. With a limit of 15, a break
    // at 10 before an end at 20 leaves 5 s and is refused.
    const full = hundredths((segments[index - 1]?.start ?? 0) + modelMax);
    if (from.reason === "model-limit" && hundredths(full - start) > 0.3 && hundredths(end - full) > 4)
      throw new Rejected(`${name}边界 ${start}s 既不是剪辑点，也不是容量断开`);
    const { cuts, prompt } = innerShots(segment, name, multiShot);
    if (!prompt) throw new Rejected(`${name}没有画面描述`);
    const exact = placed[index];
    // The kind of border was decided by the closed time; only the time itself is replaced by the
    // moved one.
    const piece = { from: { ...from, time: exact.start }, to: { ...to, time: exact.end }, inner: [] };
    // The offsets are counted anew from the moved start: a cut at 20 is 7.7 s behind 12.3, but
    // 7.62 s behind 12.38.
    return {
      ...makeShot(piece, index, { events: [], modelMin: 4, modelMax }),
      prompt,
      cutCount: cuts.length,
      cuts: cuts.map((cut) => ({ ...cut, offset: hundredths(cut.at - exact.start) })),
    };
  });
  const notes = segments.flatMap(({ reason }, at) => (reason ? `第 ${at + 1} 段：${reason}` : []));
  return { shots, total, strategy: "gemini", notes };
}

export function normalizeGeminiPlan(
  written: Fields[],
  question: PlanQuestion,
): { ok: true; plan: ModelPlan } | { ok: false; reason: string } {
  try {
    return { ok: true, plan: planOf(written, question) };
  } catch (error) {
    // Only a broken rule is an answer; other errors are passed on.
    if (error instanceof Rejected) return { ok: false, reason: error.message };
    throw error;
  }
}
