import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { removeNodes } from "./laying";

/** Beside its group stands an empty card for the finished film. It goes with the group, unless the user has put it to use. */
export function installMasters(canvas: Canvas) {
  const { hooks, state } = canvas;
  function isLeftBehind({ plevikMaster, longformMaster, src, prompt, status }: CanvasNode) {
    const groupId = (plevikMaster ?? longformMaster)?.groupId;
    return groupId && !canvas.nodeById(groupId) && !src && !prompt && status === "empty";
  }
  hooks.changed.add(() => {
    const left = state.nodes.filter(isLeftBehind);
    if (left.length === 0) return;
    removeNodes(canvas, left);
    canvas.renderAll();
  });
}
