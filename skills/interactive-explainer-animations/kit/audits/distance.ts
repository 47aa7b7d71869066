// Signed distances, negative inside. They run millions of times an audit, so they work on bare numbers.
import { clamp } from "../geometry/numbers";
import { distance3, dot3, lerp3, type Plane, type Point3, sub3 } from "../geometry/vectors";
import type { AuditShape, TubeShape } from "./shapes";

/** Stands for an infinite distance. */
export const BIG = 1e9;

/** In a `meridian` the edges on the axis lie inside the solid and are no surface. */
function polygonDistance(poly: readonly Plane[], x: number, y: number, meridian: boolean): number {
  let nearest = BIG;
  let inside = false;
  let ax = poly[poly.length - 1][0];
  let ay = poly[poly.length - 1][1];
  for (let i = 0; i < poly.length; i++) {
    const bx = poly[i][0];
    const by = poly[i][1];
    const dx = bx - ax;
    const dy = by - ay;
    if (!meridian || ay > 1e-9 || by > 1e-9) {
      const along = (x - ax) * dx + (y - ay) * dy;
      const length = dx * dx + dy * dy;
      const t = along <= 0 ? 0 : along >= length ? 1 : along / length;
      const ex = x - ax - dx * t;
      const ey = y - ay - dy * t;
      const squared = ex * ex + ey * ey;
      if (squared < nearest) nearest = squared;
    }
    if (ay > y !== by > y && x < ax + (dx * (y - ay)) / dy) inside = !inside;
    ax = bx;
    ay = by;
  }
  return inside ? -Math.sqrt(nearest) : Math.sqrt(nearest);
}

/** From how far a point lies beyond each of up to three pairs of walls at right angles. */
function beyond(a: number, b: number, c = -BIG): number {
  const most = Math.max(a, b, c);
  return most <= 0 ? most : Math.sqrt((a > 0 ? a * a : 0) + (b > 0 ? b * b : 0) + (c > 0 ? c * c : 0));
}

const toward = (p: Point3, o: Point3, axis: Point3) =>
  (p[0] - o[0]) * axis[0] + (p[1] - o[1]) * axis[1] + (p[2] - o[2]) * axis[2];

/** To a flat-ended cylinder or cone from a to b. */
function cappedSegment(p: Point3, a: Point3, b: Point3, ra: number, rb: number): number {
  const [dx, dy, dz] = [b[0] - a[0], b[1] - a[1], b[2] - a[2]];
  const [px, py, pz] = [p[0] - a[0], p[1] - a[1], p[2] - a[2]];
  const length = Math.sqrt(Math.max(1e-12, dx * dx + dy * dy + dz * dz));
  const along = (px * dx + py * dy + pz * dz) / length;
  const radial = Math.sqrt(Math.max(0, px * px + py * py + pz * pz - along * along));
  if (ra === rb) return beyond(radial - ra, Math.abs(along - length / 2) - length / 2);
  return polygonDistance(
    [
      [0, 0],
      [0, ra],
      [length, rb],
      [length, 0],
    ],
    along,
    radial,
    true,
  );
}

/** To a tube without its cuts; with `segments`, to those alone. */
export function tubeDistance(
  { points, radii, round }: TubeShape,
  p: Point3,
  segments?: readonly number[] | null,
): number {
  const last = points.length - 1;
  let nearest = BIG;
  for (let n = 0; n < (segments ? segments.length : last); n++) {
    const i = segments ? segments[n] : n;
    nearest = Math.min(nearest, cappedSegment(p, points[i], points[i + 1], radii[i], radii[i + 1]));
    if (i === 0 && round?.[0]) nearest = Math.min(nearest, distance3(p, points[0]) - radii[0]);
    if (i === last - 1 && round?.[1]) nearest = Math.min(nearest, distance3(p, points[last]) - radii[last]);
  }
  return nearest;
}

function baseSdf(shape: AuditShape, p: Point3): number {
  switch (shape.kind) {
    case "body": {
      const { o, a, u, v } = shape.F;
      return polygonDistance(
        shape.poly,
        toward(p, o, a),
        Math.sqrt(toward(p, o, u) ** 2 + toward(p, o, v) ** 2),
        true,
      );
    }
    case "prism": {
      const { o, a, u, v } = shape.F;
      const s = toward(p, o, a);
      return beyond(
        polygonDistance(shape.poly, toward(p, o, u), toward(p, o, v), false),
        Math.max(shape.s0 - s, s - shape.s1),
      );
    }
    case "box": {
      const { o, axes, half } = shape;
      const past = (i: number) => Math.abs(toward(p, o, axes[i])) - half[i];
      return beyond(past(0), past(1), past(2));
    }
    case "ball": {
      let distance = distance3(p, shape.o) - shape.r;
      for (const [x, y, z, cut] of shape.flats ?? [])
        distance = Math.max(distance, toward(p, shape.o, [x, y, z]) - cut);
      return distance;
    }
    case "tube":
      return tubeDistance(shape, p);
  }
}

export function cutDistance({ cut }: AuditShape, p: Point3): number {
  if (!cut) return BIG;
  return "kind" in cut ? sdf(cut, p) : cut.reduce((least, one) => Math.min(least, sdf(one, p)), BIG);
}

export function sdf(shape: AuditShape, p: Point3): number {
  return shape.cut ? Math.max(baseSdf(shape, p), -cutDistance(shape, p)) : baseSdf(shape, p);
}

export const insidePolygon = (poly: readonly Plane[], x: number, y: number): boolean =>
  polygonDistance(poly, x, y, false) < 0;

/** The nearest point of a segment: its distance, and its share of the way. */
export function segmentPoint(p: Point3, a: Point3, b: Point3): { d: number; t: number } {
  const way = sub3(b, a);
  const t = clamp(toward(p, a, way) / Math.max(1e-12, dot3(way, way)), 0, 1);
  return { d: distance3(p, lerp3(a, b, t)), t };
}
