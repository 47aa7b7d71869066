import type { Canvas } from "../core/canvas";
import type { Snapshot } from "../core/types";

/** Typing in the cards: the record follows every letter, and one edit is one undo step. */
export function installNodeText(canvas: Canvas) {
  const { state, controls, hooks } = canvas;
  let before: { id: string; text: string; snapshot: Snapshot } | null = null;

  canvas.element("canvasNodes").addEventListener("focusin", (event) => {
    const id = (event.target as HTMLElement).dataset?.nodeText;
    const node = canvas.nodeById(id);
    before = node ? { id: node.id, text: node.text, snapshot: canvas.takeSnapshot() } : null;
  });

  controls.add(
    {
      on: "input",
      attribute: "data-node-text",
      run({ value, element }) {
        const node = canvas.nodeById(value);
        if (node) node.text = (element as HTMLTextAreaElement).value;
      },
    },
    {
      on: "change",
      attribute: "data-node-text",
      run({ value }) {
        const node = canvas.nodeById(value);
        if (!node || !before || before.id !== value || before.text === node.text) return;
        canvas.pushHistory(before.snapshot, [value]);
        before = { id: value, text: node.text, snapshot: canvas.takeSnapshot() };
        hooks.changed.run(state);
      },
    },
    {
      on: "click",
      attribute: "data-retry-node",
      stop: true,
      run({ node }) {
        if (!node) return;
        canvas.pushHistory();
        Object.assign(node, { status: "empty", progress: 0 });
        delete node.error;
        state.selected = new Set([node.id]);
        state.generationClosedFor = null;
        canvas.renderAll();
        hooks.changed.run(state);
      },
    },
  );
}
