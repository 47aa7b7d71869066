/*
 * Slides the carriage and lets the plunger and needle follow. The tour and the visitor both set
 * nothing but `target`; on each tick x moves towards it, heightUnder() gives the height for that
 * x, and a spring carries the plunger there. draw() then takes the needle and the readout from
 * where the plunger is, not from where it is heading, so they bounce along with it.
 */
import { translateAlong } from "../../kit/iso-kit";
import { find, onKeys, partOf, pointerShare, setAttribute, setText } from "../shared/dom";
import { figureLoop, isCalm } from "../shared/loop";
import { approach, clamp, mix } from "../shared/numbers";
import type { Data } from "./build";
import { CARRIAGE_TOP, heightUnder, needleAt, REACH, readoutOf, STOPS } from "./gauge";

declare const __DATA__: Data;
const { P } = __DATA__;

const SECONDS_A_STOP = 2.2;
/**
 * Without overshoot the damping would have to be 2 × √420, about 41. At 26 the plunger bounces a
 * little as it lands on a block, while reduced motion uses the full value.
 */
const [STIFFNESS, DAMPING] = [420, 26];

const stage = find(".iso-stage");
const svg = find("svg", stage);
const readout = find("[data-readout]");
const parts = { carriage: partOf("carriage"), plunger: partOf("plunger"), needle: partOf("needle") };

let x = STOPS[0];
let target = x;
let clock = 0;
/**
 * Height above the surface plate, so it includes the carriage: 26 at the start, which draw() shows
 * as a reading of 18.
 */
const plunger = { at: heightUnder(x), rate: 0 };

function draw() {
  const reading = plunger.at - CARRIAGE_TOP;
  const text = readoutOf(x, reading);
  setAttribute(parts.carriage, "transform", translateAlong(P, [x, 0, 0]));
  setAttribute(parts.plunger, "transform", translateAlong(P, [0, 0, plunger.at]));
  setAttribute(parts.needle, "d", needleAt(reading, P));
  setText(readout, text);
  setAttribute(stage, "aria-valuenow", Math.round(reading));
  setAttribute(stage, "aria-valuetext", text);
}

/** Answers whether the plunger still moves. */
function springTo(want: number, dt: number) {
  const damping = isCalm() ? 2 * Math.sqrt(STIFFNESS) : DAMPING;
  // Four short steps a frame, speed before position, keep the stiff spring steady when a frame
  // takes long.
  for (let step = 0; step < 4; step++) {
    plunger.rate += (((want - plunger.at) * STIFFNESS - plunger.rate * damping) * dt) / 4;
    plunger.at += (plunger.rate * dt) / 4;
  }
  // Both have to be small, since a bouncing plunger passes its goal at full speed. It is then set
  // exactly on the goal, so no remainder is left in the reading.
  if (Math.abs(want - plunger.at) >= 0.005 || Math.abs(plunger.rate) >= 0.005) return true;
  Object.assign(plunger, { at: want, rate: 0 });
  return false;
}

const loop = figureLoop({
  stage,
  idle: 3600,
  onResume() {
    clock = 0;
  },
  tick(dt) {
    if (loop.touring) {
      clock += dt;
      // Each stop lasts 2.2 seconds and the round repeats: at 5 seconds the index is 2, the third
      // block.
      target = STOPS[Math.floor(clock / SECONDS_A_STOP) % STOPS.length];
    }
    x = isCalm() ? target : approach(x, target, dt, 0.28, 0.01);
    const bouncing = springTo(heightUnder(x), dt);
    draw();
    return bouncing || x !== target;
  },
});

function steer(position: number) {
  loop.takeOver();
  // REACH runs from 36.2 to 80.2, where the tip still touches a block at either end, so the
  // plunger cannot drop to the bare carriage.
  target = clamp(position, REACH[0], REACH[1]);
}

function point(event: PointerEvent) {
  const share = pointerShare(event, svg);
  // The middle half of the figure spans the whole reach.
  if (share) steer(mix(REACH[0], REACH[1], (share[0] - 0.25) / 0.5));
}
stage.addEventListener("pointermove", point);
// A tap has no move.
stage.addEventListener("pointerdown", point);
// Keeps the target as it is, so the carriage finishes its way after the pointer has left.
stage.addEventListener("pointerleave", () => steer(target));

/**
 * Steps count through STOPS, which run from the largest position to the smallest, so moving right
 * means a lower index. The infinite steps are clamped to the first and last block.
 */
const STEPS = new Map([
  ["ArrowRight", -1],
  ["ArrowUp", -1],
  ["ArrowLeft", 1],
  ["ArrowDown", 1],
  ["Home", -Infinity],
  ["End", Infinity],
]);

onKeys(stage, (key) => {
  const step = STEPS.get(key);
  if (step === undefined) return false;
  // Measured from the target and not from x, so quick presses add up while the carriage is still
  // on its way.
  const distances = STOPS.map((stop) => Math.abs(stop - target));
  steer(STOPS[clamp(distances.indexOf(Math.min(...distances)) + step, 0, STOPS.length - 1)]);
  return true;
});

// Also sets the slider's spoken text, which the built page does not contain.
draw();
