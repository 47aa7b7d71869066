/*
 * Reads the rows and headings that a model or the canvas gave as plain texts, finds the column for
 * a role, and draws the spoken lines from it. Those lines then serve two comparisons: whether a
 * line of a prompt comes from the storyboard, and whether a table is still the one seen before.
 * Headings decide first; where they say nothing, the place or the look of the cells does. A column
 * index of -1 means not found. Nothing is remembered between calls.
 */
import { normalizeDialogueForMatch } from "../../../common/planning/storyboard-lines";
import { extractRowClipNumber } from "../../../common/planning/storyboard-rows";
import { isLine } from "../../../common/prompts/turns";
import { asText, listOf, trimmedText } from "../../../common/values";
import { normalizeTableRows } from "../../agent/tools/table-rows";
import { cellsOf, hashPromptText } from "../text";
import { showsProduct } from "../words";
import { COLON_SPEAKER, extractSpokenLine, TAGGED_SPEAKER } from "./lines";

/** The storyboard: one row a shot. */

export const COLUMNS = [
  "镜号 / 时间",
  "节拍属性",
  "运镜转场与画面动作",
  "角色【情绪】台词与秒数",
  "落地卖点与戏剧功能",
];

export interface Table {
  columns: string[];
  /**
   * A cell belongs to the heading with the same index. Short rows are not padded, so a reader must
   * expect an undefined cell.
   */
  rows: string[][];
}
/** As a model or the canvas gave it. */
export interface GivenTable {
  title?: unknown;
  columns?: unknown;
  rows?: unknown;
}
export interface StoryboardSnapshot extends Table {
  node_id: string;
  title: string;
}

export const STORYBOARD_TITLE = "逐镜分镜表";
/** A list of the props of each shot (分镜道具) is no storyboard. */
const STORYBOARD_TITLE_RE = /分镜(?:剧本|脚本|表)?(?![\u4e00-\u9fa5])|storyboard/i;
/** By its title, or by what it tells: also other tables number the shots. */
export const isStoryboardTable = ({ title, columns }: GivenTable) =>
  STORYBOARD_TITLE_RE.test(asText(title)) ||
  [ACTION_COLUMN, DIALOGUE_COLUMN].every((role) => findColumnIndex(cellsOf(columns), role) >= 0);

/**
 * A row that is no list becomes a row of one cell.
 */
export const tableOf = ({ columns, rows }: GivenTable): Table => ({
  columns: cellsOf(columns),
  // An empty cell holds its place, and a figure is a text like any other.
  rows: listOf(rows).map((row) => (Array.isArray(row) ? cellsOf(row) : [asText(row)])),
});

/** The drama's name, which also names the group of its clips. */
export const filmTitleOf = (title: string) => title.replace(/^分镜剧本\s*[·:：]\s*/, "").trim();

export const DIALOGUE_COLUMN = [/台词|对白|原声/];
/**
 * Anchored names go first, so 秒数 wins over a longer heading. 角色【情绪】台词与秒数 fits none of these and is
 * not taken for a length.
 */
export const SECONDS_COLUMN = [/^单镜秒数$/, /^(?:秒数|时长)$/, /单镜.*(?:秒数|时长)/];
export const RANGE_COLUMN = [/时间段|起止/, /时间/];
/**
 * The lookahead keeps 情绪 in 角色【情绪】台词与秒数 from claiming the dialogue column as the action.
 */
export const ACTION_COLUMN = [/画面|动作|表演/, /情绪(?!.*台词)/];

/**
 * The order of the patterns counts before the order of the columns. For 时间, 起止 the RANGE_COLUMN
 * patterns give 1, since the first pattern hits there, though the second would hit 0.
 */
export function findColumnIndex(columns: readonly string[], patterns: readonly RegExp[]): number {
  const indexes = patterns.map((pattern) => columns.findIndex((name) => pattern.test(name.trim())));
  return indexes.find((index) => index >= 0) ?? -1;
}

/**
 * From 0 to 6 for one cell: corner quotes weigh as much as both speaker forms together.
 */
const spokenScore = (cell: string) =>
  (/「[^」]{1,400}」/.test(cell) ? 3 : 0) +
  (TAGGED_SPEAKER.test(cell) ? 2 : 0) +
  (COLON_SPEAKER.test(cell) ? 1 : 0);

/**
 * A heading wins. Otherwise each column of the first row sums its scores over all rows and the
 * highest is taken, the leftmost on a tie: 0, 3, 6, 6 gives 2. With no sign of speech, index 3 is
 * assumed, where COLUMNS has the dialogue.
 */
export function inferDialogueColIdx(columns: readonly string[], rows: readonly string[][]): number {
  const named = findColumnIndex(columns, DIALOGUE_COLUMN);
  if (named >= 0 || rows.length === 0) return named;
  const scores = rows[0].map((_, index) =>
    rows.reduce((sum, row) => sum + spokenScore(trimmedText(row[index])), 0),
  );
  const best = Math.max(0, ...scores);
  if (best > 0) return scores.indexOf(best);
  return rows[0].length >= 4 ? 3 : -1;
}

/** Undefined when the storyboard has no such clip. */
export function clipShowsProduct(table: Table | null, clip: number): boolean | undefined {
  // The beat is read by its place, the second cell, not by its heading. A missing table and a clip
  // of 0 or less both end as undefined.
  const own = table?.rows.filter((row) => extractRowClipNumber(row) === clip) ?? [];
  return clip > 0 && own.length > 0 ? own.some(([, beat = ""]) => showsProduct(beat)) : undefined;
}

/**
 * The last row is a tail in every case. Another row is one only if it and the next both have a
 * clip number above 0 and these differ: clips 1, 1, 2 give false, true, true, but 1, 0, 2 give
 * false, false, true.
 */
export function detectClipTailRowFlags(rows: readonly string[][]): boolean[] {
  const clips = rows.map(extractRowClipNumber);
  return clips.map((clip, index) => {
    const next = clips[index + 1];
    return next === undefined || (clip > 0 && next > 0 && clip !== next);
  });
}

export interface StoryboardLine {
  raw: string;
  /**
   * Cut after normalizing the whole line, so it need not end where raw ends.
   */
  norm: string;
}
const LINE_CHARS = 80;
const SHORTEST_LINE = 4;
const MOST_LINES = 64;

export function extractStoryboardDialoguesFromTable(table: GivenTable): StoryboardLine[] {
  const rows = listOf(table.rows).filter(Array.isArray);
  const named = findColumnIndex(cellsOf(table.columns), DIALOGUE_COLUMN);
  // Only the place is used as a fallback here; the cells are not scored as in inferDialogueColIdx.
  const column = named < 0 && rows[0]?.length >= 4 ? 3 : named;
  return rows
    .map((row) => extractSpokenLine(row[column]))
    .map((raw) => ({
      raw: raw.slice(0, LINE_CHARS),
      norm: normalizeDialogueForMatch(raw).slice(0, LINE_CHARS),
    }))
    .filter(({ norm }) => norm.length >= SHORTEST_LINE)
    .slice(0, MOST_LINES);
}

/** A line may have lost a few words on its way into a prompt. */
export function dialogueMatchesStoryboard(line: string, lines: readonly StoryboardLine[]): boolean {
  const norm = normalizeDialogueForMatch(line);
  // The space keeps the end of one line and the start of the next from forming a pair.
  const corpus = lines.map((one) => one.norm).join(" ");
  // With too short a line or no storyboard lines there is nothing to judge, which counts as a
  // match.
  if (norm.length < SHORTEST_LINE || lines.length === 0 || corpus.includes(norm)) return true;
  // Neighbouring characters: a line of five gives four pairs, and two of them must occur in the
  // corpus. A line of exactly four has to be found whole.
  const pairs = [...norm.slice(1)].map((char, index) => norm[index] + char);
  return (
    norm.length > SHORTEST_LINE && pairs.filter((pair) => corpus.includes(pair)).length * 2 >= pairs.length
  );
}

/** By which a table is known again as the one that was audited. */
export interface DialogueSnapshot {
  count: number;
  totalRows: number;
  norms: string[];
  hash: string;
}

export function extractNormalizedDialogueRows(given: unknown, columns?: unknown): DialogueSnapshot {
  // An empty list passes as it is, since every holds for it.
  const listed = listOf(given).every(Array.isArray) ? given : normalizeTableRows(columns, given).rows;
  const table = tableOf({ columns, rows: listed });
  const column = inferDialogueColIdx(table.columns, table.rows);
  const norms = table.rows
    .map((row) => normalizeDialogueForMatch(row[column]).slice(0, LINE_CHARS))
    .filter(Boolean);
  // The count leaves out rows without speech, so it can be below totalRows. Without any speech the
  // hash is empty.
  return { count: norms.length, totalRows: table.rows.length, norms, hash: hashPromptText(norms.join("|")) };
}

export function dialogueSnapshotMatches(current?: DialogueSnapshot, stored?: DialogueSnapshot): boolean {
  if (!current || !stored) return false;
  // An empty hash proves nothing, so tables without speech go on to the checks below, where they
  // match through a longest of 0.
  if (current.hash && current.hash === stored.hash) return true;
  // Either number being close is enough to go on to the lines themselves.
  if (Math.abs(current.totalRows - stored.totalRows) > 1 && Math.abs(current.count - stored.count) > 1)
    return false;
  const longest = Math.max(current.norms.length, stored.norms.length);
  const alike = (one: string, other: string) =>
    one === other ||
    (Math.min(one.length, other.length) >= SHORTEST_LINE && (one.includes(other) || other.includes(one)));
  // One stored line may answer for several current ones. Measured against the longer list, 7
  // matches of 10 are enough and 6 are not.
  const matched = current.norms.filter((norm) => stored.norms.some((other) => alike(norm, other)));
  return longest === 0 || matched.length / longest >= 0.7;
}

/** Whether somebody speaks in a table that describes a reference video. */
export const isRefRecTableDialogueText = (rows: unknown) =>
  listOf(rows)
    .flatMap(cellsOf)
    .filter(isLine)
    .some(
      (cell) =>
        /[“"「][^”"」\n]{4,400}[”"」]/.test(cell) && /[说问答：:]|口播|台词|店长|顾客|主角|旁白/.test(cell),
    );
