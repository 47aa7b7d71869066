import { type Canvas, extend } from "../core/canvas";

/** What happens between a press and its release. One exists at a time. */
export interface Gesture {
  pointerId: number;
  move(event: PointerEvent): void;
  /** The release; `cancelled` when the pointer was lost and nothing may be concluded from where it ended. */
  end(event: PointerEvent, cancelled: boolean): void;
}

declare module "../core/canvas" {
  interface Canvas {
    readonly gesture: {
      current: Gesture | null;
      begin(gesture: Gesture, options?: { capture?: boolean }): void;
      capture(pointerId: number): void;
      /** Ends what never saw its release. */
      abandon(): void;
    };
  }
}

/** Screen pixels below which a press and release is a click. */
export const PANE_CLICK_DISTANCE = 4;
export const DOUBLE_PRESS_MS = 450;

export const distance = (event: PointerEvent, from: { x: number; y: number }) =>
  Math.hypot(event.clientX - from.x, event.clientY - from.y);

export function installGestures(canvas: Canvas) {
  const viewport = canvas.element("canvasViewport");
  let current: Gesture | null = null;

  function capture(pointerId: number) {
    try {
      if (!viewport.hasPointerCapture(pointerId)) viewport.setPointerCapture(pointerId);
    } catch {
      // Made-up events have no pointer to capture; the gesture works without.
    }
  }

  function finish(event: PointerEvent, cancelled: boolean) {
    const gesture = current;
    if (!gesture || gesture.pointerId !== event.pointerId) return;
    current = null;
    gesture.end(event, cancelled);
    if (viewport.hasPointerCapture?.(event.pointerId)) viewport.releasePointerCapture(event.pointerId);
  }

  extend(canvas, {
    gesture: {
      get current() {
        return current;
      },
      begin(gesture, { capture: wanted = true } = {}) {
        current = gesture;
        if (wanted) capture(gesture.pointerId);
      },
      capture,
      abandon() {
        const gesture = current;
        current = null;
        gesture?.end(new PointerEvent("pointercancel", { pointerId: gesture.pointerId }), true);
      },
    },
  });

  // On the window: before it is captured, the pointer may already have reached a bar beside the canvas.
  window.addEventListener("pointermove", (event) => {
    if (current?.pointerId !== event.pointerId) return;
    // Released where nobody told the page.
    if (event.buttons === 0) finish(event, true);
    else current.move(event);
  });
  window.addEventListener("pointerup", (event) => finish(event, false));
  window.addEventListener("pointercancel", (event) => finish(event, true));
  viewport.addEventListener("lostpointercapture", (event) => finish(event, true));
}
