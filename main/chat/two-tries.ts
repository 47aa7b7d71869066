import type { MiraboError } from "../gateway/errors";

export interface Try<Value> {
  value: Value;
  /** The provider's content filter ended the answer. */
  filtered: boolean;
  credits: number | null;
}

/** What several calls cost together; null when that is nothing. */
export const addCredits = (one: number | null, other: number | null) =>
  Math.round(((one ?? 0) + (other ?? 0)) * 100) / 100 || null;

/**
 * Asks once more, in stricter words, when the first answer is unfit or was cut off by the content filter. An answer
 * that is fit although the filter ended it serves when nothing better comes.
 */
export async function askTwice<Value>(
  ask: (stricter: boolean) => Promise<Try<Value>>,
  isFit: (value: Value) => boolean,
  rejection: (filtered: boolean) => MiraboError,
): Promise<Omit<Try<Value>, "filtered">> {
  const first = await ask(false);
  const usable = isFit(first.value);
  if (usable && !first.filtered) return first;
  const second = await ask(true).catch((error) => {
    if (!usable) throw error;
    return undefined;
  });
  if (!second) return first;
  const credits = addCredits(first.credits, second.credits);
  if (!second.filtered && isFit(second.value)) return { value: second.value, credits };
  if (!usable) throw rejection(first.filtered);
  return { value: first.value, credits };
}
