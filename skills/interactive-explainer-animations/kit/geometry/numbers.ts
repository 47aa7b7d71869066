export const TAU = 2 * Math.PI;

export const clamp = (value: number, least: number, most: number): number =>
  Math.min(most, Math.max(least, value));

/** An angle brought into [0, 2π). */
export const wrapped = (angle: number): number => ((angle % TAU) + TAU) % TAU;

/** Smoothstep of a value between two edges. */
export function fadeOf(value: number, [lo, hi]: readonly [number, number]): number {
  const t = clamp((value - lo) / (hi - lo || 1e-9), 0, 1);
  return t * t * (3 - 2 * t);
}

/** Halves go up and a zero has no sign; `toFixed` does neither. */
export function rounded(value: number, decimals: number): number {
  const scale = 10 ** decimals;
  return Math.round(value * scale) / scale + 0;
}

export const fixed = (value: number, decimals: number): string => rounded(value, decimals).toFixed(decimals);

/** `count` results, one for each index. */
export function times<T>(count: number, make: (index: number) => T): T[] {
  const made: T[] = [];
  for (let index = 0; index < count; index++) made.push(make(index));
  return made;
}

/** For a length by which a loop advances: anything else would never end it. */
export function mustBePositive(caller: string, argument: string, value: number): void {
  if (!(value > 0)) throw new Error(`${caller}: ${argument} must be above 0 (it is ${value})`);
}
