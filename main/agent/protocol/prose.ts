import { isInsideObject, parseLeniently } from "./json";
import { markupStart } from "./markup";

const TAG = "(?:think(?:ing)?|thought)>";
const OPENING = new RegExp(`^\\s*<${TAG}`, "i");
const CLOSING = new RegExp(`</${TAG}`, "i");

/**
 * Some models think aloud first, not all with an opening tag. A call that they only consider there must not be made, and
 * what was cut off there is no answer.
 */
export function withoutThoughts(text: string): string {
  const isOpened = OPENING.test(text);
  const end = CLOSING.exec(text);
  if (!end) return isOpened ? "" : text;
  if (!isOpened && isInsideObject(text, end.index)) return text;
  return withoutThoughts(text.slice(end.index + end[0].length));
}

const FIELD = /"(?:tool|tools|tool_calls|kind|reply|thought)"\s*:/;
const FRAMED_TAG = /<\/?(?:[｜|]|(?:antml:)?invoke\b)/i;

/** Whether a text that is no envelope can stand as an answer: plain words, not something that was meant to be carried out. */
export function isProse(text: string): boolean {
  if (!text.trim() || FIELD.test(text) || FRAMED_TAG.test(text) || markupStart(text) >= 0) return false;
  const value = parseLeniently(text.trim());
  return (value === undefined || typeof value === "string") && !/^\s*\{\s*"/.test(text);
}
