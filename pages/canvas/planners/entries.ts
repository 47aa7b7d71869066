import { html } from "../../html";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { ToolbarTool } from "../toolbar/tools";

/* How the user reaches a planner: a film's tool, and the buttons of what it has laid. */

export interface PlanningTool {
  tool: Pick<ToolbarTool, "id" | "label" | "desc" | "icon" | "place" | "order">;
  hint: string;
  /** Listening and looking are paid for before there is a plan to confirm, so the tool says so first. */
  price: string;
  /** What the tool has laid for this film already; it is only shown again. */
  groupOf(source: CanvasNode): CanvasNode | undefined;
  start(source: CanvasNode): unknown;
}

export const planningTool = (
  canvas: Canvas,
  { tool, hint, price, groupOf, start }: PlanningTool,
): ToolbarTool => ({
  ...tool,
  on: "film",
  panel: {
    body: () => html`<p class="tool-hint">${hint}</p>`,
    send: { label: "开始分析" },
  },
  skipsPanel: (source) => groupOf(source) !== undefined,
  price: () => price,
  send(source) {
    canvas.closeImageToolPanel();
    return start(source);
  },
});

/** Buttons `<prefix>-<action>` whose value is the id of the node that they act on. */
export function addActions<Node extends CanvasNode>(
  canvas: Canvas,
  prefix: string,
  isMeant: (node: CanvasNode) => node is Node,
  actions: Record<string, (node: Node) => unknown>,
) {
  for (const [action, run] of Object.entries(actions)) {
    canvas.controls.add({
      on: "click",
      attribute: `${prefix}-${action}`,
      stop: true,
      run({ value }) {
        const node = canvas.nodeById(value);
        if (node && isMeant(node)) void run(node);
      },
    });
  }
}
