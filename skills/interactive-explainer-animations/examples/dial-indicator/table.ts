// The surface plate with its scale, the rails, and the carriage on them.
import {
  insetPlan,
  lineOnTop,
  type Plan,
  type Point3,
  planOutline,
  slabOf,
  topTicks,
} from "../../kit/iso-kit";
import { benchSvg } from "../shared/bench";
import { L, S } from "../shared/pen";
import { BLOCK_W, BLOCKS, blockStart, CARRIAGE_TOP } from "./gauge";
import { block, D, FOOT_H, knob, MID, P, PLAIN, PLATE, PLATE_H } from "./view";

/**
 * Draws the plate with its ticks, two rails with a stop, and a carriage loaded with blocks, each
 * as one string of SVG made through the shared projection P. Pieces are joined in painting order,
 * so a later one covers an earlier one. Heights count from the plate's top at z = 0: the rails
 * rise to CARRIAGE_Z, the carriage's body starts there, and the blocks stand on CARRIAGE_TOP.
 * These two numbers place the rails and the stops at both ends.
 */
const [RAIL_FROM, RAIL_TO] = [2, 124];
const CARRIAGE: Plan = { x: -28, y: -24, w: 56, d: 48, r: 3 };
const CARRIAGE_Z = 3;

export function surfacePlate() {
  const ticks = topTicks(-104, 116, 4, 5, 49.8, 0.6, [2, 3.6], P);
  return [
    benchSvg(P, { plan: PLATE, thickness: PLATE_H, footHeight: FOOT_H }),
    S(slabOf({ x: -110, y: 49, w: 230, d: 7, r: 1 }, 0, 0.6, P, 3), { tone: "lo", crease: "none" }),
    L(ticks.minor),
    L(ticks.major, MID),
    D(
      [-108, 118].map((x): Point3 => [x, 52.5, 0.6]),
      { size: 0.45 },
    ),
  ].join("");
}

export function rails() {
  const rail = (y: number) =>
    block({ x: RAIL_FROM, y, w: RAIL_TO - RAIL_FROM, d: 5, r: 1 }, 0, CARRIAGE_Z, 3, 0.4) +
    D(
      [8, 118].map((x): Point3 => [x, y + 2.5, CARRIAGE_Z]),
      { size: 0.4 },
    );
  // The stop is 5 wide, so starting at 2 - 5 = -3 it ends just where the rails begin. The stop at
  // the other end is endStop() with its default x, and is not part of this string.
  return endStop(RAIL_FROM - 5) + rail(-20) + rail(15);
}

export const endStop = (x = RAIL_TO) =>
  block({ x, y: -23, w: 5, d: 46, r: 1 }, 0, 7, 3, 0.5) +
  D(
    [-18, 18].map((y): Point3 => [x + 2.5, y, 7]),
    { size: 0.45 },
  );

/** About its own origin. */
export function carriage() {
  // Only the fill path of this thin slab is used, blurred as a shadow. It is painted first so that
  // the body lies over it.
  const shadow = slabOf(insetPlan(CARRIAGE, 3), CARRIAGE_Z, 0.1, P).fill;
  const across = (y: number) => lineOnTop([CARRIAGE.x, y], [CARRIAGE.x + CARRIAGE.w, y], CARRIAGE_TOP, P);
  return [
    `<path class="iso-halo" style="filter:blur(4px)" d="${shadow}"/>`,
    block(CARRIAGE, CARRIAGE_Z, CARRIAGE_TOP - CARRIAGE_Z, 5, 0.6),
    D(
      [-22, -8, 8, 22].map((x): Point3 => [x, 21.4, CARRIAGE_TOP]),
      { size: 0.4, tone: "lo" },
    ),
    L(across(-15.5) + across(15.5), { tone: "faint" }),
    ...BLOCKS.flatMap((height, index) => {
      const plan = { x: blockStart(index), y: -12, w: BLOCK_W, d: 24, r: 1 };
      return [
        S(slabOf(plan, CARRIAGE_TOP, height, P, 3, 0.5), { tone: "hi", crease: "lo" }),
        L(planOutline(insetPlan(plan, 2), CARRIAGE_TOP + height, P), { tone: "faint" }),
      ];
    }),
    S(slabOf({ x: 18, y: 23, w: 4, d: 4, r: 1 }, 4, 3, P, 2), PLAIN),
    knob([20, 28], 3, CARRIAGE_Z, 5),
  ].join("");
}
