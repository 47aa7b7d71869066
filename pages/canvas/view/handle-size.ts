import type { Canvas } from "../core/canvas";
import { whenStill } from "./stillness";

/** Below this scale a text is not written in but moved about. */
const SMALL_ZOOM = 0.5;

/**
 * Handles and the frame of the selection keep a size on the screen that a hand can hit and an eye can see. In steps of
 * two and when the view has come to rest, since each step restyles all nodes.
 */
export function installHandleSize(canvas: Canvas) {
  const world = canvas.element("canvasWorld");
  const viewport = canvas.element("canvasViewport");
  let shown = 1;
  const rest = whenStill(() => {
    // Nobody sees them there, and coming near would have to change them all back.
    if (viewport.classList.contains("is-far")) return;
    const { zoom } = canvas.state;
    viewport.classList.toggle("is-small", zoom < SMALL_ZOOM);
    const size = 2 ** Math.floor(0.3 - Math.log2(zoom));
    if (size === shown) return;
    shown = size;
    world.style.setProperty("--handle", String(size));
  });
  canvas.hooks.viewMoved.add(() => rest.moved());
}
