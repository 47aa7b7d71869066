/*
 * Carries shapes recorded at rest to where a turn group stands, and finds the angles at which
 * planar pairs change order. A pose joins the group's rotation and offset from the camera set with
 * its origin at rest. Points go through all three, while directions are only rotated.
 */
import type { AuditShape } from "../audit";
import { isRootTurn, type SceneRecord, type TurnGroup, type TurnLayer } from "../compiler/records";
import { refuse } from "../compiler/refusals";
import { AZIMUTH, cameraOf } from "../geometry/camera";
import { rounded } from "../geometry/numbers";
import { add3, type Point3, sub3 } from "../geometry/vectors";
import { TURN } from "../turn";
import type { CameraSet } from "../turning/poses";
import { EYE, type Placement, rotated, toLocal, toWorld } from "../turning/rotations";

/** Where a group stands, with its origin at rest. */
export interface Pose extends Placement {
  origin: Point3;
}

/**
 * Without a group the pose is the identity, so callers need no separate path for parts that do not
 * turn.
 */
export const poseFor = (cams: CameraSet, group: TurnGroup | null): Pose =>
  group
    ? { R: cams[group.index].R, t: cams[group.index].t, origin: group.origin }
    : { R: EYE, t: [0, 0, 0], origin: [0, 0, 0] };

/**
 * The origin comes off before the turn, and unplace adds it back after the inverse, so the two
 * must change together.
 */
export const place = (pose: Pose, point: Point3) => toWorld(pose, sub3(point, pose.origin));
export const unplace = (pose: Pose, point: Point3) => add3(toLocal(pose, point), pose.origin);

/** A shape, recorded at rest, where a pose puts it. */
export function posed<Shape extends AuditShape>(shape: Shape, pose?: Pose | null): Shape;
/**
 * Without a pose the same object comes back, not a copy. Otherwise the copy is shallow and each
 * moved field is replaced, which leaves the recorded shape as it was.
 */
export function posed(shape: AuditShape, pose?: Pose | null): AuditShape {
  if (!pose) return shape;
  const at = (point: Point3) => place(pose, point);
  const turned = (direction: Point3) => rotated(pose.R, direction);
  const copy = { ...shape };
  // Cuts are recorded at rest like their shape and may hold cuts of their own, hence the
  // recursion.
  if (shape.cut)
    copy.cut = "kind" in shape.cut ? posed(shape.cut, pose) : shape.cut.map((cut) => posed(cut, pose));
  if (copy.kind === "body" || copy.kind === "prism") {
    const { o, a, u, v } = copy.F;
    copy.F = { o: at(o), a: turned(a), u: u && turned(u), v: v && turned(v) };
  } else if (copy.kind === "tube") {
    copy.points = copy.points.map(at);
    if (copy.tips) copy.tips = [copy.tips[0] && at(copy.tips[0]), copy.tips[1] && at(copy.tips[1])];
    if (copy.tipAxes) copy.tipAxes = [turned(copy.tipAxes[0]), turned(copy.tipAxes[1])];
  } else {
    copy.o = at(copy.o);
    if (copy.kind === "box") copy.axes = copy.axes.map(turned);
    else if (copy.flats) copy.flats = copy.flats.map(([x, y, z, d]) => [...turned([x, y, z]), d]);
  }
  return copy;
}

export const dataOf = (T: SceneRecord) => T.data ?? refuse("the scene must be built before it is audited");

/** The turn angles at which two parts of a turn group without a parent change their order. */
export function eventsOf(T: SceneRecord, layer: TurnLayer | string): number[] {
  const name = typeof layer === "string" ? layer : layer.name;
  const planar = TURN.prepare(dataOf(T)).layers.find((other) => other.name === name)?.planar ?? [];
  const { sinE, cosE } = cameraOf(T.P);
  const angles = new Set<number>();
  for (let at = 0; at < planar.length; at += 5) {
    const [i, , nx, ny, nz] = planar.slice(at, at + 5);
    const flat = Math.hypot(nx, ny);
    // The order flips where the view lies in the plane: flat · cosE · cos(angle) + nz · sinE = 0.
    // An upright plane with n = (1, 0, 0) gives cosine 0, hence angles of ±90°; at azimuth 30 the
    // events are 300 and 120.
    const cosine = (-nz * sinE) / (flat * cosE);
    // Skipped are groups that are not root turns, planes whose normal is vertical, and those too
    // flat for the view ever to cross them.
    if (!isRootTurn(T.parts[i].group) || flat < 1e-9 || Math.abs(cosine) >= 1) continue;
    for (const side of [1, -1]) {
      const degrees =
        (T.P.azimuth ?? AZIMUTH) - ((Math.atan2(ny, nx) + side * Math.acos(cosine)) * 180) / Math.PI;
      // Rounding can lift 359.9999999 to 360, so the second remainder brings it back to 0, and the
      // set then merges equal angles.
      angles.add(rounded(((degrees % 360) + 360) % 360, 6) % 360);
    }
  }
  return [...angles].sort((a, b) => a - b);
}
