import { asText, isRecord } from "../../common/values";

function parseToolArguments(value: unknown): Record<string, unknown> {
  if (isRecord(value)) return value;
  try {
    const parsed = JSON.parse(asText(value));
    return isRecord(parsed) ? parsed : {};
  } catch {
    return {};
  }
}

/** The text that stands for tool calls when a model answers only with them; empty when none has a name. */
export function toolCallsToEnvelopeContent(calls: unknown): string {
  const named = (Array.isArray(calls) ? calls : []).filter(isRecord).flatMap((call) => {
    const own = isRecord(call.function) ? call.function : {};
    const tool = [own.name, call.name, call.tool].map((name) => asText(name).trim()).find(Boolean);
    const args = own.arguments ?? call.arguments ?? call.args ?? call.parameters;
    return tool ? [{ tool, args: parseToolArguments(args) }] : [];
  });
  if (named.length === 0) return "";
  return JSON.stringify(named.length === 1 ? named[0] : { tools: named });
}
