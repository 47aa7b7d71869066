// Carries merge to its goal through two lags in series, so that it starts as softly as it arrives.
import { asksForStillness } from "../../kit/components/live";
import { clamp, mix } from "../shared/numbers";
import { MERGE, MERGE_LEAST, MERGE_MOST } from "./rig";

/** Time constants in ms: under the reader's hand, and on its own. */
export const FOLLOW = 150;
export const GLIDE = 560;
const SETTLED = 0.004;
const FIRST_FRAME = 16;
const LONGEST_FRAME = 64;

export function motionOf(draw: (merge: number) => void) {
  const motion = { goal: MERGE, shown: MERGE, aim, stop };
  let lead = MERGE;
  let tau = FOLLOW;
  let frame = 0;
  let last: number | undefined;

  function arrive() {
    lead = motion.shown = motion.goal;
  }

  function tick(now: number) {
    const dt = last === undefined ? FIRST_FRAME : Math.min(now - last, LONGEST_FRAME);
    last = now;
    const blend = 1 - Math.exp(-dt / tau);
    lead = mix(lead, motion.goal, blend);
    motion.shown = mix(motion.shown, lead, blend);
    const done = [lead, motion.shown].every((value) => Math.abs(motion.goal - value) < SETTLED);
    if (done) arrive();
    frame = done ? 0 : requestAnimationFrame(tick);
    draw(motion.shown);
  }

  function stop() {
    cancelAnimationFrame(frame);
    frame = 0;
  }

  function aim(merge: number, pace = FOLLOW) {
    motion.goal = clamp(merge, MERGE_LEAST, MERGE_MOST);
    tau = pace;
    if (asksForStillness()) {
      stop();
      arrive();
      draw(motion.shown);
    } else if (!frame) {
      last = undefined;
      frame = requestAnimationFrame(tick);
    }
  }

  return motion;
}
