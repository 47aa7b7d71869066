import { spokenLength } from "../../prompts/structured-prompt";
import { hundredths, sum } from "../../values";
import { charsPerMinute, RATE_TOLERANCE } from "../replicate/speech-rate";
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
  strategy: "empty" | "single" | "scene" | "pause" | "sentence" | "word" | "even" | "beat" | "script";
  count: number;
  notes: string[];
  /** Where a cut could fall. */
  candidates?: number[];
}

export type PanelShot = ScheduledShot & Pick<PlanSegment, "midSentence">;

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

/** The rows of the plan panel, each with its pace against the whole film's. */
export function toShots(
  plan: SegmentPlan,
  { baselineCpm = 0, tolerance = RATE_TOLERANCE } = {},
): PanelShot[] {
  const spoken = sum(plan.segments.map(({ chars }) => chars));
  const baseline = baselineCpm || (plan.total > 0 ? spoken / (plan.total / 60) : 0);
  return plan.segments.map((segment, index) => {
    const cpm = charsPerMinute(segment.chars, segment.span);
    const drift = baseline && cpm ? (cpm - baseline) / baseline : 0;
    return { ...segment, index, cpm, drift: hundredths(drift), warn: Math.abs(drift) > tolerance };
  });
}
