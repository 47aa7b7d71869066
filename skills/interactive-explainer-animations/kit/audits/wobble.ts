/*
 * Finds soft profiles whose slope changes from rising to falling or back, and tells where along
 * the axis that happens. Neighbouring curved segments are sampled as one stretch, so a turn at
 * their joint is found too. Each stretch is then searched for a change of direction, and those
 * without one are left out, as are solids that carry no `curve`.
 */
import { rounded, times } from "../geometry/numbers";
import { curveRuns, type Meridian } from "../surface/meridian";
import { nameOf } from "./names";
import type { AuditShape } from "./shapes";

export interface WobbleEntry {
  name: string;
  /** Where along the axis the slope turns. */
  at: number[];
  from: number;
  to: number;
}

type Sample = [s: number, slope: number];

/** The slope along each stretch of curved segments. */
function stretchesOf(profile: Meridian, samples: number): Sample[][] {
  const stretches: Sample[][] = [];
  curveRuns(profile).forEach((piece, i, pieces) => {
    if (!piece) return;
    const [s0, s1] = [profile[i][0], profile[i + 1][0]];
    // A segment without a curve ends the stretch, so the next curved one opens a new list with its
    // own starting slope.
    if (!pieces[i - 1]) stretches.push([[s0, piece.slope(s0)]]);
    const stations = times(samples, (j) => s0 + ((s1 - s0) * (j + 1)) / samples);
    stretches[stretches.length - 1].push(...stations.map((s): Sample => [s, piece.slope(s)]));
  });
  return stretches;
}

function turnsOf(stretch: Sample[]): number[] {
  // The tolerance grows with the steepest slope but never falls below 1e-6, so rounding on a level
  // run does not count as a turn.
  const noise = Math.max(1, ...stretch.map(([, slope]) => Math.abs(slope))) * 1e-6;
  const turns: number[] = [];
  let sign = 0;
  for (let i = 1; i < stretch.length; i++) {
    const change = stretch[i][1] - stretch[i - 1][1];
    // Skipping leaves `sign` alone, so a rise, a level part and a fall still make one turn.
    if (Math.abs(change) <= noise) continue;
    // Slopes 0, 0.2, 0.5, 0.3 change by +, + and -, so the turn is put at the sample with 0.5.
    if (sign === -Math.sign(change)) turns.push(rounded(stretch[i - 1][0], 2));
    sign = Math.sign(change);
  }
  return turns;
}

/** The soft profiles whose slope turns back: their tones get scalloped edges. */
export function wobble(solids: readonly AuditShape[], { samples = 20 } = {}): WobbleEntry[] {
  return solids.flatMap((solid) =>
    (solid.curve ? stretchesOf(solid.curve, samples) : [])
      .map((stretch) => ({
        name: nameOf(solid),
        at: turnsOf(stretch),
        from: stretch[0][0],
        to: stretch[stretch.length - 1][0],
      }))
      .filter(({ at }) => at.length),
  );
}
