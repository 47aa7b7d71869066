import type { Canvas } from "../core/canvas";
import type { CanvasNode, Reference } from "../core/types";

/* What a film or a picture was made from. Its inputs may change afterwards: what comes later is for the next one. */

/** The ids and addresses of what feeds it now; nothing for other nodes. */
function inputsOf(canvas: Canvas, node: CanvasNode): string[] | undefined {
  if (node.type !== "video" && node.type !== "image") return undefined;
  const inputs = [...canvas.connectedNodes(node), ...canvas.referenceImagesFor(node)];
  return [...new Set(inputs.flatMap(({ id = "", src = "" }) => [id, src]))].filter(Boolean);
}

/** For as long as its result is on its way. */
export function noteSent(canvas: Canvas, node: CanvasNode) {
  node.sentWith = inputsOf(canvas, node);
}

/** Of the result that lands now. */
export const madeFrom = (canvas: Canvas, node: CanvasNode): Partial<CanvasNode> => ({
  madeFrom: node.sentWith ?? inputsOf(canvas, node),
  sentWith: undefined,
  sentPrompt: undefined,
});

export const isMadeFrom = ({ madeFrom = [] }: CanvasNode, { id = "", src = "" }: Partial<Reference>) =>
  madeFrom.includes(id) || madeFrom.includes(src);

export function installMadeFrom(canvas: Canvas) {
  canvas.hooks.taskTaken.add((node) => noteSent(canvas, node));
}
