import type { Canvas } from "./canvas";
import type { CanvasNode, Snapshot } from "./types";

/** A field in a card whose text or position belongs to the node's record. */
export interface TypedField {
  /** For example "data-node-text". */
  attribute: string;
  /** What the record holds; `value` is the attribute's. */
  read(node: CanvasNode, value: string): unknown;
  /** Runs at every letter, without a redraw: the field keeps its caret. */
  write(node: CanvasNode, value: string, typed: string): void;
}

/** The record follows every letter, and one edit is one undo step, which leads back to before the first letter. */
export function followTyping(canvas: Canvas, { attribute, read, write }: TypedField) {
  let before: { element: Element; held: unknown; snapshot: Snapshot } | null = null;

  const nodeOf = (element: Element) =>
    canvas.nodeById(element.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId);

  function remember(element: Element, node: CanvasNode) {
    const held = read(node, element.getAttribute(attribute) ?? "");
    before = { element, held, snapshot: canvas.takeSnapshot() };
  }

  // The keyboard goes back to the canvas, which ends the edit as a press elsewhere does.
  canvas.element("canvasNodes").addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.isComposing || !(event.target as Element).hasAttribute(attribute))
      return;
    event.preventDefault();
    event.stopPropagation();
    canvas.element("canvasViewport").focus({ preventScroll: true });
  });
  canvas.element("canvasNodes").addEventListener("focusin", (event) => {
    const element = event.target as Element;
    if (!element.hasAttribute(attribute)) return;
    const node = nodeOf(element);
    if (node) remember(element, node);
  });

  canvas.controls.add(
    {
      on: "input",
      attribute,
      run({ value, element, node }) {
        if (node) write(node, value, (element as HTMLInputElement).value);
      },
    },
    {
      on: "change",
      attribute,
      run({ value, element, node }) {
        if (!node || before?.element !== element || before.held === read(node, value)) return;
        canvas.pushHistory(before.snapshot, [node.id]);
        remember(element, node);
        canvas.hooks.changed.run(canvas.state);
      },
    },
  );
}
