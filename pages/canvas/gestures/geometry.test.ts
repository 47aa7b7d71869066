// @vitest-environment happy-dom

import { expect, test } from "vitest";
import { testCanvas } from "../canvas.fixture";
import type { CanvasNode } from "../core/types";
import { inner } from "../groups/inner";
import { modules } from "../modules";
import { mapHit, mapLayout } from "../view/minimap";
import { findAlignment } from "./guides";
import { resizedBox } from "./resize";

/**
 * Carries only the fields that the geometry reads; the cast lets the rest of a node be absent.
 */
const box = (id: string, x: number, y: number, width = 100, height = 100) =>
  ({ id, x, y, width, height }) as CanvasNode;
/**
 * The six anchors of a square, as findAlignment takes them: with x at 104 they are 104, 154 and
 * 204 across.
 */
const edges = (x: number, y: number, size = 100) => ({
  left: x,
  top: y,
  right: x + size,
  bottom: y + size,
  centerX: x + size / 2,
  centerY: y + size / 2,
});

test("a dragged box meets the nearest line, and the guide reaches every node on it", () => {
  const others = [box("a", 0, 0), box("far", 103, 5000)];
  // The left edge at 104 is 4 away from the right edge of `a` at 100, but 1 away from the left
  // edge of `far` at 103, so the later, nearer node wins. Vertically the closest pair is 200
  // apart, which leaves dy at 0.
  const found = findAlignment(edges(104, 300), others, 6);
  expect(found).toMatchObject({ dx: -1, dy: 0, alignedIds: ["far"] });
  // The guide starts at the dragged box's top, 300, and runs to the bottom of `far`, 5000 + 100.
  expect(found?.guides).toEqual([{ axis: "x", position: 103, from: 300, to: 5100 }]);
  expect(findAlignment(edges(150, 300), [box("a", 0, 0)], 6)).toBeNull();
  // Two at the same distance: the earlier node wins.
  expect(findAlignment(edges(105, 300), [box("a", 0, 0), box("b", 110, 700)], 6)?.dx).toBe(-5);
});

test("a resize keeps the opposite edge and the limits", () => {
  const origin = { x: 100, y: 100, width: 300, height: 200 };
  expect(resizedBox(origin, "w", { x: 50, y: 0 })).toEqual({ x: 150, y: 100, width: 250, height: 200 });
  // Unlimited, the size would be -600 by -700. It stops at 160 by 90, and the corner is then
  // measured back from the fixed one at (400, 300): 400 - 160 and 300 - 90.
  expect(resizedBox(origin, "nw", { x: 900, y: 900 })).toEqual({ x: 240, y: 210, width: 160, height: 90 });
});

test("on the map the smallest block under the pointer wins", () => {
  const nodes = [box("group", 0, 0, 1000, 1000), box("child", 400, 400, 50, 50)];
  const layout = mapLayout(200, 140, { x: 0, y: 0, width: 1000, height: 1000 });
  // Turns a world point into a point on the map, the conversion that mapHit has to undo.
  const at = (x: number, y: number) => ({
    x: layout.offsetX + (x - layout.viewBox.x) * layout.scale,
    y: layout.offsetY + (y - layout.viewBox.y) * layout.scale,
  });
  expect(mapHit(layout, nodes, at(420, 420))?.id).toBe("child");
  expect(mapHit(layout, nodes, at(800, 800))?.id).toBe("group");
});

test("taking a tidy back keeps what was written since", () => {
  const { canvas } = testCanvas(...modules);
  const nodes = [0, 1, 2].map((index) => canvas.addNode("text", { x: index * 500, y: index * 90 })!);
  canvas.state.selected = new Set(nodes.map((node) => node.id));
  const group = canvas.createGroupFromSelection()!;
  canvas.tidyGroup(group.id, "vertical");
  // One shared x shows that the tidy did move the cards, so the check after taking it back means
  // something.
  expect(new Set(nodes.map((node) => canvas.nodeById(node.id)!.x)).size).toBe(1);
  canvas.nodeById(nodes[0].id)!.text = "新写的";
  inner(canvas).confirmTidy(false);
  expect(nodes.map((node) => canvas.nodeById(node.id)!.x)).toEqual([0, 500, 1000]);
  expect(canvas.nodeById(nodes[0].id)!.text).toBe("新写的");
});

test.each([
  ["", "group", 1],
  ["a planner's ", "planned", 2],
])("%sgroup that is grouped anew with a loose card", (_, kind, groups) => {
  const { canvas } = testCanvas(...modules);
  const [a, b, c] = [0, 400, 1200].map((x) => canvas.addNode("text", { x, y: 0 })!);
  canvas.state.selected = new Set([a.id, b.id]);
  const old = canvas.createGroupFromSelection()!;
  old.label = "片场";
  if (kind === "planned") old.replicate = { total: 9 } as CanvasNode["replicate"];
  const film = canvas.addNode("video", { x: 2400, y: 0 })!;
  canvas.connectNodes(old.id, film.id);
  // The old group is selected together with its own two children and the loose card.
  canvas.state.selected = new Set([a, b, c, old].map(({ id }) => id));
  const group = canvas.createGroupFromSelection()!;
  expect(canvas.groupChildren(group.id)).toHaveLength(3);
  // A plain group gives way to the new one, which takes over its label and its edge to the film. A
  // planner's group stays beside it with its edge, and the new group starts unnamed.
  expect(canvas.state.nodes.filter(canvas.isGroup)).toHaveLength(groups);
  expect(group.label).toBe(groups === 1 ? "片场" : "");
  expect(canvas.state.edges).toMatchObject([{ from: groups === 1 ? group.id : old.id, to: film.id }]);
});

test("a copy of a running node neither runs nor can be resumed", () => {
  const { canvas } = testCanvas(...modules);
  const node = canvas.addNode("video", {
    x: 0,
    y: 0,
    status: "generating",
    remoteTaskId: "task-1",
    mcpMutationKey: "k",
  })!;
  // Nothing is selected explicitly: this counts on addNode leaving the new node selected.
  canvas.duplicateSelected();
  const copy = canvas.state.nodes.find((one) => one.id !== node.id)!;
  expect(copy.status).toBe("empty");
  expect([copy.remoteTaskId, copy.mcpMutationKey]).toEqual([undefined, undefined]);
  expect(canvas.nodeById(node.id)!.remoteTaskId).toBe("task-1");
});
