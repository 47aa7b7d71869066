/*
 * Takes what the model submits and turns it into a new draft or a message that says what to
 * correct. submitDraft reads the phase from the draft itself and refuses a submission that names
 * another. A plan fixes the clips and their shot numbers and empties the rows; batches then append
 * rows in order, with nextBatch deriving the next range from the rows already held; repairs
 * replace rows in place. Rows are gathered in a copy that is returned only on success, so one bad
 * row rejects the whole submission.
 */
import { isDeepStrictEqual } from "node:util";
import { parseRowTimeBounds } from "../../../common/planning/storyboard-times";
import { asText, fieldsOf, isRecord, listOf, trimmedText } from "../../../common/values";
import {
  clipOfShot,
  type PlannedClip,
  type StoryboardDraft,
  shotNumberOf,
  validateRow,
  writtenCells,
} from "./draft-rows";
import { possibleLength } from "./lengths";
import { repairRange } from "./repairs";
import { CLIP_SECONDS, EPSILON, minShotsForDuration, PRODUCT_TOLERANCE } from "./structure";

/** The tool through which a model writes a storyboard piece by piece. Nothing here changes the draft that it gets. */

export const TOOL = "draft_storyboard";
const MAX_BATCH_SHOTS = 3;
const MAX_FAST_BATCH_SHOTS = 5;
const MAX_SHOTS = 32;

export type Submission =
  { ok: true; draft: StoryboardDraft; complete?: boolean } | { ok: false; error: string };
export type DraftPhase = "plan" | "batch" | "repair";

const refuse = (error: string): Submission => ({ ok: false, error });
/**
 * possibleLength clamps to the allowed range, so a number that comes back unchanged lies within
 * it. NaN never equals itself and fails too.
 */
const isFilmLength = (seconds: unknown): seconds is number =>
  typeof seconds === "number" && seconds === possibleLength(seconds);
const isText = (value: unknown, most: number): value is string =>
  typeof value === "string" && value.trim() !== "" && value.length <= most;
const same = (one: number, other: number) => Math.abs(one - other) < EPSILON;
export const fastClipLimit = (duration: number) => Math.max(2, Math.ceil(duration / 10));

/**
 * "30秒" gives 30, and a time such as "15–30s" gives its end, 30. Text in neither form becomes NaN,
 * which the later range checks refuse.
 */
const FIGURE = /^\s*(\d+(?:\.\d+)?)\s*(?:s|秒|镜)?\s*$/i;
/** Models write numbers as texts, and the end of a clip as its whole time. */
const figureIn = (value: unknown): unknown =>
  typeof value === "string" ? Number(FIGURE.exec(value)?.[1] ?? parseRowTimeBounds(value)?.end) : value;

const YES = /^\s*(?:true|yes|1|是|有|含产品)\s*$/i;
const NO = /^\s*(?:false|no|0|否|无|无产品|null)\s*$/i;
/**
 * A value not recognized passes through unchanged, and the boolean check in submitPlan judges it.
 */
const choiceIn = (value: unknown): unknown => {
  const text = asText(value);
  return YES.test(text) || (NO.test(text) ? false : value);
};

/** What was meant as one text may come as a list, or by its parts. */
function wordsIn(value: unknown): unknown {
  // Works inwards through nested values: { a: "x", b: ["y", "z"] } becomes "a：x；b：y；z". A bare
  // number or null is returned as it is and then fails isText.
  if (Array.isArray(value)) return value.map(wordsIn).join("；");
  if (!isRecord(value)) return value;
  return Object.entries(value)
    .map(([name, part]) => `${name}：${wordsIn(part)}`)
    .join("；");
}

function submitPlan(draft: StoryboardDraft, given: Record<string, unknown>): Submission {
  const [title, continuity] = [wordsIn(given.title), wordsIn(given.continuity)];
  const duration = figureIn(given.duration);
  if (!isText(title, 120) || !isText(continuity, 650))
    return refuse("请提供不超过 120 字的分镜标题，以及不超过 650 字的人物、道具、场景连续性。");
  if (!isFilmLength(duration) || (draft.duration > 0 && !same(duration, draft.duration))) {
    return refuse(
      draft.duration > 0 ? `全片必须恰好 ${draft.duration} 秒。` : "请设定 15–90 秒的明确全片时长。",
    );
  }
  const { lengths = [] } = draft;
  if (lengths.length > 0 && !lengths.some((length) => same(duration, length)))
    return refuse(`全片时长请从用户说过的 ${lengths.join("、")} 秒里选。`);
  const wanted = listOf(given.clips)
    .map(fieldsOf)
    .map(({ end, shots, beat, product }) => ({
      end: figureIn(end),
      shots: figureIn(Array.isArray(shots) ? shots.length : shots),
      beat: wordsIn(beat),
      product: choiceIn(product),
    }));
  // Outside fast mode the limit is how many clips of 4 s fit, so 30 s allow 7; in fast mode they
  // allow 3.
  const limit = draft.fastMode ? fastClipLimit(duration) : Math.floor(duration / 4);
  if (draft.fastMode && wanted.length > limit) {
    const low = Math.max(2, Math.ceil(duration / 15));
    return refuse(
      `极速短剧 ${duration}s 最多规划 ${limit} 个 Clip（推荐 ${low}–${limit} 段，每段 10–15 秒，30s 优先 2 段 15s+15s），请合并过碎分段以减少切段与出片耗时。`,
    );
  }
  if (wanted.length < 2 || wanted.length > limit)
    return refuse("请列出至少两个 Clip，每个 Clip 保留 4–15 秒。");

  const clips: PlannedClip[] = [];
  for (const { end, shots, beat, product } of wanted) {
    // Start and numbers come from the clip before, so the plan can have no gap or overlap. Ends of
    // 15 and 30 with 4 and 5 shots give 0–15 s with shots 1–4, then 15–30 s with shots 5–9.
    const { end: start = 0, last = 0, clip = 0 } = clips.at(-1) ?? {};
    const isTimed =
      typeof end === "number" &&
      end - start > CLIP_SECONDS.min - EPSILON &&
      end - start < CLIP_SECONDS.max + EPSILON;
    const isCounted = typeof shots === "number" && Number.isInteger(shots) && shots >= 1 && shots <= 6;
    if (!isTimed || !isCounted || !isText(beat, 180) || typeof product !== "boolean") {
      return refuse(`Clip${clip + 1} 需要绝对结束秒数、1–6 镜、节拍和 product 布尔值。单段 4–15 秒。`);
    }
    clips.push({
      clip: clip + 1,
      start,
      end,
      first: last + 1,
      last: last + shots,
      beat: beat.trim(),
      product,
    });
  }
  const { end, last } = clips.at(-1)!;
  if (!same(end, duration) || last < minShotsForDuration(duration, { isDuanju: true }) || last > MAX_SHOTS) {
    return refuse("最后一段必须落在约定时长。请按时长补足镜数，上限 32 镜。");
  }
  const entry = clips.find(({ product }) => product);
  // Checking the first product clip is enough, because the clips run forward in time. A plan
  // without one is refused as well.
  if (!entry || entry.start < duration / 2 - PRODUCT_TOLERANCE) {
    return refuse(`请把产品首次入场安排在新 Clip 的开头，至少保留前 ${duration / 2}s 为无产品的剧情。`);
  }
  return {
    ok: true,
    draft: { ...draft, duration, title: title.trim(), continuity: continuity.trim(), clips, rows: [] },
  };
}

export interface Batch {
  clips: PlannedClip[];
  first: number;
  last: number;
  start: number;
}

/** A batch stays within its clip; in fast mode very short clips are written together. */
export function nextBatch(draft: StoryboardDraft): Batch | undefined {
  const first = draft.rows.length + 1;
  const clip = clipOfShot(draft, first);
  if (!clip) return undefined;
  // A clip's first shot starts where the plan says, a later one where the last kept row ends. NaN
  // marks a row whose time cannot be read, and submitBatch refuses to go on from it.
  const start =
    first === clip.first ? clip.start : (parseRowTimeBounds(draft.rows.at(-1)?.[0])?.end ?? Number.NaN);
  const most = first + (draft.fastMode ? MAX_FAST_BATCH_SHOTS : MAX_BATCH_SHOTS) - 1;
  const packs = draft.fastMode && first === clip.first && clip.last - clip.first < 2;
  // Only whole clips are packed. With clips of shots 1–2, 3–4 and 5–7, the first batch may reach
  // shot 5 but takes shots 1–4, since the third clip would be cut. A clip of 6 shots is not packed
  // and is written as 1–5, then 6.
  const clips = packs ? draft.clips!.filter((one) => one.first >= first && one.last <= most) : [clip];
  return { clips, first, last: Math.min(clips.at(-1)!.last, most), start };
}

export function batchShotIds(draft: StoryboardDraft): number[] {
  // With no batch left, the defaults 1 and 0 give an empty list.
  const { first = 1, last = 0 } = nextBatch(draft) ?? {};
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

function submitBatch(draft: StoryboardDraft, given: string[][]): Submission {
  const batch = nextBatch(draft);
  if (!batch) return refuse("已收齐分镜，等待整表双审或指定镜号修订。");
  const { clips, first, last } = batch;
  // The negated form also catches a NaN start, which a plain >= test would let through.
  if (!(batch.start < clips.at(-1)!.end))
    return refuse(`Clip${clips[0].clip} 的上一批时码无法接续。请保留已确认镜头并检查断点。`);
  if (given.length !== last - first + 1)
    return refuse(`这批只提交第 ${first}–${last} 镜，必须一共 ${last - first + 1} 行。`);
  const rows = [...draft.rows];
  let clock = batch.start;
  for (const cells of given) {
    const id = rows.length + 1;
    const clip = clipOfShot(draft, id)!;
    const checked = validateRow(draft, cells, id);
    if (typeof checked === "string") return refuse(checked);
    const { start, end } = checked.span;
    if (id === clip.first && !same(start, clip.start))
      return refuse(`第 ${id} 镜是 Clip${clip.clip} 首镜，必须从 ${clip.start}s 开始。`);
    // The clock holds the end of the shot before, so shots join without gaps, also across the
    // clips of a packed batch.
    if (!same(start, clock) || (id === clip.last && !same(end, clip.end))) {
      return refuse(`第 ${id} 镜应从 ${clock}s 接续，Clip${clip.clip} 最后一镜必须结束于 ${clip.end}s。`);
    }
    // A shot that reaches the clip's end too early would leave those after it no time.
    if (id < clip.last && same(end, clip.end))
      return refuse(`第 ${id} 镜之后该 Clip 还有 ${clip.last - id} 镜，请给后续镜头保留时间。`);
    rows.push(checked.row);
    clock = end;
  }
  return { ok: true, draft: { ...draft, rows }, complete: last === draft.clips!.at(-1)!.last };
}

function submitRepair(draft: StoryboardDraft, given: string[][]): Submission {
  const range = repairRange(draft);
  if (range.length === 0 || given.length !== range.length)
    return refuse(`本批只提交指定的 ${range.length} 镜：${range.join("、")}。`);
  const open = new Set(range);
  const rows = [...draft.rows];
  for (const cells of given) {
    const [label] = cells;
    const id = shotNumberOf(label);
    // Each number is removed once used, so a repeat fails just like a number outside the range. As
    // the counts already match, every requested shot is then covered.
    if (!open.delete(id)) return refuse(`只允许各提交一次指定镜号。本批可修改：${range.join("、")}`);
    // Unchanged times keep the neighbouring shots in step, which is why repairs need no clock
    // check.
    if (label !== rows[id - 1][0]) return refuse(`第 ${id} 镜请原样保留镜号和秒数，只修订内容。`);
    const checked = validateRow(draft, cells, id);
    if (typeof checked === "string") return refuse(checked);
    rows[id - 1] = checked.row;
  }
  // The comparison comes after validateRow has tidied the dialogue, so an edit that the tidying
  // undoes counts as no change.
  if (isDeepStrictEqual(rows, draft.rows)) return refuse("修订前后相同，请根据双审反馈修改对应镜头。");
  // The issues are carried over as they were, so phaseOf keeps answering "repair" until the caller
  // replaces them.
  return { ok: true, draft: { ...draft, rows }, complete: true };
}

/**
 * A missing or empty plan comes first, whatever issues there are.
 */
export function phaseOf({ clips, issues }: StoryboardDraft): DraftPhase {
  if (!clips?.length) return "plan";
  return issues?.length ? "repair" : "batch";
}

const EXPECTED: Record<DraftPhase, string> = {
  plan: "请先提交 phase: plan。",
  repair: "请仅修订双审返回的镜头，使用 phase: repair。",
  batch: "请提交宿主指定范围，使用 phase: batch。",
};

export function submitDraft(draft: StoryboardDraft, given: unknown): Submission {
  const args = fieldsOf(given);
  const phase = phaseOf(draft);
  // A missing phase is taken as the current one, and case and outer spaces do not matter.
  if (trimmedText(args.phase || phase).toLowerCase() !== phase) return refuse(EXPECTED[phase]);
  if (phase === "plan") return submitPlan(draft, args);
  // writtenCells builds a new array for each row, which matters because validateRow writes the
  // tidied dialogue into the cells it is given.
  return (phase === "repair" ? submitRepair : submitBatch)(draft, listOf(args.rows).map(writtenCells));
}
