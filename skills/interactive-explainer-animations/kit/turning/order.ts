// The painter's order of a live layer. A plane between two parts says which is in front; the compiler found
// most of the planes, the rest are searched here.
import { dot3, type Point3 } from "../geometry/vectors";
import { OrderGraph } from "./order-graph";
import { unionBox } from "./outline";
import { type CameraSet, cameraFor } from "./poses";
import type { PreparedLayer, PreparedScene, TurnFrame, TurnRun } from "./records";
import { rotated, toLocal, unrotated } from "./rotations";
import { boxesOverlap, disjoint, EDGE_ON, GRAZE, gjk, hintsOf, INTERLOCK } from "./separation";

/**
 * Running totals: orderOf adds to whatever the object already holds, and a missing field counts as
 * zero.
 */
export interface OrderStats {
  edges?: number;
  forced?: number;
  refined?: number;
  unseparated?: number;
  solved?: number;
}

/** The last search for a pair. It holds while the two keep their pose relative to each other. */
interface PairMemo {
  /**
   * Twelve numbers: the second group's three axes and then its shift, both as the first group sees
   * them.
   */
  pose: number[];
  /** In the axes of the first part's group. */
  n: Point3;
  margin: number;
  vi: number;
  vj: number;
}

interface Workspace {
  graph: OrderGraph;
  /** `layer.local` as a list, which is asked for every edge. */
  local: Int32Array;
  memos: Map<number, PairMemo>;
}

/**
 * Keyed weakly by layer, so the graph and the memos can be collected together with it.
 */
const workspaces = new WeakMap<PreparedLayer, Workspace>();

function workspaceOf(layer: PreparedLayer, partCount: number): Workspace {
  if (!workspaces.has(layer)) {
    const local = new Int32Array(partCount);
    for (const [part, at] of layer.local) local[part] = at;
    workspaces.set(layer, { graph: new OrderGraph(layer.parts.length), local, memos: new Map() });
  }
  return workspaces.get(layer)!;
}

const near = (a: Float64Array, b: Float64Array) => boxesOverlap(a, b, -0.05);

/** Positive when `a` lies behind `b`. */
function searched(
  a: TurnRun,
  b: TurnRun,
  cams: CameraSet,
  memos: Workspace["memos"],
  counts: Required<OrderStats>,
) {
  const camA = cameraFor(cams, a.group);
  const camB = cameraFor(cams, b.group);
  // One axis of the second group, turned into the axes of the first. If both groups turn together
  // the numbers stay the same and the memo holds.
  const column = (c: number) => unrotated(camA.R, [camB.R[c], camB.R[3 + c], camB.R[6 + c]]);
  const pose = [...column(0), ...column(1), ...column(2), ...toLocal(camA, camB.t)];
  // Parts 3 and 7 give 3 · 65536 + 7 = 196615. Keys stay distinct as long as part indices are
  // below 65536.
  const key = a.index * 65536 + b.index;
  let memo = memos.get(key);
  if (
    memo?.vi !== a.version ||
    memo.vj !== b.version ||
    memo.pose.some((value, i) => !(Math.abs(value - pose[i]) <= (i < 9 ? 1e-12 : 1e-9)))
  ) {
    const hints = hintsOf(a, camA, b, camB, cams.world);
    // The last normal is handed back as a start, turned from the first group's axes by its present
    // rotation.
    const { n, margin } = gjk(a.cloud, camA, b.cloud, camB, memo && rotated(camA.R, memo.n), 8, hints);
    memo = { pose, n: unrotated(camA.R, n), margin, vi: a.version, vj: b.version };
    memos.set(key, memo);
    counts.solved++;
  }
  // Counted for a remembered result too, so the figure covers the pairs of this render and not
  // just the new searches.
  if (memo.margin < INTERLOCK) counts.unseparated++;
  return dot3(memo.n, camA.V);
}

/** The layer's parts back to front; whatever the geometry leaves open stays as in `previous`. */
export function orderOf(
  layer: PreparedLayer,
  frames: TurnFrame[],
  cams: CameraSet,
  previous: ArrayLike<number> | null,
  stats: OrderStats | null,
  { runs }: PreparedScene,
): Int32Array {
  const { parts, planar, framed, dynamic } = layer;
  const { graph, local, memos } = workspaceOf(layer, runs.length);
  const counts = { edges: 0, forced: 0, refined: 0, unseparated: 0, solved: 0 };
  const ranking = previous ?? layer.rest;
  graph.clear();
  // Ranks are set after the graph is cleared and before it is sorted. The graph knows parts by
  // their place in the layer, hence the step through `local`.
  for (let at = 0; at < ranking.length; at++) graph.rank[local[ranking[at]]] = at;

  const meet = (i: number, j: number) => near(frames[i].box, frames[j].box);
  const relate = (i: number, j: number, side: number) => {
    // A plane seen nearly edge-on tells nothing about front and back, so a side between the two
    // limits adds no edge.
    if (side >= EDGE_ON) graph.add(local[i], local[j]);
    else if (side <= -EDGE_ON) graph.add(local[j], local[i]);
  };
  const facing = (table: Float64Array, at: number, group: number) => {
    const { V } = cameraFor(cams, group);
    return table[at] * V[0] + table[at + 1] * V[1] + table[at + 2] * V[2];
  };
  const search = (i: number, j: number) => {
    if (meet(i, j)) relate(i, j, searched(runs[i], runs[j], cams, memos, counts));
  };

  // Five numbers an entry: the two parts and the normal in the axes of the first part's group.
  for (let at = 0; at < planar.length; at += 5) {
    const i = planar[at];
    if (meet(i, planar[at + 1])) relate(i, planar[at + 1], facing(planar, at + 2, runs[i].group));
  }
  // Six numbers an entry: the two parts, the group in whose axes the normal is given, and the
  // normal.
  for (let at = 0; at < framed.length; at += 6) {
    const i = framed[at];
    if (meet(i, framed[at + 1])) relate(i, framed[at + 1], facing(framed, at + 3, framed[at + 2]));
  }
  for (const { a, b, frame, n, boxA, boxB } of layer.groupPairs) {
    // One box test can spare all pairs of two groups. It also fills boxB, which the test of the
    // single parts below reads, so it has to come first.
    if (!near(unionBox(a, frames, boxA), unionBox(b, frames, boxB))) continue;
    const side = dot3(n, cameraFor(cams, frame).V);
    for (const i of a) {
      if (near(frames[i].box, boxB)) for (const j of b) if (meet(i, j)) relate(i, j, side);
    }
  }
  for (let at = 0; at < dynamic.length; at += 2) search(dynamic[at], dynamic[at + 1]);
  for (const i of layer.free) {
    for (let at = 0; at < parts.length; at++) {
      const j = parts[at];
      // When both parts are loose, the pair would come up from either side. For parts 4 and 9 it
      // is searched at i = 4 and skipped at i = 9.
      if (runs[j].group !== runs[i].group && !(layer.looseAt[at] && j < i)) search(i, j);
    }
  }

  // Parts whose outlines do not meet on screen can be painted in either order, so their edge may
  // go when it closes a cycle. The graph passes layer places, which `parts` turns back into part
  // indices.
  const order = graph.sorted((a, b) => disjoint(frames[parts[a]], frames[parts[b]], GRAZE));
  if (stats) {
    Object.assign(counts, { edges: graph.edges, forced: graph.forced, refined: graph.refined });
    for (const name of Object.keys(counts) as (keyof OrderStats)[])
      stats[name] = (stats[name] ?? 0) + counts[name];
  }
  return order.map((at) => parts[at]);
}
