import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

/* What a film was made from. Its inputs may change afterwards: what comes later is for the next film. */

/** The ids and addresses of what feeds a film now; nothing for other nodes. */
function inputsOf(canvas: Canvas, node: CanvasNode): string[] | undefined {
  if (node.type !== "video") return undefined;
  const inputs = [...canvas.connectedNodes(node), ...canvas.referenceImagesFor(node)];
  return [...new Set(inputs.flatMap(({ id = "", src = "" }) => [id, src]))].filter(Boolean);
}

/** Of the film that lands now. */
export const madeFrom = (canvas: Canvas, node: CanvasNode): Partial<CanvasNode> => ({
  madeFrom: node.sentWith ?? inputsOf(canvas, node),
  sentWith: undefined,
});

export function installMadeFrom(canvas: Canvas) {
  const { hooks } = canvas;
  hooks.taskTaken.add((node) => {
    node.sentWith = inputsOf(canvas, node);
  });
  hooks.mediumLeaves.add((node) => {
    delete node.madeFrom;
  });
}
