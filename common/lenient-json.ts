import { type Fields, isRecord } from "./values";

/** A model's text without the code fence that it likes to put around JSON. */
export const withoutFence = (text: string) =>
  text
    .trim()
    .replace(/^```(?:json)?/i, "")
    .replace(/```$/, "")
    .trim();

/** The object from the first "{" to the last "}"; undefined when there is none or it does not parse. */
export function outermostObject(text: string): Fields | undefined {
  const [start, end] = [text.indexOf("{"), text.lastIndexOf("}")];
  if (start < 0 || end < start) return undefined;
  try {
    return JSON.parse(text.slice(start, end + 1));
  } catch {
    return undefined;
  }
}

function objectIn(text: string): Record<string, unknown> | null {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : null;
  } catch {
    return null;
  }
}

/** From the first "{" to the "}" that closes it; empty when none does. */
function firstBalanced(text: string): string {
  const rest = text.slice(Math.max(0, text.indexOf("{")));
  let depth = 0;
  for (const { 0: piece, index } of rest.matchAll(/"(?:[^"\\]|\\[\s\S])*"?|[{}]/g)) {
    if (piece === "{") depth += 1;
    else if (piece === "}" && --depth === 0) return rest.slice(0, index + 1);
  }
  return "";
}

/** The first object of a model's answer, looked for in its first fenced block and then in all of it. Nothing is repaired. */
export function extractJsonObject(text: string): Record<string, unknown> | null {
  const fenced = /```(?:json)?([\s\S]*?)```/i.exec(text)?.[1] ?? "";
  return objectIn(firstBalanced(fenced)) ?? objectIn(firstBalanced(text));
}
