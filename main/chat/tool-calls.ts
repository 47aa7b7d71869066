import { parseLeniently } from "../../common/lenient-json";
import { withoutThoughts } from "../../common/thoughts";
import { asText, isRecord } from "../../common/values";

/** Arguments that cannot be read stay as they are written, so that the call is not made without them. */
function parseToolArguments(value: unknown): Record<string, unknown> | string {
  if (isRecord(value)) return value;
  const text = asText(value);
  const parsed = parseLeniently(text);
  return isRecord(parsed) ? parsed : /^\s*\{/.test(text) ? text : {};
}

/** The text that stands for tool calls; empty when none has a name. `thought` is what the model said beside them. */
function envelopeOf(calls: unknown, thought: string): string {
  const named = (Array.isArray(calls) ? calls : []).filter(isRecord).flatMap((call) => {
    const own = isRecord(call.function) ? call.function : {};
    const tool = [own.name, call.name, call.tool].map((name) => asText(name).trim()).find(Boolean);
    const args = own.arguments ?? call.arguments ?? call.args ?? call.parameters;
    return tool ? [{ tool, args: parseToolArguments(args) }] : [];
  });
  if (named.length === 0) return "";
  return JSON.stringify({
    ...(named.length === 1 ? named[0] : { tools: named }),
    ...(thought && { thought }),
  });
}

/** Models like to say what they are about to do beside their calls. To whoever carries out none that is the answer. */
export function answerOf(written: string, calls: unknown, takesCalls = false): string {
  const text = withoutThoughts(written);
  return ((takesCalls || !text.trim()) && envelopeOf(calls, text.trim())) || text;
}
