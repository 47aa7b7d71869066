import { fadeOf, rounded } from "../geometry/numbers";

/** Tone steps in one light band. */
export const TONE_STEPS = 64;
/** Opacity levels of faded lines. */
export const FADE_LEVELS = 32;
/** Half the width of the blend around a band edge, so that a turning face never jumps in tone. */
const SOFT = 0.035;

/** 0 up to `low`, 1 from `high` on, and a smooth rise between. */
export const smooth = (low: number, high: number, x: number) => fadeOf(x, [low, high]);

export function toneLevel(score: number, edges: readonly number[]): number {
  let bands = 0;
  for (const edge of edges) bands += smooth(edge - SOFT, edge + SOFT, score);
  return Math.round(bands * TONE_STEPS);
}

/** A tone level as the stylesheet takes it: the band, and how far toward the next. */
export function rampPlace(q: number): [band: number, mix: number] {
  const band = Math.min(3, Math.floor(q / TONE_STEPS));
  return [band, q / TONE_STEPS - band];
}

/** A face is stroked in its own colour to close the cracks; a sliver must not grow by that. */
export const sliverWidth = (width: number) => (width < 0.4 ? rounded(width, 2) : -1);
