import type { QuestionEntry } from "../records";

/** Nobody waits for the answer any more. */
export function endQuestion(entry: QuestionEntry): void {
  if (!entry.answered) Object.assign(entry, { answered: true, answer: "本次选择已结束" });
}
