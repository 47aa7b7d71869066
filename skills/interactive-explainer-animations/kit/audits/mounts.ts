// Samples along a tube, and what each of its tips ends on.
import { frameAlong, pointOf } from "../geometry/frames";
import { clamp, TAU, times } from "../geometry/numbers";
import { lengthsAlong, resample } from "../geometry/polylines";
import { type Point3, sub3, unit3 } from "../geometry/vectors";
import { reaches } from "./bounds";
import { BIG, sdf, segmentPoint } from "./distance";
import type { AuditShape, TubeShape } from "./shapes";

export interface TubeSample {
  p: Point3;
  /** The unit tangent. */
  t: Point3;
  along: number;
  /** The arc length to the nearer end. */
  edge: number;
  r: number;
}

export function samplesOf({ points, radii }: TubeShape, spacing: number): TubeSample[] {
  const even = resample(points, spacing);
  const lengths = lengthsAlong(points);
  const total = lengths[lengths.length - 1] || 1;
  const last = even.length - 1;
  let j = 1;
  return even.map((p, i) => {
    const along = (i * total) / last;
    while (j < points.length - 1 && lengths[j] < along) j++;
    const share = clamp((along - lengths[j - 1]) / (lengths[j] - lengths[j - 1] || 1), 0, 1);
    const t = unit3(sub3(even[Math.min(last, i + 1)], even[Math.max(0, i - 1)]));
    return {
      p,
      t,
      along,
      edge: Math.min(along, total - along),
      r: radii[j - 1] + (radii[j] - radii[j - 1]) * share,
    };
  });
}

/** The distance to a tube's centre line, and its radius at the nearest point. */
export function centreline({ points, radii }: TubeShape, p: Point3): { d: number; r: number } {
  let nearest = { d: BIG, r: 0 };
  for (let i = 1; i < points.length; i++) {
    const { d, t } = segmentPoint(p, points[i - 1], points[i]);
    if (d < nearest.d) nearest = { d, r: radii[i - 1] + (radii[i] - radii[i - 1]) * t };
  }
  return nearest;
}

export function tipDistance(other: AuditShape, p: Point3): number {
  if (other.kind !== "tube") return sdf(other, p);
  const { d, r } = centreline(other, p);
  return d - r;
}

export function ringAround({ p, t }: Pick<TubeSample, "p" | "t">, r: number, count = 12): Point3[] {
  const F = frameAlong(p, t);
  return times(count, (k) => pointOf(F, 0, r, (TAU * k) / count));
}

/** The rim of a tube's start (0) or end (1). */
export function rimOf({ points, radii, tips, tipAxes, tipRims }: TubeShape, end: number): Point3[] {
  const last = points.length - 1;
  const t = tipAxes?.[end] ?? (end ? sub3(points[last], points[last - 1]) : sub3(points[1], points[0]));
  return ringAround({ p: tips?.[end] ?? points[end * last], t }, tipRims?.[end] ?? radii[end * last]);
}

export interface TipMount {
  shape: AuditShape;
  score: number;
  /** The distances from the shape's surface: of the tip, and the largest and smallest of its rim. */
  d: number;
  high: number;
  low: number;
  /** The tube that the shape belongs to, when it is a fitting of one. */
  host?: TubeShape;
  tip: Point3;
  /** The whole rim lies on the surface. */
  landed: boolean;
}

export type Mounts = Map<TubeShape, (TipMount | null)[]>;

/** Whether a shape is part of what a tube belongs to, such as its shell. */
export const isOwn = (shape: AuditShape, { owner }: TubeShape): boolean =>
  !!owner && (shape.owner === owner || shape.name === owner);

export function mountsOf(
  tubes: readonly TubeShape[],
  solids: readonly AuditShape[],
  { tolerance = 0.15 } = {},
): Mounts {
  const candidates = [...solids, ...tubes].filter((shape) => shape.anchor !== false);
  const mountAt = (tube: TubeShape, end: number) => {
    const tip = tube.tips?.[end];
    if (!tip) return null;
    const rim = rimOf(tube, end);
    let best: TipMount | null = null;
    for (const shape of candidates) {
      if (shape === tube || isOwn(shape, tube) || !reaches(shape, tip, 3 + (tube.tipRims?.[end] ?? 0)))
        continue;
      const d = tipDistance(shape, tip);
      const distances = rim.map((point) => tipDistance(shape, point));
      const score = (Math.abs(d) + distances.reduce((sum, one) => sum + Math.abs(one), 0) / rim.length) / 2;
      if (best && score >= best.score) continue;
      const [high, low] = [Math.max(...distances), Math.min(...distances)];
      const host =
        shape.kind !== "tube" && shape.owner ? tubes.findLast(({ name }) => name === shape.owner) : undefined;
      best = { shape, score, d, high, low, host, tip, landed: high <= tolerance && low >= -tolerance };
    }
    return best;
  };
  return new Map(tubes.map((tube) => [tube, [mountAt(tube, 0), mountAt(tube, 1)]]));
}
