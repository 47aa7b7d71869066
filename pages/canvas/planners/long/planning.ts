import { escapedByHand } from "../../../html";
import type { IconName } from "../../../markup";
import { patch } from "../../../patch";
import { type Canvas, innerPart } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { showGroup } from "../laying";
import { longformGroupOf } from "./group";

/* What all plannings of long videos share. */

/** A node has one long video. Answers whether it has it already, which the user has then been shown. */
export function showsExistingGroup(canvas: Canvas, { id }: CanvasNode, what: string): boolean {
  const group = longformGroupOf(canvas, id);
  if (!group) return false;
  canvas.closeGenerationPanel();
  showGroup(canvas, group);
  canvas.toast(`这条片子已经展开过${what}，直接改段或重跑就行`);
  return true;
}

/** A wide dialog whose body is drawn from a draft, and follows it. */
export function openDraftDialog(
  canvas: Canvas,
  title: string,
  icon: IconName,
  id: string,
  markup: () => string,
) {
  const dialog = canvas.openProjectDialog(
    `${canvas.ui.modalTitle(title, icon)}<div id="${id}" class="long-form">${markup()}</div>`,
    { wide: true },
  );
  const body = dialog?.querySelector<HTMLElement>(`#${id}`);
  return body
    ? { body, redraw: () => patch(body, escapedByHand(markup()), { keepsTyping: true }) }
    : undefined;
}

const part = innerPart<{ unseen?: Map<string, { wish: string; open(): boolean }> }>();
const unseen = (canvas: Canvas) => (part(canvas).unseen ??= new Map());

/** A plan is of no use once the node asks for something else. */
const wishOf = ({ src, prompt, videoSeconds }: CanvasNode) => JSON.stringify([src, prompt, videoSeconds]);

/** A plan is paid for: when the user is elsewhere and `open` cannot show it, it waits for the node's next start. */
export function offerPlan(canvas: Canvas, project: string, node: CanvasNode, open: () => boolean) {
  const keep = () => unseen(canvas).set(`${project} ${node.id}`, { wish: wishOf(node), open });
  if (open()) canvas.whenDialogIsLeft(keep);
  else keep();
}

export function opensWaitingPlan(canvas: Canvas, node: CanvasNode): boolean {
  const key = `${canvas.projectMark()} ${node.id}`;
  const waiting = unseen(canvas).get(key);
  unseen(canvas).delete(key);
  if (waiting?.wish !== wishOf(node)) return false;
  offerPlan(canvas, canvas.projectMark(), node, waiting.open);
  return true;
}
