import { beginsObject, parseLeniently } from "../../../common/lenient-json";
import { asText } from "../../../common/values";
import { piecesOf } from "./json";
import { markupStart } from "./markup";

const FIELD = /"(?:tool|tools|tool_calls|kind|reply|thought)"\s*:/;
const FRAMED_TAG = /<\/?(?:[｜|]|(?:antml:)?invoke\b)/i;

/** Whether a text that is no envelope can stand as an answer: plain words, not something that was meant to be carried out. */
export function isProse(text: string): boolean {
  if (!text.trim() || FIELD.test(text) || FRAMED_TAG.test(text) || markupStart(text) >= 0) return false;
  if (piecesOf(text).some(({ unread }) => unread > 0)) return false;
  const value = parseLeniently(text.trim());
  // An object may have been written as a text once more.
  return (value === undefined || typeof value === "string") && !beginsObject(asText(value ?? text));
}
