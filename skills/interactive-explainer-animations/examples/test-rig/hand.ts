// What works the rig, be it the pointer, the keys or the tour, and the probe that follows it.
import { follow } from "../../kit/components/live";
import { clamp, smooth } from "../shared/numbers";
import { type Frame, frameOf } from "./pose";
import { DRAG, memberAt, PULL_MOST, poseOf, readoutOf, settled, step } from "./rig";
import { GRAB_MOST, HOVER, PROBE_HOME, PROBE_MAX, PROBE_MIN } from "./view";

/** Time constants in seconds. */
const SLIDE = 0.06;
const DROP = 0.035;

const TOUR_AT = 30;
/** Seconds into the tour at which each of its moves begins. */
const TOUR = { press: 0.5, pull: 0.9, hold: 1.8, letGo: 3, again: 5 };

export type Holder = "pointer" | "keys" | "tour";

export interface Moment {
  frame: Frame;
  held: boolean;
  pull: number;
  readout: string;
}

/**
 * The returned object is shared and mutable, while goal, finger and lift stay private to the
 * closures. Inputs only set targets; nothing drawn moves until advance runs.
 */
export function handOf() {
  const member = memberAt();
  const hand = {
    holder: null as Holder | null,
    grab: 0,
    pull: 0,
    hover,
    take,
    pullTo,
    letGo,
    tour,
    advance,
    moment,
  };
  let goal = PROBE_HOME;
  let finger = goal;
  let lift = HOVER;

  function hover(x: number) {
    goal = clamp(x, PROBE_MIN, PROBE_MAX);
  }

  function take(holder: Holder, x: number) {
    hand.holder = holder;
    // What lies beyond the grab limit becomes pull at once: a press at x 60 grabs at 52 and starts
    // with a pull of 8.
    hand.grab = clamp(x, -GRAB_MOST, GRAB_MOST);
    pullTo(x - hand.grab);
  }

  function pullTo(pull: number) {
    hand.pull = clamp(pull, -PULL_MOST, PULL_MOST);
    // The pull keeps its own value even where the probe runs out of travel: grab 0 with pull 80
    // sends the probe only to 48.
    hover(hand.grab + hand.pull);
  }

  function letGo() {
    // The goal is left alone, so the probe rises where it is instead of travelling home.
    hand.holder = null;
    hand.pull = 0;
  }

  function tour(seconds: number) {
    // The tour repeats every 5 seconds, so second 7 plays as second 2. During the hold, take runs
    // each frame and zeroes the pull, so pullTo must follow it.
    const time = seconds % TOUR.again;
    if (time < TOUR.press) hover(TOUR_AT);
    else if (time >= TOUR.letGo) letGo();
    else {
      take("tour", TOUR_AT);
      pullTo(-DRAG * smooth(TOUR.pull, TOUR.hold, time));
    }
  }

  /** Answers whether something still moves. */
  function advance(dt: number, calm: boolean) {
    const held = hand.holder !== null;
    const height = held ? 0 : HOVER;
    finger = follow(finger, goal, dt, SLIDE, calm);
    lift = follow(lift, height, dt, DROP, calm);
    step(member, held, hand.pull, dt, calm);
    return finger !== goal || lift !== height || !settled(member, held, hand.pull);
  }

  function moment(): Moment {
    const pose = poseOf(member);
    const held = hand.holder !== null;
    const frame = frameOf(pose, pose.lean, hand.grab, finger, lift, PROBE_HOME, held);
    return { frame, held, pull: hand.pull, readout: readoutOf(pose) };
  }

  return hand;
}
