// Screen geometry becomes attribute text, or tokens for a canvas layer. Equal geometry gives equal text, so
// nothing is written to the page twice.

import { rounded } from "../geometry/numbers";
import type { Flat } from "../geometry/vectors";
import type { TurnFrame } from "./records";
import { MATRIX_TOKEN, pathToken } from "./tokens";

/** Shared by every mount of a page. A render sets `detail` and `numeric` and puts them back. */
export const switches = {
  detail: 1,
  exact: false,
  /** The frame whose arena takes the points; null while paths are text. */
  numeric: null as TurnFrame | null,
};

const HUNDREDTHS = Array.from({ length: 100 }, (_, part) => (part ? String(part / 100).slice(1) : ""));

export function numberText(value: number): string {
  if (switches.exact) return String(rounded(value, 6));
  const hundredths = Math.round(value * 100);
  const size = Math.abs(hundredths);
  return (hundredths < 0 ? "-" : "") + Math.floor(size / 100) + HUNDREDTHS[size % 100];
}

function stored(frame: TurnFrame, points: Flat[], closed: boolean): string {
  const at = frame.arenaN;
  const count = points.length;
  if (frame.arena.length < 2 * (at + count)) {
    const larger = new Float64Array(Math.max(512, 4 * (at + count)));
    larger.set(frame.arena.subarray(0, 2 * at));
    frame.arena = larger;
  }
  const decimals = switches.exact ? 6 : 2;
  for (let i = 0; i < 2 * count; i++) frame.arena[2 * at + i] = rounded(points[i >> 1][i & 1], decimals);
  frame.arenaN = at + count;
  return pathToken(at, count, closed);
}

export function pointsPath(points: Flat[], closed: boolean): string {
  if (points.length < 2) return "";
  if (switches.numeric) return stored(switches.numeric, points, closed);
  let text = "";
  for (const point of points) text += `${text ? "L" : "M"}${numberText(point[0])} ${numberText(point[1])}`;
  return closed ? `${text}Z` : text;
}

/** A closed outline without the edges that `skip` names; edge j joins point j to the next. */
export function brokenPath(points: Flat[], skip: (edge: number) => boolean): string {
  const count = points.length;
  const skipped = points.map((_, edge) => skip(edge));
  const start = skipped.findIndex((left, edge) => !left && skipped[(edge + count - 1) % count]);
  if (start < 0) return skipped[0] ? "" : pointsPath(points, true);
  let text = "";
  let chain: Flat[] = [];
  for (let step = 0; step < count; step++) {
    const j = (start + step) % count;
    chain.push(points[j]);
    if (!skipped[j]) continue;
    text += pointsPath(chain, false);
    chain = [];
  }
  return text;
}

export function setMatrix(frame: TurnFrame, role: number, matrix: number[]) {
  const numbers = matrix.map((value, i) => rounded(value, i < 4 ? 5 : 2));
  if (switches.numeric) {
    frame.tm[role] ??= new Float64Array(6);
    frame.tm[role].set(numbers);
  }
  frame.t[role] = switches.numeric ? MATRIX_TOKEN : `matrix(${numbers.join(" ")})`;
}

export function setTranslation(frame: TurnFrame, role: number, x: number, y: number) {
  if (switches.numeric) setMatrix(frame, role, [1, 0, 0, 1, x, y]);
  else frame.t[role] = `translate(${numberText(x)} ${numberText(y)})`;
}
