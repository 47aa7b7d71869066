import { shortHash } from "../../../common/planning/replicate/hashes";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

/* What a film was made from. Its inputs may change afterwards: what comes later is for the next film. */

/** The ids and addresses of what feeds a film now, and what its texts say; nothing for other nodes. */
function inputsOf(canvas: Canvas, node: CanvasNode): string[] | undefined {
  if (node.type !== "video") return undefined;
  const nodes = canvas.connectedNodes(node);
  const names = [...nodes, ...canvas.referenceImagesFor(node)].flatMap(({ id = "", src = "" }) => [id, src]);
  const texts = nodes.flatMap(({ type, text }) => (type === "text" ? shortHash(text ?? "") : []));
  return [...new Set([...names, ...texts])].filter(Boolean);
}

/** Whether the film that was ordered last is the one that would be ordered now. */
export const isAsOrdered = (canvas: Canvas, node: CanvasNode) =>
  !node.sentWith || String(node.sentWith) === String(inputsOf(canvas, node));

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
