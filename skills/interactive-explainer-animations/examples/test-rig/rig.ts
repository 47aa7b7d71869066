// The glass under test: it swells when pressed, leans and stretches when pulled, and swings back when let go.
import { type Spring, spring } from "../../kit/components/live";
import { fixed } from "../../kit/geometry/numbers";
import { clamp } from "../shared/numbers";

export type Pair = [number, number];
export type Tuning = readonly [stiffness: number, drag: number];

export interface Member {
  /** 0 at rest, 1 under the finger. */
  swell: Spring;
  /** The carriage's place along x, in px. */
  lean: Spring;
}

export interface Pose {
  /** The x of the glass's centre. */
  mid: number;
  half: Pair;
  lean: number;
  press: number;
}

export const HALF: Pair = [60, 16];
export const SWELL = 0.08;
export const SWELL_MOST = 6;
export const SWELL_FLOOR = -0.25;
export const RUBBER = 0.55;
const STRETCH = 0.35;
export const STRETCH_MOST = 0.08;
const THIN = 0.5;
const SOFT = 1;
export const GIVE = 14;
export const REACH = 0.15;
export const GIVE_MOST = 0.25;
export const FRAME = 1 / 60;
export const PRESS_SPRING: Tuning = [700, 32];
export const HOLD_SPRING: Tuning = [540, 40];
export const RELEASE_SPRING: Tuning = [320, 16];
export const STILL_ENOUGH = 0.1;
export const DRAG = 80;
export const PULL_MOST = 110;

const LONGEST = Math.max(...HALF);
export const SHARE = Math.min(SWELL, SWELL_MOST / LONGEST);
export const GIVEN = Math.min(GIVE, REACH * 2 * LONGEST);
export const ACROSS = (GIVEN * HALF[1]) / LONGEST;
export const DIP_MOST = -SWELL_FLOOR * SHARE * 100;
export const SIDE_GROWTH = SHARE * HALF[0];

export const zeta = ([stiffness, drag]: Tuning) => drag / (2 * Math.sqrt(stiffness));

/** Gives less the further it goes, and never reaches the limit. */
export const rubberBand = (distance: number, limit: number) =>
  limit > 0 ? limit * (1 - 1 / (1 + (RUBBER * distance) / limit)) : 0;

export const grownOf = ({ swell }: Member) => 1 + SHARE * Math.max(swell.at, SWELL_FLOOR);

export const memberAt = (swell = 0, lean = 0): Member => ({
  swell: { at: swell, rate: 0 },
  lean: { at: lean, rate: 0 },
});

/** A calm glass swells but never leans. */
export function step(member: Member, held: boolean, pull: number, dt: number, calm = false) {
  const lean = held && !calm ? Math.sign(pull) * rubberBand(Math.abs(pull), GIVEN) : 0;
  spring(member.swell, held ? 1 : 0, dt, ...(held ? PRESS_SPRING : RELEASE_SPRING), calm);
  spring(member.lean, lean, dt, ...(held ? HOLD_SPRING : RELEASE_SPRING), calm);
}

/** The end that is pulled moves with the carriage; the far end lags behind. */
export function poseOf(member: Member): Pose {
  const grow = grownOf(member);
  const lean = member.lean.at;
  const long = grow * HALF[0];
  const most = STRETCH_MOST * long;
  const stretch = most * Math.tanh((STRETCH * (Math.hypot(lean, SOFT) - SOFT)) / most);
  const ratio = 1 + stretch / long;
  return {
    mid: lean - Math.sign(lean) * stretch,
    half: [long * ratio, grow * HALF[1] * ratio ** -THIN],
    lean,
    press: clamp(member.swell.at, 0, 1.2),
  };
}

/** Where the point is now that lies at x on the resting glass. */
export const carried = (pose: Pose, x: number) => pose.mid + (pose.half[0] / HALF[0]) * x;

/** Step once after an input before asking: a new pull does not show here until then. */
export const settled = ({ swell, lean }: Member, held: boolean, pull: number) =>
  swell.rate === 0 &&
  lean.rate === 0 &&
  (held ? swell.at === 1 : swell.at === 0 && lean.at === 0 && pull === 0);

export const one = (value: number) => fixed(value, 1);
export const two = (value: number) => fixed(value, 2);
export const sizeText = ({ half }: Pose) => `${one(2 * half[0])} × ${one(2 * half[1])}`;
export const leanText = ({ lean }: Pose) => `${one(Math.abs(lean))} px`;
export const readoutOf = (pose: Pose) => `${sizeText(pose)} · lean ${leanText(pose)}`;

function heldLong(pull: number) {
  const member = memberAt();
  for (let frame = 0; frame < 360; frame++) step(member, true, pull, FRAME);
  return member;
}

export const steady = (pull: number) => poseOf(heldLong(pull));

function pressRun() {
  const member = memberAt();
  const run = { peak: 0, peakAt: 0 };
  for (let frame = 1; frame <= 120; frame++) {
    step(member, true, 0, FRAME);
    const width = 2 * poseOf(member).half[1];
    if (width > run.peak) [run.peak, run.peakAt] = [width, frame * FRAME];
  }
  return run;
}

function releaseRun(pull: number) {
  const member = heldLong(pull);
  const run = { swing: 0, swingAt: 0, dip: 0, still: 0 };
  for (let frame = 1; frame <= 300; frame++) {
    step(member, false, 0, FRAME);
    const { mid, half, lean } = poseOf(member);
    const past = -Math.sign(pull) * lean;
    if (past > run.swing) [run.swing, run.swingAt] = [past, frame * FRAME];
    run.dip = Math.max(run.dip, (1 - grownOf(member)) * 100);
    const edgeOff = Math.max(Math.abs(mid) + Math.abs(half[0] - HALF[0]), Math.abs(half[1] - HALF[1]));
    if (edgeOff > STILL_ENOUGH) run.still = (frame + 1) * FRAME;
  }
  return run;
}

export const REST = poseOf(memberAt());
export const PRESSED = steady(0);
export const PULLED = steady(-DRAG);
export const PULLED_MOST = steady(-PULL_MOST);
export const PRESS_RUN = pressRun();
export const RELEASE_RUN = releaseRun(-DRAG);
