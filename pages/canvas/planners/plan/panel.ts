/*
 * Shows a plan in a dialog and lets the user change it until it is confirmed. A change goes into
 * the draft in place; `keep` then remembers it under project, title and film, and `draw` patches
 * new markup into the body. The next opening puts what was remembered onto a freshly computed
 * draft, and a build that succeeds removes it. The listeners sit on the body, which is patched but
 * not replaced, so they are connected once.
 */
import {
  type ChangedDraft,
  changeReplicateShotCount,
  type DraftPlan,
  FIXED_CUTS,
  planAsComputed,
  resumeDraft,
  setReplicateCut,
  setShotLine,
} from "../../../../common/planning/plan-draft";
import { clamp } from "../../../../common/values";
import { escapedByHand } from "../../../html";
import { patch } from "../../../patch";
import { onPress } from "../../../shell/dialog-parts";
import { type Canvas, innerPart } from "../../core/canvas";
import { mayInterrupt } from "../dialog";
import type { PlanFlow } from "./flow";
import { type PanelView, planPanelMarkup } from "./markup";

/** Plans that were changed and have not become a group, by project, panel and film. */
const part = innerPart<{ changed?: Map<string, ChangedDraft & { choices?: object }> }>();

/**
 * No storyboard is laid without the user's say: the plan is shown, changed and confirmed here. It opens only in the
 * project where it was asked for and over no other dialog; answers whether it did.
 */
export function openPlanPanel<Plan extends DraftPlan>(
  canvas: Canvas,
  project: string,
  flow: PlanFlow<Plan>,
): boolean {
  const { ui } = canvas;
  const { draft } = flow;
  const dialog = mayInterrupt(canvas, project)
    ? canvas.openProjectDialog(`${ui.modalTitle(flow.title, flow.icon)}<div id="replicatePlanBody"></div>`, {
        wide: true,
      })
    : undefined;
  const tellWhere = () =>
    canvas.toast(`「${flow.title}」的计划已经准备好：回到那条视频再点一次就能打开，不会重复扣费`);
  if (!dialog) {
    tellWhere();
    return false;
  }
  canvas.whenDialogIsLeft(tellWhere);
  const changed = (part(canvas).changed ??= new Map());
  const key = [project, flow.title, flow.film].join("\n");
  const left = changed.get(key);
  // Taken before `resumeDraft` changes the draft, so that the computed plan can still be told from
  // the user's changes at the next start.
  const computed = planAsComputed(draft);
  const typed = new Set(left?.typed);
  if (left) {
    resumeDraft(draft, left);
    // Written into the flow's own object, so that its controls and its build see the earlier
    // choices.
    Object.assign(flow.choices ?? {}, left.choices);
  }
  const body = dialog.querySelector<HTMLElement>("#replicatePlanBody")!;
  const view: PanelView = { unfolded: new Set() };
  const draw = (draggedCut?: number) =>
    patch(body, escapedByHand(planPanelMarkup(flow, { ...view, draggedCut })), { keepsTyping: true });
  // Stores the objects themselves, not copies, so later changes to the draft show up in the entry.
  // A plan that was merely opened gets no entry.
  const keep = () => changed.set(key, { draft, computed, typed, choices: flow.choices });
  function change(draggedCut?: number) {
    keep();
    draw(draggedCut);
  }

  function startReplicateCutDrag(index: number) {
    // Measured once, when the drag starts. With a track 200 px wide from x = 100 and a total of 16
    // s, a pointer at 150 means 4 s; beyond the edges it is held to 0 or 16.
    const { left, width } = body.querySelector(".plan-track")!.getBoundingClientRect();
    // Aborting its signal removes all three window listeners at once. They are on the window so
    // that the drag goes on when the pointer leaves the track.
    const drag = new AbortController();
    const move = ({ clientX }: PointerEvent) => {
      const time = clamp((clientX - left) / width, 0, 1) * draft.plan.total;
      if (width > 0 && setReplicateCut(draft, index, time)) change(index);
    };
    const end = () => {
      drag.abort();
      body.classList.remove("is-dragging");
    };
    body.classList.add("is-dragging");
    window.addEventListener("pointermove", move, drag);
    window.addEventListener("pointerup", end, drag);
    window.addEventListener("pointercancel", end, drag);
  }

  // A refusal comes before the closing, so the user can still mend the plan. The entry goes only
  // when the build answers true; after a failure the changed plan is there again.
  async function confirmReplicatePlan() {
    const dialogues = draft.plan.shots.map(({ text }) => text.trim());
    const refusal = flow.refusal?.(dialogues);
    if (refusal) return canvas.toast(refusal, "alert");
    ui.closeModal();
    if (await flow.build({ plan: draft.plan, dialogues })) changed.delete(key);
  }

  body.addEventListener("pointerdown", (event) => {
    const cut = (event.target as HTMLElement).dataset.planCut;
    // The index is text here, so "0" counts as a cut and does not end the handler.
    if (!cut || event.button !== 0) return;
    event.preventDefault();
    if (draft.multiShot) canvas.toast(FIXED_CUTS, "alert");
    else startReplicateCutDrag(Number(cut));
  });
  body.addEventListener("input", (event) => {
    const { dataset, value } = event.target as HTMLTextAreaElement;
    keep();
    const shot = draft.plan.shots[Number(dataset.planPrompt ?? dataset.planLine)];
    // The old words leave the set before the new ones enter it, so it holds what stands in the
    // boxes now. An emptied box adds nothing.
    if (shot) typed.delete((dataset.planPrompt ? shot.prompt : shot.text) ?? "");
    if (shot && value.trim()) typed.add(value);
    if (dataset.planPrompt) shot.prompt = value;
    // A description changes no figure, so nothing is drawn anew; a line changes the pace and is.
    if (!dataset.planLine) return;
    setShotLine(draft, Number(dataset.planLine), value);
    draw();
  });
  // Toggle events do not bubble, so the body hears them in the capture phase.
  body.addEventListener(
    "toggle",
    (event) => {
      const { dataset, open } = event.target as HTMLDetailsElement;
      if (dataset.planFold) view.unfolded[open ? "add" : "delete"](Number(dataset.planFold));
    },
    true,
  );
  onPress(body, "data-plan-count", (delta, button) => {
    // A line box that has the keyboard is not drawn anew, and the lines are about to move.
    button.focus();
    const refusal = changeReplicateShotCount(draft, Number(delta));
    if (refusal) canvas.toast(refusal, "alert");
    else keep();
    draw();
  });
  onPress(body, "data-plan-confirm", confirmReplicatePlan);

  for (const [at, { text }] of draft.plan.shots.entries()) setShotLine(draft, at, text);
  draw();
  // Comes after the first drawing, so that the flow finds its controls in the body.
  flow.listen?.(body, () => change());
  return true;
}
