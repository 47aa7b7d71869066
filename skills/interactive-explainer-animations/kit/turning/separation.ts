// Two questions about a pair of posed parts: are they apart on screen, and which direction parts them in space.
import { dot3, len3, mul3, type Point3, sub3, unit3 } from "../geometry/vectors";
import type { Piece, TurnFrame, TurnRun } from "./records";
import { type Placement, rotated, toWorld, unrotated } from "./rotations";

/** Two parts interlock when their best plane has a margin below this; flush contacts stay above it. */
export const INTERLOCK = -0.08;
/** A plane seen closer than this to edge-on orders nothing. */
export const EDGE_ON = 1e-7;
/** Outlines that overlap by less than this need no order. */
export const GRAZE = 0.1;

/** A negative pad also admits boxes that lie apart by less than its size. */
export const boxesOverlap = (a: ArrayLike<number>, b: ArrayLike<number>, pad: number) =>
  a[0] < b[2] - pad && b[0] < a[2] - pad && a[1] < b[3] - pad && b[1] < a[3] - pad;

function partedByEdgeOf([A, an]: Piece, [B, bn]: Piece, pad: number): boolean {
  for (let edge = 0; edge < an; edge++) {
    const next = (edge + 1) % an;
    const nx = A[2 * next + 1] - A[2 * edge + 1];
    const ny = A[2 * edge] - A[2 * next];
    const length = Math.sqrt(nx * nx + ny * ny);
    if (length < 1e-9) continue;
    let [a0, a1, b0, b1] = [Infinity, -Infinity, Infinity, -Infinity];
    for (let i = 0; i < 2 * an; i += 2) {
      const along = A[i] * nx + A[i + 1] * ny;
      if (along < a0) a0 = along;
      if (along > a1) a1 = along;
    }
    for (let i = 0; i < 2 * bn; i += 2) {
      const along = B[i] * nx + B[i + 1] * ny;
      if (along < b0) b0 = along;
      if (along > b1) b1 = along;
    }
    if (a1 < b0 + pad * length || b1 < a0 + pad * length) return true;
  }
  return false;
}

export const piecesOf = (frame: TurnFrame): Piece[] =>
  frame.quadN ? frame.quadList : [[frame.hull, frame.hullN]];

/** Whether two outlines are apart, an overlap of less than `pad` tolerated. */
export function disjoint(a: TurnFrame, b: TurnFrame, pad: number): boolean {
  const others = piecesOf(b);
  return piecesOf(a).every((one) =>
    others.every((other) => partedByEdgeOf(one, other, pad) || partedByEdgeOf(other, one, pad)),
  );
}

/** The posed point of the cloud that lies farthest along a world direction, and how far. */
export function support(cloud: Float64Array, pose: Placement, direction: Point3) {
  const [x, y, z] = unrotated(pose.R, direction);
  let most = -Infinity;
  let at = 0;
  for (let i = 0; i < cloud.length; i += 3) {
    const along = cloud[i] * x + cloud[i + 1] * y + cloud[i + 2] * z;
    if (along > most) {
      most = along;
      at = i;
    }
  }
  return {
    reach: most + dot3(direction, pose.t),
    point: toWorld(pose, [cloud[at], cloud[at + 1], cloud[at + 2]]),
  };
}

/** Likely directions, each in the axes of the placement beside it. */
export type HintList = [Point3, Placement][] & { centroids?: Point3[] };

export function hintsOf(
  a: TurnRun,
  poseA: Placement,
  b: TurnRun,
  poseB: Placement,
  world: Placement,
): HintList {
  const hints: HintList = [];
  for (const axis of a.axes) hints.push([axis, poseA]);
  for (const axis of b.axes) hints.push([axis, poseB]);
  hints.push([[0, 0, 1], world]);
  hints.centroids = [a.centroid, b.centroid];
  return hints;
}

/** The world direction from cloud A toward cloud B with the widest gap found; negative when they overlap. */
export function gjk(
  cloudA: Float64Array,
  poseA: Placement,
  cloudB: Float64Array,
  poseB: Placement,
  warm?: Point3 | null,
  rounds = 8,
  hints: HintList | null = null,
): { n: Point3; margin: number } {
  let margin = -Infinity;
  /** Keeps the direction if it is the best so far, and gives the step between the two nearest points. */
  const score = (n: Point3, keep = true) => {
    const a = support(cloudA, poseA, n);
    const b = support(cloudB, poseB, mul3(n, -1));
    if (keep && -b.reach - a.reach > margin) {
      margin = -b.reach - a.reach;
      best = n;
    }
    return sub3(b.point, a.point);
  };
  let w = warm?.some(Boolean) ? warm : score([1, 0, 0], false);
  let best = w;
  const iterate = (most: number) => {
    for (let round = 0; round < most && len3(w) >= 1e-12; round++) {
      const back = sub3(w, score(unit3(w)));
      const squared = dot3(back, back);
      if (squared < 1e-14) return;
      w = sub3(w, mul3(back, Math.min(1, Math.max(0, dot3(w, back) / squared))));
    }
  };
  iterate(rounds);
  if (margin < 0) iterate(24);
  if (margin < 0.05 && hints) {
    const between =
      hints.centroids && sub3(toWorld(poseB, hints.centroids[1]), toWorld(poseA, hints.centroids[0]));
    // No direction at all would score 0 and pass for a flush contact.
    const tryOut = (direction: Point3) => len3(direction) > 1e-12 && score(unit3(direction));
    if (between) tryOut(between);
    for (const [axis, { R }] of hints) {
      tryOut(rotated(R, axis));
      tryOut(mul3(rotated(R, axis), -1));
    }
  }
  return { n: unit3(best), margin };
}
