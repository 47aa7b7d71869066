// The hand without its fingers and lines: hub, palm, piston, thumb, and the pod that breaks off.
import { corners, insetPlan, type Plan, type Plane, type Point3 } from "../../kit/iso-kit";
import { add3 } from "../../kit/lathe";
import type { TurnScene } from "../../kit/turn-build";
import { radians } from "../shared/numbers";
import { along, polar, UP, upright, X } from "./frames";
import { COVER_TOP, FACE_Z, FZ, HUB_R, PALM, POD_AT } from "./sizes";

/**
 * Spread this before a part's own fields, so that a finger's hinge group can replace the dial.
 */
export const ON_HAND = { group: "dial", layer: "hand" };
export const CAPSULE = { tone: "hi", crease: "lo", material: "gold" } as const;

const PALM_Z0 = 22.6;
/**
 * The palm ends 0.6 below COVER_TOP, which leaves exactly the cover plate's thickness.
 */
const PALM_Z1 = COVER_TOP - 0.6;
/**
 * The axis lies 2.5 above the cover, and with a radius of 1.8 the body clears it by 0.7.
 */
const PISTON = { y: -0.4, z: COVER_TOP + 2.5, r: 1.8 };
const [KNUCKLE_R, KNUCKLE_D, THUMB_R] = [3.2, 2.6, 1.9];

/** Dots on the top of a plan's prism. */
export const screws = (points: Plane[], z: number, size = 0.4) =>
  points.map(([x, y]) => ({ at: [z, x, y] as Point3, normal: UP, size }));

/** A gunmetal block that stands on the cover plate. */
export const block = (name: string, plan: Plan, top: number) =>
  ({ ...ON_HAND, name, plan, z: COVER_TOP, h: top - COVER_TOP, steps: 2, material: "gunmetal" }) as const;

export function palm(T: TurnScene) {
  // The heights passed to `upright` are absolute, and so are those in the details, such as the
  // bolts' at the flange's top.
  const flange = FACE_Z + 1.2;
  // The hub is the hand's: nothing of the dial's own layer may rise above the face.
  T.round({
    ...ON_HAND,
    name: "hub.flange",
    ...upright([0, 0], FACE_Z, flange),
    r: HUB_R,
    tone: "mid",
    material: "steel",
    details: { bolts: [{ s: flange, r: HUB_R - 1.3, count: 12, size: 0.45 }] },
  });
  // Fills the height between the flange and the palm's underside, so it follows if either of them
  // moves.
  T.round({ ...ON_HAND, name: "hub.column", ...upright([0, 0], flange, PALM_Z0), r: 9, material: "chrome" });
  T.prism({
    ...ON_HAND,
    ...CAPSULE,
    name: "hand.palm",
    plan: PALM,
    z: PALM_Z0,
    h: PALM_Z1 - PALM_Z0,
    bevel: 0.4,
    details: { seams: [PALM_Z0 + 1.4] },
  });
  // Inset by 0.7, so a rim of the palm shows all round; its screws are placed from the palm's own
  // corners.
  T.prism({
    ...ON_HAND,
    name: "hand.cover",
    plan: insetPlan(PALM, 0.7),
    z: PALM_Z1,
    h: COVER_TOP - PALM_Z1,
    tone: "mid",
    material: "gold",
    details: { dots: screws(corners(PALM, 2.1), COVER_TOP, 0.5) },
  });
}

export function piston(T: TurnScene) {
  const { y, z, r } = PISTON;
  // The saddles fill the 0.7 between the cover and the body's underside, and are centred on the
  // piston's y.
  for (const [i, x] of [-7.4, -2.6].entries()) {
    T.prism({
      ...block(`hand.piston.saddle.${i}`, { x, y: y - 1.7, w: 1.6, d: 3.4, r: 0.3 }, z - r),
      tone: "mid",
    });
  }
  // Takes the two x positions, so the pieces abut where one's end is the next one's start: -8.2, 0
  // and 1.3. The seams on a piece count from its own start, so the body's lie at x -7 and -1.2.
  const piece = (name: string, from: number, to: number) => ({
    ...ON_HAND,
    name: `hand.piston.${name}`,
    ...along([from, y, z], X, to - from),
  });
  T.round({ ...piece("cap", -9.2, -8.2), r: r + 0.2, tone: "mid", material: "steel" });
  T.round({ ...piece("body", -8.2, 0), r, material: "copper", details: { seams: [1.2, 7] } });
  T.round({ ...piece("gland", 0, 1.3), r: r + 0.2, tone: "mid", material: "brass" });
  T.round({ ...piece("rod", 1.3, 5.7), r: 0.7, material: "chrome" });
  // The ball is cut where its neighbours meet it: 7.2 - 1.5 = 5.7 is the rod's end, and 1.3 below
  // the centre is the stud's top. Change one of a pair and the other must follow.
  const flats = [
    { n: [-1, 0, 0] as Point3, d: 1.5 },
    { n: [0, 0, -1] as Point3, d: 1.3 },
  ];
  T.ball({ ...ON_HAND, name: "hand.piston.ball", c: [7.2, y, z], r: 1.7, flats, material: "chrome" });
  const stud = upright([7.2, y], COVER_TOP, z - 1.3);
  T.round({ ...ON_HAND, name: "hand.piston.stud", ...stud, r: 1.05, tone: "mid", material: "steel" });
}

export function thumb(T: TurnScene) {
  const out: Point3 = [0, -1, 0];
  // The centre is KNUCKLE_D outside the palm's edge, so the ball's inner flat lies against the
  // palm.
  const c: Point3 = [-4, PALM.y - KNUCKLE_D, FZ];
  // Counts outward from the ball's outer flat, where the cone begins.
  const from = (distance: number) => add3(c, [0, -KNUCKLE_D - distance, 0]);
  const flats = [1, -1].map((side) => ({ n: [0, side, 0] as Point3, d: KNUCKLE_D }));
  T.ball({ ...ON_HAND, name: "hand.thumb.knuckle", c, r: KNUCKLE_R, flats, material: "chrome" });
  T.round({
    ...ON_HAND,
    name: "hand.thumb.cone",
    ...along(from(0), out, 3),
    r: [1.8, 1.25],
    tone: "mid",
    material: "steel",
  });
  // Starts one radius past the cone's 3, because the dome reaches back by THUMB_R and so just
  // touches the cone's end.
  T.round({
    ...ON_HAND,
    ...CAPSULE,
    name: "hand.thumb.link",
    ...along(from(3 + THUMB_R), out, 6.5),
    r: THUMB_R,
    ends: ["dome", "dome"],
    details: { seams: [1.2, 5.3] },
  });
}

export function pod(T: TurnScene) {
  const [x, y, z] = POD_AT;
  // The socket reaches from the cover to the pod's underside and stays on the hand when the pod
  // leaves.
  const socket = upright([x, y], COVER_TOP, z);
  T.round({ ...ON_HAND, name: "hand.pod.socket", ...socket, r: 1.7, tone: "mid", material: "gunmetal" });
  // The nut and the cap share one free group, so `breakAt` poses them as a single body. As a child
  // of the dial it flies in the dial's turned frame.
  const loose = { layer: "hand", group: T.group("pod", { parent: "dial", free: { origin: POD_AT } }) };
  // A hexagon with its corners 1.35 from the axis. Nut and cap together are 1.4 + 0.6 = 2 high, so
  // the tumbling point in `breakAt`, 1 above the origin, is at half their height.
  T.prism({
    ...loose,
    name: "hand.pod.nut",
    ...upright([x, y], z, z + 1.4),
    polygon: Array.from({ length: 6 }, (_, j) => polar(1.35, radians(30 + 60 * j))),
    crease: "lo",
    bevel: 0.2,
    material: "brass",
  });
  T.round({
    ...loose,
    name: "hand.pod.cap",
    ...upright([x, y], z + 1.4, z + 2),
    r: 0.9,
    tone: "mid",
    material: "chrome",
    details: { bolts: [{ s: z + 2, r: 0, count: 1, size: 0.4 }] },
  });
}
