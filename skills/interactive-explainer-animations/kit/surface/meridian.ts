// A round part is its half cross-section. Soft knots ask for a surface that passes through them smoothly.
import { type Projection, scaleOf } from "../geometry/camera";
import { clamp, times } from "../geometry/numbers";

export type Knot = [s: number, r: number, soft?: number | boolean];
export type Meridian = readonly Knot[];

export type OfS = (s: number) => number;

export interface CurvePiece {
  radius: OfS;
  slope: OfS;
}

/** A part described by functions; what is not given comes from its knots. */
export interface Analytic {
  slope?: OfS | null;
  radius?: OfS | null;
}

export interface SmoothOptions extends Analytic {
  rows?: number;
  steps?: number;
  error?: number;
  depth?: number;
  fineness?: number;
}

export type Smooth = "auto" | boolean | SmoothOptions;

export const softOf = (meridian: Meridian): boolean => meridian.some((knot) => knot[2]);

/** The settings of a smooth part, or null for a faceted one. */
export function smoothingOf(meridian: Meridian, smooth: Smooth): SmoothOptions | null {
  const wanted = smooth === "auto" ? softOf(meridian) : smooth;
  return wanted === true ? {} : wanted || null;
}

export const widestOf = (meridian: Meridian): number => Math.max(...meridian.map((knot) => knot[1]));

/** False for the flat face across the axis that follows knot i. */
export const sloped = (meridian: Meridian, i: number): boolean =>
  Math.abs(meridian[i + 1][0] - meridian[i][0]) > 1e-9;

export const closedOnAxis = (profile: Meridian): Meridian => [
  [profile[0][0], 0],
  ...profile,
  [profile[profile.length - 1][0], 0],
];

/** Slopes with which a cubic through the knots never overshoots them (PCHIP). */
export function hermiteSlopes(run: Meridian): number[] {
  const n = run.length - 1;
  const h = times(n, (j) => run[j + 1][0] - run[j][0]);
  const secant = times(n, (j) => (run[j + 1][1] - run[j][1]) / h[j]);
  if (n === 1) return [secant[0], secant[0]];
  const atEnd = (near: number, far: number) => {
    const slope = ((2 * h[near] + h[far]) * secant[near] - h[near] * secant[far]) / (h[near] + h[far]);
    if (Math.sign(slope) !== Math.sign(secant[near])) return 0;
    const turns = Math.sign(secant[near]) !== Math.sign(secant[far]);
    return turns && Math.abs(slope) > Math.abs(3 * secant[near]) ? 3 * secant[near] : slope;
  };
  return run.map((_, k) => {
    if (k === 0) return atEnd(0, 1);
    if (k === n) return atEnd(n - 1, n - 2);
    if (secant[k - 1] * secant[k] <= 0) return 0;
    const w1 = 2 * h[k] + h[k - 1];
    const w2 = h[k] + 2 * h[k - 1];
    return (w1 + w2) / (w1 / secant[k - 1] + w2 / secant[k]);
  });
}

function hermite([s0, r0]: Knot, [s1, r1]: Knot, d0: number, d1: number): CurvePiece {
  const h = s1 - s0;
  return {
    radius(s) {
      const t = (s - s0) / h;
      const [t2, t3] = [t * t, t * t * t];
      return (
        (2 * t3 - 3 * t2 + 1) * r0 + (t3 - 2 * t2 + t) * h * d0 + (3 * t2 - 2 * t3) * r1 + (t3 - t2) * h * d1
      );
    },
    slope(s) {
      const t = (s - s0) / h;
      return ((6 * t * t - 6 * t) * (r0 - r1)) / h + (3 * t * t - 4 * t + 1) * d0 + (3 * t * t - 2 * t) * d1;
    },
  };
}

/** For each segment its curve, or null where it is straight. */
export function curveRuns(meridian: Meridian): (CurvePiece | null)[] {
  const last = meridian.length - 1;
  const pieces = times<CurvePiece | null>(last, () => null);
  for (let start = 0, end = 1; start < last; start = end++) {
    while (end < last && meridian[end][2] && sloped(meridian, end - 1) && sloped(meridian, end)) end++;
    if (end - start < 2) continue;
    const slopes = hermiteSlopes(meridian.slice(start, end + 1));
    for (let i = start; i < end; i++)
      pieces[i] = hermite(meridian[i], meridian[i + 1], slopes[i - start], slopes[i - start + 1]);
  }
  return pieces;
}

/**
 * The meridian with soft knots put in until no chord is more than `error` model units off its curve. The curve is
 * `radius`, or that of the soft knots. The quarter points count too: the middle of an S lies on its chord.
 */
export function refined(
  meridian: Meridian,
  radius: OfS | null | undefined,
  error: number,
  depth = 6,
): Knot[] {
  const pieces = radius ? [] : curveRuns(meridian);
  const knots = [meridian[0]];
  const split = (curve: OfS, a: number, b: number, level: number) => {
    const off = (t: number) => Math.abs(curve(a + (b - a) * t) - (curve(a) + (curve(b) - curve(a)) * t));
    if (level >= depth || !(Math.max(off(0.25), off(0.5), off(0.75)) > error)) return;
    const middle = (a + b) / 2;
    split(curve, a, middle, level + 1);
    knots.push([middle, curve(middle), 1]);
    split(curve, middle, b, level + 1);
  };
  for (let i = 0; i < meridian.length - 1; i++) {
    const curve = radius ?? pieces[i]?.radius;
    if (curve && sloped(meridian, i)) split(curve, meridian[i][0], meridian[i + 1][0], 0);
    knots.push(meridian[i + 1]);
  }
  return knots;
}

/** The meridian that outlines follow. A slope alone shapes the shading, not the profile. */
export function shapeOf(meridian: Meridian, P: Projection, smooth: SmoothOptions | null): Meridian {
  return smooth && (smooth.radius || !smooth.slope)
    ? refined(meridian, smooth.radius, 0.2 / scaleOf(P))
    : meridian;
}

export interface ProfileCurve extends CurvePiece {
  s0: number;
  s1: number;
  /** Both functions are the caller's. */
  analytic: boolean;
}

export function profileCurve(profile: Meridian, { slope, radius }: Analytic = {}): ProfileCurve {
  for (let i = 1; i < profile.length; i++) {
    if (profile[i][0] - profile[i - 1][0] > 1e-9) continue;
    throw new Error(`profileCurve: s must rise along the profile (point ${i} at s = ${profile[i][0]})`);
  }
  const s0 = profile[0][0];
  const s1 = profile[profile.length - 1][0];
  const pieces = curveRuns(profile).map((piece, i): CurvePiece => {
    const [[a, ra], [b, rb]] = [profile[i], profile[i + 1]];
    return piece ?? { radius: (s) => ra + ((rb - ra) * (s - a)) / (b - a), slope: () => (rb - ra) / (b - a) };
  });
  const reading = (what: keyof CurvePiece) => (s: number) => {
    let [lo, hi] = [0, pieces.length - 1];
    while (lo < hi) {
      const middle = (lo + hi + 1) >> 1;
      if (profile[middle][0] <= s) lo = middle;
      else hi = middle - 1;
    }
    return pieces[lo][what](clamp(s, s0, s1));
  };
  return {
    s0,
    s1,
    radius: radius ?? reading("radius"),
    slope: slope ?? reading("slope"),
    analytic: !!(slope && radius),
  };
}
