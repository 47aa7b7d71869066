import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";

/**
 * Something on the card that reacts to the user. The card is redrawn all the time, so no element has a listener of its
 * own: a control is found by its id or data attribute, and its node is the one that the card shows at that moment.
 */
export interface CardControl {
  on: "click" | "input" | "change";
  /** A selector such as `[data-generation-action="close"]` or `#pickQuality`. */
  control: string;
  run(node: CanvasNode, element: HTMLElement, event: Event): unknown;
}

declare module "../../core/canvas" {
  interface Canvas {
    /** Earlier ones are asked first; the first that is found serves the event. */
    readonly cardControls: CardControl[];
  }
}

/** A button of the card with a word for what it does. */
export const onAction = (action: string, run: CardControl["run"]): CardControl => ({
  on: "click",
  control: `[data-generation-action="${action}"]`,
  run,
});

export function installCardControls(canvas: Canvas) {
  const card = canvas.element("generationOverlay");
  const cardControls: CardControl[] = [];

  for (const type of ["click", "input", "change"] as const) {
    card.addEventListener(type, (event) => {
      const node = canvas.nodeById(canvas.overlayNodeId);
      const target = event.target instanceof Element ? event.target : null;
      if (!node || !target) return;
      for (const { on, control, run } of cardControls) {
        const element = on === type ? target.closest<HTMLElement>(control) : null;
        if (!element || !card.contains(element)) continue;
        run(node, element, event);
        return;
      }
    });
  }
  extend(canvas, { cardControls });
}
