// A pop is a change that smooth motion cannot explain. Moving edges are thin, and erosion takes them away.
import { type Region, regionOf } from "./stage";

/** The luminance of each pixel, row by row. */
export type Luminance = Float32Array;

/** Keeps the pixels off the border for which `holds` is true of all nine around them. */
function whereAll(
  length: number,
  w: number,
  wanted: (pixel: number) => boolean,
  holds: (other: number, pixel: number) => boolean,
): Uint8Array {
  const block = [-w, 0, w].flatMap((row) => [row - 1, row, row + 1]);
  const mask = new Uint8Array(length);
  for (let i = w; i < length - w; i++) {
    if (wanted(i) && i % w > 0 && i % w < w - 1 && block.every((by) => holds(i + by, i))) mask[i] = 1;
  }
  return mask;
}

function eroded(mask: Uint8Array, w: number): Uint8Array {
  const isSet = (i: number) => mask[i] === 1;
  return whereAll(mask.length, w, isSet, isSet);
}

export function firstDifference(a: Luminance, b: Luminance, w: number): Region {
  const changed = (i: number) => Math.abs(a[i] - b[i]) >= 5;
  return regionOf(eroded(whereAll(a.length, w, changed, changed), w), w);
}

/** How far the middle of three pictures is from lying half way between the others. */
export const bendOf = (a: Luminance, b: Luminance, c: Luminance): Luminance =>
  b.map((value, i) => Math.abs(2 * value - a[i] - c[i]));

/** A small bend counts only where the middle picture is flat: elsewhere an edge is passing. */
export function secondDifference(a: Luminance, b: Luminance, c: Luminance, w: number): Region {
  const bend = bendOf(a, b, c);
  const marked = whereAll(
    b.length,
    w,
    (i) => bend[i] > 6,
    (other, i) => bend[i] > 56 || Math.abs(b[other] - b[i]) <= 4,
  );
  return regionOf(eroded(marked, w), w);
}
