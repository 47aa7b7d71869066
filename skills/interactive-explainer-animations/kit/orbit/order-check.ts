// Holds the runtime's order against one built afresh from the planes and from longer searches.
import { dot3, mul3, type Point3 } from "../geometry/vectors";
import { TURN } from "../turn";
import { type CameraSet, cameraFor } from "../turning/poses";
import type { PreparedLayer, TurnRun } from "../turning/records";
import { rotated, toLocal, unrotated } from "../turning/rotations";
import { boxesOverlap, EDGE_ON, GRAZE, INTERLOCK, support } from "../turning/separation";
import type { Audit, DrawnState } from "./states";

interface Pair {
  i: number;
  j: number;
  /** Of a plane that the build found, with the group in whose axes it is given. */
  n?: Point3;
  frame?: number;
  kind?: "planar" | "framed";
}

function pairsOf(layer: PreparedLayer, runs: TurnRun[]): Pair[] {
  const { planar, framed, dynamic } = layer;
  const pairs: Pair[] = [];
  for (let at = 0; at < planar.length; at += 5) {
    const [i, j, x, y, z] = planar.slice(at, at + 5);
    pairs.push({ i, j, n: [x, y, z], frame: runs[i].group, kind: "planar" });
  }
  for (let at = 0; at < dynamic.length; at += 2) pairs.push({ i: dynamic[at], j: dynamic[at + 1] });
  for (let at = 0; at < framed.length; at += 6) {
    const [i, j, frame, x, y, z] = framed.slice(at, at + 6);
    pairs.push({ i, j, n: [x, y, z], frame, kind: "framed" });
  }
  for (const { a, b } of layer.groupPairs) for (const i of a) for (const j of b) pairs.push({ i, j });
  for (const i of layer.free) {
    for (const [at, j] of layer.parts.entries()) {
      if (runs[j].group !== runs[i].group && !(layer.looseAt[at] && j < i))
        pairs.push({ i: Math.min(i, j), j: Math.max(i, j) });
    }
  }
  return pairs;
}

/** The parts that no order can place: those of a cycle, and those that wait for it. */
function stuckIn(parts: Int32Array, edges: [back: number, front: number][]): number[] {
  const waiting = new Map(Array.from(parts, (part) => [part, 0]));
  const fronts = new Map(Array.from(parts, (part) => [part, [] as number[]]));
  for (const [back, front] of edges) {
    waiting.set(front, waiting.get(front)! + 1);
    fronts.get(back)!.push(front);
  }
  const ready = [...parts].filter((part) => !waiting.get(part));
  while (ready.length) {
    for (const front of fronts.get(ready.pop()!)!)
      if (!waiting.set(front, waiting.get(front)! - 1).get(front)) ready.push(front);
  }
  return [...parts].filter((part) => waiting.get(part));
}

/** The parts of the cycles alone: what only waits for one is placed when the order is read from the front. */
function cyclesIn(parts: Int32Array, edges: [back: number, front: number][]): number[] {
  const stuck = stuckIn(parts, edges);
  if (!stuck.length) return stuck;
  const backwards = edges.map(([back, front]): [number, number] => [front, back]);
  return stuckIn(parts, backwards).filter((part) => stuck.includes(part));
}

export function orderCheck({ T, scene, result }: Audit) {
  const { runs } = scene;
  const pairLists = scene.layers.map((layer) => pairsOf(layer, runs));

  /** The roomiest plane among the stuck parts is the likeliest cut to open their cycle. */
  function splitFor(stuck: string[]) {
    const among = T.built!.report.margins.filter(({ a, b }) => stuck.includes(a) && stuck.includes(b));
    const [widest] = among.sort((one, other) => other.margin - one.margin);
    const plane = widest && T.built!.planesByName.get(`${widest.a}|${widest.b}`);
    return plane ? { part: widest.b, a: widest.a, b: widest.b, ...plane } : null;
  }

  /** A long search for the plane between two parts. It holds while neither moves as the other sees it. */
  const searches = new Map<string, { pose: number[]; n: Point3; margin: number }>();
  function searched(i: number, j: number, cams: CameraSet) {
    const [a, b] = [i, j].map((part) => cameraFor(cams, runs[part].group));
    const columns = [0, 1, 2].map((c) => unrotated(a.R, [b.R[c], b.R[3 + c], b.R[6 + c]]));
    const pose = [...columns.flat(), ...toLocal(a, b.t)];
    const key = `${i} ${j}`;
    let found = searches.get(key);
    if (!found?.pose.every((value, at) => Math.abs(value - pose[at]) < 1e-9)) {
      const hints = TURN.hintsOf(runs[i], a, runs[j], b, cams.world);
      const { n, margin } = TURN.gjk(runs[i].cloud, a, runs[j].cloud, b, null, 32, hints);
      found = { pose, n: unrotated(a.R, n), margin };
      searches.set(key, found);
    }
    return { side: dot3(found.n, a.V), margin: found.margin };
  }

  return ({ cams, frames, counts }: DrawnState, state: string) => {
    const cameraOf = (part: number) => cameraFor(cams, runs[part].group);
    const reachOf = (parts: ArrayLike<number>, n: Point3) =>
      Math.max(...Array.from(parts, (part) => support(runs[part].cloud, cameraOf(part), n).reach));

    for (const { index, name: layer, parts, groupPairs } of scene.layers) {
      const { forced, unseparated } = counts[index];
      if (forced) result.forced.push({ layer, state, forced });
      const noteMargin = (i: number, j: number, margin: number, framed: boolean) => {
        if (margin < INTERLOCK)
          result.unseparated.push({ layer, state, a: runs[i].name, b: runs[j].name, margin, framed });
      };
      const testPlane = (a: ArrayLike<number>, b: ArrayLike<number>, frame: number, n: Point3) => {
        const toward = rotated(cameraFor(cams, frame).R, n);
        noteMargin(a[0], b[0], -reachOf(b, mul3(toward, -1)) - reachOf(a, toward), true);
      };
      for (const { a, b, frame, n } of groupPairs) testPlane(a, b, frame, n);

      const areApart = (i: number, j: number) => TURN.disjoint(frames[i], frames[j], GRAZE);
      const edges: [number, number][] = [];
      for (const { i, j, n, frame = -1, kind } of pairLists[index]) {
        if (!boxesOverlap(frames[i].box, frames[j].box, 0) || (kind !== "planar" && areApart(i, j))) continue;
        if (kind === "framed") testPlane([i], [j], frame, n!);
        let side = kind === "planar" ? dot3(n!, cameraFor(cams, frame).V) : 0;
        if (kind !== "planar") {
          const found = searched(i, j, cams);
          if (unseparated) noteMargin(i, j, found.margin, false);
          side = found.side;
        }
        if (Math.abs(side) >= EDGE_ON) edges.push(side > 0 ? [i, j] : [j, i]);
      }
      // Outlines are slow to compare, so only those are that stand in a cycle when their boxes decide.
      const suspects = new Set(cyclesIn(parts, edges));
      const overlapping = edges.filter(([i, j]) => suspects.has(i) && suspects.has(j) && !areApart(i, j));
      const stuck = cyclesIn(parts, overlapping).map((part) => runs[part].name);
      if (stuck.length)
        result.cycles.push({ layer, state, parts: stuck.slice(0, 8), split: splitFor(stuck) });
    }
  };
}
