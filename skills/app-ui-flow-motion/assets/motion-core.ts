// Motion for app interfaces. Every function is pure, so any frame can be computed alone. Times are in seconds.

export const clamp01 = (x: number) => Math.min(1, Math.max(0, x));

export const lerp = (a: number, b: number, u: number) => a + (b - a) * u;

/** From 0 to 1, with neither speed nor acceleration at its ends. */
export function smooth5(u: number): number {
  const k = clamp01(u);
  return k ** 3 * (10 + k * (-15 + 6 * k));
}

/** Where a spring is `t` after it was let go at `x0` with velocity `v0`. `omega` is its pace, `zeta` its damping. */
export function releaseSpring(
  t: number,
  x0: number,
  v0: number,
  target: number,
  omega = 22,
  zeta = 0.88,
): number {
  if (!(omega > 0 && zeta > 0 && zeta <= 1)) throw new RangeError("omega>0; 0<zeta<=1");
  if (t <= 0) return x0;
  const y = x0 - target;
  const decay = Math.exp(-zeta * omega * t);
  if (zeta === 1) return target + (y + (v0 + omega * y) * t) * decay;
  const swing = omega * Math.sqrt(1 - zeta * zeta);
  return target + decay * (y * Math.cos(swing * t) + ((v0 + zeta * omega * y) / swing) * Math.sin(swing * t));
}

/** A spring from 0 to 1. */
export const step = (t: number, omega = 22, zeta = 0.88) => releaseSpring(t, 0, 0, 1, omega, zeta);

export interface Change {
  at: number;
  value: number;
  omega?: number;
  zeta?: number;
}

/** Springs to each `{ at, value }` in turn. The springs add up, so a change may interrupt the one before. */
export function springTrack(t: number, initial: number, changes: Change[]): number {
  let x = initial;
  let before = { at: Number.NEGATIVE_INFINITY, value: initial };
  for (const change of changes) {
    if (change.at < before.at) throw new RangeError("changes must be chronological");
    x += (change.value - before.value) * step(t - change.at, change.omega, change.zeta);
    before = change;
  }
  return x;
}

/** `a` until `start`, `b` from `end` on, eased between. */
export function segment(t: number, start: number, end: number, a: number, b: number): number {
  if (!(end > start)) throw new RangeError("end must exceed start");
  return lerp(a, b, smooth5((t - start) / (end - start)));
}
