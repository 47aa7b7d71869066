/*
 * Decides whether a table may stand as a storyboard and words the reasons when it may not.
 * problemsOf goes from the shape of the rows to times, clips, empty cells, number of shots, camera
 * work and claims, and stops early only when the number of cells is wrong. storyboardTableProblems
 * returns all messages, validateStoryboardTableArgs the first one, so the order of the checks
 * decides what a caller is told. The limits and predicates are exported because the repairs count
 * by the same measure.
 */
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { parseRowTimeBounds, type Span } from "../../../common/planning/storyboard-times";
import { falseClaim } from "../efficacy";
import { distinct, roundTo } from "../text";
import {
  CLOSE_COVERAGE_RE,
  FACE_CUTAWAY_RE,
  HAND_MACRO_RE,
  MICRO_EXPR_CUE_RE,
  PLAIN_MEDIUM_RE,
  STRONG_CUT_RE,
  showsProduct,
} from "../words";
import { readShots } from "./shots";
import { COLUMNS, type GivenTable, isStoryboardTable, type Table, tableOf } from "./table";

export const CLIP_SECONDS = { min: 4, max: 15 };
/** The product may come this much before the half. */
export const PRODUCT_TOLERANCE = 0.05;
/** Two times that differ by less are the same. */
export const EPSILON = 0.0001;
export const LEAST_CLOSE_SHOTS = 2;
/**
 * Rounded down: of 8 shots 3 may be plain.
 */
export const mostPlainShots = (shots: number) => Math.floor(shots * 0.45);
/**
 * Six faces need 3 with an expression. The floor of 2 can exceed the number of faces, so the check
 * below caps it.
 */
export const leastMicroShots = (faces: number) => Math.max(2, Math.floor(faces / 2));

/**
 * A picture counts as showing a face unless it is a close view of hands without a cut to a face;
 * one that matches neither pattern counts too.
 */
export const showsFace = (action: string) =>
  action.trim() !== "" && (!HAND_MACRO_RE.test(action) || FACE_CUTAWAY_RE.test(action));
export const isPlainMedium = (action: string) => PLAIN_MEDIUM_RE.test(action) && !STRONG_CUT_RE.test(action);

export interface Family {
  isDuanju?: boolean;
  isRiju?: boolean;
  isShitidian?: boolean;
  directMode?: boolean;
  /** All that the user has said of the film. */
  said?: string;
}

export function minShotsForDuration(
  seconds: number,
  { isDuanju, isRiju, isShitidian, directMode }: Family = {},
): number {
  // Takes the first step that the length reaches, so steps must run from long to short. A duanju
  // of 30s passes over 80 and 50, stops at 24 and needs 7 shots.
  const from = (least: number, ...steps: [number, number][]) =>
    steps.find(([start]) => seconds >= start)?.[1] ?? least;
  if (isDuanju) return from(2, [80, 18], [50, 12], [24, 7], [12, 5]);
  if (isRiju)
    return Math.min(
      Math.max(1, Math.floor(seconds / 4)),
      from(1, [96, 12], [66, 9], [39, 7], [21, 5], [11, 2]),
    );
  if (isShitidian) return from(1, [21, 6], [11, 5], [4, 3]);
  // Shorter films in direct mode fall through to the general steps.
  if (directMode && seconds >= 21) return 6;
  return from(1, [96, 24], [66, 18], [39, 12], [21, 8], [11, 5], [4, 3]);
}

function* timeProblems(rows: string[][]): Generator<string> {
  const spans = rows.map(([cell]) => parseRowTimeBounds(cell));
  // An end that is not after its start counts as unreadable. The generator then stops, since all
  // that follows reckons with complete times.
  const unreadable = spans.findIndex((span) => !span || span.end <= span.start);
  if (unreadable >= 0) {
    yield `拦截（时码）：第 ${unreadable + 1} 镜没有可读的起止时间，请写成「Shot ${unreadable + 1}｜起秒–止秒s」。`;
    return;
  }
  const times = spans as Span[];
  for (const [index, { start }] of times.entries()) {
    // The first shot must begin at 0. Later ones are held against the end of the shot before, so a
    // single gap is reported once and does not carry on down the table.
    const expected = times[index - 1]?.end ?? 0;
    if (Math.abs(start - expected) >= EPSILON)
      yield `拦截（时码）：第 ${index + 1} 镜从 ${start}s 开始，时间线不连续，请从 ${expected}s 接续。`;
  }
  const clips = rows.map(extractRowClipNumber);
  if (clips.includes(0))
    yield `拦截（Clip 拆分）：第 ${clips.indexOf(0) + 1} 镜没有写所属分段，请把节拍属性写成「Clip1｜节拍｜含产品/无产品」。`;
  // A clip number of 0 means that none is written; it is reported above and makes no clip here.
  for (const clip of distinct(clips).filter(Boolean)) {
    const [first, last] = [clips.indexOf(clip), clips.lastIndexOf(clip)];
    // Measured from the first row with this number to the last, whatever lies between. A number
    // that turns up again further down therefore stretches its clip, as when shot 5 is marked
    // Clip1. Rounding keeps noise in the fractions from breaking the limit of 15.
    const length = roundTo(times[last].end - times[first].start, 3);
    if (length >= CLIP_SECONDS.min && length <= CLIP_SECONDS.max) continue;
    yield `拦截（Clip 拆分）：第 ${first + 1}–${last + 1} 镜组成的 Clip${clip} 长 ${length}s，必须把每段控制在 4–15 秒。`;
  }
  const half = times.at(-1)!.end / 2;
  const entry = rows.findIndex((row) => showsProduct(row[1]));
  // In a film of 30s the product may enter from 14.95s. A table without a product has no entry and
  // passes.
  if (entry >= 0 && times[entry].start < half - PRODUCT_TOLERANCE) {
    yield `拦截（产品提前入场）：第 ${entry + 1} 镜在 ${times[entry].start}s 就出现产品，请把产品首次入场安排到 ${half}s 之后。`;
  }
}

/** A shot without a line is silent, and the first two cells were looked at for their times and clips. */
function* emptyCells(rows: string[][]): Generator<string> {
  for (const [index, row] of rows.entries())
    for (const column of [2, 4])
      if (!row[column].trim())
        yield `拦截（空格）：第 ${index + 1} 镜的「${COLUMNS[column]}」是空的，请补上。`;
}

/** These name no shot; the repairs find theirs by the very words. */
function* cameraProblems(actions: string[]): Generator<string> {
  const close = actions.filter((action) => CLOSE_COVERAGE_RE.test(action)).length;
  // The cap by the number of shots lets a table of one shot pass with one close view.
  if (close < Math.min(LEAST_CLOSE_SHOTS, actions.length)) {
    yield `拦截（缺少正反打/特写覆盖 A13）：全片仅标出 ${close} 镜正反打/过肩/单人特写，请至少写明 ${LEAST_CLOSE_SHOTS} 镜。`;
  }
  const plain = actions.filter(isPlainMedium).length;
  if (plain > mostPlainShots(actions.length)) {
    yield `拦截（红果景别失衡 A13）：${actions.length} 镜里有 ${plain} 镜是平淡中景/中近景，请改用单人特写、过肩正反打或微距，把中景压到 45% 以内。`;
  }
  const faces = actions.filter(showsFace);
  const acted = faces.filter((action) => MICRO_EXPR_CUE_RE.test(action)).length;
  if (acted < Math.min(faces.length, leastMicroShots(faces.length))) {
    yield `拦截（微表情）：露脸镜头的微表情描写不足（${acted} / ${faces.length}），请在至少一半露脸镜头里写出眉、眼、嘴角或咬肌的具体反应。`;
  }
}

function* problemsOf(table: Table, family: Family, checkDialogue: boolean): Generator<string> {
  const { rows } = table;
  // Must come first: the checks on cells below read the fifth cell of a row and would throw if it
  // were missing.
  if (family.isDuanju && rows.some((row) => row.length !== COLUMNS.length)) {
    yield `拦截（表头）：分镜表不是五列，请按「${COLUMNS.join("、")}」重写。`;
    return;
  }
  if (family.isDuanju) {
    yield* timeProblems(rows);
    yield* emptyCells(rows);
  }
  const shots = readShots(table, family.isDuanju);
  // There is a first shot because storyboardTableProblems turns away tables without rows.
  const seconds = roundTo(shots[0].totalSec, 1);
  const least = minShotsForDuration(seconds, family);
  if (rows.length < least)
    yield `拦截（镜数不足）：${seconds}s 的成片只有 ${rows.length} 镜，请补足到至少 ${least} 镜。`;
  if (family.isDuanju) yield* cameraProblems(shots.map(({ actionText }) => actionText));
  // Claims are weighed against what the user said of the product; a caller that turns
  // checkDialogue off skips this step alone.
  for (const { shotNo, actionText, lineText } of checkDialogue ? shots : []) {
    const claim = falseClaim(`${lineText} ${actionText}`, family.said);
    if (claim)
      yield `拦截（伪功效）：第 ${shotNo} 镜出现「${claim.matched}」——${claim.reason}，请按商品真实物理能力改写。`;
  }
}

export function storyboardTableProblems(
  table: Table,
  { checkDialogue = true, ...family }: Family & { checkDialogue?: boolean },
) {
  return table.rows.length === 0
    ? []
    : [...problemsOf(table, family, checkDialogue)].map((error) => ({ error }));
}

/** Why a table may not be written; empty when it may. Tables that are no storyboard always may. */
export const validateStoryboardTableArgs = (args: GivenTable, family: Family): string =>
  isStoryboardTable(args) ? (storyboardTableProblems(tableOf(args), family)[0]?.error ?? "") : "";
