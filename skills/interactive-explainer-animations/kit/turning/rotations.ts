/*
 * Rotations are nine numbers row by row, built from an axis and angle or from a quaternion, and
 * multiplied to chain a child onto its parent. A placement adds a shift, applied after the
 * rotation on the way to the world and removed before it on the way back.
 */
import { type Point3, unit3 } from "../geometry/vectors";

/** A 3 × 3 matrix, row by row. */
export type Rotation = readonly number[];

/** A group-local point p lies at R·p + t in the world. */
export interface Placement {
  R: Rotation;
  t: Point3;
}

export const EYE: Rotation = [1, 0, 0, 0, 1, 0, 0, 0, 1];

/**
 * Positive angles follow the right hand: 90 degrees about [0, 0, 1] take [1, 0, 0] to [0, 1, 0].
 */
export function rotationAbout(axis: Point3, degrees: number): number[] {
  const [x, y, z] = unit3(axis);
  const c = Math.cos((degrees * Math.PI) / 180);
  const s = Math.sin((degrees * Math.PI) / 180);
  const C = 1 - c;
  return [
    ...[c + x * x * C, x * y * C - z * s, x * z * C + y * s],
    ...[y * x * C + z * s, c + y * y * C, y * z * C - x * s],
    ...[z * x * C - y * s, z * y * C + x * s, c + z * z * C],
  ];
}

/**
 * The order is x, y, z, w, at any length. All zeros give the identity, since the size falls back
 * to 1.
 */
export function rotationOfQuaternion(q: number[]): number[] {
  const size = Math.hypot(...q) || 1;
  const [x, y, z, w] = Array.from(q, (part) => part / size);
  return [
    ...[1 - 2 * (y * y + z * z), 2 * (x * y - z * w), 2 * (x * z + y * w)],
    ...[2 * (x * y + z * w), 1 - 2 * (x * x + z * z), 2 * (y * z - x * w)],
    ...[2 * (x * z - y * w), 2 * (y * z + x * w), 1 - 2 * (x * x + y * y)],
  ];
}

/** A·B: B acts first. */
export function compose(A: Rotation, B: Rotation): number[] {
  const product: number[] = [];
  for (let row = 0; row < 9; row += 3) {
    for (let c = 0; c < 3; c++) product.push(A[row] * B[c] + A[row + 1] * B[3 + c] + A[row + 2] * B[6 + c]);
  }
  return product;
}

export const rotated = (R: Rotation, v: Point3): Point3 => [
  R[0] * v[0] + R[1] * v[1] + R[2] * v[2],
  R[3] * v[0] + R[4] * v[1] + R[5] * v[2],
  R[6] * v[0] + R[7] * v[1] + R[8] * v[2],
];

/**
 * Multiplies by the transpose, which undoes `R` only while it is a pure rotation without scaling.
 */
export const unrotated = (R: Rotation, v: Point3): Point3 => [
  R[0] * v[0] + R[3] * v[1] + R[6] * v[2],
  R[1] * v[0] + R[4] * v[1] + R[7] * v[2],
  R[2] * v[0] + R[5] * v[1] + R[8] * v[2],
];

export function toWorld({ R, t }: Placement, p: Point3): Point3 {
  const turned = rotated(R, p);
  return [turned[0] + t[0], turned[1] + t[1], turned[2] + t[2]];
}

export const toLocal = ({ R, t }: Placement, p: Point3) =>
  unrotated(R, [p[0] - t[0], p[1] - t[1], p[2] - t[2]]);
