/*
 * Turns a study's shot list into figures: totals, typical and extreme lengths, cutting pace, and
 * tallies by field. Lengths pass through one guard that takes a missing or non-finite duration as
 * 0, so such a shot still counts but adds no time. Nothing is kept between calls.
 */
import { type ShotRecord, type ShotsDoc, shotsOf, textOf } from "./document";
import { isNumber, median, round1, round2 } from "./numbers";
import { CAMERA_MOVES, labelOf, RHYTHM_ROLES, SHOT_CATEGORIES, SHOT_SIZES, type Term } from "./vocabularies";

export interface TallyRow {
  key: string;
  zh: string;
  count: number;
  seconds: number;
}
export type ShotStats = ReturnType<typeof stats>;

const secondsOf = ({ seconds }: ShotRecord) => (isNumber(seconds) ? seconds : 0);

function tally(shots: ShotRecord[], field: keyof ShotRecord, table: Record<string, Term>): TallyRow[] {
  const rows = new Map<string, TallyRow>();
  for (const shot of shots) {
    const key = textOf(shot[field]) || "—";
    const { count = 0, seconds = 0 } = rows.get(key) ?? {};
    rows.set(key, {
      key,
      zh: labelOf(table, key),
      count: count + 1,
      seconds: round2(seconds + secondsOf(shot)),
    });
  }
  // Longest total first; rows with equal seconds stay in the order in which their keys first
  // appeared.
  return [...rows.values()].sort((one, other) => other.seconds - one.seconds);
}

export function stats(doc: ShotsDoc) {
  const shots = shotsOf(doc);
  const lengths = shots.map(secondsOf);
  // For no shots this is 0, and the `count &&` guards below return it instead of dividing by zero
  // or giving the Infinity of an empty Math.min.
  const count = shots.length;
  const totalSeconds = round2(lengths.reduce((sum, one) => sum + one, 0));
  return {
    count,
    totalSeconds,
    avgSeconds: count && round2(totalSeconds / count),
    medianSeconds: round2(median(lengths)),
    minSeconds: count && round2(Math.min(...lengths)),
    maxSeconds: count && round2(Math.max(...lengths)),
    cutsPerMinute: totalSeconds && round1((count / totalSeconds) * 60),
    sizes: tally(shots, "size", SHOT_SIZES),
    categories: tally(shots, "category", SHOT_CATEGORIES),
    cameras: tally(shots, "camera", CAMERA_MOVES),
    rhythms: shots.some((shot) => shot.rhythm) ? tally(shots, "rhythm", RHYTHM_ROLES) : [],
  };
}
