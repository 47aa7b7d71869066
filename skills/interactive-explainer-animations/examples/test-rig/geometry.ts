// The paths of every part that keeps its shape. Those that slide are drawn at rest.
import {
  corners,
  insetPlan,
  knurl,
  type Plan,
  type Plane,
  radialTicks,
  rise,
  sideArc,
  sideRing,
  sideTicks,
  topMatrix,
  topTicks,
} from "../../kit/iso-kit";
import { shapesFor } from "../shared/shapes";
import { dialPoint } from "./pose";
import { GIVEN, HALF } from "./rig";
import {
  BAR,
  BAR_H,
  BASE,
  BASE_H,
  BUSH_D,
  BUSH_END,
  BUSH_W,
  CARRIAGE,
  CARRIAGE_H,
  CARRIAGE_TOP,
  CARRIAGE_Z,
  DIAL,
  DIAL_H,
  DIAL_R,
  DIAL_SPAN,
  DIAL_TOP,
  DIAL_Z,
  FOOT_H,
  FRAME_X,
  FRAME_Y,
  GLASS_TOP,
  HOUSING_H,
  HOUSING_R,
  HOUSING_Z,
  P,
  PAD_H,
  PAD_R,
  PLUNGER_Z,
  POST,
  POST_L,
  POST_R,
  PROBE_HOME,
  RAIL_D,
  RAIL_H,
  RAIL_Y,
  RAIL_Z,
  ROD_HALF,
  ROD_Y,
  ROD_Z,
  STEM,
} from "./view";

/**
 * These helpers are bound to the projection P. The kit's own functions used below, such as rise,
 * knurl and sideArc, have to be given it on each call.
 */
const { solid, cylinder, ring, inlay, spots, segment } = shapesFor(P);

const plan = (x: number, y: number, w: number, d: number, r: number): Plan => ({ x, y, w, d, r });
/** A footprint from x on, with its centre line at y. */
const strip = (x: number, y: number, w: number, d: number, r: number) => plan(x, y - d / 2, w, d, r);
const lineX = (from: number, to: number, y: number, z: number) => segment([from, y, z], [to, y, z]);
const lineY = (x: number, from: number, to: number, z: number) => segment([x, from, z], [x, to, z]);

const ROD_YS = [-ROD_Y, ROD_Y];
/** Circles around both rods, on a face across them. */
const rodRings = (x: number, radius: number, steps: number) =>
  ROD_YS.map((y) => sideRing([x, y, ROD_Z], radius, "x", P, steps)).join("");

/**
 * The underside of the feet. The base's top is z 0, so the slab hangs from 0 to -BASE_H and the
 * feet fill the FOOT_H below it.
 */
const GROUND = -BASE_H - FOOT_H;
const NAMEPLATE = plan(-114, 52, 56, 11, 2);

/**
 * Each foot is a pad 1.6 high with a post of FOOT_H - 1.6 on it, which ends just where the slab
 * begins. Marks on the nameplate are drawn at z 0.8, its thickness, to lie on its top.
 */
export const BASE_ART = {
  halo: solid(BASE, GROUND, BASE_H).fill,
  feet: corners(plan(-116, -66, 262, 118, 0)).map((centre) => [
    cylinder(centre, 7, GROUND, 1.6),
    cylinder(centre, 5.5, GROUND + 1.6, FOOT_H - 1.6),
  ]),
  slab: solid(BASE, -BASE_H, BASE_H, 8, 1.6),
  groove: inlay(BASE, 4.5, 0),
  screws: spots(0, ...corners(BASE, 8)),
  screwRings: corners(BASE, 8)
    .map((centre) => ring(centre, 2.2, 0, 16))
    .join(""),
  plate: solid(NAMEPLATE, 0, 0.8, 4),
  plateLine: inlay(NAMEPLATE, 1.6, 0.8),
  plateScrews: spots(0.8, [-110.5, 57.5], [-61.5, 57.5]),
  plateRule: lineX(-106, -70, 55.4, 0.8) + lineX(-106, -80, 57.5, 0.8) + lineX(-106, -70, 59.6, 0.8),
};

/**
 * RAIL_Y is the rail's centre line, so its face on the +y side lies half a depth further. The rule
 * is drawn on that face, 1.2 below the top edge.
 */
const RAIL_FACE = RAIL_Y + RAIL_D / 2;
const RAIL_TOP = RAIL_Z + RAIL_H;
const [RULE_FROM, RULE_TO, RULE_Z] = [-108, 62, RAIL_TOP - 1.2];
const POSTS = [POST_L, POST_R].map((x) => strip(x, RAIL_Y, POST, POST, 2));
const ruler = sideTicks(RULE_FROM, RULE_TO, 5, 5, RAIL_FACE, RULE_Z, [1.8, 3.8], P);

/**
 * The heights stack: foot plates from 0 to 2, posts from 2 to RAIL_Z, then the rail, which
 * overhangs the posts by 5 at both ends. The negative inset widens a foot beyond its post and
 * makes room for the screws. The stops are centred at -110 and 64, 2 px beyond the ends of the
 * rule.
 */
export const RAIL_ART = {
  feet: POSTS.map((post) => solid(insetPlan(post, -3), 0, 2, 4)),
  footScrews: POSTS.flatMap(({ x }) => spots(2, [x - 1, RAIL_Y], [x + POST + 1, RAIL_Y])),
  posts: POSTS.map((post) => solid(post, 2, RAIL_Z - 2, 4)),
  postLines: POSTS.map(({ x, y }) => rise([x + POST, y + POST], 6, RAIL_Z - 4, P)).join(""),
  rail: solid(strip(POST_L - 5, RAIL_Y, POST_R + POST - POST_L + 10, RAIL_D, 2), RAIL_Z, RAIL_H, 4, 0.8),
  railScrews: POSTS.flatMap(({ x }) => spots(RAIL_TOP, [x + POST / 2, RAIL_Y])),
  ruleBase: lineX(RULE_FROM, RULE_TO, RAIL_FACE, RULE_Z),
  ruleMinor: ruler.minor,
  ruleMajor: ruler.major,
  stops: [-110, 64].map((x) => solid(strip(x - 1.5, RAIL_Y, 3, 9, 0.8), RAIL_TOP, 2.2, 3)),
};

/**
 * Centred on x 0, unlike the probe, which is drawn at PROBE_HOME; whatever moves the two has to
 * allow for that. The tick stands 0.6 in front of the rail's face and reaches down across the
 * rule's base line.
 */
export const RIDER = {
  body: solid(strip(-1.6, RAIL_Y, 3.2, 9.2, 0.8), RAIL_TOP, 1.4, 3),
  tick: rise([0, RAIL_FACE + 0.6], RAIL_TOP + 1.4, RAIL_TOP - 3, P),
};

/**
 * Block, arm, housing and finger are all laid out from this x, so they line up at rest and can be
 * shifted by the same amount.
 */
const X = PROBE_HOME;
const AXIS: Plane = [X, 0];
const BLOCK = strip(X - 11, RAIL_Y, 22, 14, 2.5);
const BLOCK_TOP = RAIL_TOP + 9;
const ARM = plan(X - 3.5, -60, 7, 62, 1.5);
const THUMB: Plane = [X - 5, -67];

/**
 * The cap takes the last 2 of HOUSING_H, so housing and cap together are exactly that high.
 * Pointer, arm, seams and lock have their heights written out: the arm runs from 61 to 66, and its
 * line and screws lie at 66. They do not follow RAIL_Z or HOUSING_Z and have to be moved by hand
 * with them.
 */
export const PROBE_ART = {
  block: solid(BLOCK, RAIL_TOP, 9, 5, 0.8),
  blockLine: inlay(BLOCK, 2, BLOCK_TOP),
  blockScrews: spots(BLOCK_TOP, [X - 8, -70], [X + 8, -70]),
  thumb: cylinder(THUMB, 2.6, BLOCK_TOP, 3.2, 20),
  thumbKnurl: knurl(...THUMB, 2.6, BLOCK_TOP, BLOCK_TOP + 3.2, 16, P),
  pointer: solid(plan(X - 2, -59, 4, 1, 0.4), 54, 6, 2),
  index: rise([X, -58], 59.5, 54.4, P),
  arm: solid(ARM, 61, 5, 4, 0.6),
  armLine: lineY(X, -57, -9, 66),
  armScrews: spots(66, [X, -58], [X, -2]),
  housing: cylinder(AXIS, HOUSING_R, HOUSING_Z, HOUSING_H - 2),
  cap: cylinder(AXIS, HOUSING_R + 0.8, HOUSING_Z + HOUSING_H - 2, 2),
  collar: cylinder(AXIS, HOUSING_R + 0.8, HOUSING_Z, 2.4),
  housingSeam: [50, 55].map((z) => sideArc(...AXIS, HOUSING_R, z, P)).join(""),
  lock: solid(plan(X - 1.6, 5, 3.2, 3.5, 0.8), 52, 3.2, 2),
  lockHead: cylinder([X, 9.9], 2.2, 51.4, 4.4, 16),
};

const PAD_TOP = GLASS_TOP + PAD_H;

/**
 * Stacked upward from the glass: pad, then a collar 2 high, then the stem from PAD_TOP + 2.
 */
export const FINGER_ART = {
  stem: cylinder(AXIS, 1.5, PAD_TOP + 2, STEM, 16),
  marks: [31, 34, 37].map((z) => sideArc(...AXIS, 1.5, z, P, 12)).join(""),
  collar: cylinder(AXIS, 2.6, PAD_TOP, 2, 20),
  pad: cylinder(AXIS, PAD_R, GLASS_TOP, PAD_H),
  padRing: ring(AXIS, 3.2, PAD_TOP, 28),
};

const OUTER_X = FRAME_X + BAR;
const [SCREW_X, SCREW_Y] = [FRAME_X + BAR / 2, FRAME_Y + BAR / 2];
const FLOOR_H = 0.8;
/**
 * The long bars run the full width and own the corners; the short bars fit between them, so no two
 * overlap. A long bar is placed by its lesser y edge, which is why the back one starts at -FRAME_Y
 * - BAR.
 */
const longBar = (y: number) => solid(plan(-OUTER_X, y, 2 * OUTER_X, BAR, 1.5), 0, BAR_H, 4, 0.8);
const shortBar = (x: number) => solid(strip(x, 0, BAR, 2 * FRAME_Y, 0.6), 0, BAR_H, 3, 0.8);
const barTicks = topTicks(-40, 40, 2, 5, FRAME_Y + 1, BAR_H, [1.8, 3.2], P);
/**
 * Both counts are fixed. The lines lie 10 to 200 px from the left wall and 7.4 to 66.6 px from the
 * back one, so they have to change with FRAME_X and FRAME_Y.
 */
const floorGrid = [
  ...Array.from({ length: 20 }, (_, i) => lineY(-FRAME_X + 10 * (i + 1), -FRAME_Y, FRAME_Y, FLOOR_H)),
  ...Array.from({ length: 9 }, (_, i) => lineX(-FRAME_X, FRAME_X, -FRAME_Y + 7.4 * (i + 1), FLOOR_H)),
];

export const FRAME_ART = {
  back: longBar(-FRAME_Y - BAR),
  front: longBar(FRAME_Y),
  left: shortBar(-OUTER_X),
  right: shortBar(FRAME_X),
  backScrews: spots(BAR_H, [-SCREW_X, -SCREW_Y], [SCREW_X, -SCREW_Y]),
  frontScrews: spots(BAR_H, [-SCREW_X, SCREW_Y], [SCREW_X, SCREW_Y]),
  leftScrews: spots(BAR_H, [-SCREW_X, -31], [-SCREW_X, 31]),
  rightScrews: spots(BAR_H, [SCREW_X, -31], [SCREW_X, 31]),
  floor: solid(strip(-FRAME_X, 0, 2 * FRAME_X, 2 * FRAME_Y, 0), 0, FLOOR_H, 2),
  grid: floorGrid.join(""),
  ticksMinor: barTicks.minor,
  ticksMajor: barTicks.major,
  zero: lineY(0, FRAME_Y + 0.6, FRAME_Y + BAR - 0.6, BAR_H),
  rodEnds: rodRings(OUTER_X, 3, 16),
  rodNuts: ROD_YS.flatMap((y) => spots(ROD_Z, [OUTER_X, y])),
  bore: sideRing([OUTER_X, 0, PLUNGER_Z], 2.2, "x", P, 14),
  leftBores: rodRings(-FRAME_X, 3, 16),
};

export const RODS = ROD_YS.map((y) =>
  solid(strip(-FRAME_X, y, 2 * FRAME_X, 2 * ROD_HALF, 1.8), ROD_Z - ROD_HALF, 2 * ROD_HALF, 3),
);

/**
 * The radius of 18 is half the depth, which makes the ends round. Around a glass of 120 × 32 this
 * leaves 3 px at the ends and 2 px at the sides.
 */
const SEAT = strip(-63, 0, 126, 36, 18);
/**
 * The order is left end first, and -ROD_Y before +ROD_Y at each end. The art picks the near bushes
 * by index, so keep it.
 */
const BUSHES = [-BUSH_END, BUSH_END - BUSH_W].flatMap((x) => ROD_YS.map((y): Plane => [x, y]));

/**
 * Bushes stand from z 2 to 11, hence the screws at 11. The contact ends at BUSH_END, where the
 * plunger's rod begins.
 */
export const CARRIAGE_ART = {
  halo: solid(insetPlan(CARRIAGE, 3), FLOOR_H, 0.1).fill,
  plate: solid(CARRIAGE, CARRIAGE_Z, CARRIAGE_H, 6, 0.8),
  seat: inlay(SEAT, 0, CARRIAGE_TOP, 10),
  seatInner: inlay(SEAT, 2.4, CARRIAGE_TOP, 10),
  bushes: BUSHES.map(([x, y]) => solid(strip(x, y, BUSH_W, BUSH_D, 2), 2, 9, 3, 0.6)),
  bushScrews: BUSHES.flatMap(([x, y]) => spots(11, [x + 3, y], [x + BUSH_W - 3, y])),
  bushBores: rodRings(BUSH_END, 2.8, 14),
  contact: solid(strip(BUSH_END - 8, 0, 8, 8, 2), CARRIAGE_Z, CARRIAGE_H, 3, 0.4),
  rivets: [-56, -28, 0, 28, 56].flatMap((x) => spots(CARRIAGE_TOP, [x, 23.6])),
};

/**
 * Rod and collar are both centred on PLUNGER_Z: each starts half its own height below it.
 */
export const PLUNGER_ART = {
  rod: solid(strip(BUSH_END, 0, 44, 2.2, 1), PLUNGER_Z - 1.1, 2.2, 3),
  collar: solid(strip(BUSH_END + 0.4, 0, 2.4, 4.4, 1), PLUNGER_Z - 2.2, 4.4, 3, 0.3),
};

const STAND = strip(DIAL[0] - DIAL_R, 0, 2 * DIAL_R, 28, 3);
const FACE_R = DIAL_R - 2.4;

/**
 * The spread adds `minor` and `major`, the tick paths that the art reads by those names. The two
 * give marks mirror each other at GIVEN and -GIVEN, 1 px outside the face ring. The crown ends at
 * x 149.8 and its cap starts at 149.6, so they overlap by 0.2 and show no gap; both are centred on
 * z 7.
 */
export const DIAL_ART = {
  stand: solid(STAND, 0, DIAL_Z, 4, 0.6),
  standScrews: spots(DIAL_Z, ...corners(STAND, 3.4)),
  sleeve: solid(strip(OUTER_X, 0, 6.6, 5.2, 1), PLUNGER_Z - 2.6, 5.2, 3),
  clamp: cylinder([OUTER_X + 3.2, 0], 1.6, PLUNGER_Z + 2.6, 2, 12),
  puck: cylinder(DIAL, DIAL_R, DIAL_Z, DIAL_H, 56),
  bezel: ring(DIAL, DIAL_R - 1, DIAL_TOP, 56),
  face: ring(DIAL, FACE_R, DIAL_TOP, 56),
  knurl: knurl(...DIAL, DIAL_R, DIAL_TOP - 3, DIAL_TOP, 56, P),
  band: sideArc(...DIAL, DIAL_R, DIAL_TOP - 3, P, 40),
  ...radialTicks(...DIAL, FACE_R, DIAL_SPAN, 5, DIAL_TOP, [1.4, 2.6], P),
  give: spots(DIAL_TOP, dialPoint(GIVEN, FACE_R + 1), dialPoint(-GIVEN, FACE_R + 1)),
  crown: solid(strip(145.4, 0, 4.4, 4.8, 1.2), 5, 4, 3),
  crownCap: solid(strip(149.6, 0, 2.6, 6.4, 1.2), 4.2, 5.6, 3),
  lug: solid(plan(128, -18.4, 6, 4, 1.2), 4.5, 5, 3),
  label: topMatrix([DIAL[0], 5.2], DIAL_TOP, P),
};

/**
 * The corner radius equals the half depth, so the outline is a capsule, drawn at the height of the
 * glass's top.
 */
export const REST_OUTLINE = inlay(strip(-HALF[0], 0, 2 * HALF[0], 2 * HALF[1], HALF[1]), 0, GLASS_TOP, 12);
