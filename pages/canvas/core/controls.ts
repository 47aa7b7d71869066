import type { Canvas } from "./canvas";
import type { CanvasNode } from "./types";

export interface ControlUse {
  /** The attribute's value: a node's or member's id, or an action. */
  value: string;
  element: HTMLElement;
  /** The node in whose element the control stands, else the one that the value names. */
  node: CanvasNode | undefined;
  event: Event;
}

/** Something in a node's card that reacts to the user: found by its data attribute, owned by one module. */
export interface Control {
  on: "click" | "input" | "change";
  /** For example "data-retry-node". */
  attribute: string;
  /** No outer handler hears of the event, and its default is cancelled. */
  stop?: boolean;
  run(use: ControlUse): void;
}

export interface Controls {
  /** Earlier ones are asked first; the first whose attribute is found serves the event. */
  add(...controls: Control[]): void;
  serve(event: Event): boolean;
}

export function createControls(canvas: () => Canvas): Controls {
  const controls: Control[] = [];
  return {
    add: (...more) => void controls.push(...more),
    serve(event) {
      const target = event.target instanceof Element ? event.target : null;
      for (const control of controls) {
        if (control.on !== event.type) continue;
        const element = target?.closest<HTMLElement>(`[${control.attribute}]`);
        if (!element) continue;
        const value = element.getAttribute(control.attribute) ?? "";
        const holder = element.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId;
        const node = canvas().nodeById(holder) ?? canvas().nodeById(value);
        if (control.stop) {
          event.preventDefault();
          event.stopPropagation();
        }
        control.run({ value, element, node, event });
        return true;
      }
      return false;
    },
  };
}
