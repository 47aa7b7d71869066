import { asText, type Fields, fieldsOf, isGiven, isRecord, listOf, sum } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import type { RequestedCall } from "../types";
import { parseObject, piecesOf, stripFences } from "./json";

/** The most calls that one reply can ask for. */
export const MAX_PARALLEL_CALLS = 12;

/** Models put the module before a tool's name: "functions.generate_image", at times with a number behind it. */
export const bareName = (name: string) => /(?:^|[.:/])([a-z]\w*)(?::\d+)?$/i.exec(name)?.[1] ?? name;

const WRAPPER_KEYS = new Set([
  "args",
  "thought",
  "note",
  "reason",
  "done",
  "changed",
  "words_only",
  "post_nodes",
]);

/** Models wrap arguments in themselves, at times twice. */
function unwrapped(args: ToolArgs): ToolArgs {
  let inner = args;
  for (let level = 0; level < 2; level += 1) {
    if (!isRecord(inner.args) || !Object.keys(inner).every((key) => WRAPPER_KEYS.has(key))) break;
    inner = inner.args;
  }
  return inner;
}

function argsOf(given: unknown): ToolArgs {
  const args = typeof given === "string" ? parseObject(given.trim()) : given;
  return isRecord(args) ? unwrapped(args) : {};
}

const CALL_KEYS = new Set([...WRAPPER_KEYS, "tool", "reply", "function", "arguments", "parameters", "input"]);
const isMark = (key: string, value: unknown) =>
  (key === "type" || key === "kind" || key === "id") && /^(?:function|tool|call|action)/.test(asText(value));

/** Some models write the arguments beside the tool's name. */
const argsBeside = (item: Fields): ToolArgs =>
  Object.fromEntries(
    Object.entries(item).filter(
      ([key, value]) =>
        !CALL_KEYS.has(key) && !isMark(key, value) && (key !== "name" || typeof item.tool === "string"),
    ),
  );

/** A field by its usual names, or by one that ends like them: "tool_input", "action_input". */
const fieldLike = (item: Fields, names: RegExp): unknown =>
  Object.entries(item).find(([key, value]) => names.test(key) && isGiven(value))?.[1];

const givenArgs = (item: Fields) =>
  item.args ?? fieldLike(item, /(?:^|_)(?:args|arguments|param(?:eter)?s|input)$/i);

/** The arguments came as a text that breaks off or is none: it is not known what the call was to do. */
export function lacksArgs(item: unknown): boolean {
  const own = fieldsOf(item);
  const written = givenArgs(own) ?? givenArgs(fieldsOf(own.function));
  return typeof written === "string" && /^\s*\{/.test(written) && !parseObject(written);
}

const hasArgs = (item: Fields) => isRecord(givenArgs(item)) || /^\s*\{/.test(asText(givenArgs(item)));

/** `{"generate_image": {"prompt": "猫"}}` */
function callByKey(item: Fields): RequestedCall | null {
  const [[tool, args] = ["", null], ...more] = Object.entries(item).filter(([key]) => !WRAPPER_KEYS.has(key));
  const isNamed = more.length === 0 && /^[a-z]+(?:_[a-z]+)+$/.test(tool);
  return isNamed && isRecord(args) && !isCall(args) ? { tool, args: unwrapped(args) } : null;
}

/** A call in any of the usual notations; null when the value is none. */
export function callOf(given: unknown): RequestedCall | null {
  const item = typeof given === "string" ? parseObject(given) : given;
  if (!isRecord(item)) return null;
  const own = [item.function, item.tool].find(isRecord) ?? {};
  const other = hasArgs(item) ? fieldLike(item, /^(?:tool|function|action)(?:_?name)?$/i) : undefined;
  const name = [item.tool, item.name, own.name, other].find((one) => typeof one === "string")?.trim();
  if (name === undefined) return callByKey(item);
  if (!name) return null;
  const args = argsOf(givenArgs(item) ?? givenArgs(own));
  return { tool: name, args: Object.keys(args).length > 0 || name === other ? args : argsBeside(item) };
}

export const callsOf = (items: unknown[]): RequestedCall[] =>
  items.flatMap((item) => callOf(item) ?? []).slice(0, MAX_PARALLEL_CALLS);

const isCall = (given: unknown): boolean => {
  const value = typeof given === "string" ? parseObject(given) : given;
  if (!isRecord(value)) return false;
  return typeof value.tool === "string" || isRecord(value.function) || hasArgs(value) || !!callByKey(value);
};

/** What a model lists: in a list, numbered in a record, or one alone. */
export function itemsOf(value: unknown): unknown[] {
  if (!isRecord(value)) return listOf(value);
  if (isCall(value)) return [value];
  const items = Object.values(value);
  return items.every(isRecord) ? items : [];
}

/** The calls of which a value leaves no doubt: many a record has a name. Models list them under many names. */
function certainCalls(value: unknown): unknown[] {
  if (isCall(value)) return [value];
  const lists = [value, ...Object.values(fieldsOf(value))].filter((one) => !isCall(one)).map(itemsOf);
  return lists.find((list) => list.length > 0 && list.every(isCall)) ?? [];
}

export const callsWrittenIn = (text: string): RequestedCall[] =>
  piecesOf(text).flatMap(({ value }) => certainCalls(value).flatMap((item) => callOf(item) ?? []));

/** How many calls of a text are not among those that are carried out: models like to write one below the other. */
export function countOthers(text: string, taken: readonly RequestedCall[]): number {
  const known = new Set(taken.map((call) => JSON.stringify(call)));
  const written = callsWrittenIn(text).map((call) => JSON.stringify(call));
  const others = new Set(written.filter((call) => !known.has(call)));
  const pieces = piecesOf(text);
  const unread = sum(pieces.map((piece) => piece.unread));
  // Behind a call, an object that has only begun is the next one, however early it breaks off: no answer, no result.
  const end = pieces.findLast(({ value }) => value !== undefined)?.end ?? 0;
  const hasBegun = taken.length > 0 && /\{(?!\s*"(?:reply|ok)")[^}]*$/.test(text.slice(end));
  return others.size + Math.max(unread, Number(hasBegun));
}

const TEXT_FIELDS = ["tool", "name", "kind", "type", "reply", "message"];
const LIST_FIELDS = ["tools", "tool_calls", "canvas_actions"];

const isEnvelope = (value: Fields) =>
  TEXT_FIELDS.some((field) => typeof value[field] === "string") ||
  LIST_FIELDS.some((field) => Array.isArray(value[field]));

/** The envelope that a value is or holds. */
function envelopeIn(value: unknown): Fields | undefined {
  if (isRecord(value) && (isEnvelope(value) || callByKey(value))) return value;
  const calls = certainCalls(value);
  if (calls.length > 0) return { tools: calls };
  if (Array.isArray(value) && value.length === 1) return envelopeIn(value[0]);
  return Object.values(fieldsOf(value))
    .filter(isRecord)
    .map(envelopeIn)
    .find((inner) => inner !== undefined);
}

function findObject(text: string): Fields | null {
  const pieces = piecesOf(text);
  // Behind a call that cannot be read the model may have gone on as if it had been made.
  const flaw = pieces.findIndex(({ unread }) => unread > 0);
  const values = pieces.slice(0, flaw < 0 ? undefined : flaw).map(({ value }) => value);
  return values.map(envelopeIn).find(Boolean) ?? values.find(isRecord) ?? null;
}

/**
 * The object that a model's text means: the first one shaped like an envelope, else the first that parses. Quoted code
 * has fences of its own, so a text is read as it stands before all of them are taken away.
 */
const readObject = (text: string): Fields | null => findObject(text) ?? findObject(stripFences(text));

/** A bare list of calls becomes an object whose `tools` holds them. */
export function extractJsonObject(text: unknown): Fields | null {
  const whole = asText(text)
    .replace(/^\uFEFF/, "")
    .replace(/^\s*(?:```[a-z]*)?\s*/i, "");
  const [first] = piecesOf(whole);
  const tools = first?.start === 0 ? callsOf(listOf(first.value)) : [];
  return tools.length > 0 ? { tools } : readObject(whole);
}
