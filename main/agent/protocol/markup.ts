import { asText } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import type { RequestedCall } from "../types";
import { callOf, extractJsonObject, MAX_PARALLEL_CALLS } from "./calls";
import { parseLeniently, parseObject } from "./json";

/*
 * Many models were trained to call tools with tags and write them out of habit. Shown as they are, they would reach the
 * user as raw text.
 */

const FRAME = "[|｜\\s]*DSML[|｜\\s]*";
const PREFIX = `(?:antml:|${FRAME})?`;
const NAME = "([a-z_][\\w.-]*)";
const INVOKE = `<${PREFIX}invoke\\s+name\\s*=\\s*["']\\s*${NAME}\\s*["'][^>]*>`;
const ANY = "([\\s\\S]*?)";

const MARKUP = new RegExp(
  `<(?:tool_call|tool_use|function_calls)\\b|<${FRAME}(?:(?:function_)?calls|invoke)\\b|<function\\s*=`,
  "i",
);

/** Where markup of a tool call begins; -1 when there is none. */
export const markupStart = (text: string) => text.search(MARKUP);

const STRUCTURED_KEYS = new Set(
  "reference_node_ids items fields options slider tags scene_ids node_ids".split(" "),
);
const NUMERIC_KEYS = new Set("count width height duration x y limit seed steps".split(" "));
const BOOLEAN_KEYS = new Set("overwrite append parallel auto_layout".split(" "));
const WORDS: Record<string, unknown> = { true: true, false: false, null: null };

/** Tags carry only text; what a parameter means is told by its key, its look and its `string` attribute. */
function parameterValue(key: string, raw: string, isString: string): unknown {
  if (isString === "true" && !STRUCTURED_KEYS.has(key)) return raw;
  const text = raw.trim();
  const isBracketed = /^(?:\[[\s\S]*\]|\{[\s\S]*\})$/.test(text);
  const isTyped = [STRUCTURED_KEYS, NUMERIC_KEYS, BOOLEAN_KEYS].some((keys) => keys.has(key));
  if (isString !== "false" && !isTyped && !isBracketed) return raw;
  if (Object.hasOwn(WORDS, text)) return WORDS[text];
  if (/^-?\d+(?:\.\d+)?$/.test(text)) return Number(text);
  return (isBracketed ? parseLeniently(text) : undefined) ?? raw;
}

function parameters(body: string): ToolArgs {
  const tags = body.matchAll(new RegExp(`<${PREFIX}parameter\\b([^>]*)>${ANY}</${PREFIX}parameter>`, "gi"));
  const entries = [...tags].flatMap(([, attributes, value]): [string, unknown][] => {
    const named = attributes.match(/\bname\s*=\s*["']([^"']*)["']/i)?.[1].trim();
    const key = named || attributes.match(new RegExp(`^\\s*=\\s*${NAME}`, "i"))?.[1];
    const isString = attributes.match(/\bstring\s*=\s*["'](true|false)["']/i)?.[1].toLowerCase() ?? "";
    return key ? [[key, parameterValue(key, value.replace(/^\r?\n|\r?\n$/g, ""), isString)]] : [];
  });
  return Object.fromEntries(entries);
}

/** An object inside it may look like an envelope, so the whole is tried first. */
const argsIn = (text: string): ToolArgs => parseObject(text.trim()) ?? extractJsonObject(text) ?? {};

function usedTool([, body]: string[]): RequestedCall[] {
  const tool = body.match(new RegExp(`<name\\b[^>]*>\\s*${NAME}\\s*</name>`, "i"))?.[1];
  const keys = "(?:input|arguments|args|parameters)";
  const input = body.match(new RegExp(`<${keys}\\b[^>]*>${ANY}</${keys}>`, "i"))?.[1] ?? "";
  return tool ? [{ tool, args: argsIn(input) }] : [];
}

function calledTool([, block]: string[]): RequestedCall[] {
  const body = block.trim();
  const element = body.match(new RegExp(`<function\\s*=\\s*${NAME}[^>]*>${ANY}(?:</function>|$)`, "i"));
  if (element) return [{ tool: element[1], args: parameters(element[2]) }];
  if (body.startsWith("{")) {
    const call = callOf(extractJsonObject(body));
    return call ? [call] : [];
  }
  const [, tool, , input = ""] = body.match(new RegExp(`^${NAME}\\s*(\\(([\\s\\S]*)\\))?$`, "i")) ?? [];
  return tool ? [{ tool, args: input.trim().startsWith("{") ? argsIn(input) : {} }] : [];
}

/** Each notation with the way to read one piece of it; a text is read in the first one that gives calls. */
const NOTATIONS: [pattern: string, read: (match: string[]) => RequestedCall[]][] = [
  [`${INVOKE}${ANY}</${PREFIX}invoke>`, ([, tool, body]) => [{ tool, args: parameters(body) }]],
  [`<tool_use\\b[^>]*>${ANY}</tool_use>`, usedTool],
  [`<tool_call\\b[^>]*>${ANY}</tool_call>`, calledTool],
  ["(<function\\s*=[\\s\\S]*?</function>)", calledTool],
];
/** The same where the output was cut off. */
const CUT_OFF: typeof NOTATIONS = [
  [`${INVOKE}([\\s\\S]*)$`, ([, tool, body]) => [{ tool, args: parameters(body) }]],
  [`<tool_call\\b[^>]*>\\s*${NAME}\\s*(?:</[^>]*)?$`, ([, tool]) => [{ tool, args: {} }]],
];

export function extractXmlToolCalls(given: unknown): RequestedCall[] {
  const text = asText(given);
  for (const [pattern, read] of [...NOTATIONS, ...CUT_OFF]) {
    const calls = [...text.matchAll(new RegExp(pattern, "gi"))].flatMap(read);
    if (calls.length > 0) return calls.slice(0, MAX_PARALLEL_CALLS);
  }
  return [];
}
