// The box and the hull that each emission leaves in the frame, for the painter's order.
import { times } from "../geometry/numbers";
import { boxOf, signedArea } from "../geometry/polygons";
import { type Flat, lerp2 } from "../geometry/vectors";
import type { TurnFrame } from "./records";

/**
 * The cap that setOutline uses by default; emitPrism passes Infinity instead and keeps all its
 * corners.
 */
const MOST_HULL_POINTS = 32;

export const pointsOf = (xy: ArrayLike<number>, count: number) =>
  times(count, (i): Flat => [xy[2 * i], xy[2 * i + 1]]);

/**
 * The buffer grows but never shrinks, so numbers past 2 * hullN may be left from an earlier pose.
 * Readers must stop at hullN.
 */
export function setHull(frame: TurnFrame, xy: ArrayLike<number>, count: number) {
  if (frame.hull.length < 2 * count)
    frame.hull = new Float64Array(Math.max(2 * count, 2 * frame.hull.length));
  for (let i = 0; i < 2 * count; i++) frame.hull[i] = xy[i];
  frame.hullN = count;
}

/** Every edge of a convex polygon moved outward. */
function grown(polygon: Flat[], by: number): Flat[] {
  if (!(by > 0)) return polygon;
  // The sign turns the normals outward for either winding.
  const sign = signedArea(polygon) >= 0 ? 1 : -1;
  const normals = polygon.map(([x, y], i) => {
    const [nextX, nextY] = polygon[(i + 1) % polygon.length];
    const length = Math.hypot(nextX - x, nextY - y) || 1;
    return [(sign * (nextY - y)) / length, (sign * (x - nextX)) / length];
  });
  return polygon.map(([x, y], i) => {
    // The sum of two unit normals points along the corner's bisector, and half its squared length
    // is 1 + cos of the angle between them. At a square corner the sum is (1, 1) and the half is
    // 1, so the corner moves by (by, by) and both edges move by exactly `by`. For corner 0, at(-1)
    // takes the last edge.
    const [nx, ny] = [normals.at(i - 1)![0] + normals[i][0], normals.at(i - 1)![1] + normals[i][1]];
    const mitre = by / ((nx * nx + ny * ny) / 2 || 1);
    return [x + nx * mitre, y + ny * mitre];
  });
}

/** Fewer points that still enclose a convex polygon. */
function thinned(points: Flat[], most: number): Flat[] {
  const count = points.length;
  if (count <= most) return points;
  // With 40 points and most = 32 the picks run 0, 1, 2, 3, 5 and so on, so point 4 is dropped. The
  // extra last pick equals count and closes the loop, hence the remainder below.
  const picks = times(most + 1, (j) => Math.floor((j * count) / most));
  let stray = 0;
  for (let j = 0; j < most; j++) {
    const [x, y] = points[picks[j]];
    const next = points[picks[j + 1] % count];
    const [dx, dy] = [next[0] - x, next[1] - y];
    const length = Math.hypot(dx, dy) || 1;
    for (let i = picks[j] + 1; i < picks[j + 1]; i++) {
      // The farthest that a dropped point lies from its chord. Growing the coarse polygon by this
      // much encloses the dropped points again.
      stray = Math.max(stray, Math.abs((points[i][0] - x) * dy - (points[i][1] - y) * dx) / length);
    }
  }
  return grown(
    times(most, (j) => points[picks[j]]),
    stray,
  );
}

export function setOutline(frame: TurnFrame, points: Flat[], most = MOST_HULL_POINTS) {
  const hull = thinned(points, most);
  if (frame.hull.length < 2 * hull.length) frame.hull = new Float64Array(4 * hull.length);
  for (let i = 0; i < hull.length; i++) {
    frame.hull[2 * i] = hull[i][0];
    frame.hull[2 * i + 1] = hull[i][1];
  }
  frame.hullN = hull.length;
  // The box is taken from all the points, so thinning does not widen it, though the hull may reach
  // slightly past it.
  frame.box.set(boxOf(points));
}

export function unionBox(parts: Iterable<number>, frames: TurnFrame[], union: Float64Array): Float64Array {
  // It starts inside out, so the first part sets all four sides; with no parts it stays that way.
  union.fill(Infinity, 0, 2).fill(-Infinity, 2);
  for (const part of parts) {
    const { box } = frames[part];
    for (let i = 0; i < 2; i++) {
      union[i] = Math.min(union[i], box[i]);
      union[i + 2] = Math.max(union[i + 2], box[i + 2]);
    }
  }
  return union;
}

/** The part of a polygon inside a convex one of either winding. */
export function clipConvex(subject: Flat[], clip: Flat[]): Flat[] {
  if (subject.length < 3 || clip.length < 3) return [];
  const sign = signedArea(clip) >= 0 ? 1 : -1;
  // Cuts the subject by one clip edge after another. If nothing is cut away, the caller gets the
  // subject array itself back, not a copy.
  let polygon = subject;
  for (let edge = 0; edge < clip.length && polygon.length; edge++) {
    const [x, y] = clip[edge];
    const next = clip[(edge + 1) % clip.length];
    const [dx, dy] = [sign * (next[0] - x), sign * (next[1] - y)];
    const side = (p: Flat) => dx * (p[1] - y) - dy * (p[0] - x);
    if (polygon.every((p) => side(p) >= 0)) continue;
    const kept: Flat[] = [];
    for (const [i, p] of polygon.entries()) {
      const q = polygon[(i + 1) % polygon.length];
      if (side(p) >= 0) kept.push(p);
      // The two sides differ in sign, so the divisor is not zero. Distances 3 and -1 give 3/4 of
      // the way from p to q.
      if (side(p) >= 0 !== side(q) >= 0) kept.push(lerp2(p, q, side(p) / (side(p) - side(q))));
    }
    polygon = kept;
  }
  return polygon;
}
