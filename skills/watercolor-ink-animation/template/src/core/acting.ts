import { clamp, ease, lerp, type Point, seg, TAU } from "./numbers";

/** A hop of h body units from t0 to t1, with its crouch and its landing. */
export function jump(t: number, t0: number, t1: number, h = 3) {
  if (t < t0) return { dy: 0, sq: 0.18 * ease(seg(t, t0 - 0.12, t0)) };
  if (t >= t1) return { dy: 0, sq: 0.22 * Math.exp(-8 * (t - t1)) * Math.cos(20 * (t - t1)) };
  const k = seg(t, t0, t1);
  return { dy: -4 * h * k * (1 - k), sq: -0.16 * Math.abs(1 - 2 * k) };
}

/** A start at time tc: a squash just before it, then a stretch that rings out. */
export function take(t: number, tc: number, size = 1) {
  const age = t - tc;
  if (age < -0.12 || age > 1.2) return { sq: 0, dy: 0 };
  if (age < 0) return { sq: 0.14 * size * ease(seg(age, -0.12, 0)), dy: 0 };
  return {
    sq: -0.24 * size * Math.exp(-6 * age) * Math.cos(14 * age),
    dy: -1.1 * size * Math.sin(Math.PI * clamp(age / 0.3)),
  };
}

/** A walk from x0 to x1 for a body unit u. It takes whole strides, so it ends with all feet down. */
export function stroll(t: number, t0: number, t1: number, x0: number, x1: number, u: number) {
  const k = ease(seg(t, t0, t1));
  const walk = k * Math.max(1, Math.round(Math.abs(x1 - x0) / (6 * u)));
  return { x: lerp(x0, x1, k), walk, dy: -0.45 * Math.abs(Math.sin(TAU * walk)) };
}

/** The point at k of an arc from a to b that bows upward by h. */
export const arcPt = (a: Point, b: Point, h: number, k: number): Point => [
  lerp(a[0], b[0], k),
  lerp(a[1], b[1], k) - 4 * h * k * (1 - k),
];

export const wob = (t: number, f = 1, phase = 0) => Math.sin(TAU * (f * t + phase));

export const shakeXY = (t: number, amp: number): Point => [
  amp * (0.6 * wob(t, 9.3) + 0.4 * wob(t, 5.1, 0.3)),
  amp * (0.6 * wob(t, 7.7, 0.2) + 0.4 * wob(t, 10.9, 0.6)),
];
