import type { QuestionAnswer } from "../../../common/records/agent";
import { asText, cutTo, failureOf, isRecord, reasonOf } from "../../../common/values";

const ANSWER_CHARS = 4000;
const ANSWER_ITEMS = 8;

/** Stands behind a reply that ends in its midst. */
export const CUT_OFF = "…\n\n（提示：回答太长，到这里断了。说「继续」可以接着写。）";

export function truncate(text: string | null | undefined, limit: number): string {
  const whole = text ?? "";
  return whole.length <= limit ? whole : `${cutTo(whole, limit)}…（已截断）`;
}

/** Null when the answer says nothing that the model could read. */
export function normaliseAnswer(answer: QuestionAnswer | undefined): string | string[] | null {
  if (typeof answer === "string") return cutTo(answer, ANSWER_CHARS);
  if (Array.isArray(answer)) return textsOf(answer);
  if (!isRecord(answer)) return null;
  const selected = textsOf(answer.selected);
  if (selected.length > 0) return selected;
  const text = [answer.answer, answer.value].find((value) => typeof value === "string" && value !== "");
  return text ? cutTo(text, ANSWER_CHARS) : null;
}

const textsOf = (list: unknown) =>
  (Array.isArray(list) ? list : []).filter((item) => typeof item === "string").slice(0, ANSWER_ITEMS);

/** The number within the bounds; the fallback for what is none. */
export function clampNumber(value: unknown, fallback: number, min: number, max: number): number {
  return typeof value === "number" && Number.isFinite(value) ? Math.min(max, Math.max(min, value)) : fallback;
}

/** A failure for the user's eyes, with what can be done about it. */
export const reasonWithHint = (error: unknown): string => {
  const [reason, hint] = [reasonOf(error), asText(failureOf(error).hint)];
  return reason.includes(hint) ? reason : [reason, hint].filter(Boolean).join("。");
};
