import { escapedByHand } from "../../../html";
import type { IconName } from "../../../markup";
import { patch } from "../../../patch";
import { type Canvas, innerPart } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { groupWorkOf } from "../group-work";
import { showGroup } from "../laying";
import { isLongGroup, isMaking, type LongNode, longformGroupOf } from "./group";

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

export const REPLAN_BUSY = "这条片子正在处理中，等这一步做完再重新规划";

interface Replacing {
  node: CanvasNode;
  /** A re-plan takes the place of this one; copies of it are left alone. */
  replacesGroupId?: string;
  /** The words that are read out in it, where its node has others. */
  corrected?: string;
}

export function replacedGroup(canvas: Canvas, { replacesGroupId }: Replacing): LongNode | undefined {
  const group = canvas.nodeById(replacesGroupId);
  return isLongGroup(group) ? group : undefined;
}

/** Why a plan cannot be laid. The group that goes must not go while something in it is being made. */
export function replacementRefusal(canvas: Canvas, plan: Replacing, isLaid: string): string | undefined {
  if (!plan.replacesGroupId) return longformGroupOf(canvas, plan.node.id) && isLaid;
  const old = replacedGroup(canvas, plan);
  return old && (groupWorkOf(canvas, old) || isMaking(canvas, old)) ? REPLAN_BUSY : undefined;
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

/** What a plan is made for: the card's own wish, and the pictures and sounds that are wired into it. */
interface Wish {
  words: string;
  wired: string;
}

const part = innerPart<{ unseen?: Map<string, (wait: Wait) => boolean> }>();
const unseen = (canvas: Canvas) => (part(canvas).unseen ??= new Map());

/** What a node asks for, as its project stands now. A plan is of no use once that is something else. */
export function wishOf(canvas: Canvas, node: CanvasNode): Wish {
  const { prompt, context, ref, images } = canvas.longfilmSourceOf(node);
  const wired = [...images, ...canvas.referenceAudiosFor(node)].map(({ id, src }) => [id, src]);
  return {
    words: JSON.stringify([node.src, node.videoSeconds, prompt, context, ref?.src]),
    wired: JSON.stringify(wired),
  };
}
/** Each wish has a plan of its own: its user may come back to an earlier one. */
const keyOf = (project: string, { node, replacesGroupId, corrected }: Replacing, { words, wired }: Wish) =>
  JSON.stringify([project, node.id, replacesGroupId, corrected, words, wired]);

/** Whether a plan waits for the next start of its node. */
export type Wait = (isWaiting?: boolean) => void;

/**
 * A plan is paid for: when the user is elsewhere and `open` cannot show it, it waits for the node's next start. So it does
 * when `open` says so. `wish` is what it was planned for.
 */
export function offerPlan(
  canvas: Canvas,
  project: string,
  plan: Replacing,
  wish: Wish,
  open: (wait: Wait) => boolean,
) {
  const key = keyOf(project, plan, wish);
  const wait: Wait = (isWaiting = true) => {
    if (isWaiting) unseen(canvas).set(key, open);
    else unseen(canvas).delete(key);
  };
  if (open(wait)) canvas.whenDialogIsLeft(wait);
  else wait();
}

export function opensWaitingPlan(canvas: Canvas, plan: Replacing): boolean {
  const [project, wish] = [canvas.projectMark(), wishOf(canvas, plan.node)];
  const key = keyOf(project, plan, wish);
  const open = unseen(canvas).get(key);
  unseen(canvas).delete(key);
  if (open) offerPlan(canvas, project, plan, wish, open);
  return open !== undefined;
}
