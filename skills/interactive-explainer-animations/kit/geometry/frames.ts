import { type Projection, viewOf } from "./camera";
import { cross3, dot3, mul3, type Point3, sub3, unit3 } from "./vectors";

/** Where a round part stands: origin, unit axis, and two unit directions across it. Angles run from u to v. */
export interface AxisFrame {
  o: Point3;
  a: Point3;
  u: Point3;
  v: Point3;
}

export function frameAlong(origin: Point3, axis: Point3): AxisFrame {
  const a = unit3(axis);
  const u = unit3(cross3(Math.abs(a[2]) > 0.9 ? [1, 0, 0] : [0, 0, 1], a));
  return { o: origin, a, u, v: cross3(a, u) };
}

export const frameOf = (o: Point3, a: Point3, u: Point3, v: Point3): AxisFrame => ({ o, a, u, v });

/** The point at s along the axis, x along u and y along v. */
export const placeIn = ({ o, a, u, v }: AxisFrame, s: number, x: number, y: number): Point3 => [
  o[0] + a[0] * s + u[0] * x + v[0] * y,
  o[1] + a[1] * s + u[1] * x + v[1] * y,
  o[2] + a[2] * s + u[2] * x + v[2] * y,
];

export const pointOf = (F: AxisFrame, s: number, r: number, angle: number): Point3 =>
  placeIn(F, s, r * Math.cos(angle), r * Math.sin(angle));

const across = ({ u, v }: AxisFrame, x: number, y: number): Point3 => [
  u[0] * x + v[0] * y,
  u[1] * x + v[1] * y,
  u[2] * x + v[2] * y,
];

export const radialOf = (F: AxisFrame, angle: number): Point3 => across(F, Math.cos(angle), Math.sin(angle));
export const tangentOf = (F: AxisFrame, angle: number): Point3 =>
  across(F, -Math.sin(angle), Math.cos(angle));

export const angleToward = (F: AxisFrame, direction: Point3): number =>
  Math.atan2(dot3(direction, F.v), dot3(direction, F.u));

/** How squarely a cone of this slope faces the viewer at an angle. */
export const facingOf = (F: AxisFrame, angle: number, P: Projection, slope = 0): number =>
  dot3(unit3(sub3(radialOf(F, angle), mul3(F.a, slope))), viewOf(P));

/** A unit vector as a frame sees it: its part along the axis, its part across, and the angle of that. */
export interface Bearing {
  a: number;
  flat: number;
  phi: number;
}

export function bearingOf(F: AxisFrame, direction: Point3): Bearing {
  const u = dot3(F.u, direction);
  const v = dot3(F.v, direction);
  return { a: dot3(F.a, direction), flat: Math.hypot(u, v), phi: Math.atan2(v, u) };
}
