// The number under the index. `zero` is the dial's angle, in degrees, at which it reads 0.

export const NUMBER = 3.6;

const modulo = (value: number, by: number) => ((value % by) + by) % by;

export const readingOf = (turn: number, zero: number) =>
  Math.round(modulo((zero - turn) / NUMBER, 100)) % 100;

export const readoutOf = (turn: number, zero: number, podOff: boolean) =>
  `dial ${readingOf(turn, zero)} · ${(modulo(Math.round(turn * 10), 3600) / 10).toFixed(1)}°${podOff ? " · pod off" : ""}`;
