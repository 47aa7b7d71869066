// The glass in each well at a merge. The same quarter pixel gives the same object, so an unchanged row is not rendered.
import type { Plane } from "../../kit/iso-kit";
import { outlinesOf } from "./contours";
import { type GlassShape, solidOf } from "./glass";
import { type Glint, neckGlints } from "./neck";
import { BIG_Y, FLOOR, fieldOf, GAPS, RA, reachOf, rowX, rowY, THICK } from "./rig";

/** Just inside the glass, so that no sample lies exactly on the outline. */
const NUDGE = -0.05;
/** Half the width of the touch when merge equals the gap. */
const KISS = 0.75;
const CACHE_MOST = 420;
const PLAIN = 999;

export interface RowShape {
  row: number;
  gap: number;
  joined: boolean;
  /** Farthest first. */
  glass: GlassShape[];
  neck: Glint[];
}

const cache = new Map<number, RowShape>();

/** Merge in quarter pixels. */
export const keyOf = (merge: number) => Math.round(merge * 4);

function shapeOf(row: number, merge: number): RowShape {
  const gap = GAPS[row];
  const field = fieldOf(gap, merge);
  const outlines = outlinesOf(field, gap, merge === gap ? field(RA + gap / 2, KISS) : NUDGE).map((outline) =>
    outline.map(([u, v]): Plane => [rowX(row) + v, rowY(row) + BIG_Y + u]),
  );
  const whole = outlines.length === 1;
  const joined = whole && gap < merge;
  const glass = outlines.map((ring) => solidOf(ring, FLOOR, THICK, whole)).sort((a, b) => a.depth - b.depth);
  return { row, gap, joined, glass, neck: joined ? neckGlints(outlines[0]) : [] };
}

export function rowOf(row: number, merge: number): RowShape {
  // Beyond the blend's reach the drops are bare circles, whatever merge is.
  const plain = GAPS[row] >= reachOf(merge);
  const key = row * 1000 + (plain ? PLAIN : keyOf(merge));
  let shape = cache.get(key);
  if (!shape) {
    shape = shapeOf(row, plain ? 0 : keyOf(merge) / 4);
    const [oldest] = cache.keys();
    if (cache.size >= CACHE_MOST) cache.delete(oldest);
    cache.set(key, shape);
  }
  return shape;
}

export const rowsOf = (merge: number) => GAPS.map((_, row) => rowOf(row, merge));
