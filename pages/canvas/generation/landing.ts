import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";

const REVEAL_MS = 420;

/** The agent's tools begin their runs with this mark. */
export const AGENT_RUN = "agent-";

/** Puts a new result on its node; the box follows once the media has been measured, and the picture fades in. */
export function showResult(canvas: Canvas, node: CanvasNode, result: Partial<CanvasNode>) {
  const { title } = node;
  setFields(node, {
    ...result,
    // What the agent or a picture tool calls a result is its place in the work; the file's name says nothing.
    ...(title && (node.derivedKind || node.taskId?.startsWith(AGENT_RUN)) && { title }),
    status: "ready",
    progress: 100,
    error: "",
    resultDemo: false,
    resumed: false,
    resumePending: false,
    awaitingTask: false,
  });
  canvas.keepResult(node);
  canvas.hooks.resultLanded.run(node);
  if (node.type !== "audio") showAnew(canvas, node);
}

/** A node has another picture or film. */
export function showAnew(canvas: Canvas, node: CanvasNode) {
  remeasure(canvas, node);
  node.reveal = true;
  // A later redraw must not play it again.
  setTimeout(() => {
    node.reveal = false;
  }, REVEAL_MS);
}

export function remeasure(canvas: Canvas, node: CanvasNode) {
  delete node.mediaWidth;
  delete node.mediaHeight;
  canvas.syncMediaNodeDimensions(node);
}

/** Segments of a film keep their place in front of the file's name. */
export function videoResultTitle(node: CanvasNode, fileName = ""): string {
  const file = fileName.trim();
  const place = node.longform
    ? `第 ${(Number(node.longform.index) || 0) + 1} 段`
    : node.plevikShot
      ? `段 ${Number(node.plevikShot.shot) || 1}`
      : "";
  if (place && file) return `${place} · ${file}`;
  return file || node.title || place;
}
