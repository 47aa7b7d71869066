// Which function paints a frame: the selected loop, else the shot of that time.
import { camEnd, DUR, ellPts, fillOnly, flushLetters, PAL, paint } from "./core";
import { feel, pebbo } from "./pebbo";

export type Shot = (t: number, lt: number, dur: number) => void;
export type Loop = ((t: number) => void) & { len: number };

export const SHOTS: [number, Shot][] = [];
/** Functions of loop time that paint a whole frame, each with its length `len`. */
export const LOOPS: Record<string, Loop> = {};
export let LOOP: Loop | null = null;

/** Shows a loop in place of the film, and answers whether there is one of that name. */
export function selectLoop(name: string | null): boolean {
  LOOP = name !== null && Object.hasOwn(LOOPS, name) ? LOOPS[name] : null;
  return LOOP !== null;
}

/** Registers [start, function] pairs. A shot is called with the time, the time since its start and its length. */
export function shots(list: [number, Shot][]) {
  SHOTS.push(...list);
  SHOTS.sort((a, b) => a[0] - b[0]);
}

export function placeholder(t: number) {
  paint(ellPts(960, 520, 520, 300, 30, 20), fillOnly(PAL.sky, 90, { bleed: 0.3 }));
  pebbo(960, 820, 20, feel("happy", t));
}

export function drawWorld(t: number) {
  if (LOOP) LOOP(t);
  else if (SHOTS.length === 0) placeholder(t);
  else {
    const index = Math.max(
      0,
      SHOTS.findLastIndex(([start]) => start <= t),
    );
    const [start, shot] = SHOTS[index];
    shot(t, t - start, (SHOTS[index + 1]?.[0] ?? DUR) - start);
  }
  camEnd();
  flushLetters();
}
