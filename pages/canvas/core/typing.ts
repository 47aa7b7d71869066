import type { Canvas } from "./canvas";
import type { CanvasNode } from "./types";

/** A field in a card whose text or position belongs to the node's record. */
export interface TypedField {
  /** For example "data-node-text". */
  attribute: string;
  /** Where the record keeps it. */
  field: keyof CanvasNode;
  /** Runs at every letter, without a redraw: the field keeps its caret. `value` is the attribute's. */
  write(node: CanvasNode, value: string, typed: string): void;
}

/** A browser has its own line ends, and takes a first empty line for the markup's. */
const asShown = (text: string) => text.replace(/\r\n?/g, "\n").replace(/^\n/, "");

/** The record follows every letter, and one edit is one undo step, which leads back to before the first letter. */
export function followTyping(canvas: Canvas, { attribute, field, write }: TypedField) {
  const fields = [field];

  /** A card is not drawn anew under the caret. With what stood there before, the next letter would undo another's change. */
  function showRecord() {
    const typed = document.activeElement as HTMLTextAreaElement | null;
    if (!typed?.hasAttribute(attribute)) return;
    const text = canvas.nodeById(typed.closest<HTMLElement>("[data-node-id]")?.dataset.nodeId)?.[field];
    if (typeof text !== "string" || asShown(text) === asShown(typed.value)) return;
    const { value: was, selectionStart, selectionEnd, selectionDirection } = typed;
    typed.value = text;
    const { value: now } = typed;
    // The caret stays between its words, also where those before it have changed.
    const placeOf = (at: number) =>
      !now.startsWith(was.slice(0, at)) && now.endsWith(was.slice(at)) ? now.length - was.length + at : at;
    typed.setSelectionRange(placeOf(selectionStart), placeOf(selectionEnd), selectionDirection);
  }
  canvas.hooks.nodesDrawn.add(showRecord);
  canvas.hooks.nodeDrawn.add(showRecord);

  // The keyboard goes back to the canvas, which ends the edit as a press elsewhere does.
  canvas.element("canvasNodes").addEventListener("keydown", (event) => {
    if (event.key !== "Escape" || event.isComposing || !(event.target as Element).hasAttribute(attribute))
      return;
    event.preventDefault();
    event.stopPropagation();
    canvas.element("canvasViewport").focus({ preventScroll: true });
  });

  canvas.controls.add(
    {
      on: "input",
      attribute,
      run({ value, element, node }) {
        if (!node) return;
        canvas.beginTyping(node, fields);
        write(node, value, (element as HTMLInputElement).value);
      },
    },
    {
      on: "change",
      attribute,
      run() {
        canvas.endTyping();
        canvas.hooks.changed.run(canvas.state);
      },
    },
  );
}
