import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { followTyping } from "../core/typing";

/** Nobody waits on the card any more for the task that failed there; it may bring its result after all. */
export const giveUp = ({ type, src, remotePollUrl, remoteTaskId }: CanvasNode): Partial<CanvasNode> => ({
  lateTaskId: type === "audio" ? remotePollUrl : remoteTaskId,
  lateOver: src ?? "",
  remoteTaskId: "",
  remotePollUrl: "",
});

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
        ...giveUp(node),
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
