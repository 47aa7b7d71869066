import { linesOfCell, quotedLines } from "../../../common/planning/storyboard-lines";
import {
  COUNT_FIGURE,
  QUOTED_STRETCH,
  SECONDS_FIGURE,
  SILENCE_NOTE,
} from "../../../common/planning/storyboard-times";
import { COLON, isLine } from "../../../common/prompts/turns";
import { asText, trimmedText } from "../../../common/values";
import { countCjkChars } from "../text";

/** The dialogue cell: 角色【情绪】「台词」2.8s（12字）. */

const NAME = "[\\u4e00-\\u9fa5A-Za-z0-9]{1,8}";
const APART = "(?:^|[\\s；;|｜])";
export const TAGGED_SPEAKER = new RegExp(`^(${NAME})\\s*【`);
export const COLON_SPEAKER = new RegExp(`^(${NAME})${COLON}`);
const COUNT_LABEL = /([（(]\s{0,4}(?:约\s{0,4})?)(\d{1,4})(\s{0,4}字\s{0,4}(?:[/｜|][^）)]{0,40})?[）)])/;

/** What stands around a line that has no corner quotes, in the order in which it goes. */
const NOTES = [
  new RegExp(`${APART}${NAME}\\s{0,8}【[^】]{0,48}】\\s{0,8}[：:]?`, "g"),
  /【[^】]{0,48}】/g,
  /[（(][^）)]{0,40}[）)]/g,
  /(?:^|[\s/|｜])\s{0,8}\d{1,6}(?:\.\d{1,6})?(?:字|sec|s|秒)?\s{0,8}$/i,
  SILENCE_NOTE,
  new RegExp(`(?<!\\w)${SECONDS_FIGURE}(?!\\w)`, "gi"),
  /(?:^|\s)\d{1,6}\s{0,8}字$/,
  new RegExp(`${APART}${NAME}${COLON}`, "g"),
];

const withoutNotes = (text: string) => NOTES.reduce((left, note) => left.replace(note, ""), text).trim();
const QUOTED = /[「“"][^」”"]*[」”"]/g;

export function extractSpokenLine(cell: unknown): string {
  const text = trimmedText(cell);
  if (!isLine(text)) return "";
  const quoted = [...text.matchAll(/「([^」]{1,400})」/g)].map(([, words]) => words);
  if (quoted.length > 0) return quoted.join("").trim();
  const rest = withoutNotes(text);
  return isLine(rest) ? rest : "";
}

export function extractSpeakerPrefix(cell: unknown): string {
  const text = trimmedText(cell);
  return (TAGGED_SPEAKER.exec(text) ?? COLON_SPEAKER.exec(text))?.[1] ?? "";
}

/**
 * Typed without a speaker, "门铃响" may as well tell what is heard as what somebody says, and a quotation may be what a door
 * plate reads. One that stands alone is said.
 */
export const mayBeNote = (cell: unknown) =>
  extractSpokenLine(cell) !== "" &&
  (quotedLines(cell).length === 0 || /\p{L}/u.test(withoutNotes(asText(cell).replace(QUOTED, "")))) &&
  // 林晚（小声）：… has one.
  !extractSpeakerPrefix(asText(cell).replace(/[（(][^）)]*[）)]/g, ""));

/** What stands beside the lines of a cell, but for their figures: who says them, and how. */
export const besideLines = (cell: string): string[] =>
  linesOfCell(cell)
    .reduce((text, line) => text.replace(line, " "), cell)
    .replace(SILENCE_NOTE, " ")
    .replace(new RegExp(SECONDS_FIGURE, "gi"), " ")
    .replace(new RegExp(COUNT_FIGURE, "g"), " ")
    .match(/\p{L}+/gu) ?? [];

/** Whether somebody else says the lines, or says them otherwise. Who types them by hand only leaves the tone out. */
export function isSaidAnew(before: string, after: string): boolean {
  const known = besideLines(before);
  let at = -1;
  return besideLines(after).some((word) => {
    at = known.indexOf(word, at + 1);
    return at < 0;
  });
}

export const countSpokenChineseChars = (cell: unknown) => countCjkChars(extractSpokenLine(cell));

export function parseClaimedCharCount(cell: unknown): number | null {
  const label = COUNT_LABEL.exec(asText(cell).replace(QUOTED_STRETCH, " "));
  return label && Number(label[2]);
}

export const countInternalDialoguePauses = (line: string) =>
  Math.max(
    0,
    line.split(/[，,、；;：:…—。.！!？?]+/).filter((piece) => /[\p{L}\p{N}]/u.test(piece)).length - 1,
  );

/** Models count badly; the label is put right instead of being sent back. */
export function normalizeDraftDialogueCount(cell: string): string {
  const count = countSpokenChineseChars(cell);
  const end = Math.max(...["」", "”", '"'].map((mark) => cell.lastIndexOf(mark))) + 1;
  if (count === 0 || end === 0) return cell;
  return (
    cell.slice(0, end) +
    cell.slice(end).replace(COUNT_LABEL, (_, before, _number, after) => before + count + after)
  );
}
