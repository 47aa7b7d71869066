// Rings and windings across a tube. Where they lie does not depend on the view; which half shows does.
import { clamp, times } from "./numbers";
import { add3, cross3, dot3, len3, mul3, type Point3, unit3 } from "./vectors";

export interface RingOptions {
  /** Model units from one ring to the next. */
  pitch?: number;
  /** How far a winding advances across the visible half, in radii. */
  twist?: number;
  /** With a twist: add the mirrored winding. */
  cross?: boolean;
  /** The facings between which a ring fades in; null for none. */
  fade?: [number, number] | null;
  phase?: number;
  steps?: number;
  tone?: string;
}

/** The arc lengths that a chunk draws rings on, and whether each is a real end and no joint. */
export interface RingSpan {
  lo: number;
  hi: number;
  real: [boolean, boolean];
}

/** A place on the tube: arc length, and angle from one silhouette (0) over the front to the other (π). */
export type RingSample = [at: number, angle: number];

/** The short segments of all rings in a span. `radiusAt` takes a share of the whole length. */
export function ringSegments(
  total: number,
  radiusAt: (share: number) => number,
  { lo, hi, real }: RingSpan,
  { pitch = 3, twist = 0, cross = false, phase = 0, steps = 16 }: RingOptions,
): [RingSample, RingSample][] {
  const margin = twist ? 0 : Math.min(0.35 * pitch, (hi - lo) / 2);
  // A chunk's overlap can reach past the route, where no ring stands.
  const start = Math.max(0, real[0] ? lo + margin : lo);
  const end = Math.min(total, real[1] ? hi - margin : hi);
  if (end <= start) return [];
  const hands = twist && cross ? [1, -1] : [1];
  // Windings lean in from stations outside the span.
  const reach = Math.abs(twist) * Math.max(radiusAt(0), radiusAt(0.5), radiusAt(1));
  const segments: [RingSample, RingSample][] = [];
  for (
    let i = Math.ceil((start - reach - phase) / pitch);
    i <= Math.floor((end + reach - phase) / pitch);
    i++
  ) {
    const station = phase + i * pitch;
    const advance = twist * radiusAt(clamp(station / (total || 1), 0, 1));
    for (const hand of hands) {
      const samples = times(
        steps + 1,
        (j): RingSample => [station + hand * advance * (j / steps - 0.5), (Math.PI * j) / steps],
      );
      for (let j = 0; j < steps; j++) {
        const [a, b] = [samples[j], samples[j + 1]];
        if (Math.max(a[0], b[0]) < start || Math.min(a[0], b[0]) > end) continue;
        const inside = (sample: RingSample): RingSample => {
          const at = clamp(sample[0], start, end);
          return at === sample[0]
            ? sample
            : [at, a[1] + ((b[1] - a[1]) * (at - a[0])) / (b[0] - a[0] || 1e-9)];
        };
        segments.push([inside(a), inside(b)]);
      }
    }
  }
  return segments;
}

/** The tube's outward normal at an angle of its visible half; null where the tube points at the viewer. */
export function ringNormal(tangent: Point3, V: Point3, angle: number): Point3 | null {
  const side = cross3(tangent, V);
  if (len3(side) < 1e-6) return null;
  const n1 = unit3(side);
  const n2 = unit3(cross3(tangent, n1));
  return add3(mul3(n1, Math.cos(angle)), mul3(n2, dot3(n2, V) < 0 ? -Math.sin(angle) : Math.sin(angle)));
}
