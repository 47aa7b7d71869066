// What is seen of the walls of an upright prism that stands in its own way.
import { type Flat, lerp3, type Point3 } from "../geometry/vectors";

/** The ends of a level edge on screen, each with how near it is to the viewer. */
export type Edge = readonly [Point3, Point3];

/** A piece of the line where what is seen of a wall ends below. It is the wall's own edge, or covers the rest of it. */
export type Foot = [from: Flat, to: Flat, own: boolean];

const at = ([a, b]: Edge, x: number): Point3 =>
  x === b[0] ? b : lerp3(a, b, (x - a[0]) / (b[0] - a[0] || 1));

const spans = ([[a], [b]]: Edge, x: number) => (x - a) * (x - b) < 0;

/**
 * `base` is a wall's lower edge. `rims` are the upper edges of the walls that face away: with one of them begins
 * whatever lies nearer than the wall, and covers it from there down.
 */
export function feetOf(base: Edge, rims: readonly Edge[]): Foot[] {
  const [from, to] = [base[0][0], base[1][0]];
  const cuts = rims
    .flatMap((rim) => {
      const [a, b] = [from, to].map((x) => at(rim, x)[1] - at(base, x)[1]);
      return [rim[0][0], rim[1][0], from + ((to - from) * a) / (a - b || 1)];
    })
    .filter((x) => spans(base, x))
    .sort((a, b) => (a - b) * (to - from));

  const pieces: { edge: Edge; start: number; end: number }[] = [];
  [...cuts, to].forEach((end, i) => {
    const start = cuts[i - 1] ?? from;
    const middle = (start + end) / 2;
    const { 2: depth } = at(base, middle);
    let edge = base;
    for (const rim of rims) {
      const [, y, near] = at(rim, middle);
      if (spans(rim, middle) && near > depth - 1e-9 && y < at(edge, middle)[1]) edge = rim;
    }
    const last = pieces[pieces.length - 1];
    if (last?.edge === edge) last.end = end;
    else pieces.push({ edge, start, end });
  });
  return pieces.map(({ edge, start, end }) => {
    const [[x0, y0], [x1, y1]] = [at(edge, start), at(edge, end)];
    return [[x0, y0], [x1, y1], edge === base];
  });
}
