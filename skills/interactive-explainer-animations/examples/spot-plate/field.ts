// A pair of drops as one distance field. u runs from the large drop's centre to the small one's, v across.
import { clamp } from "../shared/numbers";
import { RA, RB, spanOf } from "./layout";

/** Negative inside the glass. */
export type Field = (u: number, v: number) => number;

/** With this reach and depth the middle of a gap has the value (gap − merge) / 2: it closes exactly at merge. */
const UNIFORM = 2;
const DEPTH = 0.25;
/** Shares of the reach: everywhere, and on top of that between the drops. The outer sides hardly swell. */
const SIDE = 0.35;
const FACING = 0.65;

export const reachOf = (merge: number) => UNIFORM * merge;
export const sideOf = (merge: number) => Math.round(SIDE * reachOf(merge) * 10) / 10;

export function fieldOf(gap: number, merge: number): Field {
  const span = spanOf(gap);
  const most = reachOf(merge);
  return (u, v) => {
    const toLarge = Math.sqrt(u * u + v * v);
    const toSmall = Math.sqrt((u - span) * (u - span) + v * v);
    const a = toLarge - RA;
    const b = toSmall - RB;
    const nearest = Math.min(a, b);
    const spread = Math.abs(a - b);
    if (spread >= most) return nearest;
    const facing = clamp((1 - (u * (u - span) + v * v) / Math.max(toLarge * toSmall, 1e-4)) / 2);
    const reach = most * (SIDE + FACING * facing);
    const blend = Math.max(reach - spread, 0) / reach;
    return nearest - blend * blend * reach * DEPTH;
  };
}

/** What is left of a gap while the drops bulge toward each other. */
export function seenGapOf(gap: number, merge: number) {
  if (gap >= reachOf(merge)) return gap;
  return gap <= merge ? 0 : 2 * Math.sqrt(merge * (gap - merge));
}

/** Narrows down where `holds` ends between `low`, where it holds, and `high`. */
export function bisect(low: number, high: number, steps: number, holds: (value: number) => boolean) {
  for (let step = 0; step < steps; step++) {
    const middle = (low + high) / 2;
    if (holds(middle)) low = middle;
    else high = middle;
  }
  return { low, high };
}

const GOLDEN = (Math.sqrt(5) - 1) / 2;
const SCAN = 48;

/** The width of a joined pair's waist. */
export function neckOf(gap: number, merge: number) {
  if (gap >= merge) return 0;
  const field = fieldOf(gap, merge);
  const halfAt = (u: number) => (field(u, 0) < 0 ? bisect(0, RA + 12, 30, (v) => field(u, v) < 0).low : 0);
  const [from, to] = [RA - 8, RA + gap + 8];
  const step = (to - from) / SCAN;
  let [waist, least] = [(from + to) / 2, Infinity];
  for (let index = 0; index <= SCAN; index++) {
    const half = halfAt(from + index * step);
    if (half > 0 && half < least) [waist, least] = [from + index * step, half];
  }
  let [low, high] = [Math.max(from, waist - step), Math.min(to, waist + step)];
  for (let round = 0; round < 24; round++) {
    const [c, d] = [high - GOLDEN * (high - low), low + GOLDEN * (high - low)];
    if (halfAt(c) < halfAt(d)) high = d;
    else low = c;
  }
  return 2 * halfAt((low + high) / 2);
}
