/*
 * Turns shapes into point clouds, so that later steps can work with points instead of curved
 * surfaces. `sampleShape` picks a method by `shape.kind`; a tube goes through `ringsAlong`, which
 * sets a ring square to the path at each point. `thinCloud` cuts a finished cloud down to a fixed
 * size.
 */
import type { AuditShape } from "../audit";
import { frameAlong, placeIn } from "../geometry/frames";
import { times } from "../geometry/numbers";
import { add3, dot3, mul3, type Point3, sub3 } from "../geometry/vectors";
import { spiralDirections } from "../turning/parts/ball";
import { ringCloud } from "../turning/parts/rings";
import { squared } from "./part";

export const ringsAlong = (points: readonly Point3[], radius: (at: number) => number, count: number) =>
  points.flatMap((point, i) => {
    // The heading runs from the previous point to the next; at either end the point itself stands
    // in for the missing neighbour.
    const heading = sub3(points[i + 1] ?? point, points[i - 1] ?? point);
    return ringCloud(frameAlong(point, heading), { s: 0, r: radius(i) }, count);
  });

/** Points whose convex hull stands for the shape. */
export function sampleShape(shape: AuditShape, count = 48): Point3[] {
  switch (shape.kind) {
    case "body": {
      const F = squared(shape.F);
      // At radius zero the ring shrinks to one point, so one sample is enough.
      return shape.poly.flatMap(([s, r]) => ringCloud(F, { s, r }, r < 1e-9 ? 1 : count));
    }
    case "prism":
      return [shape.s0, shape.s1].flatMap((s) => shape.poly.map(([x, y]) => placeIn(shape.F, s, x, y)));
    case "ball": {
      const { o, r } = shape;
      const flats = (shape.flats ?? []).map(([x, y, z, d]) => ({ n: [x, y, z] as Point3, d }));
      const within = (slack: number) => (point: Point3) =>
        flats.every(({ n, d }) => dot3(n, sub3(point, o)) <= d + slack);
      const sphere = spiralDirections(Math.max(3 * count, 96)).map((direction) =>
        add3(o, mul3(direction, r)),
      );
      // A flat beyond the sphere cuts nothing and has no rim.
      const rims = flats.flatMap(({ n, d }) =>
        d > r ? [] : ringCloud(frameAlong(o, n), { s: d, r: Math.sqrt(Math.max(0, r * r - d * d)) }, count),
      );
      // Rim points lie exactly on their own flat, so rounding could drop them at the tighter
      // slack.
      return [...sphere.filter(within(1e-9)), ...rims.filter(within(1e-6))];
    }
    case "box":
      // The bits 4, 2 and 1 of `corner` choose the sign on axes 0, 1 and 2: corner 5 is plus,
      // minus, plus.
      return times(8, (corner) =>
        shape.axes.reduce(
          (point, axis, i) => add3(point, mul3(axis, corner & (4 >> i) ? shape.half[i] : -shape.half[i])),
          shape.o,
        ),
      );
    case "tube":
      return ringsAlong(shape.points, (i) => shape.radii[i], Math.max(8, Math.round(count / 4)));
    default:
      return [];
  }
}

/**
 * A short cloud comes back as the same array. With 100 points and 64 wanted, the indices run 0, 1,
 * 3 and so on up to 98.
 */
export const thinCloud = <T>(points: T[], most = 64): T[] =>
  points.length <= most ? points : times(most, (i) => points[Math.floor((i * points.length) / most)]);
