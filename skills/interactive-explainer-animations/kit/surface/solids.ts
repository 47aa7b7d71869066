// Solids on any axis that are not plain surfaces of revolution.
import { type Projection, pointsAt, viewOf } from "../geometry/camera";
import { type AxisFrame, frameAlong, placeIn, pointOf, radialOf } from "../geometry/frames";
import { BANDS, bandOf, lightOf, toneOf } from "../geometry/light";
import { TAU, times } from "../geometry/numbers";
import { joinPaths, pathOf, type SolidPaths } from "../geometry/path-text";
import { along, edgeNormals, hullOf, oriented, runsOf } from "../geometry/polygons";
import { add3, dot3, type Flat, mul3, type Plane, type Point3, sub3, unit3 } from "../geometry/vectors";
import { circleRing } from "../iso/plans";
import { addFacets, facetTones } from "./revolve";
import { stageOf, stepsFor, Tones } from "./stage";

/** Where a stub of radius a meets a pipe of radius R that runs through the frame's origin along v. */
export function saddleStart(R: number, a: number, angle: number): number {
  return Math.sqrt(Math.max(0, R * R - (a * Math.cos(angle)) ** 2));
}

/** A cylinder whose foot follows a curved surface. */
export function saddleOf(
  F: AxisFrame,
  a: number,
  start: number | ((angle: number) => number),
  s1: number,
  P: Projection,
  { steps = stepsFor(a, 24) } = {},
): SolidPaths {
  const stage = stageOf(F, P);
  const startAt = typeof start === "function" ? start : (angle: number) => saddleStart(start, a, angle);
  const lower = times(steps, (j) => stage.at(startAt((TAU * j) / steps), a, (TAU * j) / steps));
  const upper = stage.ring(s1, a, steps);
  const facets = facetTones(stage, 1, 0, steps);
  const tones = new Tones();
  addFacets(tones, facets, lower, upper);
  const capSeen = stage.view.a > 1e-6;
  if (capSeen) tones.addWound(bandOf(stage.light.a), upper);

  const front = runsOf(facets.map((tone) => tone !== null));
  const rim = (runs: number[][]) => joinPaths(runs.map((run) => pathOf(along(upper, run))));
  const side = (j: number) => pathOf([lower[j], upper[j]]);
  const foot = joinPaths(
    front.map((run) => pathOf(along(lower, run)) + side(run[0]) + side(run[run.length - 1])),
  );
  return {
    fill: tones.all,
    outline: foot + rim(capSeen ? runsOf(facets.map((tone) => tone === null)) : front),
    crease: capSeen ? rim(front) : "",
    ...tones.paths,
    seamless: true,
  };
}

/** Corners that turn by less are the facets of a curve, and get no line. */
const SHARP = Math.cos(0.35);

/** A convex polygon of the frame's (u, v) plane, drawn out along its axis. */
export function prismOf(
  F: AxisFrame,
  polygon: readonly Plane[],
  s0: number,
  s1: number,
  P: Projection,
): SolidPaths {
  const plan = oriented([...polygon]);
  const n = plan.length;
  const V = viewOf(P);
  const [lower, upper] = [Math.min(s0, s1), Math.max(s0, s1)].map((s) =>
    pointsAt(
      plan.map(([x, y]) => placeIn(F, s, x, y)),
      P,
    ),
  );
  const { normals, faces } = edgeNormals(plan);
  const outward = normals.map(([x, y]) => unit3(add3(mul3(F.u, x), mul3(F.v, y))));
  const seen = outward.map((normal) => dot3(normal, V) > 1e-6);
  const sides = times(n, (j) => j).filter((j) => seen[j] && faces[j]);

  const tones = new Tones();
  let crease = "";
  for (const j of sides) {
    const [before, next] = [(j + n - 1) % n, (j + 1) % n];
    tones.add(toneOf(outward[j], P), pathOf([lower[j], lower[next], upper[next], upper[j]], true));
    const turn = normals[before][0] * normals[j][0] + normals[before][1] * normals[j][1];
    if (seen[before] && turn < SHARP) crease += pathOf([lower[j], upper[j]]);
  }
  const ends: [Point3, Flat[]][] = [
    [mul3(F.a, -1), lower],
    [F.a, upper],
  ];
  for (const [normal, ring] of ends) {
    if (dot3(normal, V) <= 1e-6) continue;
    tones.add(toneOf(normal, P), pathOf(ring, true));
    crease += joinPaths(sides.map((j) => pathOf([ring[j], ring[(j + 1) % n]])));
  }
  const hull = pathOf(hullOf([...lower, ...upper]), true);
  return { fill: hull, outline: hull, crease, ...tones.paths };
}

/** Nested caps toward the light, each over the last. A sphere has no top, so it is one tone darker than a lathe. */
export function sphereOf(centre: Point3, r: number, P: Projection, { steps = 48 } = {}): SolidPaths {
  const V = viewOf(P);
  const L = lightOf(P);
  const angles = times(steps, (j) => (TAU * j) / steps);
  const facing = frameAlong(centre, V);
  const lit = frameAlong(centre, L);
  const rim = angles.map((angle) => pointOf(facing, 0, r, angle));
  const fill = pathOf(pointsAt(rim, P), true);
  const caps = BANDS.slice(1).map((edge) => {
    const border = angles.map((angle) => pointOf(lit, r * edge, r * Math.sqrt(1 - edge * edge), angle));
    const points = [
      ...rim.filter((_, j) => dot3(radialOf(facing, angles[j]), L) >= edge),
      ...border.filter((point) => dot3(sub3(point, centre), V) >= -1e-9),
      ...(dot3(L, V) > edge ? [add3(centre, mul3(V, r))] : []),
    ];
    return points.length > 2 ? pathOf(hullOf(pointsAt(points, P)), true) : "";
  });
  return { fill, outline: fill, crease: "", top: "", shades: [fill, ...caps], seamless: true };
}

/** The plan around two circles, as of a link or a slot. */
export function stadium(r0: number, r1: number, offset: number, steps = 32): Plane[] {
  return hullOf([...circleRing(0, 0, r0, steps), ...circleRing(offset, 0, r1, steps)]);
}
