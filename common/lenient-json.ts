import { asText, cleanText, type Fields, fieldsOf, isRecord, trimmedText } from "./values";

/* How the JSON in a model's answer is read, whoever asked for it. */

/** A model's text without the code fence that it likes to put around JSON. */
export const withoutFence = (text: string) =>
  text
    .trim()
    .replace(/^```(?:json)?/i, "")
    .replace(/```$/, "")
    .trim();

/** Longer ones are read as they stand. */
const MAX_REPAIRED_CHARS = 64_000;

/** A quotation mark ends a text only where the JSON goes on behind it: models forget to escape those within. */
const GOES_ON = String.raw`(?=\s*(?:[:：}\]]|\/[/*]|$|[,，]\s*(?:["'“”‘’{[}\]\d-]|\/[/*]|\w+\s*[:：,}\]])))`;
const TEXT = String.raw`((?:\\[\s\S]|[^\\])*?)`;
const TOKEN = new RegExp(
  [
    ...['"', "'", "[“”]", "[‘’]"].map((mark) => mark + TEXT + mark + GOES_ON),
    String.raw`([A-Za-z_$][\w$]*)(?=\s*[:：])`,
    String.raw`\/\/[^\n]*|\/\*[\s\S]*?\*\/|[^\S\t\n\r ]`,
    String.raw`[,，]\s*(?=[}\]])`,
    "[，：]",
    String.raw`\b(?:True|False|None)\b`,
  ].join("|"),
  "g",
);
const PLAIN: Record<string, string> = { "，": ",", "：": ":", True: "true", False: "false", None: "null" };

/** What stands between a text's marks, as JSON has it. */
const escaped = (text: string) =>
  text.replace(/\\(?:["\\/bfnrt]|u[\da-f]{4}|')|["\\\p{Cc}]/giu, (piece) => {
    if (piece === "\\'") return "'";
    return piece.length > 1 ? piece : JSON.stringify(piece).slice(1, -1);
  });

/** Other quotation marks or none, raw line breaks, commas too many, comments, Python's words. What stands in texts stays. */
const repaired = (json: string) =>
  json.replace(TOKEN, (token, ...found: unknown[]) => {
    const text = found.slice(0, 5).find((one) => typeof one === "string");
    if (typeof text === "string") return `"${escaped(text)}"`;
    if (/^(?:\/|\s$)/.test(token)) return " ";
    const isSpare = /^[,，]/.test(token) && /[}\]]/.test(json[Number(found[5]) + token.length] ?? "");
    return isSpare ? "" : (PLAIN[token] ?? token);
  });

/** Any JSON value; undefined when the text is none, even after repairs. */
export function parseLeniently(json: string): unknown {
  for (const attempt of [() => json, () => (json.length > MAX_REPAIRED_CHARS ? "" : repaired(json))]) {
    try {
      return JSON.parse(attempt());
    } catch {}
  }
  return undefined;
}

function between(text: string, open: string, close: string): unknown {
  const [start, end] = [text.indexOf(open), text.lastIndexOf(close)];
  return start < 0 || end < start ? undefined : parseLeniently(text.slice(start, end + 1));
}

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

/** How an object begins that a model means; other brackets belong to the prose around it. */
const KEY = `(?:["“”'‘’][^"“”'‘’{}\\n]{1,60}["“”'‘’]|[\\w$]{1,60})\\s*[:：]`;
const BEGINNING = new RegExp(`(?:\\[\\s*)?\\{\\s*(?:\\}|${KEY})`, "g");
/** Whether the text is an object, or was meant to be one. */
export const beginsObject = (text: string) => text.search(BEGINNING) === text.search(/\S/);

export interface Found {
  /** Undefined when it cannot be read. */
  value: unknown;
  start: number;
  end: number;
}

/**
 * The objects and the lists of objects in a text, none inside another. What stands in one that cannot be read is a part
 * of something unknown, and never taken for the whole.
 */
export function objectsIn(text: string): Found[] {
  const ends = { "{": closings(text, "{", "}"), "[": closings(text, "[", "]") };
  const found: Found[] = [];
  let after = 0;
  for (const { 0: head, index: start } of text.matchAll(BEGINNING)) {
    if (start < after) continue;
    const closing = ends[head[0] as "{" | "["].get(start);
    // Quotation marks in a text may hide the bracket that closes it all.
    const last = Math.max(text.lastIndexOf("}"), text.lastIndexOf("]")) + 1;
    const value = parseLeniently(text.slice(start, closing ?? last));
    const end = closing ?? (value === undefined ? text.length : last);
    // Closed by one bracket too many, it goes on behind it.
    const goesOn = value === undefined && /^[\s\]}]*,\s*[{[]/.test(text.slice(end));
    after = goesOn ? text.length : end;
    found.push({ value, start, end: after });
  }
  return found;
}

/** The object or list in which the place lies. */
export const objectAt = (text: string, index: number): Found | undefined =>
  objectsIn(text).find(({ start, end }) => start < index && index < end);

/**
 * The object in a model's answer: all of it, else what its first fence holds, else the first that is whole. Undefined
 * when there is none, or when it breaks off: half of an answer is none.
 */
export function outermostObject(text: string): Fields | undefined {
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1] ?? "";
  const attempts = [
    () => between(text, "{", "}"),
    () => between(fenced, "{", "}"),
    () =>
      objectsIn(text)
        .flatMap(({ value }) => value)
        .find(isRecord),
  ];
  for (const attempt of attempts) {
    const found = attempt();
    if (isRecord(found)) return found;
  }
  return undefined;
}

/** What models call the list that they were asked for. */
const LIST_NAMES = ["shots", "segments", "beats", "clips", "panels", "frames", "shot_list", "shotList"];

/** A list, which models also write as a record numbered from 0 or 1. With gaps its numbers mean more than an order. */
function listedIn(value: unknown): unknown[] | undefined {
  if (!isRecord(value)) return Array.isArray(value) ? value : undefined;
  const numbers = Object.keys(value).map((key) => Number(/\d+$/.exec(key)?.[0] ?? Number.NaN));
  const items = Object.values(value);
  const isList = numbers[0] <= 1 && numbers.every((number, at) => number === numbers[0] + at);
  return isList && items.every((item) => isRecord(item) || typeof item === "string") ? items : undefined;
}

/** The record, or the one in it, that holds the list, as if it had the name that was asked for. */
function withListNamed(found: Fields, name: string): Fields | undefined {
  const numbered = listedIn(found);
  if (numbered) return { [name]: numbered };
  for (const holder of [found, ...Object.values(found).filter(isRecord)]) {
    const named = [name, ...LIST_NAMES].map((one) => listedIn(holder[one])).find(Boolean);
    const lists = Object.values(holder)
      .map(listedIn)
      .filter((list) => !!list);
    // Mere texts beside other fields are one entry's own list: who is in a shot.
    const isOnly = lists.length === 1 && (lists[0].every(isRecord) || Object.keys(holder).length === 1);
    const list = named ?? (isOnly ? lists[0] : undefined);
    if (list) return { ...holder, [name]: list };
  }
  return undefined;
}

/** The object that holds the list `name`. It may have another name, lie one level deeper or stand alone. */
export function objectWithList(text: string, name: string): Fields | undefined {
  if (/^[^{]*\[/.test(text)) {
    const list = between(text, "[", "]");
    // Its only item may be the object that was asked for.
    if (Array.isArray(list) && !Array.isArray(list[0]?.[name])) return { [name]: list };
  }
  const found = outermostObject(text);
  if (!found) return undefined;
  const others = () => objectsIn(text).map(({ value }) => withListNamed(fieldsOf(value), name));
  return withListNamed(found, name) ?? others().find(Boolean) ?? found;
}

/** With all names as they were asked for: models also write "subject_action". */
export function inCamelCase(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(inCamelCase);
  if (!isRecord(value)) return value;
  const named = (name: string) =>
    name.replace(/(?<=\w)_([a-z])/g, (_, letter: string) => letter.toUpperCase());
  return Object.fromEntries(Object.entries(value).map(([name, part]) => [named(name), inCamelCase(part)]));
}

const plainName = (name: string) => name.replace(/[\s_-]/g, "").toLowerCase();

/** What models put before a field's name: "video_prompt", "shot_description". */
const OWNER = /^(?:video|visual|shot|clip|segment|scene)(?=.)/;

const NOTHING =
  /^\s*[（(【[]?\s*(?:(?:无|没有)(?:台词|对白|对话|口播|旁白|人声)|无|n\/a|none|null|false|no (?:dialogue|lines?|speech)|[-—–/]+)\s*[）)】\]]?\s*[。.]?\s*$/i;

/** Models write that there is nothing, where they were asked for an empty text. */
export const unlessNothing = (text: string) => (NOTHING.test(text) ? "" : text);

/** The fields in which models write who says something. */
export const SPEAKER = ["speaker", "role", "name", "character", "who", "角色", "说话人"];
/** That, and how it is said, is no part of what is said. */
const MANNER = new RegExp(`^(?:id|${SPEAKER.join("|")}|emotion|mood|tone|voice|情绪|语气)$`, "i");

/** Of a record without a text of its own, what all its texts say: {"小林": "走吧"}, {"主体": "猫", "动作": "跳"} */
function told(value: unknown): string {
  const text = trimmedText(value);
  if (text || typeof value !== "object" || value === null) return unlessNothing(text);
  // Its own text is empty: nobody speaks, whatever else is noted.
  if ("text" in value || "line" in value || "content" in value) return "";
  const parts = Object.entries(value).filter(([name]) => !MANNER.test(name));
  return parts
    .map(([, part]) => (/number|boolean/.test(typeof part) ? "" : told(part)))
    .filter(Boolean)
    .join("\n");
}

/** The first text that a record has under one of the names, however they are spelt. */
export function textIn(record: Fields, ...names: string[]): string {
  const entries = Object.entries(record).map(([name, value]) => [plainName(name), told(value)]);
  for (const name of names.map(plainName)) {
    const called = entries.filter(([own, text]) => text && (own === name || own.replace(OWNER, "") === name));
    const [, text] = called.find(([own]) => own === name) ?? called[0] ?? [];
    if (text) return text;
  }
  return "";
}

/** "10 秒", "00:10", "8–10s" */
export const secondsIn = (text: string): number[] =>
  [...text.matchAll(/\d+(?::\d+)*(?:\.\d+)?/g)].map(([clock]) =>
    clock.split(":").reduce((seconds, field) => seconds * 60 + Number(field), 0),
  );

/** The same for a number, which may have its unit behind it or be a time; 0 for none. */
export const numberIn = (record: Fields, ...names: string[]) => secondsIn(textIn(record, ...names))[0] ?? 0;

/** An entry of a model's list; one that is a mere text is what its main field says. */
export const entryOf = (entry: unknown, field: string): Fields =>
  typeof entry === "string" ? { [field]: entry } : fieldsOf(entry);

/** The names in a list, which may also be written as one text or as records. */
export const namesIn = (value: unknown): string[] =>
  [value]
    .flat()
    .flatMap((one) => (isRecord(one) ? textIn(one, "name", "id", "text") : cleanText(one).split(/[、,，]/)))
    .map((name) => unlessNothing(name.trim()))
    .filter(Boolean);

/** The reply written so far in a streamed envelope. */
export function partialReply(buffer: string): string {
  const written = asText(buffer).match(/"reply"\s*:\s*"((?:[^"\\]|\\[\s\S])*)(?:"|$)/)?.[1] ?? "";
  try {
    return JSON.parse(`"${written}"`);
  } catch {
    // Cut within an escape, or with real line breaks.
    return written.replaceAll("\\n", "\n").replaceAll('\\"', '"');
  }
}
