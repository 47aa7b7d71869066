// The seven blades at a merge. A feeler blade turns with the lead as far as its own stop.
import { extrude, lineOnTop, onTop, type Plane, type SolidPaths } from "../../kit/iso-kit";
import { radians } from "../shared/numbers";
import {
  angleOf,
  BLADE_LONG,
  BLADE_Z,
  DECK_H,
  GAPS,
  LEAD_H,
  LEAD_LONG,
  P,
  polar,
  ROWS,
  thicknessOf,
} from "./rig";

const BUTT = 7.2;
const TIP = 4.2;
const LEAD_TIP = 3.2;
const ARC = 10;

export interface BladePose extends SolidPaths {
  line: string;
}

export interface FanPose {
  /** The feeler blades from the bottom, then the lead. */
  blades: BladePose[];
  /**
   * One path string that holds the outlines of all the blades.
   */
  halo: string;
  /**
   * One flag for each gap, so it is one shorter than `blades`: the lead has none.
   */
  out: boolean[];
}

/**
 * Runs through 180 degrees from `from`, both ends included. From -90 it starts at (centre,
 * -radius), passes (centre + radius, 0) and ends at (centre, radius).
 */
const halfCircle = (centre: number, radius: number, from: number) =>
  Array.from({ length: ARC + 1 }, (_, step): Plane => {
    const angle = radians(from + (180 * step) / ARC);
    return [centre + radius * Math.cos(angle), radius * Math.sin(angle)];
  });

/**
 * The tip's half circle ends on the side where the butt's begins, so the two lists join into one
 * closed outline. The straight flanks are just the jumps between them.
 */
const bladeOf = (long: number, tip: number) => ({
  long,
  outline: [...halfCircle(long, tip, -90), ...halfCircle(0, BUTT, 90)],
});
const FEELER = bladeOf(BLADE_LONG, TIP);
const LEAD = bladeOf(LEAD_LONG, LEAD_TIP);

/**
 * The halo uses `DECK_H` and not the blade's own height, so it lies flat on the deck however high
 * the blade sits in the stack.
 */
function placed({ long, outline }: typeof LEAD, angle: number, z: number, thickness: number) {
  const ring = outline.map(([u, v]) => polar(angle, u, v));
  const line = lineOnTop(polar(angle, 13), polar(angle, long - 6), z + thickness, P);
  return { pose: { ...extrude(ring, z, thickness, P), line }, halo: onTop(ring, DECK_H, P, true) };
}

/**
 * With merge at 24, a blade for a gap of 10 stays at the angle of 10 and counts as out, while one
 * for a gap of 30 still turns with the lead at 24. A gap equal to merge is not out yet, the same
 * strict comparison that decides whether a pair has joined.
 */
export function fanOf(merge: number): FanPose {
  const blades = [
    ...GAPS.map((gap, i) => placed(FEELER, angleOf(Math.min(merge, gap)), BLADE_Z[i], thicknessOf(gap))),
    placed(LEAD, angleOf(merge), BLADE_Z[ROWS], LEAD_H),
  ];
  return {
    blades: blades.map(({ pose }) => pose),
    halo: blades.map(({ halo }) => halo).join(""),
    out: GAPS.map((gap) => gap < merge),
  };
}
