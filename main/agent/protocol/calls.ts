import { asText, type Fields, isRecord } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import type { RequestedCall } from "../types";
import { openingList, parseObject, readObject } from "./json";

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

/** A call in any of the usual notations; null when the value is none. */
export function callOf(item: unknown): RequestedCall | null {
  if (!isRecord(item)) return null;
  const own = isRecord(item.function) ? item.function : {};
  const name = [item.tool, item.name, own.name].find((one) => typeof one === "string")?.trim();
  if (!name) return null;
  const args =
    item.args ?? item.arguments ?? item.parameters ?? item.input ?? own.arguments ?? own.parameters;
  return { tool: name, args: argsOf(args) };
}

export const callsOf = (items: unknown[]): RequestedCall[] =>
  items.flatMap((item) => callOf(item) ?? []).slice(0, MAX_PARALLEL_CALLS);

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
