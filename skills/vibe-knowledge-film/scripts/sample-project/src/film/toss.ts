/** A coin's height, flip and wobble: it leaves at `t0`, rises by `h`, and lands at `t1` with `result` up (1 is heads). */
export function toss(
  t: number,
  t0: number,
  t1: number,
  h: number,
  spins: number,
  result: number,
  prevResult = 1,
) {
  const REST = 0.06;
  const [from, to] = [prevResult, result].map((face) => (face ? 0 : Math.PI));
  if (t < t0) return { y: REST, rx: from, wob: 0, air: false };
  if (t <= t1) {
    const u = (t - t0) / (t1 - t0);
    return {
      y: REST + 4 * h * u * (1 - u),
      rx: from + u * (2 * Math.PI * spins + Math.abs(to - from)),
      wob: 0,
      air: true,
    };
  }
  const s = t - t1;
  const bounce = 0.12 * h * Math.exp(-9 * s) * Math.abs(Math.sin(16 * s));
  return { y: REST + bounce, rx: to, wob: 0.1 * Math.exp(-5 * s) * Math.sin(22 * s), air: false };
}
