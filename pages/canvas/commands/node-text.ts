import type { Canvas } from "../core/canvas";
import { followTyping } from "../core/typing";

export function installNodeText(canvas: Canvas) {
  const { state, controls, hooks } = canvas;
  followTyping(canvas, {
    attribute: "data-node-text",
    read: (node) => node.text,
    write(node, _, typed) {
      node.text = typed;
    },
  });

  controls.add({
    on: "click",
    attribute: "data-retry-node",
    stop: true,
    run({ node }) {
      if (!node) return;
      // With one step back a paid picture can be fetched again after all.
      canvas.pushHistory();
      Object.assign(node, { status: "empty", progress: 0, recoveryId: "" });
      delete node.error;
      state.selected = new Set([node.id]);
      state.generationClosedFor = null;
      canvas.renderAll();
      hooks.changed.run(state);
    },
  });
}
