// ---- Numbers, easing and seeded chance ----

export const clamp = (x: number, a = 0, b = 1) => Math.min(b, Math.max(a, x));
export const lerp = (a: number, b: number, u: number) => a + (b - a) * u;

/** Fades in from `a` to `b`. */
export function ss(a: number, b: number, t: number): number {
  const u = clamp((t - a) / (b - a));
  return u * u * (3 - 2 * u);
}

/** Fades out from `a` to `b`. */
export const gone = (a: number, b: number, t: number) => 1 - ss(a, b, t);

/** Visible from `a` to `b`, with fades of `fi` and `fo` seconds inside that. */
export const win = (t: number, a: number, b: number, fi = 0.5, fo = 0.5) =>
  Math.min(ss(a, a + fi, t), gone(b - fo, b, t));

export const eio = (u: number) => (u < 0.5 ? 4 * clamp(u) ** 3 : 1 - (2 - 2 * clamp(u)) ** 3 / 2);
export const eout = (u: number) => 1 - (1 - clamp(u)) ** 3;

export const fmt = (share: number, decimals = 0) => `${(100 * share).toFixed(decimals)}%`;
export const counted = (n: number) => n.toLocaleString("en-US");

export const times = <Item>(count: number, make: (i: number) => Item) =>
  Array.from({ length: count }, (_, i) => make(i));
export const powers = (base: number, limit: number) =>
  times(Math.floor(Math.log(limit) / Math.log(base)) + 1, (i) => base ** i);

/** Mulberry32: the same numbers in 0..1 for the same seed. */
export function rng(seed: number) {
  let state = seed | 0;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let x = Math.imul(state ^ (state >>> 15), 1 | state);
    x = (x + Math.imul(x ^ (x >>> 7), 61 | x)) ^ x;
    return ((x ^ (x >>> 14)) >>> 0) / 2 ** 32;
  };
}
