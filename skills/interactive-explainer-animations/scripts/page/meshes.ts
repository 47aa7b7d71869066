// Recorded shapes as plain triangles, three corners after another. Cuts are not taken away.
import type { AuditShape, BallShape } from "../../kit/audits/shapes";
import { type AxisFrame, frameAlong, placeIn, pointOf } from "../../kit/geometry/frames";
import { TAU, times } from "../../kit/geometry/numbers";
import { add3, distance3, dot3, len3, mul3, type Plane, type Point3, sub3 } from "../../kit/geometry/vectors";

/** The walls between each ring and the next. */
function skin(rings: Point3[][]): Point3[] {
  return rings.slice(1).flatMap((upper, i) =>
    upper.flatMap((corner, j) => {
      // Each side gives two triangles, and the last corner joins the first, so neighbouring rings
      // need the same number of corners.
      const next = (j + 1) % upper.length;
      return [rings[i][j], rings[i][next], corner, corner, rings[i][next], upper[next]];
    }),
  );
}

function revolved(F: AxisFrame, poly: Plane[], steps = 64): Point3[] {
  // The first point closes the profile, and each [s, r] becomes a ring around the axis. A profile
  // of 4 points in 20 steps gives 4 × 20 × 6 = 480 corners.
  return skin([...poly, poly[0]].map(([s, r]) => times(steps, (j) => pointOf(F, s, r, (TAU * j) / steps))));
}

function prism(F: AxisFrame, poly: Plane[], s0: number, s1: number): Point3[] {
  const [lower, upper] = [s0, s1].map((s) => poly.map(([x, y]) => placeIn(F, s, x, y)));
  // The outermost rings are shrunk to a single corner, so that `skin` makes the end caps too, as
  // fans.
  return skin([lower.map(() => lower[0]), lower, upper, upper.map(() => upper[0])]);
}

function ball({ o, r, flats = [] }: Pick<BallShape, "o" | "r" | "flats">): Point3[] {
  const meridian = times(
    25,
    (i): Plane => [r * Math.cos((Math.PI * i) / 24), r * Math.sin((Math.PI * i) / 24)],
  );
  // What lies beyond a flat is pressed onto its disc.
  const pressed = (p: Point3, [x, y, z, d]: (typeof flats)[number]) => {
    // The plane lies `d` from the centre along `n`, which must have length 1. With r = 5 and d =
    // -3 the disc has radius 4, and a point 5 across at height 0 is pulled in to 4.
    const n: Point3 = [x, y, z];
    if (dot3(p, n) <= d) return p;
    const across = sub3(p, mul3(n, dot3(p, n)));
    return add3(
      mul3(n, d),
      mul3(across, Math.min(1, Math.sqrt(Math.max(0, r * r - d * d)) / (len3(across) || 1))),
    );
  };
  // Built and pressed around the origin, from which `d` is measured, and moved to `o` last.
  return revolved(frameAlong([0, 0, 0], [0, 0, 1]), meridian, 48).map((p) =>
    add3(o, flats.reduce(pressed, p)),
  );
}

export function meshOf(shape: AuditShape): Point3[] {
  switch (shape.kind) {
    case "body":
      return revolved(shape.F, shape.poly);
    case "prism":
      return prism(shape.F, shape.poly, shape.s0, shape.s1);
    case "ball":
      return ball(shape);
    case "box": {
      const [[u, v, a], [x, y, s]] = [shape.axes, shape.half];
      return prism(
        { o: shape.o, a, u, v },
        [
          [-x, -y],
          [x, -y],
          [x, y],
          [-x, y],
        ],
        -s,
        s,
      );
    }
    case "tube": {
      const { points, radii } = shape;
      // `points[i]` is the point before `end`. Each piece is a closed cone stump of its own, so a
      // single point gives no triangles.
      return points.slice(1).flatMap((end, i) => {
        const length = distance3(end, points[i]);
        return revolved(
          frameAlong(points[i], sub3(end, points[i])),
          [
            [0, 0],
            [0, radii[i]],
            [length, radii[i + 1]],
            [length, 0],
          ],
          20,
        );
      });
    }
  }
}
