export const clamp = (value: number, low = 0, high = 1) => Math.min(high, Math.max(low, value));

export const mix = (from: number, to: number, share: number) => from + (to - from) * share;

export const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** The cubic step from 0 at `from` to 1 at `to`. */
export function smooth(from: number, to: number, value: number) {
  const share = clamp((value - from) / (to - from));
  return share * share * (3 - 2 * share);
}

/** One frame of an exponential approach with the time constant `seconds`; within `snap` it has arrived. */
export function approach(value: number, target: number, dt: number, seconds: number, snap: number) {
  const next = mix(value, target, 1 - Math.exp(-dt / seconds));
  return Math.abs(target - next) < snap ? target : next;
}
