import { asText, isRecord } from "../values";

/* The words of a transcript, and the text that they make. */

export interface TimedWord {
  start: number;
  end: number;
  word: string;
}

/** The words that last, in the order in which they begin. */
export function normalizeWords(words: unknown): TimedWord[] {
  return (Array.isArray(words) ? words : [])
    .filter(isRecord)
    .map(({ start, end, word }) => ({ start: Number(start), end: Number(end), word: asText(word) }))
    .filter(({ start, end }) => Number.isFinite(start) && Number.isFinite(end) && end > start)
    .sort((a, b) => a.start - b.start);
}

const UNSPACED = ["Han", "Hiragana", "Katakana", "Thai", "Lao", "Khmer", "Myanmar"];
const LETTER = `(?![${UNSPACED.map((script) => `\\p{scx=${script}}`).join("")}])\\p{L}`;
const ENDS_IN_WORD = new RegExp(`${LETTER}\\p{M}*[,.!?;:]*$`, "u");
const ENDS_IN_NUMBER = /\d[,.!?;:%]*$/;
const OPENS_WITH_LETTER = new RegExp(`^${LETTER}`, "u");

function needsBlank(left: string, right: string): boolean {
  const tail = left.slice(-8);
  if (OPENS_WITH_LETTER.test(right)) return ENDS_IN_WORD.test(tail) || ENDS_IN_NUMBER.test(tail);
  return /^\d/.test(right) && ENDS_IN_WORD.test(tail);
}

/** Chinese runs on; the words of a script that is written with blanks get theirs back. */
export const joinSpeech = (pieces: string[]): string =>
  pieces.reduce((text, piece) => text + (needsBlank(text, piece) ? " " : "") + piece, "");

/** A word belongs to the stretch that holds its middle, so neighbours neither share nor lose one. */
export function textBetween(words: TimedWord[], start: number, end: number): string {
  const inside = words.filter((word) => {
    const middle = (word.start + word.end) / 2;
    return middle >= start && middle < end;
  });
  return joinSpeech(inside.map(({ word }) => word)).trim();
}
