import { spokenLength } from "../../prompts/structured-prompt";
import { clamp, sum, tenths } from "../../values";
import { extractDialogueFromShotBody } from "./shot-reading";

/* How long the shots of a structured prompt last. */

/** Long enough for the line; short enough that an idle shot does not begin to repeat itself. */
export function estimateShotTimingBounds(body: string) {
  const chars = spokenLength(extractDialogueFromShotBody(body));
  if (chars === 0) return { chars, minSec: 2, maxSec: 4.5 };
  const minSec = Math.max(3.2, tenths(chars / 3.2 + 1.1));
  return { chars, minSec, maxSec: tenths(Math.max(minSec + 0.6, chars / 2.5 + 1.4)) };
}
type Bounds = ReturnType<typeof estimateShotTimingBounds>;

function scaledTo(values: number[], total: number): number[] {
  const whole = sum(values);
  return values.map((value) => (value * total) / whole);
}

/** In the whole film: by the prompt's clocks where it has any, else by how much each shot tells. */
export function filmSpans(
  shots: (Bounds & { body: string; start?: number; end?: number })[],
  total: number,
  cap: number,
): number[] {
  if (shots.filter(({ start }) => start !== undefined).length < 2) {
    return scaledTo(
      shots.map(({ minSec, body }) => Math.max(minSec, 0.14 * Math.max(12, spokenLength(body)))),
      total,
    );
  }
  let reached = 0;
  const spans = shots.slice(0, -1).map(({ minSec, end }, at) => {
    const [begun, written = 0] = [reached, shots[at + 1].start ?? end];
    reached = written > begun ? written : begun + Math.max(2.5, minSec);
    return Math.max(1.8, reached - begun);
  });
  const { minSec: least, end = total } = shots[shots.length - 1];
  const rest = end > reached + 1.5 ? end - reached : sum(spans) / spans.length;
  return scaledTo([...spans, Math.max(least, Math.min(cap, rest))], total);
}

/** In one segment. The earlier shots give way to the last, whose line must not be cut off. */
export function segmentSpans(shots: (Bounds & { span: number })[], seconds: number): number[] {
  const balanced = shots.map(({ span, chars, minSec, maxSec }) =>
    chars ? clamp(span, minSec, maxSec) : clamp(span, 1.8, 4.2),
  );
  const spans = scaledTo(balanced, seconds);
  const last = shots.length - 1;
  const floor = shots[last].chars
    ? Math.min(0.55 * seconds, shots[last].minSec)
    : Math.min(0.35 * seconds, 2.2);
  for (const [at, { chars, minSec }] of shots.slice(0, -1).entries()) {
    const spare = spans[at] - (chars ? Math.min(2.8, 0.82 * minSec) : 1.8);
    const given = Math.min(spare, floor - spans[last]);
    if (given <= 0.01) continue;
    spans[at] -= given;
    spans[last] += given;
  }
  return spans;
}
