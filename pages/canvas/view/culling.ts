import type { Canvas } from "../core/canvas";
import { holdsEditor } from "../core/node-element";
import type { CanvasNode, CanvasState } from "../core/types";

/** So much of the view's size around it stays ready. */
export const NEAR = 0.6;

/** In sizes of the view; 0 for a node of which anything is seen. */
export function distanceFromView(
  node: CanvasNode,
  { zoom, panX, panY }: Pick<CanvasState, "zoom" | "panX" | "panY">,
  view: { width: number; height: number },
): number {
  const beyond = (start: number, length: number, size: number) =>
    Math.max(start - size, -start - length) / size;
  return Math.max(
    0,
    beyond(node.x * zoom + panX, node.width * zoom, view.width),
    beyond(node.y * zoom + panY, node.height * zoom, view.height),
  );
}

/** Spares the browser the nodes that cannot be seen. They stay in the page, with their scroll places and playing clips. */
export function installCulling(canvas: Canvas) {
  const { state } = canvas;
  let requested = false;

  function cull() {
    requested = false;
    const view = canvas.viewportBox();
    if (!view.width) return;
    for (const node of state.nodes) {
      const out = distanceFromView(node, state, view) > NEAR;
      const element = canvas.nodeElement(node.id);
      if (!element || element.classList.contains("is-away") === out) continue;
      if (out && holdsEditor(element)) continue;
      element.classList.toggle("is-away", out);
    }
  }

  function request() {
    if (requested) return;
    requested = true;
    requestAnimationFrame(cull);
  }
  canvas.hooks.viewMoved.add(request);
  canvas.hooks.nodesDrawn.add(request);
}
