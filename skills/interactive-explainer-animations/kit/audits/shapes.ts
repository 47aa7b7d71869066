// The simple solids that stand for what a figure draws.
import type { AxisFrame } from "../geometry/frames";
import { clamp } from "../geometry/numbers";
import { lengthsAlong } from "../geometry/polylines";
import { add3, dot3, mul3, type Plane, type Point3, sub3, unit3 } from "../geometry/vectors";
import { type Plan, roundedPlan } from "../iso/plans";
import { closedOnAxis, type Meridian, type OfS, refined } from "../surface/meridian";
import { type Radius, radiusFunction } from "../tubes/pieces";
import type { NamePattern } from "./names";

/** How something moves when its figure comes apart. */
export interface Moving {
  /** The whole way. */
  move?: Point3;
  /** The piece whose share of the way moves it; its own when absent. */
  ride?: string;
  piece?: string;
}

export interface ShapeMeta extends Moving {
  name?: string;
  /** Shapes of one owner are never tested against each other. */
  owner?: string;
  /** What is taken away from it. */
  cut?: AuditShape | readonly AuditShape[];
  touch?: readonly NamePattern[];
  /** Tubes of one bundle may touch. */
  bundle?: string;
  /** A tube that needs no support. */
  limp?: boolean;
  /** False: no tube ends on it. */
  anchor?: boolean;
  ground?: boolean;
  /** It sits in the shapes that it is cut by. */
  seated?: boolean;
  /** A clamp or the like on a cable. */
  fitting?: boolean;
  /** The soft profile that it was made from, to be checked for wobble. */
  curve?: Meridian;
}

export interface BodyShape extends ShapeMeta {
  kind: "body";
  F: AxisFrame;
  /** A closed polygon of [s, r], turned about the axis. */
  poly: Plane[];
  /** A rod whose far end follows the move while its start stays. */
  slide?: { from: number; to: number; r: number };
}

export interface PrismShape extends ShapeMeta {
  kind: "prism";
  F: AxisFrame;
  poly: Plane[];
  s0: number;
  s1: number;
}

export interface BoxShape extends ShapeMeta {
  kind: "box";
  o: Point3;
  axes: Point3[];
  half: Point3;
}

export interface BallShape extends ShapeMeta {
  kind: "ball";
  o: Point3;
  r: number;
  /** Each keeps the side where n·(p − o) ≤ cut. */
  flats?: readonly (readonly [nx: number, ny: number, nz: number, cut: number])[];
}

type Both<T> = readonly [start: T, end: T];

export interface TubeShape extends ShapeMeta {
  kind: "tube";
  points: readonly Point3[];
  radii: readonly number[];
  round: Both<boolean>;
  /** The rest belongs to the runs of a recorded route. */
  joined?: boolean;
  tips?: Both<Point3 | null>;
  tipAxes?: Both<Point3>;
  tipRims?: Both<number>;
  free?: Both<boolean>;
  /** Where the run begins on its route, and the route's whole length. */
  offset?: number;
  total?: number;
}

export type AuditShape = BodyShape | PrismShape | BoxShape | BallShape | TubeShape;

export const FLOOR: AxisFrame = { o: [0, 0, 0], a: [0, 0, 1], u: [1, 0, 0], v: [0, 1, 0] };

export const cutsOf = (shape: ShapeMeta): readonly AuditShape[] => (shape.cut ? [shape.cut].flat() : []);

type Traced = { radius?: OfS | null };

/** A meridian as a polygon that stays within `error` model units of its curves. */
export function traced(
  meridian: Meridian,
  { radius, error = 0.02, depth = 6 }: Traced & { error?: number; depth?: number } = {},
): Plane[] {
  return refined(meridian, radius, error, depth).map(([s, r]) => [s, r]);
}

export function body(F: AxisFrame, poly: Meridian, meta: ShapeMeta = {}): BodyShape {
  return { kind: "body", F, poly: poly.map(([s, r]) => [s, Math.max(0, r)]), ...meta };
}

export function lathe(
  F: AxisFrame,
  meridian: Meridian,
  { radius, ...meta }: ShapeMeta & Traced = {},
): BodyShape {
  return body(F, traced(meridian, { radius }), meta);
}

/** A profile closed on the axis at both ends. */
export function solid(
  F: AxisFrame,
  profile: Meridian,
  { radius, ...meta }: ShapeMeta & Traced = {},
): BodyShape {
  const ends = [profile[0][0], profile[profile.length - 1][0]];
  const within = radius && ((s: number) => radius(clamp(s, Math.min(...ends), Math.max(...ends))));
  return lathe(F, closedOnAxis(profile), { ...meta, radius: within });
}

export function prism(
  F: AxisFrame,
  polygon: readonly Plane[],
  s0: number,
  s1: number,
  meta: ShapeMeta = {},
): PrismShape {
  return {
    kind: "prism",
    F,
    poly: polygon.map(([x, y]) => [x, y]),
    s0: Math.min(s0, s1),
    s1: Math.max(s0, s1),
    ...meta,
  };
}

export function extruded(ring: readonly Plane[], z: number, height: number, meta?: ShapeMeta): PrismShape {
  return prism(FLOOR, ring, z, z + height, meta);
}

export function slab(plan: Plan, z: number, height: number, meta?: ShapeMeta, steps = 8): PrismShape {
  return extruded(roundedPlan(plan, steps), z, height, meta);
}

export function ring(
  F: AxisFrame,
  s0: number,
  s1: number,
  inner: number,
  outer: number,
  meta?: ShapeMeta,
): BodyShape {
  return body(
    F,
    [
      [s0, inner],
      [s0, outer],
      [s1, outer],
      [s1, inner],
    ],
    meta,
  );
}

export function disc(F: AxisFrame, s0: number, s1: number, r: number, meta?: ShapeMeta): BodyShape {
  return ring(F, s0, s1, 0, r, meta);
}

export function cylinder(
  cx: number,
  cy: number,
  r: number,
  z: number,
  height: number,
  meta?: ShapeMeta,
): BodyShape {
  return disc({ ...FLOOR, o: [cx, cy, 0] }, z, z + height, r, meta);
}

export function slide(F: AxisFrame, from: number, to: number, r: number, meta?: ShapeMeta): BodyShape {
  return { ...disc(F, from, to, r, meta), slide: { from, to, r } };
}

export function orientedBox(
  centre: Point3,
  axes: readonly Point3[],
  half: Point3,
  meta: ShapeMeta = {},
): BoxShape {
  return { kind: "box", o: centre, axes: axes.map(unit3), half, ...meta };
}

export function box(min: Point3, max: Point3, meta?: ShapeMeta): BoxShape {
  return orientedBox(mul3(add3(min, max), 0.5), [FLOOR.u, FLOOR.v, FLOOR.a], mul3(sub3(max, min), 0.5), meta);
}

export function ball(at: Point3, r: number, meta: ShapeMeta & Pick<BallShape, "flats"> = {}): BallShape {
  return { kind: "ball", o: at, r, ...meta };
}

export function tube(
  points: readonly Point3[],
  radius: Radius | readonly number[],
  meta: Partial<Omit<TubeShape, "kind">> = {},
): TubeShape {
  const lengths = lengthsAlong(points);
  const total = lengths[lengths.length - 1] || 1;
  const radii = typeof radius === "object" ? radius : lengths.map((at) => radiusFunction(radius)(at / total));
  return { kind: "tube", points, radii, round: [false, false], ...meta };
}

export function moved<Shape extends AuditShape>(shape: Shape, offset?: Point3 | null): Shape;
export function moved(shape: AuditShape, offset?: Point3 | null): AuditShape {
  if (!offset?.some(Boolean)) return shape;
  if (shape.kind === "body" && shape.slide) {
    const { from, to, r } = shape.slide;
    return { ...shape, ...slide(shape.F, from, Math.max(from + 1e-3, to + dot3(offset, shape.F.a)), r) };
  }
  const shifted = (point: Point3) => add3(point, offset);
  const copy = { ...shape };
  if (shape.cut)
    copy.cut = "kind" in shape.cut ? moved(shape.cut, offset) : shape.cut.map((cut) => moved(cut, offset));
  if (copy.kind === "tube") {
    copy.points = copy.points.map(shifted);
    copy.tips &&= [copy.tips[0] && shifted(copy.tips[0]), copy.tips[1] && shifted(copy.tips[1])];
  } else if (copy.kind === "body" || copy.kind === "prism") copy.F = { ...copy.F, o: shifted(copy.F.o) };
  else copy.o = shifted(copy.o);
  return copy;
}

function numbersOf(shape: AuditShape): unknown[] {
  if (shape.kind === "tube") return [shape.points, shape.radii];
  if (shape.kind === "box") return [shape.o, shape.axes, shape.half];
  if (shape.kind === "ball") return [shape.o, shape.r, shape.flats ?? []];
  const { o, a, u, v } = shape.F;
  return [o, a, u, v, shape.poly, shape.kind === "prism" ? [shape.s0, shape.s1] : []];
}

/** Every comparison with NaN is false, so each check would pass over such a shape. */
export function isFiniteShape(shape: AuditShape): boolean {
  return numbersOf(shape).flat(2).every(Number.isFinite) && cutsOf(shape).every(isFiniteShape);
}
