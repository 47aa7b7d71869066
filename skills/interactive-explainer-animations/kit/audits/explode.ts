// The poses of a figure that comes apart. The springs are those of the page, so these are what a viewer sees.
import { rounded, times } from "../geometry/numbers";
import { dot3, mul3, type Point3 } from "../geometry/vectors";
import { ZERO } from "./bounds";
import type { Moving } from "./shapes";

export interface LabelledState {
  label: string;
  /** How much of its move each piece has made; 0 when absent. */
  shares: Record<string, number>;
}

/** A number is one share for all pieces. */
export type ExplodeState = number | LabelledState;

export const rideOf = ({ ride, piece }: Moving): string => ride ?? piece ?? "";

export const shareOf = (x: Moving, state: ExplodeState): number =>
  typeof state === "number" ? state : (state.shares[rideOf(x)] ?? 0);

/** Without a state everything lies where it was recorded. */
export const offsetOf = (x: Moving, state?: ExplodeState | null): Point3 =>
  x.move && state ? mul3(x.move, shareOf(x, state)) : ZERO;

export function labelOf(state?: ExplodeState | null): string {
  return typeof state === "number" ? `share ${rounded(state, 3)}` : (state?.label ?? "");
}

/** How much nearer its whole move brings an item. */
export const liftOf = (item: Moving, V: Point3): number => dot3(item.move ?? ZERO, V);

export const keyAt = (item: Moving & { key: number }, state: ExplodeState, V: Point3): number =>
  item.key + liftOf(item, V) * shareOf(item, state);

export const sameOffset = (a: Point3, b: Point3): boolean =>
  Math.abs(a[0] - b[0]) + Math.abs(a[1] - b[1]) + Math.abs(a[2] - b[2]) < 1e-6;

export interface SpringOptions {
  /** Seconds from one piece's start to the next. */
  stagger?: number;
  stiffness?: number;
  damping?: number;
  substeps?: number;
  fps?: number;
  settle?: number;
  /** Every how many frames a state is taken. */
  stride?: number;
  /** The times at which the viewer changes their mind. */
  reversals?: readonly number[];
}

export const uniformStates = (count = 10): number[] => times(count + 1, (index) => index / count);

/** Just before and just after each piece sets off: that is where a reversal changes which pieces move. */
export function reversalsOf(order: readonly string[], stagger = 0.035, margin = 0.008): number[] {
  return order.flatMap((_, i) => [i * stagger - margin, i * stagger + margin]).filter((time) => time > 0);
}

function play(
  order: readonly string[],
  goal: number,
  reversal: number | null,
  options: SpringOptions,
): LabelledState[] {
  const {
    stagger = 0.035,
    stiffness = 64,
    damping = 14.2,
    substeps = 4,
    fps = 60,
    settle = 0.001,
    stride = 1,
  } = options;
  const word = goal ? "apart" : "together";
  const name = reversal === null ? word : `${word}, back at ${reversal.toFixed(2)} s,`;
  const springs = order.map(() => ({ x: 1 - goal, v: 0, target: 1 - goal, startsAt: null as number | null }));
  const toggle = (to: number, time: number) => {
    goal = to;
    let waiting = 0;
    for (const spring of to ? springs : [...springs].reverse())
      spring.startsAt = spring.target === to ? null : time + waiting++ * stagger;
  };
  toggle(goal, 0);

  const states: LabelledState[] = [];
  const dt = 1 / fps;
  for (let frame = 1, clock = 0; frame <= 100_000; frame++) {
    if (reversal !== null && clock < reversal && reversal <= clock + dt) toggle(1 - goal, reversal);
    clock += dt;
    for (const spring of springs) {
      if (spring.startsAt !== null && clock >= spring.startsAt)
        [spring.target, spring.startsAt] = [goal, null];
      for (let i = 0; i < substeps; i++) {
        spring.v += ((spring.target - spring.x) * stiffness - spring.v * damping) * (dt / substeps);
        spring.x += spring.v * (dt / substeps);
      }
    }
    const resting = springs.every(
      ({ x, v, startsAt }) => startsAt === null && Math.abs(x - goal) < settle && Math.abs(v) < settle,
    );
    if (resting && clock >= (reversal ?? 0)) break;
    if (frame % stride) continue;
    states.push({
      label: `${name} ${clock.toFixed(3)} s`,
      shares: Object.fromEntries(order.map((piece, i) => [piece, springs[i].x])),
    });
  }
  return states;
}

export function springStates(order: readonly string[], options: SpringOptions = {}): LabelledState[] {
  return [null, ...(options.reversals ?? [])].flatMap((reversal) =>
    [1, 0].flatMap((goal) => play(order, goal, reversal, options)),
  );
}

/** One piece on its way while those before it are out and the rest still in. */
export function prefixStates(
  order: readonly string[],
  { shares = [0.25, 0.5, 0.75, 1] } = {},
): LabelledState[] {
  return order.slice(0, -1).flatMap((moving, n) =>
    shares.map((share) => ({
      label: `first ${n} out, ${moving} at ${share}`,
      shares: Object.fromEntries(order.map((piece, i) => [piece, i < n ? 1 : i === n ? share : 0])),
    })),
  );
}

export interface ExplodePlan {
  /** For the order of painting. */
  depth: ExplodeState[];
  /** For collisions on the way. */
  frames: ExplodeState[];
}

export function explodeStates(
  order: readonly string[] = [],
  spring: SpringOptions = {},
  { uniform = 10, stride = 4 } = {},
): ExplodePlan {
  if (!order.length) return { depth: [0], frames: [] };
  const options = { ...spring, reversals: reversalsOf(order, spring.stagger) };
  const prefixes = prefixStates(order);
  return {
    depth: [...uniformStates(uniform), ...springStates(order, { ...options, stride }), ...prefixes],
    frames: [...springStates(order, options), ...prefixes],
  };
}
