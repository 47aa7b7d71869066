// The paths of everything that stands still.
import { along, edgeNormals } from "../../kit/geometry/polygons";
import {
  circleRing,
  corners,
  extrude,
  insetPlan,
  onTop,
  type Plan,
  type Plane,
  pathOf,
  radialTicks,
  ringOf,
  ringSeam,
  rise,
  sideSeam,
  topMatrix,
} from "../../kit/iso-kit";
import { mix, radians } from "../shared/numbers";
import { runsOf } from "../shared/runs";
import { shapesFor } from "../shared/shapes";
import {
  AZIMUTH,
  angleOf,
  BASE,
  BASE_H,
  BORDER,
  BOTTLE,
  COLS,
  DATUM_Y,
  DECK,
  DECK_H,
  FLOOR,
  FOOT_H,
  GAPS,
  MERGE_MOST,
  P,
  PIVOT,
  polar,
  ROW_RIM,
  rowX,
  rowY,
  SCALE_R,
  STACK_TOP,
  STOP_R,
  SWEEP,
  TRAY,
  TRAY_H,
  VIEW,
  WASHER_H,
  WELL_D,
  WELL_HALF,
  WELLS,
} from "./rig";

/**
 * The gaps and the end of the scale are filled in, but the radii and the counts of channels and
 * blades are plain text to keep in step with the layout.
 */
export const LABEL = `A lab spot plate on a bench. The plate has six channels, each holding a pair of glass drops, R30 and R22, at gaps of ${GAPS.join(", ")} px, drawn to scale against a ruler on the rim. On the right, beside a dropper bottle, a fan of six feeler blades, one for each gap, turns on a pivot over a protractor marked 0 to ${MERGE_MOST} px; the top blade is merge. As it opens, each blade stops at its own gap, and the pair with that gap runs together into one piece of glass.`;

const { solid, cylinder, ring, inlay, spots } = shapesFor(P);

/**
 * Both ends are included: from 0 to 10 with a count of 5 gives 0, 2.5, 5, 7.5, 10. The count must
 * be at least 2, since 1 would divide zero by zero.
 */
const spread = (from: number, to: number, count: number) =>
  Array.from({ length: count }, (_, i) => mix(from, to, i / (count - 1)));

/** The point of a circle that lies `turn` radians beside the one nearest to the viewer. */
function onRim([x, y]: Plane, radius: number, turn: number): Plane {
  const angle = radians(AZIMUTH) + turn;
  return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
}

/** Unlike the kit's, all `count` lines lie on the visible side. */
const knurl = (centre: Plane, radius: number, z0: number, z1: number, count: number) =>
  spread(-0.42 * Math.PI, 0.42 * Math.PI, count)
    .map((turn) => rise(onRim(centre, radius, turn), z0 + 0.4, z1 - 0.4, P))
    .join("");

/**
 * Meant to be spread into an art object, which is why all three plates carry `screws` and
 * `screwRings`.
 */
const screwsOf = (plan: Plan, inset: number, z: number, radius: number) => ({
  screws: spots(z, ...corners(plan, inset)),
  screwRings: corners(plan, inset)
    .map((centre) => ring(centre, radius, z, 18))
    .join(""),
});

/**
 * Height 0 is the top of the base slab, so the slab and its feet reach down into negative values.
 */
const GROUND = -BASE_H - FOOT_H;

/**
 * A post ends 1.2 below the slab and its flange fills exactly that space: GROUND + FOOT_H - 1.2
 * equals -BASE_H - 1.2.
 */
export const BASE_ART = {
  halo: solid(insetPlan(BASE, 6), GROUND, 0.4, 8).fill,
  feet: corners(BASE, 18).map((centre) => ({
    post: cylinder(centre, 3.6, GROUND, FOOT_H - 1.2, 24),
    flange: cylinder(centre, 4.8, -BASE_H - 1.2, 1.2, 28),
  })),
  slab: solid(BASE, -BASE_H, BASE_H, 10, 2.2),
  groove: sideSeam(BASE, -4.5, P, 10),
  inlay: inlay(BASE, 4, 0),
  ...screwsOf(BASE, 6, 0, 1.6),
};

function wellOf(plan: Plan) {
  const rim = ringOf(plan, 12);
  // Of a hole, the wall that shows is the far one.
  const near = edgeNormals(rim).normals.map(([x, y]) => x * VIEW[0] + y * VIEW[1] > 1e-9);
  // The far edges form a single run on a convex rim, so the first run is the whole far side. The
  // wall is then that run at the tray's top, followed by the same run at floor height in reverse,
  // which closes the band without crossing itself.
  const far = along(rim, runsOf(near, false)[0]);
  return {
    opening: onTop(rim, TRAY_H, P, true),
    wall: pathOf([...spots(TRAY_H, ...far), ...spots(FLOOR, ...far).reverse()], true),
    foot: onTop(far, FLOOR, P),
  };
}

/** A point beside a well: x from its centre line, y from its datum. */
const beside = (row: number, x: number, y: number): Plane => [rowX(row) + x, rowY(row) + DATUM_Y + y];
const markOf = (row: number, from: number, to: number, y: number) =>
  onTop([beside(row, from, y), beside(row, to, y)], TRAY_H, P);

const RULER_X = WELL_HALF + 2.2;
/**
 * Every second pixel from 0 on. Multiples of 8 become the long marks, so 0, 8 and 16 are long and
 * 2, 4 and 6 are short.
 */
const TICKS = Array.from({ length: MERGE_MOST / 2 + 1 }, (_, i) => 2 * i);
const rulers = (ticks: number[], length: number) =>
  GAPS.flatMap((_, row) => ticks.map((y) => markOf(row, RULER_X, RULER_X + length, y))).join("");

/**
 * Numbers a channel with dots, one more than its row index, centred on the well: row 2 has offsets
 * -3.2, 0 and 3.2.
 */
function countOf(row: number) {
  // Halfway across the strip past the well's end, which is `ROW_RIM` wide for the first `COLS`
  // channels and `BORDER` wide for the others.
  const y = rowY(row) + WELL_D + (row < COLS ? ROW_RIM : BORDER) / 2;
  return Array.from({ length: row + 1 }, (_, dot): Plane => [rowX(row) + 3.2 * (dot - row / 2), y]);
}

/**
 * The rulers stand on the positive x side of each well and the datum mark on the other. The gap
 * dots sit at `RULER_X + 7`, clear of the long marks, which end at 4.6.
 */
export const TRAY_ART = {
  slab: solid(TRAY, 0, TRAY_H, 10, 2.4),
  groove: sideSeam(TRAY, 0.42 * TRAY_H, P, 10),
  inlay: inlay(TRAY, 4.2, TRAY_H, 10),
  wells: WELLS.map(wellOf),
  counts: spots(TRAY_H, ...GAPS.flatMap((_, row) => countOf(row))),
  ...screwsOf(TRAY, 7, TRAY_H, 1.7),
  minor: rulers(
    TICKS.filter((y) => y % 8 !== 0),
    2.2,
  ),
  major: rulers(
    TICKS.filter((y) => y % 8 === 0),
    4.6,
  ),
  datum: GAPS.map((_, row) => markOf(row, -WELL_HALF - 3.4, -WELL_HALF - 0.8, 0)).join(""),
  gapMarks: spots(TRAY_H, ...GAPS.map((gap, row) => beside(row, RULER_X + 7, gap))),
};

/**
 * Same centre, radius and step count as the bottle's `body`, so that the seams drawn from it lie
 * on that wall. Change them together.
 */
const BODY = circleRing(...BOTTLE, 19, 44);
/**
 * In radians from the point nearest to the viewer. It must stay below a quarter turn, or the
 * highlight would move round to the hidden side.
 */
const SHINE_TURN = 0.95;

/**
 * From the body upward the heights are literal and each part starts where the last one ends: 8 +
 * 32 = 40, 40 + 2.2 = 42.2, and so on up to 68. Only the coaster is tied to `DECK_H`, so a new
 * deck height means moving all the others too.
 */
export const BOTTLE_ART = {
  coaster: cylinder(BOTTLE, 25, DECK_H, 2, 44),
  coasterRing: ring(BOTTLE, 22.6, 8, 40),
  coasterDots: spots(8, ...circleRing(...BOTTLE, 23.8, 8).filter((_, i) => i % 2 === 1)),
  body: cylinder(BOTTLE, 19, 8, 32, 44),
  foot: ringSeam(BODY, 10.4, P),
  level: ringSeam(BODY, 29, P),
  shine: rise(onRim(BOTTLE, 19, SHINE_TURN), 13, 36, P),
  shoulder: cylinder(BOTTLE, 15.5, 40, 2.2, 40),
  neck: cylinder(BOTTLE, 11, 42.2, 2.2, 36),
  collar: cylinder(BOTTLE, 9.4, 44.4, 2.6, 36),
  cap: cylinder(BOTTLE, 10, 47, 11, 36),
  capKnurl: knurl(BOTTLE, 10, 48, 57, 15),
  capRing: ring(BOTTLE, 7.2, 58, 32),
  bulb: cylinder(BOTTLE, 6, 58, 10, 32),
  bulbShine: rise(onRim(BOTTLE, 6, SHINE_TURN), 60, 66, P),
  bulbRing: ring(BOTTLE, 3.4, 68, 24),
  tip: spots(68, BOTTLE),
};

/**
 * Gives `steps + 1` points. `from` may be the larger angle, which walks the arc backward.
 */
const arc = (radius: number, from: number, to: number, steps: number) =>
  spread(from, to, steps + 1).map((angle) => polar(angle, radius));

/**
 * The outer arc runs forward and the inner one back, which makes one closed ring. It curves in on
 * itself, hence `convex: false`.
 */
function bandOf(from: number, to: number, steps: number) {
  const plan = [...arc(SCALE_R + 10, from, to, steps), ...arc(SCALE_R - 2, to, from, steps)];
  return extrude(plan, DECK_H, STACK_TOP - DECK_H, P, { convex: false });
}

/**
 * Uses the same `angleOf` as the blades, so the stops and the gap dots agree with where a feeler
 * blade comes to rest.
 */
const atGaps = (radius: number) => GAPS.map((gap) => polar(angleOf(gap), radius));
const DOT_R = SCALE_R + 6.4;
/**
 * The cap's 0.8 plus the nut's 4.2. The nut's ring, knurl and pin depend on this sum.
 */
const NUT_TOP = STACK_TOP + 5;

/**
 * `radialTicks` supplies the `minor` and `major` paths that the front layer draws. The seam dot
 * sits at `SCALE_R + 4`, the middle of a band that reaches from -2 to +10, on the line where its
 * two halves meet.
 */
export const DECK_ART = {
  slab: solid(DECK, 0, DECK_H, 8, 1.6),
  inlay: inlay(DECK, 3.4, DECK_H),
  ...screwsOf(DECK, 6, DECK_H, 1.5),
  guide: onTop(arc(STOP_R + 3, 0, SWEEP, 60), DECK_H, P),
  stops: atGaps(STOP_R).map((centre) => cylinder(centre, 1.3, DECK_H, 1.8, 16)),
  stopTops: spots(DECK_H + 1.8, ...atGaps(STOP_R)),
  // Cut where the band runs straight at the viewer: one piece lies behind the blades, the other in front.
  bandBack: bandOf(-7, AZIMUTH, 24),
  bandFront: bandOf(AZIMUTH, SWEEP + 7, 64),
  seam: spots(STACK_TOP, polar(AZIMUTH, SCALE_R + 4)),
  bandLine: onTop(arc(SCALE_R + 8.4, -5.8, SWEEP + 5.8, 96), STACK_TOP, P),
  // Negative lengths point outward.
  ...radialTicks(...PIVOT, SCALE_R - 0.8, MERGE_MOST / 2, 4, STACK_TOP, [-2.4, -4.8], P, 0, radians(SWEEP)),
  gapDots: spots(STACK_TOP, ...atGaps(DOT_R)),
  ends: spots(STACK_TOP, polar(0, DOT_R), polar(SWEEP, DOT_R)),
  label: topMatrix([PIVOT[0] - 13, PIVOT[1] + 150], DECK_H, P),
  washer: cylinder(PIVOT, 9.4, DECK_H, WASHER_H),
  cap: cylinder(PIVOT, 8.2, STACK_TOP, 0.8),
  nut: cylinder(PIVOT, 5.8, STACK_TOP + 0.8, 4.2, 28),
  nutKnurl: knurl(PIVOT, 5.8, STACK_TOP + 0.8, NUT_TOP, 13),
  nutRing: ring(PIVOT, 3.2, NUT_TOP, 20),
  pin: spots(NUT_TOP, PIVOT),
};
