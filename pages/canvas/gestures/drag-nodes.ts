import { unionBox } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { GUIDE_THRESHOLD } from "../core/constants";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { distance, type Gesture, PANE_CLICK_DISTANCE } from "./gesture";
import { findAlignment } from "./guides";

/** What moves along: a group takes its children with it. */
function draggedWith(canvas: Canvas, ids: Iterable<string>): Set<string> {
  const all = new Set(ids);
  for (const id of [...all]) {
    if (canvas.isGroup(canvas.nodeById(id))) for (const child of canvas.groupChildren(id)) all.add(child.id);
  }
  return all;
}

/** Moved nodes are shown where they are now, with the frames around them; nothing is redrawn. */
function paintMoved(canvas: Canvas, ids: Set<string>) {
  canvas.syncGroupsOf(ids);
  const touched = new Set(ids);
  for (const id of ids) touched.add(canvas.nodeById(id)?.parentId ?? "");
  for (const id of touched) {
    const node = canvas.nodeById(id);
    if (node) canvas.paintNodeGeometry(node);
  }
  canvas.renderEdges(touched);
  canvas.hooks.viewMoved.run();
}

/** Drags the selection; the document is redrawn only when it is let go. */
export function beginNodeDrag(canvas: Canvas, event: PointerEvent, clickedId: string) {
  const { state, page } = canvas;
  const keepSelection = !event.shiftKey && state.selected.has(clickedId);
  if (!keepSelection) canvas.selectNode(clickedId, event.shiftKey);
  canvas.renderGuides([]);

  const ids = draggedWith(canvas, state.selected);
  const dragged = [...ids].map(canvas.nodeById).filter((node): node is CanvasNode => !!node);
  if (dragged.length === 0) return;
  const originals = dragged.map(({ id, x, y }) => ({ id, x, y }));
  const box = unionBox(dragged);
  const press = { x: event.clientX, y: event.clientY };
  const snapshot = canvas.takeSnapshot();
  const frames = dragged.map((node) => node.parentId ?? "");
  // Nobody would see what a hidden node attracts to.
  const others = canvas.visibleNodes().filter((node) => !ids.has(node.id) && !canvas.isGroup(node));
  const single = dragged.length === 1 && !canvas.isGroup(dragged[0]) ? dragged[0] : null;
  let moved = false;

  /** The offset, corrected to meet the edges of other nodes. */
  function snapped(dx: number, dy: number) {
    if (!state.snap) return { dx, dy };
    const shifted = {
      left: box.left + dx,
      right: box.right + dx,
      centerX: box.centerX + dx,
      top: box.top + dy,
      bottom: box.bottom + dy,
      centerY: box.centerY + dy,
    };
    const alignment = findAlignment(shifted, others, GUIDE_THRESHOLD / state.zoom);
    canvas.renderGuides(alignment?.guides ?? [], alignment ? [...alignment.alignedIds, ...ids] : []);
    return { dx: dx + (alignment?.dx ?? 0), dy: dy + (alignment?.dy ?? 0) };
  }

  /** Whether the node that lies there takes the dragged one for itself, which then goes back to its place. */
  function takenBy(target: CanvasNode | null, node: CanvasNode): boolean {
    if (!target) return false;
    const { x, y } = node;
    const [home] = originals;
    setFields(node, { x: home.x, y: home.y });
    canvas.syncGroupsOf(ids);
    if (canvas.hooks.connect.ask(node, target)) return true;
    setFields(node, { x, y });
    canvas.syncGroupsOf(ids);
    return false;
  }

  const gesture: Gesture = {
    pointerId: event.pointerId,
    move(now) {
      if (!moved && distance(now, press) < PANE_CLICK_DISTANCE) return;
      if (!moved) {
        canvas.gesture.capture(now.pointerId);
        if (!keepSelection && !event.shiftKey) page.unpressed.add(state.selected);
      }
      moved = true;
      const { dx, dy } = snapped((now.clientX - press.x) / state.zoom, (now.clientY - press.y) / state.zoom);
      for (const original of originals) {
        const node = canvas.nodeById(original.id);
        if (!node) continue;
        node.x = original.x + dx;
        node.y = original.y + dy;
      }
      paintMoved(canvas, ids);
      canvas.setDropTargetGroup(
        single ? canvas.groupAtClient(now.clientX, now.clientY, single.parentId)?.id : null,
      );
    },
    end(now, cancelled) {
      canvas.renderGuides([]);
      canvas.setDropTargetGroup(null);
      if (!moved) {
        if (keepSelection && !cancelled) canvas.selectNode(clickedId);
        return;
      }
      // Deleted under the hand, or another project is shown by now.
      if (!originals.some(({ id }) => canvas.nodeById(id))) return;
      const dropped = canvas.nodeById(single?.id);
      if (dropped && !cancelled) {
        const point = canvas.toWorld(now.clientX, now.clientY);
        if (takenBy(canvas.hitNode(point, dropped.id), dropped)) return;
      }
      const joined =
        dropped && !cancelled ? canvas.applyDropIntoGroup(dropped, now.clientX, now.clientY) : null;
      const nodes = [...ids, ...frames, joined?.id ?? ""];
      canvas.pushHistory(snapshot, { nodes, fields: ["x", "y", "parentId"] });
      canvas.renderAll();
      canvas.hooks.changed.run(state);
      if (joined) canvas.toast(`已加入「${canvas.groupLabel(joined)}」`);
    },
  };
  // Captured only once it moves, so that a click still reaches what was pressed.
  canvas.gesture.begin(gesture, { capture: false });
}
