import type { QuestionEntry } from "../records";

/** Stands where an answer would, when nobody waits for one any more. */
export const UNANSWERED = "本次选择已结束";

export function endQuestion(entry: QuestionEntry): void {
  if (!entry.answered) Object.assign(entry, { answered: true, answer: UNANSWERED });
}
