export type Point = [number, number];

export const TAU = Math.PI * 2;
export const clamp = (x: number, lo = 0, hi = 1) => Math.max(lo, Math.min(hi, x));
export const lerp = (a: number, b: number, k: number) => a + (b - a) * k;
export const frac = (x: number) => x - Math.floor(x);
/** The remainder that stays positive before zero. */
export const wrap = (x: number, n: number) => ((x % n) + n) % n;
/** How far t has come from a to b, 0 to 1. */
export const seg = (t: number, a: number, b: number) => (a === b ? Number(t >= b) : clamp((t - a) / (b - a)));
/** The numbers 0 to n - 1. */
export const upTo = (n: number) => Array.from({ length: n }, (_, i) => i);

// Every curve holds its end value outside 0 to 1.
export const ease = (k: number) => clamp(k) ** 2 * (3 - 2 * clamp(k));
export const easeIn = (k: number) => clamp(k) ** 3;
export const easeOut = (k: number) => 1 - (1 - clamp(k)) ** 3;
export const backOut = (k: number) => 1 + 2.75 * (clamp(k) - 1) ** 3 + 1.75 * (clamp(k) - 1) ** 2;

/** Keyframes: [time, value] pairs in rising time, the values numbers or lists of numbers. */
export function kf<Value extends number | number[]>(t: number, keys: [number, Value][], e = ease): Value {
  const next = keys.findIndex(([time]) => t < time);
  if (next <= 0) return keys.at(next)![1];
  const [[a, from], [b, to]] = [keys[next - 1], keys[next]];
  const k = e((t - a) / (b - a));
  if (typeof from === "number") return lerp(from, to as number, k) as Value;
  return from.map((value, i) => lerp(value, (to as number[])[i], k)) as Value;
}

/** A fixed value in 0 to 1 for each number. */
export const hash = (n: number) => frac(Math.sin(n * 127.1 + 311.7) * 43758.5453);

/** A seeded generator of numbers in 0 to 1. */
export function lcg(seed: number): () => number {
  let state = seed >>> 0;
  return () => {
    state = (Math.imul(state, 1664525) + 1013904223) >>> 0;
    // Folded, or neighbouring seeds would begin alike.
    return (Math.imul(state ^ (state >>> 15), 0x2c1b3c6d) >>> 0) / 2 ** 32;
  };
}
