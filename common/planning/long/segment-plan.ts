import { spokenLength } from "../../prompts/structured-prompt";
import { hundredths } from "../../values";
import { charsPerMinute } from "../replicate/speech-rate";
import type { ScheduledShot } from "../shot-schedule";

/* Plans that are made by arithmetic alone, without an understanding of the film. */

/** Stored with a plan. */
export interface PlanSegment extends Omit<ScheduledShot, "drift" | "warn"> {
  /** It ends inside a line. */
  midSentence: boolean;
  /** The picture of a script's line. */
  prompt?: string;
}

export interface SegmentPlan {
  segments: PlanSegment[];
  cuts: number[];
  total: number;
  strategy: "empty" | "even" | "beat" | "script";
  count: number;
  notes: string[];
}

export function segmentOf(
  index: number,
  from: number,
  to: number,
  text: string,
  seconds: number,
): PlanSegment {
  const [start, end, chars] = [hundredths(from), hundredths(to), spokenLength(text)];
  const span = hundredths(end - start);
  return {
    index,
    start,
    end,
    span,
    seconds,
    text,
    chars,
    cpm: charsPerMinute(chars, span),
    midSentence: false,
  };
}

export const segmentPlanOf = (
  segments: PlanSegment[],
  total: number,
  strategy: SegmentPlan["strategy"],
  notes: string[] = [],
): SegmentPlan => ({
  segments,
  cuts: segments.slice(1).map(({ start }) => start),
  total,
  strategy,
  count: segments.length,
  notes,
});
