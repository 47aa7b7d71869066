// Casts rays into the posed shapes, and holds what is nearer against what is painted later.
import { boundsOf, overlapsOf, sameRun } from "../audit";
import { stackOf } from "../compiler/records";
import { viewOf } from "../geometry/camera";
import { fixed } from "../geometry/numbers";
import type { Point3 } from "../geometry/vectors";
import { TURN } from "../turn";
import { GRAZE } from "../turning/separation";
import type { Audit, PosedItem, PosedState } from "./states";

/** A plane across a world axis parts their bounds: no ray can find `back` in front. Most pairs end here. */
function surelyBehind(back: PosedItem, front: PosedItem, V: Point3): boolean {
  return back.shapes
    .map(boundsOf)
    .every((a) =>
      front.shapes
        .map(boundsOf)
        .every((b) =>
          V.some(
            (toward, axis) => (toward > 0 ? a.max[axis] - b.min[axis] : b.max[axis] - a.min[axis]) <= 1e-3,
          ),
        ),
    );
}

export function depthCheck({ T, P, quick, result }: Audit) {
  const stack = stackOf(T);
  const V = viewOf(P);
  return ({ tag, parts, statics, orders, frames }: PosedState) => {
    // At a joint a cable's chunk is drawn cut off square. The round end of its shape is its neighbour's to paint.
    const drawnApart = (a: PosedItem, b: PosedItem) =>
      !!(a.route ?? b.route) && TURN.disjoint(frames[a.index], frames[b.index], GRAZE);
    result.stats.depthStates++;
    for (const { index, name: layer } of T.layers) {
      const stacked = (from: number, to?: number) =>
        statics.filter((item) => stack.slice(from, to).includes(item.layer ?? ""));
      const rank = stack.indexOf(layer);
      // In the order of painting, so that the first of a pair must be the one behind.
      const items = [
        ...stacked(0, rank),
        ...Array.from(orders[index], (part) => parts[part]),
        ...stacked(rank),
      ];
      const skip = (a: PosedItem, b: PosedItem) =>
        (a.index < 0 && b.index < 0) || sameRun(a, b) || surelyBehind(a, b, V);
      const { pairs, least } = overlapsOf(items, P, { step: quick ? 0.5 : 0.25, skip });
      for (const { a, b, front } of pairs) {
        const [first, second] = [items[a], items[b]];
        const live = first.index >= 0 && second.index >= 0;
        if (live) result.stats.depthPairs++;
        if (front[0].area < least) continue;
        const area = `${fixed(front[0].area, 2)} px²`;
        if (first.index < 0)
          result.layers.push({
            text: `${first.name} (under ${layer}) is in front of ${second.name} at ${tag}: ${area}`,
          });
        else if (!live)
          result.layers.push({
            text: `${second.name} (over ${layer}) is behind ${first.name} at ${tag}: ${area}`,
          });
        else if (front[1].area < least && !drawnApart(first, second)) {
          result.depth.push({
            text: `${layer} at ${tag}: ${first.name} is in front of ${second.name} but drawn first (${area})`,
          });
        }
      }
    }
  };
}
