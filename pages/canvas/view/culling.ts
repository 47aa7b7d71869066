import type { Canvas } from "../core/canvas";
import { holdsEditor } from "../core/node-element";

/** So much of the view's size around it stays ready. */
const MARGIN = 0.6;

/** Spares the browser the nodes that cannot be seen. They stay in the page, with their scroll places and playing clips. */
export function installCulling(canvas: Canvas) {
  const { state } = canvas;
  let requested = false;

  function cull() {
    requested = false;
    const { width, height } = canvas.viewportBox();
    if (!width) return;
    const left = (-state.panX - width * MARGIN) / state.zoom;
    const top = (-state.panY - height * MARGIN) / state.zoom;
    const right = (width * (1 + MARGIN) - state.panX) / state.zoom;
    const bottom = (height * (1 + MARGIN) - state.panY) / state.zoom;
    for (const node of state.nodes) {
      const out =
        node.x > right || node.x + node.width < left || node.y > bottom || node.y + node.height < top;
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
