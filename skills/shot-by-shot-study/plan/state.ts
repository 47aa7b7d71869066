// How a study was made, and whether its times have earned being called measured.
import { demand } from "../../_shared/front";
import { type ShotsDoc, shotNo, shotsOf } from "../study/document";
import { isNumber } from "../study/numbers";

/**
 * The three values are claims of decreasing strength, and checkTiming demands more of "measured"
 * than of the other two, which it treats alike.
 */
export type TimingStatus = "measured" | "estimated" | "unknown";

export interface AnalysisState {
  timing: { status: TimingStatus; precisionSeconds?: number; method?: string };
  executionMode: string;
  source: { rangeStartSeconds: number; rangeEndSeconds?: number };
  shotEvidence?: Record<
    string,
    { confidence?: string; audioSource?: string; uncertainty?: string; visual?: string[] }
  >;
  quality?: unknown;
}

/**
 * Absorbs binary rounding: 0.3 - 0.1 - 0.2 leaves about -2.8e-17 instead of 0, and a bare
 * comparison at the limit could fail on such a remainder.
 */
const EPSILON = 0.00000001;

/**
 * Walks the shots in order and returns the end of the last one with complete times, which
 * checkTiming compares with the film's length. As reached starts at 0, measured times count from
 * the start of the analysed range, not from rangeStartSeconds.
 */
function checkShots(doc: ShotsDoc, isMeasured: boolean, tolerance: number): number {
  let reached = 0;
  for (const [index, { id, start, end, seconds }] of shotsOf(doc).entries()) {
    const times = [start, end, seconds];
    demand(id === shotNo(index), `Expected unique sequential id ${shotNo(index)}`);
    // A null time is replaced by 0 for this test, so only a value of the wrong kind fails here;
    // whether a missing time is allowed is decided next.
    demand(
      times.every((time) => isNumber(time ?? 0)),
      `${id}: time must be a number or null`,
    );
    // One missing time out of three is enough to skip the interval checks. Leaving reached behind
    // does no harm, as the gap check applies to measured timing, which cannot get past this point.
    if (!times.every(isNumber)) {
      demand(!isMeasured, `${id}: measured timing is incomplete`);
      continue;
    }
    demand(start >= 0 && end > start && seconds > 0, `${id}: invalid interval`);
    // The slack is at least 0.01, so a length rounded to two decimals still fits: 1.234 to 3.571
    // lasts 2.337 and may be stored as 2.34, even when the tolerance is finer.
    demand(
      Math.abs(end - start - seconds) <= Math.max(tolerance, 0.01 + EPSILON),
      `${id}: duration mismatch`,
    );
    // With a precision of 0.04, a shot may start at 5.03 after one that ended at 5.00, but not at
    // 5.05.
    demand(!isMeasured || Math.abs(start - reached) <= tolerance, `${id}: timeline gap or overlap`);
    reached = end;
  }
  return reached;
}

/**
 * Runs from the general to the particular: status, mode and range start bind every study, and the
 * stricter demands after the early return bind measured ones alone.
 */
export function checkTiming(doc: ShotsDoc, state: AnalysisState): void {
  demand(shotsOf(doc).length > 0, "shots must be a nonempty array");
  // The optional chaining turns a missing state or timing into undefined, which is not in the
  // list, so the destructuring below is reached only with both present.
  demand(
    ["measured", "estimated", "unknown"].includes(state?.timing?.status),
    "state.timing.status must explicitly be measured, estimated or unknown",
  );
  const { timing, executionMode, source } = state;
  const isMeasured = timing.status === "measured";
  demand(
    ["platform-native", "local-assisted", "observation-draft"].includes(executionMode),
    "Invalid executionMode",
  );
  demand(
    !isMeasured || executionMode !== "observation-draft",
    "Observation drafts cannot claim measured timing",
  );
  const from = source?.rangeStartSeconds;
  demand(isNumber(from) && from >= 0, "source.rangeStartSeconds must be nonnegative");
  if (!isMeasured) return void checkShots(doc, false, EPSILON);

  const length = doc.meta?.durationSeconds;
  const { precisionSeconds: precision, method } = timing;
  demand(isNumber(length) && length > 0, "Measured duration must be positive");
  demand(
    isNumber(precision) && precision > 0 && precision <= 1,
    "Measured precisionSeconds must be >0 and <=1",
  );
  demand(method && method !== "unavailable", "Measured timing needs a source method");
  const tolerance = precision + EPSILON;
  const to = source.rangeEndSeconds;
  // An open range end is accepted. With one given, a range from 10 to 40 needs a duration of 30,
  // give or take the tolerance.
  demand(
    !isNumber(to) || Math.abs(to - from - length) <= tolerance,
    "Source range does not match analysis duration",
  );
  demand(
    Math.abs(checkShots(doc, true, tolerance) - length) <= tolerance,
    "Timeline does not cover full duration",
  );
}
