/*
 * Checks the walk over incoming edges on tiny graphs written as strings. Each case builds a stub
 * canvas from its edges and compares the ids found, order included, as one string.
 */
import { expect, test } from "vitest";
import type { CanvasNode } from "../core/types";
import { hubIncomingResources } from "./resources";

const KINDS: Record<string, string> = { i: "image", v: "video", t: "text", l: "label" };

/** Nodes are named by their kind's letter; "i1>t1" is an edge. The panel's own node is l0 or i0. */
function incoming(edges: string, own: string, types: string[]) {
  // Only images and videos get a `src`, so labels are walked through without being found.
  const nodeById = (id?: string | null) =>
    ({
      id,
      type: KINDS[id![0]],
      ...(/^[iv]/.test(id!) && { src: `kelvo-media://media/${id}` }),
    }) as CanvasNode;
  const state = { edges: edges.split(" ").map((edge) => ({ from: edge.slice(0, 2), to: edge.slice(3) })) };
  const nodeTextPayload = ({ type }: CanvasNode) => (type === "text" ? "字" : "");
  const found = hubIncomingResources({ state, nodeById, nodeTextPayload } as never, own, types);
  return found.map((one) => ("id" in one ? one.id : one.nodeId)).join(" ");
}

// In the four-level case `i2` is met on the fourth round, while `i1` would need a fifth; `l0>l1`
// leads back to the start.
test.each([
  ["through a text", "i1>t1 t1>l0", "l0", [], "t1 i1"],
  ["only what is wanted", "i1>t1 t1>l0", "l0", ["image"], "i1"],
  ["a film hides what is behind it", "i1>v1 v1>l0", "l0", ["image"], ""],
  ["four levels, and no circle", "i1>l4 l4>l3 i2>l3 l3>l2 l2>l1 l1>l0 l0>l1", "l0", [], "i2"],
  ["the panel's own picture last", "i1>i0 i2>i0", "i0", ["image"], "i1 i2 i0"],
])("%s", (_, edges, own, types, expected) => expect(incoming(edges, own, types)).toBe(expected));
