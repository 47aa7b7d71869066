// A part is drawn from its group-local geometry with a camera of its group's own, so nothing that was
// prepared changes while the figure moves.
import { cameraOf, type Projection } from "../geometry/camera";
import { lightOf } from "../geometry/light";
import { add3, dot3, type Flat, mul3, type Point3, sub3 } from "../geometry/vectors";
import type { FreeValue, GroupData, Values } from "./data";
import {
  compose,
  EYE,
  type Placement,
  type Rotation,
  rotationAbout,
  rotationOfQuaternion,
  toWorld,
  unrotated,
} from "./rotations";

export interface GroupPose extends Placement {
  value: unknown;
  /** Only for a turn group without a parent. */
  turn?: number;
  pivot?: Flat;
  root?: true;
}

export interface TurnCamera extends Placement {
  /** Screen x is ox + m[0..2]·p, screen y is oy + m[3..5]·p. */
  m: number[];
  ox: number;
  oy: number;
  /** Toward the viewer and toward the light, in the group's axes. */
  V: Point3;
  L: Point3;
  k: number;
  turn: number;
  /** The plan direction of the light. */
  lx: number;
  ly: number;
  sa: number;
  ca: number;
  se: number;
  ce: number;
  origin: Flat;
}

/** One camera a group, by index. */
export type CameraSet = TurnCamera[] & { world: TurnCamera; poses: GroupPose[] };

const ZERO: Point3 = [0, 0, 0];
const UP: Point3 = [0, 0, 1];

export const isFreeValue = (value: unknown): value is FreeValue =>
  typeof value === "object" && value !== null;

function freeRotation({ R, q, axis, angle = 0 }: FreeValue): Rotation {
  // Always a copy: a page may change its own list in place, and the last pose must not change with it.
  if (R) return Array.from(R);
  if (q) return rotationOfQuaternion(q);
  return axis ? rotationAbout(axis, angle) : EYE;
}

export function posesOf(groups: GroupData[], values: Values | Map<string, unknown> = {}): GroupPose[] {
  const poses: GroupPose[] = [];
  for (const group of groups) {
    const value = (values instanceof Map ? values.get(group.name) : values[group.name]) ?? 0;
    const free = group.kind === "free" && isFreeValue(value) ? value : null;
    const parent = group.parent >= 0 && !free?.world ? group.parent : -1;
    let R = EYE;
    let t = sub3(group.origin, parent < 0 ? ZERO : groups[parent].origin);
    if (group.kind === "turn") R = rotationAbout(UP, Number(value));
    else if (group.kind === "hinge") R = rotationAbout(group.axis!, Number(value));
    else if (group.kind === "slide") t = add3(t, mul3(group.direction!, Number(value)));
    else if (free) {
      R = freeRotation(free);
      t = add3(t, free.t ?? ZERO);
    }
    if (parent >= 0) poses.push({ R: compose(poses[parent].R, R), t: toWorld(poses[parent], t), value });
    else if (group.kind !== "turn") poses.push({ R, t, value });
    else poses.push({ R, t, value, turn: Number(value), pivot: [t[0], t[1]], root: true });
  }
  return poses;
}

export function groupCamera(P: Projection, pose?: Partial<GroupPose> | null): TurnCamera {
  const { sinA: sa, cosA: ca, sinE: se, cosE: ce, k } = cameraOf(P);
  const turn = pose?.turn ?? 0;
  const R = pose?.R ?? (turn ? rotationAbout(UP, turn) : EYE);
  const t = pose?.t ?? [pose?.pivot?.[0] ?? 0, pose?.pivot?.[1] ?? 0, 0];
  const right: Point3 = [sa * k, -ca * k, 0];
  const down: Point3 = [ca * se * k, sa * se * k, -ce * k];
  const L = unrotated(R, lightOf(P));
  const plan = Math.hypot(L[0], L[1]) || 1;
  return {
    m: [...unrotated(R, right), ...unrotated(R, down)],
    ox: P.origin[0] + dot3(right, t),
    oy: P.origin[1] + dot3(down, t),
    V: unrotated(R, [ca * ce, sa * ce, se]),
    L,
    k,
    turn,
    R,
    t,
    lx: L[0] / plan,
    ly: L[1] / plan,
    sa,
    ca,
    se,
    ce,
    origin: P.origin,
  };
}

export function camerasOf({ P, groups }: { P: Projection; groups: GroupData[] }, values?: Values): CameraSet {
  const poses = posesOf(groups, values);
  return Object.assign(
    poses.map((pose) => groupCamera(P, pose)),
    { world: groupCamera(P), poses },
  );
}

export const cameraFor = (cams: CameraSet, group: number) => (group < 0 ? cams.world : cams[group]);

/** The screen image of a direction. */
export const imageOf = ({ m }: TurnCamera, v: Point3): Flat => [
  m[0] * v[0] + m[1] * v[1] + m[2] * v[2],
  m[3] * v[0] + m[4] * v[1] + m[5] * v[2],
];

export const screenOf = ({ m, ox, oy }: TurnCamera, p: Point3): Flat => [
  ox + m[0] * p[0] + m[1] * p[1] + m[2] * p[2],
  oy + m[3] * p[0] + m[4] * p[1] + m[5] * p[2],
];
