// Moves things in films that code draws, and measures that motion. Every result depends on its arguments alone.
// Times are seconds from the film's start. Positions and velocities come back as lists, also for a single number.

export type Vector = number[];
export type Value = number | Vector;
export type Path = ((t: number) => Value) & { vel?: (t: number) => Vector };
export type Moving = ((t: number) => Vector) & { vel: (t: number) => Vector };
export interface Key {
  t: number;
  v: Value;
  d?: Value;
}

const vector = (value: Value) => (Array.isArray(value) ? value : [value]);
const ahead = (p: Vector, v: Vector, dt: number) => p.map((x, i) => x + v[i] * dt);
const slope = (from: Vector, to: Vector, dt: number) => from.map((x, i) => (to[i] - x) / dt);
const distance = (a: Vector, b: Vector) => Math.hypot(...slope(a, b, 1));
const moving = (at: (t: number) => { p: Vector; v: Vector }): Moving =>
  Object.assign((t: number) => at(t).p, { vel: (t: number) => at(t).v });

export const clamp = (x: number, a = 0, b = 1) => Math.min(b, Math.max(a, x));

export const lerp = (a: number, b: number, u: number) => a + (b - a) * u;

/** From 0 at `a` to 1 at `b`. */
export function smooth(a: number, b: number, t: number): number {
  const u = clamp((t - a) / (b - a));
  return u * u * (3 - 2 * u);
}

/** The curve that leaves `p0` with velocity `m0` and reaches `p1` with `m1`, both per second. */
export function hermite(t: number, t0: number, t1: number, p0: Vector, p1: Vector, m0: Vector, m1: Vector) {
  const h = t1 - t0;
  const u = (t - t0) / h;
  const blend = (toEnd: number, first: number, last: number) =>
    p0.map((x, i) => toEnd * (p1[i] - x) + first * m0[i] + last * m1[i]);
  return {
    p: ahead(p0, blend(3 * u ** 2 - 2 * u ** 3, (u ** 3 - 2 * u ** 2 + u) * h, (u ** 3 - u ** 2) * h), 1),
    v: blend((6 * u - 6 * u ** 2) / h, 3 * u ** 2 - 4 * u + 1, 3 * u ** 2 - 2 * u),
  };
}

export const velOf = (fn: Path, eps = 1e-4) =>
  fn.vel ?? ((t: number) => slope(vector(fn(t - eps)), vector(fn(t + eps)), 2 * eps));

/** Through keys `{ t, v, d }`. An inner key without a velocity `d` is moved through; `d: 0` is a stop. */
export function track(given: Key[]) {
  const keys = given
    .toSorted((a, b) => a.t - b.t)
    .map(({ t, v: value, d }, i, all) => {
      const [v, before, after] = [vector(value), all[i - 1], all[i + 1]];
      const rate = vector(
        d ?? (before && after ? slope(vector(before.v), vector(after.v), after.t - before.t) : 0),
      );
      return { t, v, d: rate.length === 1 ? v.map(() => rate[0]) : rate };
    });
  const [first, last] = [keys[0], keys[keys.length - 1]];
  const curve = moving((t) => {
    if (first === last) return { p: [...first.v], v: first.v.map(() => 0) };
    const end = t <= first.t ? first : t >= last.t ? last : undefined;
    if (end) return { p: ahead(end.v, end.d, t - end.t), v: [...end.d] };
    const i = keys.findLastIndex((key) => key.t <= t);
    const [a, b] = [keys[i], keys[i + 1]];
    return hermite(t, a.t, b.t, a.v, b.v, a.d, b.d);
  });
  return Object.assign(curve, { keys });
}

/** One object on path after path, `{ fn, from, to }`. A gap between two is bridged without a stop. */
export function relay(parts: { fn: Path; from: number; to: number }[]) {
  const on = (i: number, t: number) => ({ p: vector(parts[i].fn(t)), v: velOf(parts[i].fn)(t) });
  const curve = moving((t) => {
    const i = parts.findIndex((part, n) => t <= part.to || n === parts.length - 1);
    if (i === 0 || t >= parts[i].from) return on(i, t);
    const [t0, t1] = [parts[i - 1].to, parts[i].from];
    const [a, b] = [on(i - 1, t0), on(i, t1)];
    return hermite(t, t0, t1, a.p, b.p, a.v, b.v);
  });
  return Object.assign(curve, { boundaries: parts.flatMap(({ from, to }) => [from, to]) });
}

type ActionSpec = Record<"start" | "contact" | "settle" | "rest" | "hit", number> &
  Partial<Record<"back" | "over" | "prep", number>>;

/** Wind-up, strike, overshoot and settling. It meets `hit` at `contact` while still moving. */
export function action({
  start,
  contact,
  settle,
  rest,
  hit,
  back = 0.08 * (hit - rest),
  over = 0.12,
  prep = lerp(start, contact, 0.45),
}: ActionSpec) {
  const peak = lerp(contact, settle, 0.38);
  const strike = (1.6 * (hit - rest + back)) / (contact - prep);
  // Any faster, and it would swing further than `over`.
  const limit = (2.5 * over * (hit - rest)) / (peak - contact);
  return track([
    { t: start, v: rest, d: 0 },
    { t: prep, v: rest - back, d: 0 },
    { t: contact, v: hit, d: Math.abs(strike) < Math.abs(limit) ? strike : limit },
    { t: peak, v: hit + over * (hit - rest), d: 0 },
    { t: settle, v: hit, d: 0 },
  ]);
}

/** How far item `i` of a group that starts at `t0` has appeared. */
export const stagger = (t: number, t0: number, i: number, gap = 0.12, dur = 0.35) =>
  smooth(t0 + i * gap, t0 + i * gap + dur, t);

/** `at(u)` is the point `p` at that share of the length, with its heading `ang` and its arc length `s`. */
export function polyline(pts: Vector[]) {
  const lengths = [0];
  for (let k = 1; k < pts.length; k++) lengths.push(lengths[k - 1] + distance(pts[k - 1], pts[k]));
  const total = lengths[pts.length - 1];
  function at(u: number) {
    const s = clamp(u) * total;
    const k = lengths.findIndex((length, i) => i > 0 && length >= s);
    const way = slope(pts[k - 1], pts[k], 1);
    const share = (s - lengths[k - 1]) / (lengths[k] - lengths[k - 1] || 1);
    return { p: ahead(pts[k - 1], way, share), ang: Math.atan2(way[1], way[0]), s };
  }
  return { pts, total, at };
}

/** A track of [cx, cy, zoom]: the world point in the frame's centre, and pixels per world unit. */
export const camera = (keys: Key[]) => track(keys);

export const project = ([cx, cy, zoom]: Vector, [x, y]: Vector, W: number, H: number) => [
  (x - cx) * zoom + W / 2,
  (y - cy) * zoom + H / 2,
];

/** What a rate has added up to. The number of steps is fixed and even, so any two seeks agree. */
export function integrate(rate: (t: number) => number, t0: number, t: number, steps = 256): number {
  if (t <= t0) return 0;
  const h = (t - t0) / steps;
  let sum = rate(t0) + rate(t);
  for (let i = 1; i < steps; i++) sum += (i % 2 ? 4 : 2) * rate(t0 + i * h);
  return (sum * h) / 3;
}

/** How far place and velocity jump at each of the times. */
const continuity = (fn: Path, times: number[], eps = 2e-4) =>
  times.map((t) => {
    const [farL, pL, pR, farR] = [-3, -1, 1, 3].map((k) => vector(fn(t + k * eps)));
    const [vL, vR] = [slope(farL, pL, 2 * eps), slope(pR, farR, 2 * eps)];
    return {
      t,
      posJump: distance(ahead(pL, vL, eps), ahead(pR, vR, -eps)),
      velJump: distance(vL, vR),
      speed: Math.hypot(...vR),
    };
  });

/** Whether the motion comes to rest between `a` and `b` and starts again. */
function handoffDip(fn: Path, a: number, b: number, n = 48) {
  const speeds = Array.from({ length: n + 1 }, (_, k) => Math.hypot(...velOf(fn)(lerp(a, b, k / n))));
  const [minSpeed, endSpeed] = [Math.min(...speeds), Math.min(speeds[0], speeds[n])];
  return { a, b, minSpeed, endSpeed, dip: endSpeed > 1e-6 && minSpeed < 0.2 * endSpeed };
}

/** Whether the state is the same in order, shuffled, and in order again. */
function seekDeterminism(stateFn: (t: number) => unknown, times: number[], seed = 7) {
  const key = (t: number) =>
    JSON.stringify(stateFn(t), (_, value) => (typeof value === "number" ? Math.round(value * 1e6) : value));
  const first = times.map(key);
  const order = [...times.keys()];
  // The product needs more bits than a number has.
  let s = BigInt(seed);
  for (let i = order.length - 1; i > 0; i--) {
    s = (1103515245n * s + 12345n) % 2n ** 31n;
    const j = Number(s) % (i + 1);
    [order[i], order[j]] = [order[j], order[i]];
  }
  return {
    equal: [...order, ...times.keys()].every((i) => key(times[i]) === first[i]),
    samples: times.length,
  };
}

interface StallOptions {
  t0: number;
  t1: number;
  fps?: number;
  minSpeed?: number;
  maxStill?: number;
  pauses?: Vector[];
}

/** The spans, outside the declared pauses, in which none of the screen points moves. */
function stalls(
  moversFn: (t: number) => Vector[],
  { t0, t1, fps = 24, minSpeed = 6, maxStill = 0.75, pauses = [] }: StallOptions,
) {
  const slack = 1 / fps + 1e-9;
  const last = Math.round(t1 * fps);
  const spans: Vector[] = [];
  let since: number | undefined;
  for (let frame = Math.round(t0 * fps); frame <= last; frame++) {
    const t = frame / fps;
    const next = moversFn(t + 1 / fps);
    const isStill = moversFn(t).every((point, i) => distance(point, next[i]) * fps < minSpeed);
    if (isStill) since ??= t;
    if (since === undefined || (isStill && frame < last)) continue;
    spans.push([since, t]);
    since = undefined;
  }
  return spans
    .filter(([a, b]) => b - a > maxStill && !pauses.some(([p, q]) => a >= p - slack && b <= q + slack))
    .map((span) => span.map((t) => Math.round(t * 1000) / 1000));
}

export const checks = { continuity, handoffDip, seekDeterminism, stalls };
