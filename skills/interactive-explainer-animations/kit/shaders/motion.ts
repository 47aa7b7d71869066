import { smooth } from "../turning/levels";

/** One step of a critically damped spring, in place. True while it still moves. */
export function settle(
  state: { x: number; v: number },
  target: number,
  dt: number,
  seconds: number,
  calm = false,
): boolean {
  if (!calm) {
    const w = 1 / seconds;
    const h = dt / 4;
    for (let step = 0; step < 4; step++) {
      state.v += (w * w * (target - state.x) - 2 * w * state.v) * h;
      state.x += state.v * h;
    }
    if (!(Math.abs(target - state.x) < 1e-4 && Math.abs(state.v) < 1e-4)) return true;
  }
  state.x = target;
  state.v = 0;
  return false;
}

/** A flash: up to 1 within `rise` seconds, then down with the time constant `fall`. */
export const burst = (age: number, rise: number, fall: number) =>
  age <= 0 ? 0 : smooth(0, rise, age) * Math.exp(-Math.max(0, age - rise) / fall);
