import { boilSeed, drawAt, jit, PEN, type Point, washOnly } from "../../../../template/src/core";
import type { PebboOptions } from "../../../../template/src/pebbo";
import { LOOK, type Look, RAIL, skyBg, suitcase, TRAIN, townBg, trackBed } from "../lw_set";

export const [L0, LS, LN] = [LOOK.dusk, LOOK.sepia, LOOK.night];
/** Where the train of the memory stands. */
export const XF_B = 1620;

export function backdrop(L: Look, t: number) {
  skyBg(L, t);
  townBg(L);
  trackBed(L);
}

export const chimneyOf = (xF: number): Point => [xF + TRAIN.chimney, RAIL - 430];

/** An arm hook: a case that hangs straight down from an arm at the angle a. */
export const carry =
  (a: number, L: Look, side = false) =>
  (u: number) =>
    drawAt(0, 0, side ? a - 0.7 : a, () => suitcase(0, 3.9 * 0.55 * u, 0.55 * u, L));

/** A pose over a mood. Their squashes add up, and so do their heights: the mood's by `bounce`. */
export const posed = (mood: PebboOptions, pose: PebboOptions, bounce = 1): PebboOptions => ({
  ...mood,
  ...pose,
  sq: (mood.sq ?? 0) + (pose.sq ?? 0),
  dy: bounce * (mood.dy ?? 0) + (pose.dy ?? 0),
});

/** A trail is the path's own earlier points, so nothing has to be remembered. */
export function trailSpark(i: number, [x, y]: Point, r: number, jitter: number) {
  boilSeed(`tr${i}`);
  PEN.star(x + jit(jitter), y + jit(jitter), r, washOnly("#FFE27A"), 0.3, 4);
}

export const angleOf = (from: Point, to: Point) => Math.atan2(to[1] - from[1], to[0] - from[0]);
