/** A screen point in drawing units; y grows downward. */
export type Flat = [number, number];
/** A point on the ground plane, in model units. */
export type Plane = [number, number];
/** A model point or direction; z is up. */
export type Point3 = [number, number, number];

export const dot3 = (a: Point3, b: Point3): number => a[0] * b[0] + a[1] * b[1] + a[2] * b[2];
export const add3 = (a: Point3, b: Point3): Point3 => [a[0] + b[0], a[1] + b[1], a[2] + b[2]];
export const sub3 = (a: Point3, b: Point3): Point3 => [a[0] - b[0], a[1] - b[1], a[2] - b[2]];
export const mul3 = (a: Point3, k: number): Point3 => [a[0] * k, a[1] * k, a[2] * k];
export const len3 = (a: Point3): number => Math.sqrt(dot3(a, a));

/** The zero vector stays what it is. */
export function unit3(a: Point3): Point3 {
  const length = len3(a) || 1;
  return [a[0] / length, a[1] / length, a[2] / length];
}

export const cross3 = (a: Point3, b: Point3): Point3 => [
  a[1] * b[2] - a[2] * b[1],
  a[2] * b[0] - a[0] * b[2],
  a[0] * b[1] - a[1] * b[0],
];

export const lerp3 = (a: Point3, b: Point3, t: number): Point3 => [
  a[0] + (b[0] - a[0]) * t,
  a[1] + (b[1] - a[1]) * t,
  a[2] + (b[2] - a[2]) * t,
];

export const distance3 = (a: Point3, b: Point3): number => len3(sub3(a, b));

export const lerp2 = (a: Flat, b: Flat, t: number): Flat => [
  a[0] + (b[0] - a[0]) * t,
  a[1] + (b[1] - a[1]) * t,
];
export const sub2 = (a: Flat, b: Flat): Flat => [a[0] - b[0], a[1] - b[1]];
export const distance2 = (a: Flat, b: Flat): number => Math.hypot(a[0] - b[0], a[1] - b[1]);
