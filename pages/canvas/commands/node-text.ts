import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import { followTyping } from "../core/typing";

export function installNodeText(canvas: Canvas) {
  const { state, controls, hooks } = canvas;
  followTyping(canvas, {
    attribute: "data-node-text",
    field: "text",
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
      // An earlier result stays to be seen; the failed task may still bring a newer one.
      setFields(node, {
        status: node.src ? "ready" : "empty",
        progress: node.src ? 100 : 0,
        recoveryId: "",
        lateTaskId: node.type === "audio" ? node.remotePollUrl : node.remoteTaskId,
        lateOver: node.src ?? "",
        remoteTaskId: "",
        remotePollUrl: "",
      });
      delete node.error;
      state.selected = new Set([node.id]);
      state.generationClosedFor = null;
      state.generationOpenedFor = node.id;
      canvas.renderAll();
      hooks.changed.run(state);
    },
  });
}
