import { asText, type Fields, isRecord } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import type { RequestedCall } from "../types";
import { objectsIn, openingList, parseObject, readObject } from "./json";

/** The most calls that one reply can ask for. */
export const MAX_PARALLEL_CALLS = 12;

const WRAPPER_KEYS = new Set(["args", "thought", "note", "reason"]);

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

const givenArgs = (item: Fields) => item.args ?? item.arguments ?? item.parameters ?? item.input;

/** A call in any of the usual notations; null when the value is none. */
export function callOf(item: unknown): RequestedCall | null {
  if (!isRecord(item)) return null;
  const own = isRecord(item.function) ? item.function : {};
  const name = [item.tool, item.name, own.name].find((one) => typeof one === "string")?.trim();
  if (!name) return null;
  const args = argsOf(givenArgs(item) ?? own.arguments ?? own.parameters);
  return { tool: name, args: Object.keys(args).length > 0 ? args : argsBeside(item) };
}

export const callsOf = (items: unknown[]): RequestedCall[] =>
  items.flatMap((item) => callOf(item) ?? []).slice(0, MAX_PARALLEL_CALLS);

/** The calls of which an object leaves no doubt: many a record has a name. */
function certainCalls(value: Fields): unknown[] {
  const listed = [value.tools, value.tool_calls].find(Array.isArray);
  if (listed) return listed;
  return typeof value.tool === "string" || isRecord(value.function) || isRecord(givenArgs(value))
    ? [value]
    : [];
}

/** How many calls of a text are not among those that are carried out: models like to write one below the other. */
export function countOthers(text: string, taken: readonly RequestedCall[]): number {
  const known = new Set(taken.map((call) => JSON.stringify(call)));
  const written = objectsIn(text)
    .flatMap(certainCalls)
    .map((item) => JSON.stringify(callOf(item)));
  return new Set(written.filter((call) => !known.has(call) && call !== "null")).size;
}

/**
 * The object that a model's text means: the first one shaped like an envelope, else the first that parses. A bare list
 * of calls becomes an object whose `tools` holds them.
 */
export function extractJsonObject(text: unknown): Fields | null {
  const whole = asText(text)
    .replace(/^\uFEFF/, "")
    .replace(/^\s*(?:```[a-z]*)?\s*/i, "");
  const tools = callsOf(openingList(whole));
  if (tools.length > 0) return { tools };
  return readObject(whole);
}
