// Points spread over a shape's surface: two shapes touch where one's points come near the other.
import { frameAlong, placeIn, pointOf } from "../geometry/frames";
import { clamp, mustBePositive, TAU, times } from "../geometry/numbers";
import { boxOf } from "../geometry/polygons";
import { add3, distance2, dot3, lerp2, mul3, type Plane, type Point3, sub3 } from "../geometry/vectors";
import { type Bounds, overlaps, perAxis } from "./bounds";
import { cutDistance, insidePolygon } from "./distance";
import { ringAround, samplesOf } from "./mounts";
import type { AuditShape, BallShape, BodyShape, BoxShape, PrismShape } from "./shapes";

/** From 0 to 1, both included, no farther apart on this length than `spacing`. */
function shares(length: number, spacing: number): number[] {
  // Rounding up keeps the gaps within `spacing`: length 1.5 at 0.6 gives 3 steps of 0.5. A length
  // of zero still gives both ends, 0 and 1.
  const steps = Math.max(1, Math.ceil(length / spacing));
  return times(steps + 1, (i) => i / steps);
}

/**
 * Steps start at the low corner, so the high edge gets points only where a step happens to land on
 * it.
 */
function gridOver(x0: number, y0: number, x1: number, y1: number, spacing: number): Plane[] {
  const points: Plane[] = [];
  for (let x = x0; x <= x1; x += spacing) for (let y = y0; y <= y1; y += spacing) points.push([x, y]);
  return points;
}

function onBody({ F, poly }: BodyShape, spacing: number): Point3[] {
  return poly.slice(1).flatMap((end, i) =>
    shares(distance2(poly[i], end), spacing).flatMap((t) => {
      const [s, r] = lerp2(poly[i], end, t);
      // On the axis r is 0 and one point is enough. The cap of 160 means that at spacing 0.6 the
      // points lie farther apart than asked once r exceeds about 15.3.
      const count = clamp(Math.ceil((TAU * r) / spacing), 1, 160);
      return times(count, (j) => pointOf(F, s, r, (TAU * j) / count));
    }),
  );
}

function onBox({ o, axes, half }: BoxShape, spacing: number): Point3[] {
  return [0, 1, 2].flatMap((i) => {
    const [j, k] = [(i + 1) % 3, (i + 2) % 3];
    // Each axis in turn becomes the normal of two opposite faces and the other two span them.
    // Points on shared edges therefore occur more than once, which does no harm to a search for
    // the nearest.
    const F = { o, a: axes[i], u: axes[j], v: axes[k] };
    const across = (axis: number) => shares(2 * half[axis], spacing).map((t) => (2 * t - 1) * half[axis]);
    return [-half[i], half[i]].flatMap((s) =>
      across(j).flatMap((x) => across(k).map((y) => placeIn(F, s, x, y))),
    );
  });
}

function onPrism({ F, poly, s0, s1 }: PrismShape, spacing: number): Point3[] {
  const heights = shares(s1 - s0, spacing).map((t) => s0 + (s1 - s0) * t);
  const outline = poly.flatMap((end, i) => {
    // The index wraps, so the first vertex is joined to the last and the outline closes. Each edge
    // then drops its end point, because the next edge starts there.
    const start = poly[(i + poly.length - 1) % poly.length];
    return shares(distance2(start, end), spacing)
      .slice(0, -1)
      .map((t) => lerp2(start, end, t));
  });
  // These points fill the two end faces; the outline repeated at each height covers the side
  // walls.
  const inner = gridOver(...boxOf(poly), spacing).filter(([x, y]) => insidePolygon(poly, x, y));
  return [
    ...outline.flatMap(([x, y]) => heights.map((s) => placeIn(F, s, x, y))),
    ...inner.flatMap(([x, y]) => [placeIn(F, s0, x, y), placeIn(F, s1, x, y)]),
  ];
}

const GOLDEN_ANGLE = 2.399963;

function onBall({ o, r, flats = [] }: BallShape, spacing: number): Point3[] {
  const kept = (slack: number) => (p: Point3) =>
    flats.every(([x, y, z, d]) => dot3([x, y, z], sub3(p, o)) <= d + slack);
  // The sphere's area, 4πr², is shared out at one point per square of `spacing`: r = 1 at 0.6
  // gives 35. Small balls are raised to 24 points, and large ones stop at 600.
  const count = clamp(Math.ceil((2 * TAU * r * r) / spacing ** 2), 24, 600);
  const round = times(count, (i) => {
    // Equal steps in z cut a sphere into bands of equal area, so turning by a fixed angle from
    // point to point spreads them evenly. The half step keeps z off the poles.
    const z = 1 - (2 * (i + 0.5)) / count;
    const across = Math.sqrt(1 - z * z);
    return add3(o, mul3([across * Math.cos(i * GOLDEN_ANGLE), across * Math.sin(i * GOLDEN_ANGLE), z], r));
  });
  const flat = flats.flatMap(([nx, ny, nz, d]) => {
    const F = frameAlong(o, [nx, ny, nz]);
    // The radius of the disc where the plane cuts the ball: r = 2 and d = 1 give about 1.73. This
    // takes d as a distance from the centre, so the normal must have unit length.
    const radius = Math.sqrt(Math.max(0, r * r - d * d));
    return gridOver(-radius, -radius, radius, radius, spacing)
      .filter(([x, y]) => Math.hypot(x, y) <= radius)
      .map(([x, y]) => placeIn(F, d, x, y));
  });
  // A point on a flat lies exactly at that flat's own limit, where rounding could push it out,
  // hence the wider slack for the second group.
  return [...round.filter(kept(1e-9)), ...flat.filter(kept(1e-6))];
}

function onShape(shape: AuditShape, spacing: number): Point3[] {
  switch (shape.kind) {
    case "body":
      return onBody(shape, spacing);
    case "box":
      return onBox(shape, spacing);
    case "prism":
      return onPrism(shape, spacing);
    case "ball":
      return onBall(shape, spacing);
    case "tube":
      return samplesOf(shape, spacing).flatMap((sample) => ringAround(sample, sample.r, 8));
  }
}

export function surfaceOf(shape: AuditShape, spacing = 0.6): Point3[] {
  // With a spacing of zero the loops in `gridOver` would never end.
  mustBePositive("surfaceOf", "spacing", spacing);
  const points = onShape(shape, spacing);
  // The cut only removes points, with a slack of 0.001 for those right at its limit; walls that
  // the cut opens up get no points of their own.
  return shape.cut ? points.filter((p) => cutDistance(shape, p) >= -0.001) : points;
}

/** A shape is asked in thousands of states, so its points are sorted into cells once. */
const grids = new WeakMap<AuditShape, Map<string, Map<string, Point3[]>>>();

/**
 * The cache goes by object identity, then by spacing and cell size. A shape must not be changed in
 * place after its first query, or the old points would still be returned.
 */
function gridOf(shape: AuditShape, spacing: number, cell: number): Map<string, Point3[]> {
  if (!grids.has(shape)) grids.set(shape, new Map());
  const known = grids.get(shape)!;
  let grid = known.get(`${spacing}|${cell}`);
  if (grid) return grid;
  known.set(`${spacing}|${cell}`, (grid = new Map()));
  for (const p of surfaceOf(shape, spacing)) {
    const key = `${Math.floor(p[0] / cell)},${Math.floor(p[1] / cell)},${Math.floor(p[2] / cell)}`;
    // `push` returns the new length, which is at least 1, so the right side runs only when the
    // cell has no list yet.
    if (!grid.get(key)?.push(p)) grid.set(key, [p]);
  }
  return grid;
}

export function surfaceWithin(shape: AuditShape, box: Bounds, spacing = 0.6, cell = 4): Point3[] {
  const grid = gridOf(shape, spacing, cell);
  const [from, to] = [box.min, box.max].map((corner) => perAxis((axis) => Math.floor(corner[axis] / cell)));
  let cells: (Point3[] | undefined)[] = [];
  // A box that spans more cells than the grid holds is cheaper to answer by walking the filled
  // cells. From 0 to 40 on each axis with cell 4 would otherwise mean 11 × 11 × 11 = 1331 lookups.
  if ((to[0] - from[0] + 1) * (to[1] - from[1] + 1) * (to[2] - from[2] + 1) > grid.size)
    cells = [...grid.values()];
  else {
    for (let x = from[0]; x <= to[0]; x++) {
      for (let y = from[1]; y <= to[1]; y++)
        for (let z = from[2]; z <= to[2]; z++) cells.push(grid.get(`${x},${y},${z}`));
    }
  }
  const found: Point3[] = [];
  // Cells reach beyond the box, so each point is tested again as a box of no size.
  for (const points of cells)
    for (const p of points ?? []) if (overlaps(box, { min: p, max: p })) found.push(p);
  return found;
}
