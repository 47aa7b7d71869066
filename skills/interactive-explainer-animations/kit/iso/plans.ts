/*
 * Makes plan shapes and the point sets derived from them, either in model units or already
 * projected through the placing helpers. Rings list their points in order around the shape and do
 * not repeat the first, so an outline has to be closed when it is drawn.
 */
import type { Projection } from "../geometry/camera";
import { TAU, times } from "../geometry/numbers";
import type { Flat, Plane, Point3 } from "../geometry/vectors";
import { lifted, onTop } from "./placing";

/** A footprint: a rectangle from (x, y), w along x and d along y, with corners of radius r. */
export interface Plan {
  x: number;
  y: number;
  w: number;
  d: number;
  r: number;
}

export function roundedPlan({ x, y, w, d, r }: Plan, steps = 8): Plane[] {
  // The radius is held to half the shorter side: 10 by 4 with r 5 gets 2. A radius that is not a
  // number ends up as 0.
  const radius = Math.max(0, Math.min(r, w / 2, d / 2)) || 0;
  const centres: Plane[] = [
    [x + w - radius, y + radius],
    [x + w - radius, y + d - radius],
    [x + radius, y + d - radius],
    [x + radius, y + radius],
  ];
  // Without a radius the centres are the corners themselves, and returning them avoids piles of
  // equal points.
  if (!radius) return centres;
  return centres.flatMap(([cx, cy], corner) =>
    times(steps + 1, (s): Plane => {
      // Corner 0 sweeps from -90 to 0 degrees and each later one a quarter turn further, so this
      // relies on the order of the centres above.
      const angle = (corner - 1 + s / steps) * (Math.PI / 2);
      return [cx + radius * Math.cos(angle), cy + radius * Math.sin(angle)];
    }),
  );
}

export const ringOf = roundedPlan;

export function circleRing(cx: number, cy: number, radius: number, steps = 40): Plane[] {
  return times(steps, (s) => [
    cx + radius * Math.cos((TAU * s) / steps),
    cy + radius * Math.sin((TAU * s) / steps),
  ]);
}

/**
 * Taking the same amount off the radius keeps the rounded corners parallel to the old ones until
 * the radius reaches 0. A negative amount widens the plan.
 */
export function insetPlan({ x, y, w, d, r }: Plan, by: number): Plan {
  return { x: x + by, y: y + by, w: w - 2 * by, d: d - 2 * by, r: Math.max(0, r - by) };
}

/** In reading order, which is no ring. */
export function corners({ x, y, w, d }: Plan, inset = 0): Plane[] {
  return [y + inset, y + d - inset].flatMap((cy) => [x + inset, x + w - inset].map((cx): Plane => [cx, cy]));
}

export function boxCorners({ x, y, w, d }: Plan, z0: number, z1: number): Point3[] {
  return [x, x + w].flatMap((cx) => [y, y + d].flatMap((cy) => [z0, z1].map((cz): Point3 => [cx, cy, cz])));
}

export function dotGrid(
  x: number,
  y: number,
  columns: number,
  rows: number,
  gap: number,
  z: number,
  P: Projection,
): Flat[] {
  // Points come row by row, so the dot at a given row and column has the index row * columns +
  // column.
  return lifted(
    times(rows, (row) => times(columns, (column): Plane => [x + column * gap, y + row * gap])).flat(),
    z,
    P,
  );
}

export const planOutline = (plan: Plan, z: number, P: Projection, steps = 8): string =>
  onTop(roundedPlan(plan, steps), z, P, true);

export const ring = (cx: number, cy: number, radius: number, z: number, P: Projection, steps = 40): string =>
  onTop(circleRing(cx, cy, radius, steps), z, P, true);
