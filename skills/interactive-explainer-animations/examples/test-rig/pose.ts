// One moment as drawing: the paths of what changes shape, and the transforms of what only moves.
import { tenth } from "../../kit/geometry/path-text";
import {
  coil,
  type Flat,
  insetPlan,
  lineOnTop,
  onTop,
  type Plane,
  type Point3,
  pathOf,
  planOutline,
  type SolidPaths,
  slabOf,
} from "../../kit/iso-kit";
import { carried, type Pose } from "./rig";
import {
  at,
  BUSH_END,
  COIL_R,
  COIL_TURNS,
  DIAL,
  DIAL_R,
  DIAL_SPAN,
  DIAL_TOP,
  FRAME_X,
  GLASS_H,
  GLASS_TOP,
  GLASS_Z,
  P,
  ROD_Y,
  ROD_Z,
  shift,
} from "./view";

export interface GlassPaths extends SolidPaths {
  rim: string;
  shine: string;
}

export interface Frame {
  glass: GlassPaths;
  /** The far halves of all four springs. The near halves are painted over their rods, each in its turn. */
  coilsBack: string;
  coilsLeft: string;
  coilsRightBack: string;
  coilsRightFront: string;
  needle: string;
  pull: string;
  grab: Flat;
  finger: Flat;
  carriage: string;
  rider: string;
  probe: string;
  tip: string;
}

const NEEDLE: Plane[] = [
  [DIAL_R - 3.4, 0],
  [0, 0.75],
  [-3, 0.35],
  [-3, -0.35],
  [0, -0.75],
];
const SHORTEST_PULL = 0.6;

export function glassOf({ mid, half: [long, wide] }: Pose): GlassPaths {
  const plan = { x: mid - long, y: -wide, w: 2 * long, d: 2 * wide, r: wide };
  const stroke = (from: number, to: number) =>
    lineOnTop([mid + from * long, 5.4 - wide], [mid + to * long, 5.4 - wide], GLASS_TOP, P);
  return {
    ...slabOf(plan, GLASS_Z, GLASS_H, P, 10, 1.2),
    rim: planOutline(insetPlan(plan, 3.2), GLASS_TOP, P, 10),
    shine: stroke(-0.62, 0.18) + stroke(0.3, 0.42),
  };
}

/** The dial's direction for a lean. Lean 0 points to −y. */
export function dialPoint(lean: number, along: number, across = 0): Plane {
  const angle = (-lean / DIAL_SPAN) * 2 * Math.PI;
  const [x, y] = [Math.sin(angle), -Math.cos(angle)];
  return [DIAL[0] + x * along - y * across, DIAL[1] + y * along + x * across];
}

const needleOf = (lean: number) =>
  onTop(
    NEEDLE.map((point) => dialPoint(lean, ...point)),
    DIAL_TOP + 0.1,
    P,
    true,
  );

const coilsOf = (from: number, to: number) =>
  [-ROD_Y, ROD_Y].map((y) => coil(from, to, [y, ROD_Z], COIL_R, COIL_TURNS, "x", P));

function spotOf(point: Point3): Flat {
  const [x, y] = at(point);
  return [tenth(x), tenth(y)];
}

/** `grab` is an x on the resting glass, `lift` the finger's height over it, `home` the x at which the probe is drawn. */
export function frameOf(
  pose: Pose,
  lean: number,
  grab: number,
  finger: number,
  lift: number,
  home: number,
  held = false,
): Frame {
  const left = coilsOf(-FRAME_X, lean - BUSH_END);
  const right = coilsOf(BUSH_END + lean, FRAME_X);
  const grabX = carried(pose, grab);
  const ends = [spotOf([grabX, 0, GLASS_TOP]), spotOf([finger, 0, GLASS_TOP + lift])];
  return {
    glass: glassOf(pose),
    coilsBack: [...left, ...right].map(({ back }) => back).join(""),
    coilsLeft: left.map(({ front }) => front).join(""),
    coilsRightBack: right[0].front,
    coilsRightFront: right[1].front,
    needle: needleOf(lean),
    pull: held && Math.abs(grabX - finger) >= SHORTEST_PULL ? pathOf(ends) : "",
    grab: ends[0],
    finger: ends[1],
    carriage: shift(lean),
    rider: shift(grab),
    probe: shift(finger - home),
    tip: shift(finger - home, lift),
  };
}
