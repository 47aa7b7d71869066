import { spokenLength } from "../../prompts/structured-prompt";
import { sum } from "../../values";
import { type DraftShot, descriptionsOver } from "../plan-draft";
import { charsPerMinute } from "../replicate/speech-rate";
import { countLine, type PlacedShot } from "../shot-schedule";
import { type TimedWord, textBetween } from "../timed-words";

type Planned = PlacedShot & Partial<DraftShot>;

export const baselineOf = (words: TimedWord[], total: number) =>
  charsPerMinute(sum(words.map(({ word }) => spokenLength(word))), total);

/**
 * The rows of the plan panel, each with what is said in it. Of `before`, the rows that they take the place of, they
 * keep the descriptions, and a line whose segment has not moved.
 */
export function longformShotsFromPlan(
  { shots, total }: { shots: Planned[]; total: number },
  words: TimedWord[],
  before: DraftShot[] = [],
): DraftShot[] {
  const baseline = baselineOf(words, total);
  return shots.map((shot) => {
    const same = before.find(
      ({ start, end, text }) => start === shot.start && end === shot.end && text.trim(),
    );
    return {
      ...shot,
      ...countLine(same?.text ?? textBetween(words, shot.start, shot.end), shot.span, baseline),
      prompt: descriptionsOver(before, shot) || shot.prompt?.trim() || "",
    };
  });
}
