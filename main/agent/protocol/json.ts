import { asText, isRecord } from "../../../common/values";

/** Longer pieces are never parsed. */
export const MAX_ENVELOPE_CHARS = 64_000;

const ESCAPES: Record<string, string> = { "\n": "\\n", "\r": "\\r", "\t": "\\t" };

/** Raw line breaks in strings and trailing commas, which models like to leave. What stands in strings stays. */
const repaired = (text: string) =>
  text.replace(/"(?:[^"\\]|\\[\s\S])*"|,(?=\s*[}\]])/g, (token) =>
    token === "," ? "" : token.replace(/[\n\r\t]/g, (character) => ESCAPES[character]),
  );

/** Any JSON value; undefined when the text is none, even after repairs. */
export function parseLeniently(text: string): any {
  if (!text || text.length > MAX_ENVELOPE_CHARS) return undefined;
  for (const attempt of [() => text, () => repaired(text)]) {
    try {
      return JSON.parse(attempt());
    } catch {}
  }
  return undefined;
}

export function parseObject(text: string): Record<string, any> | null {
  const value = parseLeniently(text);
  return isRecord(value) ? value : null;
}

/** Without a byte-order mark and without the markers of code fences. */
export const stripFences = (text: unknown) =>
  asText(text)
    .replace(/^\uFEFF/, "")
    .replace(/```[a-z]*\s*/gi, "")
    .trim();

const BRACKETS = { "{": /["\\{}]/g, "[": /["\\[\]]/g };

/** Where the bracket that opens at `start` is closed; 0 when it is not, or too far away to be parsed. */
function closingOf(text: string, start: number): number {
  const open = text[start] as keyof typeof BRACKETS;
  const marks = BRACKETS[open];
  let depth = 0;
  let inString = false;
  marks.lastIndex = start;
  for (let match = marks.exec(text); match; match = marks.exec(text)) {
    if (match.index - start >= MAX_ENVELOPE_CHARS) return 0;
    const [mark] = match;
    if (mark === "\\") marks.lastIndex += 1;
    else if (mark === '"') inString = !inString;
    else if (!inString) {
      depth += mark === open ? 1 : -1;
      if (depth === 0) return match.index + 1;
    }
  }
  return 0;
}

export interface FoundObject {
  value: Record<string, any>;
  start: number;
  end: number;
}

const TEXT_FIELDS = ["tool", "name", "kind", "type", "reply", "message"];
const LIST_FIELDS = ["tools", "tool_calls", "canvas_actions"];

const isEnvelope = (value: Record<string, any>) =>
  TEXT_FIELDS.some((field) => typeof value[field] === "string") ||
  LIST_FIELDS.some((field) => Array.isArray(value[field]));

/** The first object with an envelope's fields, wherever it stands; else the first object that parses. */
export function findObject(text: string): FoundObject | null {
  let first: FoundObject | null = null;
  for (let start = text.indexOf("{"); start >= 0; start = text.indexOf("{", start + 1)) {
    const end = closingOf(text, start);
    const value = end > 0 ? parseObject(text.slice(start, end)) : null;
    if (!value) continue;
    if (isEnvelope(value)) return { value, start, end };
    first ??= { value, start, end };
  }
  return first;
}

/** The list that the text opens with, a few words before it allowed. */
export function openingList(text: string): any[] {
  const start = text.indexOf("[");
  if (start < 0 || start > 200) return [];
  const end = closingOf(text, start);
  const value = end > 0 ? parseLeniently(text.slice(start, end)) : undefined;
  return Array.isArray(value) ? value : [];
}
