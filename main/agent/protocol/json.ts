import { asText, type Fields, isRecord } from "../../../common/values";

/** Longer pieces are never parsed. */
const MAX_ENVELOPE_CHARS = 64_000;

const ESCAPES: Record<string, string> = { "\n": "\\n", "\r": "\\r", "\t": "\\t" };

/** Raw line breaks in strings and trailing commas, which models like to leave. What stands in strings stays. */
const repaired = (text: string) =>
  text.replace(/"(?:[^"\\]|\\[\s\S])*"|,(?=\s*[}\]])/g, (token) =>
    token === "," ? "" : token.replace(/[\n\r\t]/g, (character) => ESCAPES[character]),
  );

/** Any JSON value; undefined when the text is none, even after repairs. */
export function parseLeniently(text: string): unknown {
  if (!text || text.length > MAX_ENVELOPE_CHARS) return undefined;
  for (const attempt of [() => text, () => repaired(text)]) {
    try {
      return JSON.parse(attempt());
    } catch {}
  }
  return undefined;
}

export function parseObject(text: string): Fields | null {
  const value = parseLeniently(text);
  return isRecord(value) ? value : null;
}

/** Without a byte-order mark and without the markers of code fences. */
const stripFences = (text: unknown) =>
  asText(text)
    .replace(/^\uFEFF/, "")
    .replace(/```[a-z]*\s*/gi, "")
    .trim();

/**
 * Where each bracket is closed, by where it opens; brackets in strings do not count. A text may quote an envelope, so
 * what is a string to one reader is none to another: both ways to read it are followed at once.
 */
function closings(text: string, open: string, close: string): Map<number, number> {
  const ends = new Map<number, number>();
  const waiting: [number[], number[]] = [[], []];
  let quotes: 0 | 1 = 0;
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index];
    if (character === "\\") index += 1;
    else if (character === '"') quotes = quotes ? 0 : 1;
    else if (character === open) waiting[quotes].push(index);
    else if (character === close) {
      const start = waiting[quotes].pop();
      if (start !== undefined) ends.set(start, index + 1);
    }
  }
  return ends;
}

export interface FoundObject {
  value: Fields;
  start: number;
  end: number;
}

const TEXT_FIELDS = ["tool", "name", "kind", "type", "reply", "message"];
const LIST_FIELDS = ["tools", "tool_calls", "canvas_actions"];

const isEnvelope = (value: Fields) =>
  TEXT_FIELDS.some((field) => typeof value[field] === "string") ||
  LIST_FIELDS.some((field) => Array.isArray(value[field]));

const piecesOf = (text: string) => [...closings(text, "{", "}")].sort(([one], [other]) => one - other);

/** The first object with an envelope's fields, wherever it stands; else the first object that parses. */
function findObject(text: string): FoundObject | null {
  let first: FoundObject | null = null;
  for (const [start, end] of piecesOf(text)) {
    const value = parseObject(text.slice(start, end));
    if (!value) continue;
    if (isEnvelope(value)) return { value, start, end };
    first ??= { value, start, end };
  }
  return first;
}

/** All objects that parse, none of them inside another. */
export function objectsIn(text: string): Fields[] {
  const found: Fields[] = [];
  let after = 0;
  for (const [start, end] of piecesOf(text)) {
    const value = start >= after && parseObject(text.slice(start, end));
    if (!value) continue;
    found.push(value);
    after = end;
  }
  return found;
}

export function isInsideObject(text: string, index: number): boolean {
  const found = findObject(text);
  return !!found && found.start < index && index < found.end;
}

/** Quoted code has fences of its own, so a text is read as it stands before all of them are taken away. */
export const readObject = (text: string): Fields | null =>
  (findObject(text) ?? findObject(stripFences(text)))?.value ?? null;

/** The list with which the text begins. */
export function openingList(text: string): unknown[] {
  const end = closings(text, "[", "]").get(0);
  const value = end && parseLeniently(text.slice(0, end));
  return Array.isArray(value) ? value : [];
}
