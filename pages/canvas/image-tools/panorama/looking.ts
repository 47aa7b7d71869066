/*
 * Lets the user look around in a panorama node by dragging, by wheel and by keys. The listeners
 * sit on the element that holds the nodes and find the panorama from the event's target. Each
 * input makes a new camera and passes it to applyPanoramaCamera, which stores and paints it. The
 * changed hook runs once at the end of a drag, but after each wheel or key step. The full view
 * shares the key table through looked.
 */
import type { Canvas } from "../../core/canvas";
import { distance, PANE_CLICK_DISTANCE } from "../../gestures/gesture";
import { dragged, type PanoramaCamera, panoramaCameraOf, widened } from "./camera";
import { inner } from "./inner";

/** Radians by pixel. */
const DRAG = 0.006;
/** Degrees by turn of the wheel. */
export const WHEEL = 4;
const KEY_STEP = 0.1;

/**
 * An arrow moves the view its own way: left is a drag by -0.1, which raises the yaw by 0.1. Plus
 * narrows the field of view and so magnifies.
 */
const KEYS: Record<string, (camera: PanoramaCamera) => PanoramaCamera> = {
  ArrowLeft: (camera) => dragged(camera, -KEY_STEP, 0),
  ArrowRight: (camera) => dragged(camera, KEY_STEP, 0),
  ArrowUp: (camera) => dragged(camera, 0, KEY_STEP),
  ArrowDown: (camera) => dragged(camera, 0, -KEY_STEP),
  "+": (camera) => widened(camera, -WHEEL),
  "=": (camera) => widened(camera, -WHEEL),
  "-": (camera) => widened(camera, WHEEL),
};

/** What a key makes of the camera; nothing for a key that means something else. */
export function looked(camera: PanoramaCamera, event: KeyboardEvent): PanoramaCamera | undefined {
  if (event.ctrlKey || event.metaKey || event.altKey || !Object.hasOwn(KEYS, event.key)) return undefined;
  return KEYS[event.key](camera);
}

/** Looking around in a node: its picture turns where every other node would move. */
export function installPanoramaLooking(canvas: Canvas) {
  const { state } = canvas;
  const host = canvas.element("canvasNodes");
  const viewport = canvas.element("canvasViewport");
  const saveSoon = () => canvas.hooks.changed.run(state);

  const lookedInto = (event: Event) => {
    const surface = (event.target as Element).closest<HTMLElement>("[data-panorama-node]");
    // A surface that shows an error is not looked into, so its events go on to other handlers.
    return surface?.dataset.panoramaError ? undefined : canvas.nodeById(surface?.dataset.panoramaNode);
  };

  host.addEventListener(
    "pointerdown",
    (event) => {
      const node = lookedInto(event);
      const pans = state.tool === "hand" || viewport.classList.contains("is-panning");
      if (!node || event.button !== 0 || pans) return;
      event.preventDefault();
      // The listener runs in the capture phase, so stopping here keeps the press from handlers
      // deeper in the tree.
      event.stopPropagation();
      viewport.focus({ preventScroll: true });
      canvas.closeMenus();
      const start = { ...panoramaCameraOf(node) };
      const press = { x: event.clientX, y: event.clientY };
      let turned = false;
      inner(canvas).panoramaHeld = { id: node.id };
      canvas.gesture.begin({
        pointerId: event.pointerId,
        move(now) {
          // Once the pointer has gone far enough, the press stays a turn even if it comes back to
          // where it began. A shorter one selects the node in end.
          turned ||= distance(now, press) >= PANE_CLICK_DISTANCE;
          const shown = canvas.nodeById(node.id);
          if (!shown || !turned) return;
          const right = (now.clientX - press.x) * DRAG;
          inner(canvas).applyPanoramaCamera(shown, dragged(start, right, (now.clientY - press.y) * DRAG));
        },
        end(_, cancelled) {
          inner(canvas).panoramaHeld = null;
          if (turned) saveSoon();
          else if (!cancelled) canvas.selectNode(node.id, event.shiftKey);
        },
      });
    },
    true,
  );

  host.addEventListener(
    "wheel",
    (event) => {
      const node = lookedInto(event);
      if (!node) return;
      event.preventDefault();
      event.stopPropagation();
      // The sign alone counts, so a large delta is also one step of 4 degrees: scrolling down
      // makes 90 into 94, and the clamp stops at 110.
      inner(canvas).applyPanoramaCamera(
        node,
        widened(panoramaCameraOf(node), Math.sign(event.deltaY) * WHEEL),
      );
      saveSoon();
    },
    { capture: true, passive: false },
  );

  host.addEventListener("keydown", (event) => {
    const node = lookedInto(event);
    const camera = node && looked(panoramaCameraOf(node), event);
    if (!camera) return;
    event.preventDefault();
    event.stopPropagation();
    inner(canvas).applyPanoramaCamera(node, camera);
    saveSoon();
  });
}
