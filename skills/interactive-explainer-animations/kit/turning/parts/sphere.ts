// Curves on the unit sphere, for balls and domes.
import { frameAlong } from "../../geometry/frames";
import { BANDS } from "../../geometry/light";
import { TAU, times } from "../../geometry/numbers";
import { convexHull } from "../../geometry/polygons";
import { add3, cross3, dot3, type Flat, mul3, type Point3, sub3 } from "../../geometry/vectors";
import { pointsPath } from "../paths";
import { imageOf, screenOf, type TurnCamera } from "../poses";

export const tightHull = (points: Flat[]) => convexHull(points, 1e-12);

/**
 * Shared by all callers that ask for the same count, so the stored points must only be read.
 * circleAround copies them into new vectors.
 */
const tables = new Map<number, Flat[]>();

function tableOf(count: number): Flat[] {
  if (!tables.has(count))
    tables.set(
      count,
      times(count, (j) => [Math.cos((TAU * j) / count), Math.sin((TAU * j) / count)]),
    );
  return tables.get(count)!;
}

/** The unit vectors w with axis·w = height. */
export function circleAround(axis: Point3, height: number, count: number): Point3[] {
  const { u, v } = frameAlong(axis, axis);
  // A height of 0.6 gives a radius of 0.8. The clamp keeps a height that rounding has pushed just
  // past 1 from giving NaN; the circle then shrinks to a point.
  const radius = Math.sqrt(Math.max(0, 1 - height * height));
  return tableOf(count).map(([cos, sin]) => [
    axis[0] * height + radius * (cos * u[0] + sin * v[0]),
    axis[1] * height + radius * (cos * u[1] + sin * v[1]),
    axis[2] * height + radius * (cos * u[2] + sin * v[2]),
  ]);
}

/** Where two such circles cross: two unit vectors or none. */
export function meet(A: Point3, a: number, B: Point3, b: number): Point3[] {
  const ab = dot3(A, B);
  const det = 1 - ab * ab;
  // Parallel or opposite axes leave nothing to divide by, so even coinciding circles give no
  // points.
  if (det < 1e-12) return [];
  // The point in the plane of A and B that has both heights. The crossings lie on either side of
  // it along A×B, whose squared length is det. With A·B = 0, a = 0.6 and b = 0, base is 0.6·A,
  // rest is 0.64 and the offset is 0.8 long.
  const base = add3(mul3(A, (a - b * ab) / det), mul3(B, (b - a * ab) / det));
  const rest = 1 - dot3(base, base);
  if (rest < 0) return [];
  const off = mul3(cross3(A, B), Math.sqrt(rest / det));
  return [add3(base, off), sub3(base, off)];
}

/** From a direction to its point of a sphere on screen. */
export function sphereOnScreen(cam: TurnCamera, centre: Point3, r: number) {
  const [x, y] = screenOf(cam, centre);
  return (direction: Point3): Flat => {
    const image = imageOf(cam, direction);
    return [x + r * image[0], y + r * image[1]];
  };
}

/**
 * The small tolerance keeps directions that lie on the boundary itself, such as those from meet,
 * when rounding puts them slightly behind it.
 */
export const toward = (axis: Point3) => (direction: Point3) => dot3(direction, axis) >= -1e-9;

/** Adds a half sphere to the sheets. Each tone's region lies inside the one before and is painted over it. */
export function shadeDome(
  cam: TurnCamera,
  centre: Point3,
  pole: Point3,
  r: number,
  count: number,
  sheets: string[],
) {
  const { V, L } = cam;
  const [seen, onDome] = [toward(V), toward(pole)];
  const project = sphereOnScreen(cam, centre, r);
  // The seen part of the dome is bounded by the silhouette where it runs on the dome and by the
  // dome's rim where it faces the viewer. The exact crossings are added because the sampled points
  // rarely hit these corners.
  const border = [
    ...circleAround(V, 0, count).filter(onDome),
    ...circleAround(pole, 0, count).filter(seen),
    ...meet(V, 0, pole, 0),
  ];
  const litFrom = (edge: number) => [
    ...border.filter((direction) => dot3(direction, L) >= edge - 1e-9),
    ...circleAround(L, edge, count).filter((direction) => seen(direction) && onDome(direction)),
    ...meet(L, edge, V, 0).filter(onDome),
    ...meet(L, edge, pole, 0).filter(seen),
  ];
  // The whole border goes to sheet 0, and each entry of BANDS to the next one. A tone with fewer
  // than three hull points adds nothing, so the tone beneath it stays visible.
  for (const [tone, directions] of [border, ...BANDS.map(litFrom)].entries()) {
    const region = tightHull(directions.map(project));
    if (region.length >= 3) sheets[tone] += pointsPath(region, true);
  }
}
