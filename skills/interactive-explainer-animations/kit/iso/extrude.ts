/*
 * Builds the paths of an upright prism from a plan ring, its heights and a projection. Edge i runs
 * from ring point i to the next, and normals, facing flags, feet and projected points all share
 * that index, so they must stay in step. The facing flags split the rims into outline and crease
 * and select the walls to shade. Where a plan has notches, walls are also cut where nearer parts
 * cover them. Slabs and cylinders are just rings handed to the same routine.
 */
import { type Projection, towardViewer } from "../geometry/camera";
import { clamp, times } from "../geometry/numbers";
import { pathOf, type SolidPaths } from "../geometry/path-text";
import {
  along,
  chains,
  convexHull,
  cornerNormals,
  edgeNormals,
  oriented,
  runsOf,
} from "../geometry/polygons";
import type { Flat, Plane, Point3 } from "../geometry/vectors";
import { type Edge, type Foot, feetOf } from "./covered";
import { lifted } from "./placing";
import { circleRing, type Plan, roundedPlan } from "./plans";

export const SHADES = 4;

export interface ExtrudeOptions {
  /** False keeps the notches of the plan unpainted. */
  convex?: boolean;
  /** How far inside the front rim a second line runs. */
  bevel?: number;
}

export function facingEdges(normals: readonly Plane[], P: Projection): boolean[] {
  const [vx, vy] = towardViewer(P);
  // A wall seen exactly edge-on counts as facing away, with a margin for rounding.
  return normals.map(([x, y]) => x * vx + y * vy > 1e-9);
}

export const linesAlong = (points: readonly Flat[], runs: number[][]): string =>
  runs.map((run) => pathOf(along(points, run))).join("");

const face = (points: Flat[]) => pathOf(oriented(points), true);

/** An upright prism. Which edges show follows from the camera alone. */
export function extrude(
  ring: readonly Plane[],
  z: number,
  height: number,
  P: Projection,
  { convex = true, bevel = 0 }: ExtrudeOptions = {},
): SolidPaths {
  // A negative height builds downward: z 5 with height -2 becomes z 3 with height 2.
  if (height < 0) return extrude(ring, z + height, -height, P, { convex, bevel });
  const edges = edgeNormals(ring);
  const { normals, faces } = edges;
  // Edges that are no real faces lose their starting point, and the work begins anew because the
  // indices have shifted. The ring shrinks with each pass, so this ends.
  if (!convex && faces.includes(false)) {
    const corners = ring.filter((_, i) => faces[i]);
    return extrude(corners, z, height, P, { convex, bevel });
  }
  const facing = facingEdges(normals, P);
  const front = runsOf(facing);
  const top = lifted(ring, z + height, P);
  const bottom = lifted(ring, z, P);
  const before = (i: number) => (i + ring.length - 1) % ring.length;
  const after = (i: number) => (i + 1) % ring.length;
  const [vx, vy] = towardViewer(P);

  // The third value grows toward the viewer; it is the nearness by which covering walls are told
  // from covered ones.
  const deep = (points: Flat[], i: number): Point3 => [...points[i], ring[i][0] * vx + ring[i][1] * vy];
  const edgeOf = (points: Flat[], i: number): Edge => [deep(points, i), deep(points, after(i))];
  // A convex prism never stands in its own way.
  const rims = convex ? [] : facing.flatMap((seen, i) => (seen ? [] : [edgeOf(top, i)]));
  // A wall facing away gets a foot of no length, which keeps the list aligned with the edges.
  const feet = facing.map((seen, i): Foot[] =>
    seen ? feetOf(edgeOf(bottom, i), rims) : [[bottom[i], bottom[i], false]],
  );

  let outline = linesAlong(top, runsOf(facing.map((seen) => !seen)));
  if (height > 0) {
    outline += chains(feet.flat())
      .map((line) => pathOf(line))
      .join("");
    // An upright line belongs to the outline where a visible wall meets a hidden one. It ends at
    // the visible wall's foot, which may lie above the base if something nearer covers the wall.
    facing.forEach((seen, i) => {
      if (seen === facing[before(i)]) return;
      const end = seen ? feet[i][0][0] : feet[before(i)].at(-1)![1];
      // At an inward corner the wall is covered right from its top.
      if (end[1] !== top[i][1]) outline += pathOf([top[i], end]);
    });
  }

  const shades = times(SHADES, () => "");
  let sides = "";
  normals.forEach(([nx, ny], i) => {
    if (!facing[i] || !faces[i]) return;
    const next = after(i);
    // Maps the wall's turn to the left or right of the viewer onto 0 to 1. A wall seen head-on
    // gives 0.5 and so shade 2 of 0 to 3; the clamp catches a full 1.
    const lit = (ny * vx - nx * vy + 1) / 2;
    // The feet are walked backward, and each from its end to its start, so that the polygon
    // returns under the top edge without crossing itself.
    const foot = [...feet[i]].reverse().flatMap(([from, to]) => [to, from]);
    if (height > 0)
      shades[clamp(Math.floor(lit * SHADES), 0, SHADES - 1)] += face([top[i], top[next], ...foot]);
    sides += face([top[i], top[next], bottom[next], bottom[i]]);
  });

  const paths: SolidPaths = {
    fill: convex ? pathOf(convexHull([...top, ...bottom], 0), true) : face(top) + face(bottom) + sides,
    outline,
    crease: linesAlong(top, front),
    top: face(top),
    shades,
  };
  if (bevel > 0) {
    const outward = cornerNormals(edges);
    const moved = ring.map(([x, y], i): Plane => [x - outward[i][0] * bevel, y - outward[i][1] * bevel]);
    const inner = lifted(moved, z + height, P);
    // The first and last point of a run stay on the rim, so the inner line joins it at both ends.
    paths.bevel = front
      .map((run) => pathOf(run.map((i, j) => (j && j < run.length - 1 ? inner[i] : top[i]))))
      .join("");
  }
  return paths;
}

export function slabOf(
  plan: Plan,
  z: number,
  height: number,
  P: Projection,
  steps = 8,
  bevel = 0,
): SolidPaths {
  return extrude(roundedPlan(plan, steps), z, height, P, { bevel });
}

export function cylinder(
  cx: number,
  cy: number,
  radius: number,
  z: number,
  height: number,
  P: Projection,
  steps = 32,
  bevel = 0,
): SolidPaths {
  return extrude(circleRing(cx, cy, radius, steps), z, height, P, { bevel });
}

/** What a page paints, blurred, as the shadow under a slab. */
export const haloOf = (plan: Plan, z: number, height: number, P: Projection): string =>
  slabOf(plan, z, height, P).fill;
