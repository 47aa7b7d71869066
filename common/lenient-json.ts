import type { Fields } from "./values";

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
