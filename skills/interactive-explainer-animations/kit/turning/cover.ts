// A shader layer lies over the whole figure. The cover tells it which parts stand in front of its target, as
// a few convex polygons, so that it can hold back its ink there.

import { boxOf, hullOf } from "../geometry/polygons";
import type { Flat } from "../geometry/vectors";
import { pointsOf, unionBox } from "./outline";
import type { PreparedScene, TurnFrame } from "./records";
import { boxesOverlap, disjoint, piecesOf } from "./separation";

/** nx·x + ny·y + c is negative inside. */
type Line = [nx: number, ny: number, c: number];

/** One name, one set of names, or several sets. */
export type CoverTargets = string | string[] | string[][];

/**
 * Limits of the arrays that coverOf fills: how many polygons, how many lines for one polygon, and
 * how far a polygon is grown outward.
 */
export interface CoverOptions {
  polygons?: number;
  edges?: number;
  pad?: number;
  /** Later live layers whose parts count too. */
  layers?: string[] | null;
}

interface Covered {
  scene(): PreparedScene;
  frames(): TurnFrame[];
  orderIndex(layer: string): Int32Array | null;
}

/**
 * Cross product of the two normals: zero when the lines are parallel, positive when the second
 * normal is turned from the first by less than half a turn in the direction of the hull.
 */
const turnOf = (a: Line, b: Line) => a[0] * b[1] - a[1] * b[0];

/**
 * Solves the two line equations by Cramer's rule; null when the lines are so nearly parallel that
 * the division would blow up.
 */
function meeting(a: Line, b: Line): Flat | null {
  const turn = turnOf(a, b);
  return Math.abs(turn) < 1e-12
    ? null
    : [(a[1] * b[2] - b[1] * a[2]) / turn, (b[0] * a[2] - a[0] * b[2]) / turn];
}

/** The area that a polygon gains when it loses this line. */
function costOfLosing(before: Line, line: Line, after: Line): number {
  const [apex, a, b] = [meeting(before, after), meeting(before, line), meeting(line, after)];
  // Without this line its neighbours must still close the polygon. In a square they are parallel,
  // the turn is 0, and the line cannot be dropped.
  if (turnOf(before, after) <= 1e-9 || !apex || !a || !b) return Infinity;
  return Math.abs((a[0] - apex[0]) * (b[1] - apex[1]) - (a[1] - apex[1]) * (b[0] - apex[0])) / 2;
}

/** At most `edges` lines around the points. */
export function enclose(points: Flat[], edges: number): Line[] {
  const hull = hullOf(points);
  if (hull.length < 3) return [];
  const lines = hull.flatMap(([x, y], i): Line[] => {
    const [dx, dy] = [hull[(i + 1) % hull.length][0] - x, hull[(i + 1) % hull.length][1] - y];
    const length = Math.hypot(dx, dy);
    // The normal has length 1, so c is a distance and coverOf can pad by plain subtraction.
    // Repeated points give an edge of no length and no line.
    return length < 1e-9 ? [] : [[dy / length, -dx / length, (dx * y - dy * x) / length]];
  });
  // Drops the cheapest line one at a time. The area can only grow by this, so the points stay
  // enclosed.
  while (lines.length > edges) {
    const costs = lines.map((line, i) => costOfLosing(lines.at(i - 1)!, line, lines[(i + 1) % lines.length]));
    const least = Math.min(...costs);
    if (least === Infinity) {
      const [x0, y0, x1, y1] = boxOf(hull);
      const box: Line[] = [
        [0, -1, y0],
        [1, 0, -x1],
        [0, 1, -y1],
        [-1, 0, x0],
      ];
      // The bounding box needs four lines, so a smaller limit gives no polygon at all.
      return edges < 4 ? [] : box;
    }
    lines.splice(costs.indexOf(least), 1);
  }
  return lines;
}

export function coverOf(controller: Covered, names: CoverTargets, options: CoverOptions = {}) {
  const { polygons = 6, edges = 10, pad = 0.3, layers } = options;
  const scene = controller.scene();
  const frames = controller.frames();
  // "a" becomes [["a"]], ["a", "b"] becomes [["a", "b"]], and a list of sets stays as it is.
  const sets = (Array.isArray(names) && Array.isArray(names[0]) ? names : [[names].flat()]) as string[][];
  const shares = new Map<number, number>();
  for (const set of sets) {
    const targets = scene.runs.filter(({ name }) => set.includes(name)).map(({ index }) => index);
    if (!targets.length) continue;
    const box = unionBox(targets, frames, new Float64Array(4));
    const home = scene.runs[targets[0]].layer;
    for (const { index, name } of scene.layers) {
      if (index !== home && !(index > home && layers?.includes(name))) continue;
      const order = controller.orderIndex(name)!;
      // Orders run back to front, so in the home layer the parts after the last target are the
      // ones in front. A later layer is painted on top and counts from its start.
      const first = index === home ? order.findLastIndex((part) => targets.includes(part)) + 1 : 0;
      for (const part of order.subarray(first)) {
        const frame = frames[part];
        // The box test comes first because it is cheaper than comparing outlines. A part that an
        // earlier set has taken keeps its first share.
        if (targets.includes(part) || shares.has(part) || !boxesOverlap(frame.box, box, -pad)) continue;
        if (targets.every((target) => disjoint(frames[target], frame, -pad))) continue;
        const shared = (axis: number) =>
          Math.min(box[axis + 2], frame.box[axis + 2]) - Math.max(box[axis], frame.box[axis]);
        shares.set(part, shared(0) * shared(1));
      }
    }
  }

  const uCoverEdge = new Float32Array(polygons * edges * 3);
  const uCoverCount = new Float32Array(polygons);
  const parts: string[] = [];
  for (const [part] of [...shares].sort((a, b) => b[1] - a[1])) {
    const slot = parts.length;
    if (slot >= polygons) break;
    const lines = enclose(
      piecesOf(frames[part]).flatMap(([xy, count]) => pointsOf(xy, count)),
      edges,
    );
    if (!lines.length) continue;
    // Taking pad off c moves the line outward: x - 10 becomes x - 10.3, which is negative up to x
    // = 10.3.
    uCoverEdge.set(
      lines.flatMap(([nx, ny, c]) => [nx, ny, c - pad]),
      slot * edges * 3,
    );
    uCoverCount[slot] = lines.length;
    parts.push(scene.runs[part].name);
  }
  // Counts the parts beyond the polygon limit and also those whose outline gave no lines.
  return { uCoverEdge, uCoverCount, dropped: shares.size - parts.length, parts };
}
