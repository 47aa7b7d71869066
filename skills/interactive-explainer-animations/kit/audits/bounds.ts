/*
 * Measures audit shapes as axis-aligned boxes in model space, and carries points and shapes over
 * to the screen. `boundsOf` measures a shape once and keeps the result on it; `overlaps` and
 * `reaches` compare such boxes as a cheap test before an exact distance is asked for.
 * `cameraBasis` turns a projection into model-space directions, which `onScreen`, `under` and
 * `screenBox` share. The boxes may be larger than the shape, so a miss is certain but a hit still
 * needs a closer look.
 */
import { cameraOf, type Projection, viewOf } from "../geometry/camera";
import { placeIn } from "../geometry/frames";
import { type Box, boxOf } from "../geometry/polygons";
import { add3, dot3, type Flat, mul3, type Point3, sub3 } from "../geometry/vectors";
import type { AuditShape, BodyShape, PrismShape } from "./shapes";

export interface Bounds {
  min: Point3;
  max: Point3;
}

export const ZERO: Point3 = [0, 0, 0];

export const perAxis = (value: (axis: number) => number): Point3 => [value(0), value(1), value(2)];

/** The cylinder around a body: the two ends of its axis, and its largest radius. */
export function axisOf({ F, poly }: BodyShape): { ends: [Point3, Point3]; r: number } {
  // The profile holds pairs of axial position and radius, so its box gives both ends and the
  // largest radius. The least radius is skipped, and a bore therefore counts as filled.
  const [s0, , s1, r] = boxOf(poly);
  return { ends: [placeIn(F, s0, 0, 0), placeIn(F, s1, 0, 0)], r };
}

export const prismCorners = ({ F, poly, s0, s1 }: PrismShape): Point3[] =>
  [s0, s1].flatMap((s) => poly.map(([x, y]) => placeIn(F, s, x, y)));

/**
 * Without points the result runs from Infinity to -Infinity, and such a box overlaps nothing.
 */
function around(points: readonly Point3[], reach: (index: number, axis: number) => number): Bounds {
  return {
    min: perAxis((axis) =>
      points.reduce((least, p, i) => Math.min(least, p[axis] - reach(i, axis)), Infinity),
    ),
    max: perAxis((axis) =>
      points.reduce((most, p, i) => Math.max(most, p[axis] + reach(i, axis)), -Infinity),
    ),
  };
}

function measured(shape: AuditShape): Bounds {
  switch (shape.kind) {
    case "body": {
      const { ends, r } = axisOf(shape);
      // A disc across the unit axis `a` reaches r · √(1 − a²) along each model axis: with a =
      // [0.6, 0, 0.8] and r = 5 that is 4, 5 and 3. The `max` keeps a component rounded to just
      // over 1 from giving NaN.
      return around(ends, (_, axis) => r * Math.sqrt(Math.max(0, 1 - shape.F.a[axis] ** 2)));
    }
    case "prism":
      return around(prismCorners(shape), () => 0);
    case "box":
      // Each half size adds the part of it that lies along the model axis. Half sizes of 2 and 2,
      // turned by 45 degrees, reach 2 · 0.707 + 2 · 0.707 ≈ 2.83.
      return around([shape.o], (_, axis) =>
        dot3(
          perAxis((j) => Math.abs(shape.axes[j][axis])),
          shape.half,
        ),
      );
    case "ball":
      return around([shape.o], () => shape.r);
    case "tube":
      return around(shape.points, (i) => shape.radii[i]);
  }
}

/** Cuts and flats are not counted. The result is kept on the shape, hidden from `{ ...shape }`: a copy measures anew. */
export function boundsOf(shape: AuditShape & { _b?: Bounds }): Bounds {
  // A shape changed in place after the first call keeps its old bounds, so move a copy instead.
  if (!shape._b)
    Object.defineProperty(shape, "_b", {
      value: measured(shape),
      enumerable: false,
      writable: true,
      configurable: true,
    });
  return shape._b!;
}

/** Whether two boxes meet once one of them is grown by `pad`. */
export function overlaps(a: Bounds, b: Bounds, pad = 0): boolean {
  // One axis with a gap is enough to part them. Boxes that just touch count as meeting.
  for (let i = 0; i < 3; i++) if (a.min[i] - pad > b.max[i] || b.min[i] - pad > a.max[i]) return false;
  return true;
}

export const reaches = (shape: AuditShape, p: Point3, pad: number): boolean =>
  overlaps(boundsOf(shape), { min: p, max: p }, pad);

/** Screen right, screen down and the way to the viewer, in model space. */
export interface CameraBasis {
  R: Point3;
  D: Point3;
  V: Point3;
  k: number;
  origin: Flat;
}

export function cameraBasis(P: Projection): CameraBasis {
  const { sinA, cosA, sinE, cosE, k } = cameraOf(P);
  // `R` and `D` are unit vectors at right angles, which `under` relies on to invert `onScreen`
  // with no more than a division by `k`.
  return { R: [sinA, -cosA, 0], D: [cosA * sinE, sinA * sinE, -cosE], V: viewOf(P), k, origin: P.origin };
}

export const onScreen = ({ R, D, k, origin }: CameraBasis, p: Point3): Flat => [
  origin[0] + k * dot3(p, R),
  origin[1] + k * dot3(p, D),
];

/** The model point of depth 0 under a screen point. */
export function under({ R, D, k, origin }: CameraBasis, x: number, y: number): Point3 {
  const right = (x - origin[0]) / k;
  const down = (y - origin[1]) / k;
  return [R[0] * right + D[0] * down, R[1] * right + D[1] * down, R[2] * right + D[2] * down];
}

export function screenBox(shape: AuditShape, cam: CameraBasis, offset: Point3 = ZERO): Box {
  // A tube is measured at each point by its radius along screen right and down, which is tighter
  // than its bounds. For the others, bit `axis` of `corner` picks max or min: corner 5, binary
  // 101, takes max x, min y and max z.
  const { min, max } = boundsOf(shape);
  const points =
    shape.kind === "tube"
      ? shape.points.flatMap((p, i) =>
          [cam.R, cam.D].map((way) => mul3(way, shape.radii[i])).flatMap((by) => [add3(p, by), sub3(p, by)]),
        )
      : [0, 1, 2, 3, 4, 5, 6, 7].map((corner) => perAxis((axis) => (corner & (1 << axis) ? max : min)[axis]));
  return boxOf(points.map((p) => onScreen(cam, add3(p, offset))));
}

export const grownBox = ([x0, y0, x1, y1]: Box, by: number): Box => [x0 - by, y0 - by, x1 + by, y1 + by];

export const holds = (box: Box, x: number, y: number): boolean =>
  x >= box[0] && x <= box[2] && y >= box[1] && y <= box[3];
