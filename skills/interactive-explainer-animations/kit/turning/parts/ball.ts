// Spheres, with flats cut off them.
import { frameAlong } from "../../geometry/frames";
import { BANDS } from "../../geometry/light";
import { TAU, times } from "../../geometry/numbers";
import { add3, dot3, type Flat, mul3, type Point3, unit3 } from "../../geometry/vectors";
import type { Cut, PartOf } from "../data";
import { sliverWidth, toneLevel } from "../levels";
import { clipConvex, setOutline } from "../outline";
import { brokenPath, pointsPath } from "../paths";
import type { TurnCamera } from "../poses";
import type { Body, RunOf, TurnFrame } from "../records";
import { CHORD, pointsFor, ringCloud } from "./rings";
import { circleAround, meet, sphereOnScreen, tightHull, toward } from "./sphere";

interface BallFlat extends Cut {
  /** The radius of its circle. */
  rho: number;
  /** The directions of its rim from the ball's centre, and which of them no other flat cuts away. */
  rim: Point3[];
  kept: boolean[];
}

export interface BallShape extends Body {
  c: Point3;
  r: number;
  flats: BallFlat[];
  /** Points of the silhouette circle. */
  limb: number;
}

/** Directions spread evenly over the sphere, on a spiral. */
export const spiralDirections = (count: number): Point3[] =>
  times(count, (i) => {
    // Heights are the middles of equal slabs, which hold equal areas of a sphere: a count of 4
    // gives 0.75, 0.25, -0.25 and -0.75.
    const z = 1 - (2 * (i + 0.5)) / count;
    const angle = i * Math.PI * (3 - Math.sqrt(5));
    return [Math.cos(angle) * Math.sqrt(1 - z * z), Math.sin(angle) * Math.sqrt(1 - z * z), z];
  });

/**
 * Tests whether the surface point in a direction survives the flats. The exception is matched by
 * identity, so it must come from the same list: prepareBall passes its cuts, emitBall its flats,
 * which are copies of them.
 */
const uncutBy = (flats: Cut[], r: number, except?: Cut) => (direction: Point3) =>
  flats.every((flat) => flat === except || r * dot3(direction, flat.n) <= flat.d + 1e-7);

export function prepareBall({ spec: { c, r, flats: given } }: PartOf<"ball">, pixels: number): BallShape {
  const cuts = given.map(({ n, d }) => ({ n: unit3(n), d }));
  const flats = cuts.map((cut): BallFlat => {
    // A ball of radius 5 cut at distance 3 has a rim of radius 4. A plane beyond the ball gives 0,
    // not a root of a negative number.
    const rho = Math.sqrt(Math.max(0, r * r - cut.d * cut.d));
    const rim = circleAround(cut.n, cut.d / r, pointsFor(TAU * rho * pixels, CHORD, 20, 120));
    return { ...cut, rho, rim, kept: rim.map(uncutBy(cuts, r, cut)) };
  });
  const surface = spiralDirections(64).filter(uncutBy(cuts, r));
  const cloud = [
    ...surface.map((direction) => add3(c, mul3(direction, r))),
    ...flats.flatMap(({ n, d, rho }) => ringCloud(frameAlong(c, n), { s: d, r: rho }, 12)),
  ];
  const limb = pointsFor(TAU * r * pixels, CHORD, 32, 160);
  return { c, r, flats, limb, cloud: Float64Array.from(cloud.flat()), axes: flats.map(({ n }) => n) };
}

export function emitBall(run: RunOf<"ball">, cam: TurnCamera, frame: TurnFrame) {
  const { r, flats, role } = run;
  const { V, L } = cam;
  const project = sphereOnScreen(cam, run.c, r);
  const seen = toward(V);
  const uncut = uncutBy(flats, r);
  // The exact corners where a circle on the ball runs into a flat. Sampled points alone would stop
  // short of them and chip the shape.
  const crossings = (axis: Point3, height: number) =>
    flats.flatMap((flat) => meet(axis, height, flat.n, flat.d / r).filter(uncutBy(flats, r, flat)));
  const rims = flats.flatMap(({ rim, kept }) => rim.filter((_, j) => kept[j]));
  const limb = [...circleAround(V, 0, run.limb).filter(uncut), ...crossings(V, 0)];
  // Where a flat has cut the limb away, its rim is the outline, so both go into the hull.
  const hull = tightHull([...limb, ...rims].map(project));
  // The curves are sampled separately, so their polygons may poke past each other; clipping holds
  // them within the outline. Fewer than three points left means an empty path.
  const inHull = (points: Flat[]) => {
    const clipped = clipConvex(points, hull);
    return clipped.length < 3 ? "" : pointsPath(clipped, true);
  };
  frame.d[role.fill] = frame.d[role.edge] = frame.d[role.s0] = pointsPath(hull, true);
  setOutline(frame, hull);

  // A ball has no top sheet: it is one band darker than a dome.
  for (let tone = 1; tone < 4; tone++) {
    const edge = BANDS[tone];
    const lit = (direction: Point3) => dot3(direction, L) >= edge;
    // The bounds of the lit region: lit points of the limb and the rims, the band's own circle on
    // the near side, and the corners where that circle crosses the limb or a flat.
    const region = [
      ...[...limb, V].filter(lit),
      ...[...circleAround(L, edge, run.limb), ...crossings(L, edge), ...rims.filter(lit)].filter(seen),
      ...meet(L, edge, V, 0).filter(uncut),
    ];
    frame.d[role.s0 + tone] = inHull(tightHull(region.map(project)));
  }

  let crease = "";
  for (const [i, { n, rho, rim, kept }] of flats.entries()) {
    const face = role.f0 + i;
    const facing = dot3(n, V);
    frame.d[face] = "";
    // A flat turned away keeps its empty path and leaves its tone and width untouched.
    if (!(facing > 1e-9)) continue;
    const points = rim.map(project);
    frame.d[face] = inHull(points);
    frame.q[face] = toneLevel(dot3(n, L), BANDS);
    // A tilted disc is narrow one way: rho 4, scale 10 and facing 0.1 give a width of 8.
    frame.w[face] = sliverWidth(2 * rho * cam.k * facing);
    // Rim points on the far half of the ball belong to the outline, which the edge path already
    // draws, so the crease leaves them out.
    const shown = rim.map((direction, j) => kept[j] && dot3(direction, V) > 0);
    crease += brokenPath(points, (j) => !shown[j] || !shown[(j + 1) % shown.length]);
  }
  if (role.crease !== undefined) frame.d[role.crease] = crease;
}
