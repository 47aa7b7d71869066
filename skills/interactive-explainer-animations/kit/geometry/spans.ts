/*
 * Cuts a route of a given length first at its gaps, then at its breaks, and last into equal parts
 * no longer than a maximum. Positions are arc lengths from 0 to the total. The runs left between
 * the gaps also decide which chunk ends count as lying at a gap. Gaps and runs of 1e-6 or less are
 * dropped, so rounding leaves no sliver of a run.
 */
import { clamp, times } from "./numbers";

/** Two arc lengths of a route. */
export type Stretch = [from: number, to: number];

/** One chunk of a route. An open end goes on in the next chunk; a gap end lies at a gap. */
export interface Span {
  from: number;
  to: number;
  open0: boolean;
  open1: boolean;
  gap0: boolean;
  gap1: boolean;
}

function between(total: number, gaps: readonly Stretch[]): { from: number; to: number; atGap: boolean }[] {
  const sorted = gaps
    .map(([a, b]): Stretch => [clamp(Math.min(a, b), 0, total), clamp(Math.max(a, b), 0, total)])
    .filter(([a, b]) => b - a > 1e-6)
    .sort((a, b) => a[0] - b[0]);
  const runs = [];
  let from = 0;
  // Overlapping gaps merge because the start of the next run can move forward but not back: with
  // total 10, gaps 2 to 4 and 3 to 6 leave the runs 0 to 2 and 6 to 10.
  for (const [start, end] of sorted) {
    if (start - from > 1e-6) runs.push({ from, to: start, atGap: true });
    from = Math.max(from, end);
  }
  if (total - from > 1e-6) runs.push({ from, to: total, atGap: false });
  return runs;
}

/** What is left of a route between its gaps. */
export const runsBetween = (total: number, gaps: readonly Stretch[] = []): Stretch[] =>
  between(total, gaps).map(({ from, to }) => [from, to]);

export interface SpanOptions {
  maxLength: number;
  breaks: readonly number[];
  gaps: readonly Stretch[];
  closed: boolean;
}

export function spansOf(total: number, { maxLength, breaks, gaps, closed }: SpanOptions): Span[] {
  const looped = closed && !gaps.length;
  return between(total, gaps).flatMap((run) => {
    const inner = breaks.filter((at) => at > run.from + 1e-6 && at < run.to - 1e-6).sort((a, b) => a - b);
    const stops = [run.from, ...new Set(inner), run.to];
    const chunks = stops.slice(1).flatMap((end, i) => {
      const length = end - stops[i];
      // Taking off 1e-9 keeps an exact fit from gaining a part: 2.1 / 0.3 comes out a little above
      // 7 and still gives 7 parts, while 10 / 4 gives 3.
      const count = Math.max(1, Math.ceil(length / maxLength - 1e-9));
      return times(
        count,
        (j): Stretch => [stops[i] + (length * j) / count, stops[i] + (length * (j + 1)) / count],
      );
    });
    return chunks.map(([from, to], i) => {
      const first = i === 0;
      const last = i === chunks.length - 1;
      return {
        from,
        to,
        open0: looped || !first,
        open1: looped || !last,
        gap0: first && run.from > 0,
        gap1: last && run.atGap,
      };
    });
  });
}
