// Holds the runtime's order against one built afresh from the planes and from longer searches.
import { dot3, mul3, type Point3 } from "../geometry/vectors";
import { TURN } from "../turn";
import { cameraFor } from "../turning/poses";
import type { PreparedLayer, TurnRun } from "../turning/records";
import { rotated } from "../turning/rotations";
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

      const edges: [number, number][] = [];
      for (const { i, j, n, frame = -1, kind } of pairLists[index]) {
        if (!boxesOverlap(frames[i].box, frames[j].box, 0) || TURN.disjoint(frames[i], frames[j], GRAZE))
          continue;
        if (kind === "framed") testPlane([i], [j], frame, n!);
        let side = kind === "planar" ? dot3(n!, cameraFor(cams, frame).V) : 0;
        if (kind !== "planar") {
          const hints = TURN.hintsOf(runs[i], cameraOf(i), runs[j], cameraOf(j), cams.world);
          const found = TURN.gjk(runs[i].cloud, cameraOf(i), runs[j].cloud, cameraOf(j), null, 32, hints);
          if (unseparated) noteMargin(i, j, found.margin, false);
          side = dot3(found.n, cams.world.V);
        }
        if (Math.abs(side) >= EDGE_ON) edges.push(side > 0 ? [i, j] : [j, i]);
      }
      const stuck = cyclesIn(parts, edges).map((part) => runs[part].name);
      if (stuck.length)
        result.cycles.push({ layer, state, parts: stuck.slice(0, 8), split: splitFor(stuck) });
    }
  };
}
