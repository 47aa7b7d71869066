// The film's numbers, and the facts that its captions quote from them.
import { fmt, powers, rng, times } from "../src/film/maths";

/**
 * Each seed feeds its own generator, so changing one leaves the other two experiments as they
 * were.
 */
const SEEDS = { coins: 1713, dice: 1837, cauchy: 413 };

/** Every count up to ten, then evenly spaced on a logarithmic axis. */
function countsUpTo(last: number): number[] {
  // The rounded powers repeat small counts (1.04 ** 0 and 1.04 ** 1 both round to 1), hence the
  // Set. 100, 1000 and `last` are added by hand because `simulate` finds them with indexOf. `last`
  // must be at least 1000, or a count would run past the draws.
  const counts = [...times(10, (i) => i + 1), ...powers(1.04, last).map(Math.round), 100, 1000, last];
  return [...new Set(counts)].sort((a, b) => a - b);
}

function sumsAt(counts: number[], draws: number[]): number[] {
  const sums = [0];
  for (const [i, draw] of draws.entries()) sums.push(sums[i] + draw);
  return counts.map((n) => sums[n]);
}

const meansAt = (counts: number[], draws: number[]) =>
  sumsAt(counts, draws).map((sum, j) => Number((sum / counts[j]).toFixed(5)));

/**
 * Each term comes from the one before: C(n, k+1) = C(n, k) · (n − k) / (k + 1). For n = 4 the row
 * is 0.0625, 0.25, 0.375, 0.25, 0.0625. An n above 1074 would underflow the first term to 0, and
 * every later one with it.
 */
function binomial(n: number): number[] {
  const row = [0.5 ** n];
  for (let k = 0; k < n; k++) row.push((row[k] * (n - k)) / (k + 1));
  return row;
}

const shareInBand = (n: number) =>
  binomial(n).reduce((sum, p, k) => sum + (k * 10 >= n * 4 && k * 10 <= n * 6 ? p : 0), 0);

function simulate() {
  const pts = countsUpTo(10_000);
  const [at100, last] = [pts.indexOf(100), pts.length - 1];
  const [coin, die, angle] = [rng(SEEDS.coins), rng(SEEDS.dice), rng(SEEDS.cauchy)];
  // The coins share one stream, each taking the next 10,000 numbers, so a change in the number of
  // tosses alters every coin after the first.
  const tosses = times(60, () => times(10_000, () => Number(coin() < 0.5)));
  const paths = tosses.map((one) => meansAt(pts, one));
  // Heads minus tails: 7 heads in 10 tosses give 2 · 7 − 10 = 4.
  const gaps = tosses.map((one) => sumsAt(pts, one).map((heads, j) => 2 * heads - pts[j]));
  // The story needs a coin that starts lucky, and whose lead in heads keeps growing.
  const highlight = gaps.findIndex(
    (gap) => gap[9] >= 4 && gap[at100] >= 4 && gap[last] >= 4 * gap[at100] && gap[last] < 200,
  );
  // `simulate` runs as this module loads, so a seed that fails here stops make-data.ts before it
  // writes data.json.
  if (highlight < 0) throw new Error("no coin of this seed fits the story");
  const seq10 = tosses[highlight].slice(0, 10);

  function rangeAt(n: number) {
    const shares = paths.map((path) => path[pts.indexOf(n)]);
    return [Math.min(...shares), Math.max(...shares)];
  }
  const rangeText = (n: number, decimals: number) =>
    rangeAt(n)
      .map((share) => fmt(share, decimals))
      .join(" 到 ");
  const rolls = times(3000, () => 1 + Math.floor(6 * die()));
  const dice_pts = countsUpTo(rolls.length);
  // `share1000_gt` is rounded down because the histogram scene prints it after a ">". A share a
  // hair below 1 becomes 0.999 and "99.9%", where plain rounding would print "100.0%".
  const facts: Record<string, string> = {
    heads10: String(seq10.filter(Boolean).length),
    prop10: fmt(paths[highlight][9]),
    range10: rangeText(10, 0),
    range1000: rangeText(1000, 1),
    range10000: rangeText(10_000, 1),
    share10: fmt(shareInBand(10), 1),
    share100: fmt(shareInBand(100), 1),
    share1000_gt: fmt(Math.floor(shareInBand(1000) * 1000) / 1000, 1),
    hl_diff100: String(gaps[highlight][at100]),
    hl_diff: String(gaps[highlight][last]),
    hl_prop100: fmt(paths[highlight][at100]),
    hl_prop: fmt(paths[highlight][last], 2),
  };
  return {
    facts,
    seq10,
    p10: paths[highlight].slice(0, 10),
    pts,
    paths,
    highlight,
    hl_diff: gaps[highlight],
    ranges: Object.fromEntries([10, 1000, 10_000].map((n) => [n, rangeAt(n)])),
    pmf: Object.fromEntries([4, 10, 100, 1000].map((n) => [n, binomial(n)])),
    dice_first: rolls.slice(0, 6),
    dice_pts,
    dice_mean: meansAt(dice_pts, rolls),
    cauchy_pts: pts,
    cauchy_mean: meansAt(
      pts,
      times(10_000, () => Math.tan(Math.PI * (angle() - 0.5))),
    ),
  };
}

export type FilmData = ReturnType<typeof simulate>;

export const DATA_JSON = JSON.stringify(simulate());
