import type { Plane, Point3 } from "../../kit/iso-kit";

export const X: Point3 = [1, 0, 0];
export const Y: Point3 = [0, 1, 0];
export const UP: Point3 = [0, 0, 1];

/** A round part's place: from `o` along `a`. */
export const along = (o: Point3, a: Point3, length: number) => ({ F: { o, a }, s0: 0, s1: length });

/** A place on the vertical through a plan point. */
export const upright = ([x, y]: Plane, z0: number, z1: number) => ({
  F: { o: [x, y, 0] as Point3, a: UP, u: X, v: Y },
  s0: z0,
  s1: z1,
});

export const rectangle = (u0: number, u1: number, v0: number, v1: number): Plane[] => [
  [u0, v0],
  [u1, v0],
  [u1, v1],
  [u0, v1],
];

export const polar = (r: number, angle: number): Plane => [r * Math.cos(angle), r * Math.sin(angle)];
