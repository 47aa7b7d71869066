import { mediaKindOf } from "../../../common/records/media";
import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { madeFrom } from "./made-from";

const REVEAL_MS = 420;

/** The agent's tools begin their runs with this mark. */
export const AGENT_RUN = "agent-";

export const fileNameOf = (src = "") => src.slice(src.lastIndexOf("/") + 1).slice(-80);

/** Marks a file as the agent's, or takes the mark away when a run of the user's brings the next one. */
export function makerOf({ taskId, agentFile }: CanvasNode, src?: string): Partial<CanvasNode> {
  const isAgents = taskId?.startsWith(AGENT_RUN);
  return isAgents || agentFile ? { agentFile: isAgents ? fileNameOf(src) : "" } : {};
}

/** Whether a title is more than the kind's own word or the name of a file. */
export function saysSomething(canvas: Canvas, { type, title }: Pick<CanvasNode, "type" | "title">): boolean {
  return !!title && title !== canvas.kinds.get(type).title && !mediaKindOf(title);
}

/** Puts a new result on its node; the box follows once the media has been measured, and the picture fades in. */
export function showResult(canvas: Canvas, node: CanvasNode, result: Partial<CanvasNode>) {
  const { type, title } = node;
  const isNamed = saysSomething(canvas, node) && !saysSomething(canvas, { type, title: result.title ?? "" });
  canvas.landResult(node, () => {
    // That the run is over stays so, whatever is undone.
    canvas.inStep(undefined, () =>
      setFields(node, {
        status: "ready",
        progress: 100,
        error: "",
        resultDemo: false,
        resumed: false,
        resumePending: false,
        awaitingTask: false,
        lateTaskId: "",
      }),
    );
    const isAgents = node.taskId?.startsWith(AGENT_RUN);
    canvas.putMedium(node, result, makerOf(node, result.src), madeFrom(canvas, node), {
      status: "ready",
      // What a person, a planner or the agent calls a node is its place in the work; the file's name says nothing.
      ...(title && (isNamed || node.derivedKind || isAgents) && { title }),
    });
    if (node.type !== "audio") revealMedium(node);
  });
}

/** Another picture or film fades in. */
export function revealMedium(node: CanvasNode) {
  node.reveal = true;
  // A later redraw must not play it again.
  setTimeout(() => {
    node.reveal = false;
  }, REVEAL_MS);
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
