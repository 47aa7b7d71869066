// The works under the door plate, the dial above it, and the pawl at the dial's rim.
import type { Plane } from "../../kit/iso-kit";
import { sub3 } from "../../kit/lathe";
import type { TurnScene } from "../../kit/turn-build";
import { radians } from "../shared/numbers";
import { PAWL_SWING } from "./coupling";
import { faceMarkup, wheelFace } from "./faces";
import { polar, UP, upright, X, Y } from "./frames";
import { DIAL_R, FACE_R, FACE_Z, LOCK_Z0, PLATE_Z0, PLATE_Z1, WHEEL_AT, WHEEL_R } from "./sizes";

const AXIS: Plane = [0, 0];
/**
 * The heights between which both gears lie, so that their ribs mesh.
 */
const GEARS = { from: 7.4, to: 10.8 };
/**
 * The pivot stands 11 outside the dial's rim, and the tip rests 2.2 outside it, 20 degrees further
 * round.
 */
const PAWL_AT = polar(DIAL_R + 11, radians(18));
const PAWL_TIP = polar(DIAL_R + 2.2, radians(38));

/**
 * The names are the keys under which `follow` answers its angles. The pawl's range equals the
 * amplitude of its sine there, so the motion just fills it.
 */
export function lockGroups(T: TurnScene) {
  T.group("dial", { turn: {} });
  T.group("wheel", { turn: { pivot: WHEEL_AT } });
  // As a turn group the pawl would be taken to sweep a whole circle.
  T.group("pawl", { hinge: { point: [...PAWL_AT, PLATE_Z1], axis: UP, range: [-PAWL_SWING, PAWL_SWING] } });
}

/** A gear between the two ends of its spindle. The upper one stops at the plate's underside. */
function gear(T: TurnScene, name: string, group: string, at: Plane, r: number, spindle: number) {
  const common = { group, layer: "lock", tone: "mid" } as const;
  T.round({ ...common, name: `${name}.spindle`, ...upright(at, LOCK_Z0, GEARS.from), r: spindle });
  T.round({ ...common, name: `${name}.journal`, ...upright(at, GEARS.to, PLATE_Z0), r: spindle });
  // With 2r ribs, the spacing along the rim is pi whatever the radius. Gears of different size
  // therefore mesh, provided 2r is a whole number.
  const ribs = { s0: GEARS.from, s1: GEARS.to, count: 2 * r, tone: "lo" };
  return T.round({ ...common, name, ...upright(at, GEARS.from, GEARS.to), r, details: { ribs } });
}

export function lock(T: TurnScene) {
  // A quarter of the wheel's radius, which is why `follow` turns the wheel by -dial / 4: the rims
  // run at equal speed in opposite directions.
  gear(T, "lock.pinion", "dial", AXIS, WHEEL_R / 4, 3);
  const part = gear(T, "lock.wheel", "wheel", WHEEL_AT, WHEEL_R, 4.6);
  // Lies on the wheel's upper surface and belongs to its part, so the numerals turn with the
  // wheel.
  T.plane({ part, o: [...WHEEL_AT, GEARS.to], u: X, v: Y, svg: wheelFace() });
}

/**
 * Stacks bearing, rim and face without gaps: each part starts at the height where the one below
 * ends.
 */
export function dial(T: TurnScene) {
  const common = { group: "dial", layer: "dial" };
  // The rim begins 0.3 above the plate, and the face takes up the last 0.6 below FACE_Z.
  const [skirt, chamfer] = [PLATE_Z1 + 0.3, FACE_Z - 0.6];
  // Its radius is 2 less than the rim's, so the rim overhangs it and seems to float above the
  // plate.
  T.round({ ...common, name: "dial.bearing", ...upright(AXIS, PLATE_Z1, skirt), r: DIAL_R - 2, tone: "lo" });
  T.round({
    ...common,
    name: "dial.rim",
    ...upright(AXIS, skirt, chamfer),
    r: DIAL_R,
    details: { ribs: { s0: skirt + 0.4, s1: chamfer - 0.4, count: 120, seams: true, tone: "lo" } },
  });
  const face = { name: "dial.face", ...upright(AXIS, chamfer, FACE_Z), crease: "lo" } as const;
  // Two radii make a cone: it narrows from the rim's radius to the flat face's, forming the
  // chamfer.
  const part = T.round({ ...common, ...face, r: [DIAL_R, FACE_R] });
  T.plane({ part, o: [...AXIS, FACE_Z], u: X, v: Y, svg: faceMarkup() });
}

export function pawl(T: TurnScene) {
  const common = { group: "pawl", layer: "dial" };
  const [z0, z1] = [PLATE_Z1 + 0.6, PLATE_Z1 + 2.5];
  // Both heights are set to 0, so the vector lies in plan and its length is the plain distance
  // from pivot to tip.
  const u = sub3([...PAWL_TIP, 0], [...PAWL_AT, 0]);
  const length = Math.hypot(...u);
  T.round({ ...common, name: "pawl.washer", ...upright(PAWL_AT, PLATE_Z1, z0), r: 3.6, tone: "mid" });
  // The outline has its origin at the pivot: a tail 4.4 behind, 6 wide at the screw, tapering to 1
  // at PAWL_TIP.
  T.prism({
    ...common,
    name: "pawl.lever",
    F: { o: [...PAWL_AT, 0], a: UP, u },
    polygon: [
      [-4.4, -1.8],
      [0, -3],
      [length, -0.5],
      [length, 0.5],
      [0, 3],
      [-4.4, 1.8],
    ],
    s0: z0,
    s1: z1,
    bevel: 0.35,
    material: "steel",
  });
  // Starts at the lever's top; the washer in turn fills the 0.6 between plate and lever.
  T.round({
    ...common,
    name: "pawl.screw",
    ...upright(PAWL_AT, z1, z1 + 1),
    r: 1.7,
    tone: "mid",
    material: "chrome",
    details: { bolts: [{ s: z1 + 1, r: 0, count: 1, size: 0.5 }] },
  });
}
