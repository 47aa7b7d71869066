import { clamp } from "./values";

const BEGUN = performance.timeOrigin;

/**
 * The date by a clock that nobody can set. How long something took, and how old it is, is the difference of two of
 * these; `Date.now()` jumps, and is for what people read and what other processes compare.
 */
export const steadyNow = () => BEGUN + performance.now();

/** Whoever waits looks more often than this; what took longer was a sleep. */
const LONGEST_STEP_MS = 120_000;

/** How long has really been waited: every look adds the time since the last one, but no sleep. */
export function startWatch(now = steadyNow): () => number {
  let last = now();
  let watched = 0;
  return () => {
    const time = now();
    watched += clamp(time - last, 0, LONGEST_STEP_MS);
    last = time;
    return watched;
  };
}
