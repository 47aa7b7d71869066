import { asNumber, clamp, sum } from "../../values";

/* How long one clip may be, and how shots are laid onto that length. */

export interface DurationRange {
  min: number;
  max: number;
}

/** A model's range within 4 to 15 seconds. It is empty (min > max) for a model that makes only longer takes. */
export const workshopDurationRange = (duration: Partial<DurationRange> = {}): DurationRange => ({
  min: Math.max(4, Math.ceil(asNumber(duration.min) || 4)),
  max: Math.min(15, Math.floor(asNumber(duration.max) || 15)),
});

/** Whole seconds that the model accepts; the longest when nothing was asked for. */
export function workshopClipSeconds(value: unknown, duration?: Partial<DurationRange>): number {
  const { min, max } = workshopDurationRange(duration);
  const asked = value === "" ? Number.NaN : Math.round(Number(value));
  return clamp(Number.isFinite(asked) ? asked : max, min, max);
}

export interface TimedShot {
  startSec?: number;
  endSec?: number;
  durationSec?: number;
}

/** A shot's place on its clip's own timeline; `index` counts from 1. */
export type Fitted<Shot> = Omit<Shot, keyof TimedShot | "index"> & Required<TimedShot> & { index: number };

function weightOf(shot: TimedShot): number {
  const weight = asNumber(shot.durationSec) || Number(shot.endSec) - Number(shot.startSec);
  return Number.isFinite(weight) && weight > 0 ? weight : 3;
}

/**
 * Stretches or squeezes shots onto a length, keeping their pacing. The edited shot keeps its own length. Bounds are
 * whole ticks, so that each shot begins exactly where the one before it ends.
 */
export function fitShotsToDuration<Shot extends TimedShot>(
  shots: readonly Shot[],
  seconds: number,
  editedIndex = -1,
): Fitted<Shot>[] {
  if (shots.length === 0) return [];
  const perSecond = 10 ** Math.max(1, Math.ceil(Math.log10(shots.length / seconds)));
  const weights = shots.map(weightOf);
  const pool = { ticks: Math.round(seconds * perSecond), weight: sum(weights), shots: shots.length };
  const take = (at: number, wanted: number) => {
    const ticks = Math.max(1, Math.min(Math.round(wanted), pool.ticks - pool.shots + 1));
    pool.ticks -= ticks;
    pool.weight -= weights[at];
    pool.shots--;
    return ticks;
  };
  const fixed =
    shots[editedIndex] && shots.length > 1 ? take(editedIndex, weights[editedIndex] * perSecond) : 0;

  let before = 0;
  return shots.map((shot, at) => {
    const share = pool.shots === 1 ? pool.ticks : (pool.ticks * weights[at]) / pool.weight;
    const ticks = fixed && at === editedIndex ? fixed : take(at, share);
    const startSec = before / perSecond;
    before += ticks;
    return { ...shot, index: at + 1, startSec, endSec: before / perSecond, durationSec: ticks / perSecond };
  });
}
