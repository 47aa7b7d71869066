/*
 * Resizes a node by one of its handles, from the press to the undo step. The box is calculated by
 * a pure function from the geometry at the press and the pointer's total offset in world units, so
 * rounding does not build up from move to move. Each move writes the new box, refits and repaints
 * the parent group, and redraws the edges; history and the change hook wait for the release. A
 * press that never moves far enough records nothing.
 */
import type { Canvas } from "../core/canvas";
import { RESIZE_MAX, RESIZE_MIN } from "../core/constants";
import { setFields } from "../core/set-fields";
import type { CanvasNode, Point } from "../core/types";

const CURSORS: Record<string, string> = {
  n: "ns-resize",
  s: "ns-resize",
  e: "ew-resize",
  w: "ew-resize",
  ne: "nesw-resize",
  sw: "nesw-resize",
};
const clamp = (value: number, low: number, high: number) => Math.round(Math.min(high, Math.max(low, value)));

/** The box after its edges were moved; the opposite edges stay where they are. */
export function resizedBox(
  origin: { x: number; y: number; width: number; height: number },
  direction: string,
  by: Point,
) {
  // A forward edge adds the offset and a backward edge subtracts it; an axis that the direction
  // does not name keeps its size.
  const grow = (forward: string, backward: string, size: number, offset: number) =>
    direction.includes(forward) ? size + offset : direction.includes(backward) ? size - offset : size;
  const width = clamp(grow("e", "w", origin.width, by.x), RESIZE_MIN.width, RESIZE_MAX.width);
  const height = clamp(grow("s", "n", origin.height, by.y), RESIZE_MIN.height, RESIZE_MAX.height);
  // Position follows from the limited size, not from the pointer; otherwise a left or top edge
  // pulled past the minimum would push the whole box along.
  return {
    x: direction.includes("w") ? Math.round(origin.x + origin.width - width) : origin.x,
    y: direction.includes("n") ? Math.round(origin.y + origin.height - height) : origin.y,
    width,
    height,
  };
}

export function beginNodeResize(canvas: Canvas, handle: HTMLElement, event: PointerEvent) {
  const node = canvas.nodeById(handle.dataset.resizeId);
  const direction = handle.dataset.resizeDir ?? "";
  // The vertical letter has to come first: "nw" passes, "wn" does not.
  if (!node || !canvas.kinds.get(node.type).resizable || !/^[ns]?[ew]?$/.test(direction)) return;
  // `begin` merely replaces the current gesture, so a running one must be ended before the
  // snapshot is taken.
  canvas.gesture.abandon();
  canvas.closeMenus();
  const wasSelected = canvas.state.selected.has(node.id);
  if (!wasSelected) canvas.selectNode(node.id);
  canvas.element("canvasViewport").focus({ preventScroll: true });

  const { id } = node;
  const { x, y, width, height } = node;
  const start = canvas.toWorld(event.clientX, event.clientY);
  const snapshot = canvas.takeSnapshot();
  const root = document.documentElement;
  let moved = false;
  canvas.nodeElement(id)?.classList.add("is-resizing");
  // "nw" and "se" are not in the table and get the fallback.
  root.style.cursor = CURSORS[direction] ?? "nwse-resize";

  function apply(target: CanvasNode, by: Point) {
    setFields(target, resizedBox({ x, y, width, height }, direction, by));
    canvas.paintNodeGeometry(target);
    // The frame depends on its children's boxes, so it is refitted after the child has its new
    // size.
    const group = canvas.nodeById(target.parentId);
    if (group) {
      canvas.syncGroupBounds(group);
      canvas.paintNodeGeometry(group);
    }
    const badge = canvas.nodeElement(id)?.querySelector("[data-resize-badge]");
    if (badge) badge.textContent = `${target.width} × ${target.height}`;
    canvas.renderEdges();
    canvas.hooks.viewMoved.run();
  }

  canvas.gesture.begin({
    pointerId: event.pointerId,
    move(now) {
      const point = canvas.toWorld(now.clientX, now.clientY);
      const by = { x: point.x - start.x, y: point.y - start.y };
      // Offsets below one world unit on both axes are ignored until the first real move; after
      // that, even a return to the start is applied.
      if (!moved && Math.abs(by.x) < 1 && Math.abs(by.y) < 1) return;
      if (!moved && !wasSelected) canvas.page.unpressed.add(canvas.state.selected);
      moved = true;
      // Looked up anew on each move, as the node may have gone during the drag.
      const target = canvas.nodeById(id);
      if (target) apply(target, by);
    },
    // A cancelled gesture ends the same way: the size reached so far stays and can be undone.
    end() {
      canvas.nodeElement(id)?.classList.remove("is-resizing");
      root.style.cursor = "";
      const resized = canvas.nodeById(id);
      if (!moved || !resized) return;
      // The parent belongs to the undo step because its frame was refitted too.
      const nodes = [id, resized.parentId ?? ""];
      canvas.pushHistory(snapshot, { nodes, fields: ["x", "y", "width", "height"] });
      canvas.renderAll();
      canvas.hooks.changed.run(canvas.state);
    },
  });
}
