// Two parts may change their order only at a moment when they do not overlap; else the picture jumps.
import { areNeighbours } from "../compiler/records";
import { cached } from "../compiler/states";
import { convexHull, signedArea } from "../geometry/polygons";
import type { Flat } from "../geometry/vectors";
import { TURN } from "../turn";
import { clipConvex, pointsOf } from "../turning/outline";
import type { TurnFrame, TurnRun } from "../turning/records";
import { boxesOverlap, GRAZE, piecesOf } from "../turning/separation";
import { type OrbitFamily, tagOf } from "./families";
import { pathPolys } from "./path-reader";
import { worstOnly } from "./result";
import { type Audit, type DrawnState, drawState } from "./states";

/** px² from which a change of order is seen. */
const SEEN = 0.5;
/**
 * Fourteen halvings narrow a step to 1/16384 of its length, about 0.00006 for a step of 1.
 */
const HALVINGS = 14;

/**
 * A part with a fill path gives one hull around all its polygons, others one hull for each piece.
 * `clipConvex` needs convex input, so a hollow in the outline counts as covered.
 */
function footprints(run: TurnRun, frame: TurnFrame): Flat[][] {
  const fill = frame.d[run.role.fill];
  const outlines =
    fill === undefined ? piecesOf(frame).map(([xy, count]) => pointsOf(xy, count)) : [pathPolys(fill).flat()];
  return outlines.map((points) => convexHull(points, 0));
}

/**
 * The largest overlap of two single pieces in px², not the sum: two overlaps of 0.3 give 0.3,
 * which stays under SEEN. The box test spares the clipping for parts that are far apart.
 */
function overlapArea(runs: TurnRun[], frames: TurnFrame[], i: number, j: number): number {
  if (!boxesOverlap(frames[i].box, frames[j].box, 0)) return 0;
  const others = footprints(runs[j], frames[j]);
  const areas = footprints(runs[i], frames[i]).flatMap((one) =>
    others.map((other) => Math.abs(signedArea(clipConvex(one, other)))),
  );
  return Math.max(0, ...areas);
}

/** The pairs that stand the other way round in the second order, the earlier of the first order first. */
function reordered(before: Int32Array, after: Int32Array): [number, number][] {
  const places = new Map(Array.from(after, (part, at) => [part, at]));
  // Both orders must hold the same parts, since a missing one would become place 0 in this
  // Int32Array. From [4, 7, 9] to [7, 9, 4] the places are [2, 0, 1], which yields the pairs (4,
  // 7) and (4, 9).
  const now = before.map((part) => places.get(part)!);
  const pairs: [number, number][] = [];
  for (let a = 0; a < now.length; a++) {
    for (let b = a + 1; b < now.length; b++) if (now[a] > now[b]) pairs.push([before[a], before[b]]);
  }
  return pairs;
}

export interface Sample {
  x: number;
  state: DrawnState;
}

export function swapCheck({ T, scene, result }: Audit) {
  const { runs } = scene;
  const note = worstOnly(result.swaps);

  // Compares two samples of one family. Each reordered pair that are not neighbours is counted as
  // a change, but only one that overlaps at the moment of the swap is noted.
  return (family: OrbitFamily, before: Sample, after: Sample) => {
    // Parallel faces flip together, so the halvings of many pairs ask for the same states.
    const probe = cached((x: number) => drawState(scene, family.at(x), before.state));
    const pairs: string[] = [];
    for (const { index, name: layer } of scene.layers) {
      for (const [i, j] of reordered(before.state.orders[index], after.state.orders[index])) {
        if (areNeighbours(T.parts[i], T.parts[j])) continue;
        // Sorted by index, so that a swap and its reverse share one key in `note`.
        const [a, b] = [Math.min(i, j), Math.max(i, j)].map((part) => runs[part].name);
        pairs.push(`${a} / ${b}`);
        // With hardly any overlap at either end, the search for the moment is skipped; the pair is
        // already counted.
        if ([before, after].some(({ state }) => overlapArea(runs, state.frames, i, j) <= SEEN)) continue;
        // Throughout the search i comes before j at `low` and after it at `high`, so the interval
        // closes in on a flip even if the order changes more than once.
        let [low, high] = [before.x, after.x];
        for (let round = 0; round < HALVINGS; round++) {
          const middle = (low + high) / 2;
          const order = probe(middle).orders[index];
          if (order.indexOf(i) < order.indexOf(j)) low = middle;
          else high = middle;
        }
        const { frames } = probe(high);
        const area = overlapArea(runs, frames, i, j);
        // The hulls may overstate the overlap, so the runtime's own separation test must fail to
        // part the frames as well.
        if (area > SEEN && !TURN.disjoint(frames[i], frames[j], GRAZE))
          note(`${a}|${b}`, area, { layer, a, b, at: tagOf(family, high), area });
      }
    }
    if (!pairs.length) return;
    result.stats.changes++;
    // The count covers all pairs, while at most three are listed by name.
    result.changes.push({ family: family.name, x: after.x, count: pairs.length, pairs: pairs.slice(0, 3) });
  };
}
