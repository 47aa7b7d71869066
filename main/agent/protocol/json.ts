import { objectsIn, parseLeniently } from "../../../common/lenient-json";
import { type Fields, isRecord } from "../../../common/values";

export function parseObject(text: string): Fields | null {
  const value = parseLeniently(text);
  return isRecord(value) ? value : null;
}

const CALL_FIELD = /\b(?:tools?|tool_calls|function|arguments|args)["“”'‘’]?\s*[:：]\s*["“”'‘’{[]/;
const TOOL_NAME = /\btool["“”'‘’]?\s*[:：]\s*["“”'‘’]\w/g;

/** At least how many calls stand in what cannot be read. */
const callsWritten = (text: string) =>
  CALL_FIELD.test(text) ? Math.max(1, text.match(TOOL_NAME)?.length ?? 0) : 0;

/** The objects of a text, each with the number of its calls that cannot be read. */
export const piecesOf = (text: string) =>
  objectsIn(text).map((piece) => ({
    ...piece,
    unread: piece.value === undefined ? callsWritten(text.slice(piece.start, piece.end)) : 0,
  }));

/** Without a byte-order mark and without the markers of code fences. */
export const stripFences = (text: string) =>
  text
    .replace(/^\uFEFF/, "")
    .replace(/```[a-z]*\s*/gi, "")
    .trim();
