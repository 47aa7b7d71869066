/*
 * Reads lengths and time ranges, in seconds, out of loosely written table cells. The patterns
 * share the same number, unit and clock pieces. A cell's range becomes a pair of bounds, then a
 * single length, and resolveRowDurations weighs that against the stated and the spoken seconds. A
 * length that fails is NaN, which is falsy, so the readers can be chained with ||.
 */
import { asText, trimmedText } from "../values";

/** How the cells of a storyboard tell time, in seconds. What cannot be read is NaN or null. */

const NUMBER = "\\d{1,6}(?:\\.\\d{1,6})?";
const UNIT = "(?:sec|s|秒)";
/**
 * The clock form stands first, or the end of 0:05-0:10 would be read as 0.
 */
const TOKEN = `(\\d{1,2}(?::\\d{2}){1,2}(?:\\.\\d{1,6})?|${NUMBER})`;
const RANGE_SIGN = /[-–—~到至]/;
const RANGE = new RegExp(`${TOKEN}${UNIT}?\\s{0,8}${RANGE_SIGN.source}\\s{0,8}${TOKEN}`, "i");
/**
 * Taken off before a range is read, or "Shot 2 - 0-3s" would run from 2 to 0.
 */
const SHOT_LABEL = /^(?:(?:shot|clip)\s*\d+|s\d+|第?\s*\d+\s*镜)[\s·:：|｜-]*/i;

/** 12字: how many signs a line has. */
export const COUNT_FIGURE = "约?\\s*\\d+\\s*字";
export const SECONDS_FIGURE = `${NUMBER}\\s{0,8}${UNIT}`;
export const SILENCE_NOTE = new RegExp(`\\+\\s{0,8}${SECONDS_FIGURE}\\s{0,8}(?:静默|缓冲)?`, "gi");
const SPOKEN_SECONDS = new RegExp(`(${NUMBER})\\s{0,8}${UNIT}(?!\\s*静默)`, "i");
export const QUOTED_STRETCH = /「[^」]{0,400}」|[“"][^”"]{0,400}[”"]/g;

const asLength = (seconds: number) => (seconds > 0 && seconds <= 60 ? seconds : Number.NaN);

export function parseTimeTokenToSec(token: unknown): number {
  const text = trimmedText(token);
  if (!text) return Number.NaN;
  if (!text.includes(":")) return Number(text.replace(/[^\d.]/g, ""));
  const parts = text.split(":").map(Number);
  // 1:02:03 folds to (1 × 60 + 2) × 60 + 3 = 3723.
  return parts.length > 3 ? Number.NaN : parts.reduce((sum, part) => sum * 60 + part);
}

export interface Span {
  start: number;
  end: number;
}

export function parseRowTimeBounds(cell: unknown): Span | null {
  const range = RANGE.exec(trimmedText(cell).replace(SHOT_LABEL, ""));
  return range && { start: parseTimeTokenToSec(range[1]), end: parseTimeTokenToSec(range[2]) };
}

export function parseRowSeconds(secondsCell: unknown, rangeCell: unknown = ""): number {
  const stated = asLength(Number(new RegExp(NUMBER).exec(asText(secondsCell))?.[0]));
  if (stated) return stated;
  // "3 s - 6 s" misses RANGE because of the blank before its unit; the split halves still give 3
  // and 6.
  const [from, to] = trimmedText(rangeCell).replace(SHOT_LABEL, "").split(RANGE_SIGN);
  const { start, end } = parseRowTimeBounds(rangeCell) ?? {
    start: parseTimeTokenToSec(from),
    end: parseTimeTokenToSec(to),
  };
  // Or 6.5 − 3.8 would be a hair under 2.7.
  return end > start ? Number((end - start).toFixed(6)) : Number.NaN;
}

function parseLineDurationSeconds(cell: unknown): number {
  // 「只要3秒」（4秒）+1秒静默 gives 4: seconds that are spoken of or silent do not count.
  const notes = asText(cell).replace(QUOTED_STRETCH, " ").replace(SILENCE_NOTE, " ");
  return asLength(Number(SPOKEN_SECONDS.exec(notes)?.[1]));
}

export function resolveRowDurations({ rangeText = "", secCellText = "", lineText = "", isDuanju = false }) {
  const range = parseRowSeconds("", rangeText);
  const cell = parseRowSeconds(secCellText);
  const spoken = parseLineDurationSeconds(lineText);
  // With a range of 0-4s and a cell of 5, isDuanju gives 4, otherwise 5.
  const sec = isDuanju ? range || cell || spoken : cell || range;
  return { sec, speechSec: spoken || sec };
}
