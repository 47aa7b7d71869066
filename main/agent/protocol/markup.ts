import { parseLeniently } from "../../../common/lenient-json";
import { asText } from "../../../common/values";
import type { ToolArgs } from "../../base/tools/record";
import type { RequestedCall } from "../types";
import { callsOf, callsWrittenIn, extractJsonObject, MAX_PARALLEL_CALLS } from "./calls";
import { parseObject } from "./json";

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

/** Arguments stand in tags of their own, or as one object; of half an object it is not known what the call was to do. */
function invoked(tool: string, body: string): RequestedCall[] {
  if (!/^\s*\{/.test(body)) return [{ tool, args: parameters(body) }];
  const args = parseObject(body.trim());
  return args ? [{ tool, args }] : [];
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
  if (element) return invoked(element[1], element[2]);
  if (/^[{[]/.test(body)) {
    const several = callsWrittenIn(body);
    return several.length > 0 ? several : callsOf([extractJsonObject(body)]);
  }
  const [, tool, , input = ""] = body.match(new RegExp(`^${NAME}\\s*(\\(([\\s\\S]*)\\))?$`, "i")) ?? [];
  return tool ? [{ tool, args: input.trim().startsWith("{") ? argsIn(input) : {} }] : [];
}

/** Each notation with the way to read one piece of it; a text is read in the first one that gives calls. */
const NOTATIONS: [pattern: string, read: (match: string[]) => RequestedCall[]][] = [
  [`${INVOKE}${ANY}</${PREFIX}invoke>`, ([, tool, body]) => invoked(tool, body)],
  [`<tool_use\\b[^>]*>${ANY}</tool_use>`, usedTool],
  [`<tool_call\\b[^>]*>${ANY}</tool_call>`, calledTool],
  ["(<function\\s*=[\\s\\S]*?</function>)", calledTool],
];
/** The same where the output was cut off. */
const CUT_OFF: typeof NOTATIONS = [
  [`${INVOKE}([\\s\\S]*)$`, ([, tool, body]) => invoked(tool, body)],
  [`<tool_call\\b[^>]*>\\s*${NAME}\\s*(?:</[^>]*)?$`, ([, tool]) => [{ tool, args: {} }]],
];

const OPENING = new RegExp(`${INVOKE}|<tool_(?:call|use)\\b`, "gi");

export interface TaggedCalls {
  calls: RequestedCall[];
  /** How many more have begun and cannot be read. */
  unread: number;
  /** The text ends within the only call, which may lack something. */
  breaksOff?: true;
}

export function extractXmlToolCalls(given: unknown): TaggedCalls {
  const text = asText(given);
  for (const [pattern, read] of NOTATIONS) {
    const elements = [...text.matchAll(new RegExp(pattern, "gi"))];
    const found = elements.map((element) => ({
      calls: read(element),
      isMeant: /[{<]/.test(element.at(-1)!),
    }));
    const calls = found.flatMap((element) => element.calls);
    if (calls.length === 0) continue;
    const last = elements.at(-1)!;
    const begun = text.slice(last.index + last[0].length).match(OPENING)?.length ?? 0;
    const broken = found.filter((element) => element.calls.length === 0 && element.isMeant).length;
    const more = Math.max(0, calls.length - MAX_PARALLEL_CALLS);
    return { calls: calls.slice(0, MAX_PARALLEL_CALLS), unread: begun + broken + more };
  }
  const calls = CUT_OFF.map(([pattern, read]) => {
    const element = new RegExp(pattern, "i").exec(text);
    return element ? read(element) : [];
  }).find(({ length }) => length > 0);
  return { calls: calls ?? [], unread: 0, ...(calls && { breaksOff: true }) };
}
