import { type Projection, viewOf } from "./camera";
import { clamp, mustBePositive, times } from "./numbers";
import { add3, cross3, distance3, dot3, lerp3, mul3, type Point3, sub3, unit3 } from "./vectors";

type Polyline = readonly Point3[];

/** The arc length at every point. */
export function lengthsAlong(points: Polyline): number[] {
  let walked = 0;
  return points.map((point, i) => (walked += i ? distance3(point, points[i - 1]) : 0));
}

export function pathLength(points: Polyline): number {
  let total = 0;
  for (let i = 1; i < points.length; i++) total += distance3(points[i], points[i - 1]);
  return total;
}

export interface FilletOptions {
  /** With `tube`: bends seen edge-on are widened, so that a thick tube shows no kink. */
  P?: Projection | null;
  tube?: number;
  margin?: number;
}

export function fillet(
  points: Polyline,
  radius: number,
  perQuarter = 7,
  { P = null, tube = 0, margin = 1.3 }: FilletOptions = {},
): Point3[] {
  const V = P && tube ? viewOf(P) : null;
  return points.flatMap((corner, i): Point3[] => {
    const before = points[i - 1];
    const after = points[i + 1];
    if (!before || !after) return [[...corner]];
    const into = unit3(sub3(corner, before));
    const out = unit3(sub3(after, corner));
    const turn = Math.acos(clamp(dot3(into, out), -1, 1));
    if (turn < 1e-3) return [[...corner]];
    // Under half a leg, so that the roundings of two corners never meet.
    const room = 0.48 * Math.min(distance3(corner, before), distance3(after, corner));
    const facing = V ? Math.max(0.05, Math.abs(dot3(unit3(cross3(into, out)), V))) : 1;
    const bend = V ? Math.max(radius, (margin * tube) / (0.7 * facing ** 2)) : radius;
    const reach = Math.min(bend * Math.tan(turn / 2), room);
    const start = sub3(corner, mul3(into, reach));
    const end = add3(corner, mul3(out, reach));
    const count = Math.max(2, Math.ceil((perQuarter * turn) / (Math.PI / 2)));
    return times(count + 1, (j) =>
      lerp3(lerp3(start, corner, j / count), lerp3(corner, end, j / count), j / count),
    );
  });
}

export function resample(points: Polyline, spacing: number): Point3[] {
  mustBePositive("resample", "spacing", spacing);
  const lengths = lengthsAlong(points);
  const total = lengths[lengths.length - 1];
  const count = Math.max(1, Math.round(total / spacing));
  let i = 1;
  return times(count + 1, (j) => {
    const at = (total * j) / count;
    while (i < points.length - 1 && lengths[i] < at) i++;
    return lerp3(
      points[i - 1],
      points[i],
      clamp((at - lengths[i - 1]) / (lengths[i] - lengths[i - 1] || 1), 0, 1),
    );
  });
}

/** The piece between two arc lengths. An end that falls on a point of the line repeats that point. */
export function cut(points: Polyline, from: number, to: number): Point3[] {
  const piece: Point3[] = [];
  for (let i = 1, start = 0; i < points.length && start <= to; i++) {
    const length = distance3(points[i], points[i - 1]);
    if (start + length >= from) {
      if (!piece.length)
        piece.push(lerp3(points[i - 1], points[i], Math.max(0, (from - start) / (length || 1))));
      piece.push(lerp3(points[i - 1], points[i], Math.min(1, (to - start) / (length || 1))));
    }
    start += length;
  }
  return piece;
}

/** A repeated point has no direction, so caps and tangents are taken from a line without them. */
export const withoutRepeats = (points: Polyline): Point3[] =>
  points.filter((point, i) => i === 0 || distance3(point, points[i - 1]) > 1e-9);

export function pointAlong(points: Polyline, at: number): Point3 {
  return cut(points, at, at + 0.01)[0] ?? points[points.length - 1];
}

export function tangentAlong(points: Polyline, at: number): Point3 {
  const ahead = pointAlong(points, Math.min(pathLength(points), at + 0.6));
  return unit3(sub3(ahead, pointAlong(points, Math.max(0, at - 0.6))));
}
