// Where a quarter is, from its age alone.
import type { Point3 } from "../../../kit/iso-kit";
import { add3, lerp3, unit3 } from "../../../kit/lathe";
import { clamp, smooth } from "../../shared/numbers";
import { D, parts } from "./figure";

const { slot, mech, chute, box } = D;
const { COIN_R, COIN_T } = parts;

export const [FLY, INSERT, MECH] = [0.9, 0.34, 0.42];
/**
 * One unit is 5 mm: a 24.26 mm quarter has a radius of 2.426 units, and 9.81 m/s² becomes 1962
 * units/s².
 */
const GRAVITY = 1962;
/**
 * Sine and cosine of 30°, the pitch that the coin rolls down.
 */
const [SN, CS] = [0.5, Math.sqrt(3) / 2];
export const FLAT: Point3 = [0, 0, 1];
const ON_EDGE: Point3 = [1, 0, 0];
const SPIN = 7;
const WALL = 0.7;

const chuteZ = (y: number) => chute.z0 - chute.slope * (chute.y0 - y);
const rollingAt = (y: number): Point3 => [slot.x, y - COIN_R * SN, chuteZ(y) + COIN_R * CS];

const SLOT_OUT: Point3 = [slot.x, slot.y + 9, slot.z];
const SLOT_IN: Point3 = [slot.x, slot.y - 12, slot.z];
const FLOOR = box.z0 + WALL + COIN_T / 2;
/** A rolling disc puts a third of its energy into its spin. */
const ROLL_A = (2 / 3) * GRAVITY * SN;
const ROLL_LEN = (mech.y0 - chute.y1) / CS;
const T_ROLL = Math.sqrt((2 * ROLL_LEN) / ROLL_A);
const V_END = ROLL_A * T_ROLL;
const END = rollingAt(chute.y1);
/**
 * Solves the fall for the moment when the centre is one radius above FLOOR, with the coin still on
 * edge.
 */
const T_DROP =
  (Math.sqrt((V_END * SN) ** 2 + 2 * GRAVITY * (END[2] - FLOOR - COIN_R)) - V_END * SN) / GRAVITY;
const LAND_Y = END[1] - V_END * CS * T_DROP;

/** A golden-angle spiral around the place where a free fall ends. */
export function pileSpot(i: number): Point3 {
  // The radius grows with the root of i and stays at 5 from i = 21. Coin 12 starts a second layer,
  // one thickness higher.
  const [angle, r] = [2.39996 * i, Math.min(5, 1.1 * Math.sqrt(i))];
  const margin = WALL + COIN_R + 0.3;
  const y = clamp(LAND_Y + r * Math.sin(angle), box.y0 + margin, box.y1 - margin);
  return [slot.x + 1.2 * r * Math.cos(angle), y, FLOOR + Math.floor(i / 12) * COIN_T];
}

export interface Pose {
  layer: "fly" | "chute" | "fall";
  centre: Point3;
  axis: Point3;
  spin: number;
  clip?: "door" | "mech";
  settled?: boolean;
}

/** Null while the mech holds the coin. */
export function coinPose({ t, from, landAt }: { t: number; from: Point3; landAt: Point3 }): Pose | null {
  if (t < FLY) {
    const s = smooth(0, FLY, t);
    const [x, y] = lerp3(from, SLOT_OUT, 0.5);
    const over: Point3 = [x, y, Math.max(from[2], SLOT_OUT[2]) + 26];
    // A quadratic curve whose control point hangs 26 above the higher end, so the coin comes down
    // to the slot from above.
    const centre = lerp3(lerp3(from, over, s), lerp3(over, SLOT_OUT, s), s);
    return {
      layer: "fly",
      centre,
      axis: unit3(lerp3(FLAT, ON_EDGE, smooth(0.15, 0.85, t / FLY))),
      spin: SPIN * s,
    };
  }
  t -= FLY;
  if (t < INSERT) {
    const centre = lerp3(SLOT_OUT, SLOT_IN, smooth(0, INSERT, t));
    return { layer: "fly", centre, axis: ON_EDGE, spin: SPIN, clip: "door" };
  }
  t -= INSERT + MECH;
  // At an age of 1.3 s, t is 1.3 − 0.9 − 0.76 = −0.36 here, so the mech still holds the coin.
  if (t < 0) return null;
  if (t < T_ROLL) {
    const rolled = (ROLL_A * t * t) / 2;
    const centre = rollingAt(mech.y0 - rolled * CS);
    const clip = centre[1] + COIN_R > mech.y0 ? "mech" : undefined;
    // Rolling without slipping turns the coin by distance over radius.
    return { layer: "chute", centre, axis: ON_EDGE, spin: SPIN + rolled / COIN_R, clip };
  }
  t -= T_ROLL;
  if (t < T_DROP) {
    // Across, the coin heads straight for its own spot while its height follows gravity; both end
    // at T_DROP.
    const [x, y] = lerp3(END, landAt, t / T_DROP);
    const z = END[2] - V_END * SN * t - (GRAVITY * t * t) / 2;
    return { layer: "fall", centre: [x, y, z], axis: ON_EDGE, spin: SPIN + ROLL_LEN / COIN_R + 20 * t };
  }
  t -= T_DROP;
  const tip = smooth(0, 0.16, t);
  const centre = add3(landAt, [0, 0, COIN_R * (1 - tip)]);
  // The coin lies flat from 0.16 s and counts as settled after 0.22 s.
  return { layer: "fall", centre, axis: unit3(lerp3(ON_EDGE, FLAT, tip)), spin: SPIN, settled: t > 0.22 };
}
