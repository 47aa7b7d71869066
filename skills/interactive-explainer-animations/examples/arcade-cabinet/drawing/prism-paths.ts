/*
 * Turns a polygon swept along an axis into the paths the pen paints. `prismPaths` winds the
 * polygon, places it at both stations, decides which sides face the viewer, and sorts the visible
 * faces by tone. `placeIn` is the shared step from frame coordinates to a point in space.
 */
import {
  type Flat,
  type Plane,
  type Projection,
  pathOf,
  pointsAt,
  type SolidPaths,
} from "../../../kit/iso-kit";
import { type AxisFrame, add3, dot3, mul3, sub3, toneOf, unit3, viewOf } from "../../../kit/lathe";
import { runsOf } from "../../shared/runs";

export const placeIn = (F: AxisFrame, s: number, [u, v]: Plane) =>
  add3(add3(F.o, mul3(F.a, s)), add3(mul3(F.u, u), mul3(F.v, v)));

/**
 * The sum is twice the signed area: the unit square from (0, 0) through (1, 0) gives 2 and is
 * kept. A negative ring is reversed as a copy, leaving the caller's polygon untouched.
 */
function wound(ring: readonly Flat[]) {
  const area = ring.reduce((sum, [x, y], i) => sum + ring.at(i - 1)![0] * y - x * ring.at(i - 1)![1], 0);
  return area < 0 ? [...ring].reverse() : ring;
}

/** Unlike the kit's prism this one may be concave: its fill is its faces, all wound alike, and not their hull. */
export function prismPaths(
  F: AxisFrame,
  polygon: readonly Plane[],
  s0: number,
  s1: number,
  P: Projection,
): SolidPaths {
  const plan = wound(polygon);
  const V = viewOf(P);
  const toward = dot3(F.a, V) > 0;
  const [near, far] = (toward ? [s1, s0] : [s0, s1]).map((s) =>
    pointsAt(
      plan.map((point) => placeIn(F, s, point)),
      P,
    ),
  );
  const next = (i: number) => (i + 1) % plan.length;
  // Turning an edge (du, dv) into (dv, -du) points outward only because `plan` was wound first.
  const normals = plan.map(([u, v], i) =>
    unit3(sub3(mul3(F.u, plan[next(i)][1] - v), mul3(F.v, plan[next(i)][0] - u))),
  );
  const facing = normals.map((normal) => dot3(normal, V) > 1e-9);
  const edges = (cap: Flat[], want: boolean) =>
    runsOf(facing, want)
      .map((run) => pathOf(run.map((i) => cap[i])))
      .join("");
  // Projection can flip a ring, so it is wound again; opposite windings could cancel where faces
  // overlap.
  const face = (ring: Flat[]) => pathOf(wound(ring), true);

  const bands = ["", "", "", "", ""];
  bands[toneOf(mul3(F.a, toward ? 1 : -1), P)] += face(near);
  let outline = edges(near, false) + edges(far, true);
  facing.forEach((seen, i) => {
    if (seen) bands[toneOf(normals[i], P)] += face([near[i], near[next(i)], far[next(i)], far[i]]);
    // An edge between a visible and a hidden side belongs to the outline; corner 0 compares with
    // the last side.
    if (seen !== facing.at(i - 1)) outline += pathOf([near[i], far[i]]);
  });
  return {
    fill: face(far) + bands.join(""),
    outline,
    crease: edges(near, true),
    top: bands[4],
    shades: bands.slice(0, 4),
  };
}
