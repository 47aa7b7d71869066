import type { Canvas } from "../core/canvas";
import { holdsEditor } from "../core/node-element";
import type { CanvasNode, CanvasState } from "../core/types";
import { whenStill } from "./stillness";

/** So much of the view's size around it stays ready. */
export const NEAR = 0.6;

const NOTHING = { left: 0, top: 0, right: 0, bottom: 0 };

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

/**
 * Spares the browser the nodes that cannot be seen. They stay in the page, with their scroll places and playing clips.
 * Each change costs a moving view a frame, so it is made when the view comes to rest or reaches what is not ready.
 */
export function installCulling(canvas: Canvas) {
  const { state } = canvas;
  let requested = false;
  const rest = whenStill(request);
  /** What is ready, in the world. */
  let ready = NOTHING;

  function seenWorld(margin: number) {
    const { width, height } = canvas.viewportBox();
    const { zoom, panX, panY } = state;
    return {
      left: (-panX - width * margin) / zoom,
      top: (-panY - height * margin) / zoom,
      right: (width * (1 + margin) - panX) / zoom,
      bottom: (height * (1 + margin) - panY) / zoom,
    };
  }

  function cull() {
    requested = false;
    const view = canvas.viewportBox();
    ready = NOTHING;
    // Behind the drawing of the far view nothing is laid out anyway.
    if (canvas.element("canvasViewport").classList.contains("is-far")) return;
    // On a page that is not shown nothing is seen. Else the browser would lay out every node when it is.
    const isShown = view.width > 0;
    if (isShown) ready = seenWorld(NEAR);
    for (const node of state.nodes) {
      const out = !isShown || distanceFromView(node, state, view) > NEAR;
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
  canvas.hooks.viewMoved.add(() => {
    const { left, top, right, bottom } = seenWorld(0);
    const isReady = left >= ready.left && top >= ready.top && right <= ready.right && bottom <= ready.bottom;
    rest.moved();
    if (ready === NOTHING) cull();
    else if (!isReady) request();
  });
  // At once: what was never laid out need not be.
  canvas.hooks.nodesDrawn.add(cull);
}
