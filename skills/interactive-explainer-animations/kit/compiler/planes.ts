// The search for a plane between two point clouds. Its normal points from the first toward the second.
import { frameAlong, radialOf } from "../geometry/frames";
import { add3, distance3, dot3, len3, mul3, type Point3, sub3, unit3 } from "../geometry/vectors";

export interface SeparatingPlane {
  n: Point3;
  d: number;
  /** The gap along n; negative by the depth of an overlap. */
  margin: number;
}

export const UP: Point3 = [0, 0, 1];
/** A plane between moving parts is trusted from this margin on. */
export const ROOMY = 0.1;

export const centreOf = (points: Point3[]): Point3 =>
  mul3(points.reduce(add3, [0, 0, 0]), 1 / Math.max(1, points.length));

export function boundingSphere(points: Point3[]): { c: Point3; r: number } {
  const c = centreOf(points);
  return { c, r: points.reduce((most, point) => Math.max(most, distance3(point, c)), 0) };
}

/** The first of the points that lie farthest along a direction. */
export function farthest(points: Point3[], [x, y, z]: Point3): Point3 {
  let most = -Infinity;
  let at = 0;
  for (let i = 0; i < points.length; i++) {
    const along = points[i][0] * x + points[i][1] * y + points[i][2] * z;
    if (along > most) {
      most = along;
      at = i;
    }
  }
  return points[at];
}

function planeAlong(n: Point3, A: Point3[], B: Point3[]): SeparatingPlane {
  const high = dot3(n, farthest(A, n));
  const low = dot3(n, farthest(B, mul3(n, -1)));
  return { n, d: (low + high) / 2, margin: low - high };
}

/** The shortest way from one hull to the other; short or zero when they overlap. */
function closest(A: Point3[], B: Point3[]): Point3 {
  let w = sub3(B[0], A[0]);
  for (let step = 0; step < 200 && len3(w) >= 1e-12; step++) {
    const back = sub3(w, sub3(farthest(B, mul3(w, -1)), farthest(A, w)));
    if (dot3(back, back) < 1e-14) break;
    const change = mul3(back, Math.min(1, Math.max(0, dot3(w, back) / dot3(back, back))));
    if (len3(change) < 1e-10) break;
    w = sub3(w, change);
  }
  return w;
}

export function gjk(A: Point3[], B: Point3[], warm?: Point3 | null): SeparatingPlane {
  const direction = warm && len3(warm) > 1e-9 ? warm : closest(A, B);
  return planeAlong(len3(direction) < 1e-12 ? UP : unit3(direction), A, B);
}

function bestOf(A: Point3[], B: Point3[], guesses: Point3[], hints: Point3[]): SeparatingPlane {
  const candidates = [
    sub3(centreOf(B), centreOf(A)),
    ...guesses,
    ...hints.flatMap((hint) => [hint, mul3(hint, -1)]),
  ];
  const planes = candidates
    .filter((direction) => len3(direction) > 1e-9)
    .map((direction) => planeAlong(unit3(direction), A, B));
  return planes.reduce(
    (best, plane) => (plane.margin > best.margin ? plane : best),
    planes[0] ?? planeAlong(UP, A, B),
  );
}

function climb(
  start: SeparatingPlane,
  A: Point3[],
  B: Point3[],
  steps: number[],
  passes: number,
): SeparatingPlane {
  let best = start;
  for (const step of steps) {
    for (let pass = 0, before = null; pass < passes && before !== best; pass++) {
      before = best;
      const F = frameAlong(best.n, best.n);
      for (let j = 0; j < 8; j++) {
        const trial = planeAlong(unit3(add3(best.n, mul3(radialOf(F, (j * Math.PI) / 4), step))), A, B);
        if (trial.margin > best.margin + 1e-9) best = trial;
      }
    }
  }
  return best;
}

/** Content with the first roomy plane. */
export function quickSeparate(A: Point3[], B: Point3[], hints: Point3[] = []): SeparatingPlane {
  const best = bestOf(A, B, [], hints);
  return best.margin >= ROOMY ? best : climb(best, A, B, [0.3, 0.1, 0.03], 12);
}

export function separate(A: Point3[], B: Point3[], hints: Point3[] = []): SeparatingPlane {
  return climb(bestOf(A, B, [closest(A, B)], hints), A, B, [0.3, 0.1, 0.03, 0.01, 0.003, 0.001], 40);
}
