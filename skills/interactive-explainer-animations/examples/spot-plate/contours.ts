// From a field to thin outlines: sample it, trace one level by marching squares, drop the points that add nothing.
import type { Plane } from "../../kit/iso-kit";
import { clamp, mix } from "../shared/numbers";
import { type Field, MARGIN, RA, RB, spanOf } from "./rig";

const STEP = 2;
/** Only around the neck and the axis, where a waist can be thinner than a step. */
const FINE = 0.5;
const FINE_HALF = 6;
const TOLERANCE = 0.06;

interface Grid {
  us: Float64Array;
  vs: Float64Array;
  /** Row by row of v. */
  values: Float32Array;
}

function ticksAround(centre: number, before: number, after: number) {
  const offsets: number[] = [];
  for (let k = -Math.ceil(before / STEP); k <= Math.ceil(after / STEP); k++) {
    if (Math.abs(k * STEP) > FINE_HALF) offsets.push(k * STEP);
  }
  for (let offset = -FINE_HALF; offset <= FINE_HALF; offset += FINE) offsets.push(offset);
  return Float64Array.from(offsets, (offset) => centre + offset).sort();
}

function sample(field: Field, gap: number): Grid {
  const middle = RA + gap / 2;
  const us = ticksAround(middle, middle + RA + MARGIN, spanOf(gap) + RB + MARGIN - middle);
  const vs = ticksAround(0, RA + MARGIN, RA + MARGIN);
  const nx = us.length;
  const values = new Float32Array(nx * vs.length);
  vs.forEach((v, j) => {
    const mirror = vs.length - 1 - j;
    if (mirror < j) values.copyWithin(j * nx, mirror * nx, (mirror + 1) * nx);
    else for (let i = 0; i < nx; i++) values[j * nx + i] = field(us[i], v);
  });
  return { us, vs, values };
}

/** By the corners that are inside: the cell's edges (top, right, bottom, left) that are linked, in pairs. */
const SEGMENTS = [
  [],
  [3, 2],
  [2, 1],
  [3, 1],
  [0, 1],
  [0, 1, 3, 2],
  [0, 2],
  [3, 0],
  [3, 0],
  [0, 2],
  [3, 0, 2, 1],
  [0, 1],
  [3, 1],
  [2, 1],
  [3, 2],
  [],
];

/** A grid point p owns the edge 2p along u and the edge 2p + 1 along v. */
function linksOf({ us, vs, values }: Grid, level: number) {
  const nx = us.length;
  const links = new Map<number, number[]>();
  const link = (from: number, to: number) => links.set(from, [...(links.get(from) ?? []), to]);
  const inside = (p: number) => (values[p] < level ? 1 : 0);
  for (let j = 0; j < vs.length - 1; j++) {
    for (let i = 0; i < nx - 1; i++) {
      const p = j * nx + i;
      let code = inside(p) * 8 + inside(p + 1) * 4 + inside(p + nx + 1) * 2 + inside(p + nx);
      if (code === 0 || code === 15) continue;
      // A saddle whose middle is inside is cut like the opposite one whose middle is not.
      const isSaddle = code === 5 || code === 10;
      if (isSaddle && (values[p] + values[p + 1] + values[p + nx] + values[p + nx + 1]) / 4 < level)
        code = 15 - code;
      const edges = [2 * p, 2 * (p + 1) + 1, 2 * (p + nx), 2 * p + 1];
      const pairs = SEGMENTS[code];
      for (let k = 0; k < pairs.length; k += 2) {
        link(edges[pairs[k]], edges[pairs[k + 1]]);
        link(edges[pairs[k + 1]], edges[pairs[k]]);
      }
    }
  }
  return links;
}

function crossingOf({ us, vs, values }: Grid, level: number, edge: number): Plane {
  const p = edge >> 1;
  const [i, j] = [p % us.length, Math.floor(p / us.length)];
  const alongV = edge % 2 === 1;
  const share = clamp((level - values[p]) / (values[p + (alongV ? us.length : 1)] - values[p]));
  return alongV ? [us[i], mix(vs[j], vs[j + 1], share)] : [mix(us[i], us[i + 1], share), vs[j]];
}

function rings(grid: Grid, level: number): Plane[][] {
  const links = linksOf(grid, level);
  const seen = new Set<number>();
  const found: Plane[][] = [];
  for (const start of links.keys()) {
    const ring: Plane[] = [];
    let edge = seen.has(start) ? undefined : start;
    while (edge !== undefined) {
      seen.add(edge);
      ring.push(crossingOf(grid, level, edge));
      edge = links.get(edge)?.find((next) => !seen.has(next));
    }
    if (ring.length > 3) found.push(ring);
  }
  return found;
}

function farthest(points: Plane[], distance: (point: Plane) => number) {
  const distances = points.map(distance);
  const most = Math.max(...distances);
  return { index: distances.indexOf(most), most };
}

/** Douglas-Peucker. The result leaves out the run's last point, so that results can be joined. */
function thinRun(run: Plane[]): Plane[] {
  const [x0, y0] = run[0];
  const [dx, dy] = [run[run.length - 1][0] - x0, run[run.length - 1][1] - y0];
  const chord = Math.hypot(dx, dy) || 1;
  const { index, most } = farthest(run, ([x, y]) => Math.abs((x - x0) * dy - (y - y0) * dx) / chord);
  return most > TOLERANCE ? [...thinRun(run.slice(0, index + 1)), ...thinRun(run.slice(index))] : [run[0]];
}

function thinRing(ring: Plane[]): Plane[] {
  const { index } = farthest(ring, ([x, y]) => Math.hypot(x - ring[0][0], y - ring[0][1]));
  return [...thinRun(ring.slice(0, index + 1)), ...thinRun([...ring.slice(index), ring[0]])];
}

/** The closed outlines of a pair's field at a level, in the pair's own u and v. */
export const outlinesOf = (field: Field, gap: number, level: number) =>
  rings(sample(field, gap), level).map(thinRing);
