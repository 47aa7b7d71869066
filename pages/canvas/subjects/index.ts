/*
 * Registers subjects as a kind of node and ties them to the rest of the canvas: drawing, fitted
 * height, copying and removal of members. Prompts name members by id, so a copy, which gets new
 * ids, and a removal both have to rewrite the markers in prompts. The methods added to the canvas
 * let other modules reach subjects without importing them, and `subjectModules` lists the
 * installers that take the canvas.
 */
import { renameReferences } from "../../../common/models/prompt-text";
import { renameMarkers } from "../../../common/prompts/prompt-tokens";
import { type Canvas, extend } from "../core/canvas";
import { NODE_HEADING } from "../core/constants";
import { fitHeights } from "../core/fit-height";
import type { CanvasNode } from "../core/types";
import { installSubjectActions } from "./actions";
import { installAssetPicker } from "./asset-picker";
import { subjectEditorMarkup } from "./card";
import type { SubjectMember } from "./fields";
import {
  addSubjectMembers,
  ensureSubjectNode,
  type NewMember,
  removeSubjectMember,
  type SubjectNode,
  subjectMemberId,
} from "./members";
import { installReplacementSlots } from "./replacement";
import { slotMarkup } from "./slots";

declare module "../core/canvas" {
  interface Canvas {
    ensureSubjectNode(node: unknown): SubjectNode;
    /** `isSeen`: whoever adds them looks for them in the section that is shown. */
    addSubjectMembers(node: CanvasNode, items: NewMember[], isSeen?: boolean): SubjectMember[];
    removeSubjectMember(node: CanvasNode, memberId: string): boolean;
  }
}

const HEIGHT = { min: 190, max: 640, margin: 2 };

/** Collections of pictures that the canvas treats as one thing: a character, a place, a product. */
function installSubjectNodes(canvas: Canvas) {
  // Slots share the type `subject` but have their own markup, take no fitted height and keep their
  // member ids when copied.
  const isSlot = (node: CanvasNode) => !!(node.splitSlot || node.plevikSlot);

  canvas.kinds.add({
    type: "subject",
    title: "主体",
    width: 420,
    height: 260,
    word: "演示",
    icon: "layers",
    byAgents: true,
    resizable: true,
    prepare: ensureSubjectNode,
    body: (node) => (isSlot(node) ? slotMarkup(canvas, node) : subjectEditorMarkup(canvas, node)),
  });
  fitHeights(canvas, {
    type: "subject",
    field: "subjectFitKey",
    // Five members in 3 columns give `5:3`. `pushes` compares the number before the colon, so
    // `6:3` pushes and `5:4` does not. Slots have no key.
    key: (node) => (isSlot(node) ? undefined : `${node.members?.length ?? 0}:${node.subjectColumns || 3}`),
    content: ".subject",
    // It has more pictures.
    pushes: (before, now) => Number.parseInt(now, 10) > Number.parseInt(before, 10),
    // Margin and heading are added before the limits apply, so 190 and 640 bound the whole node.
    height: (content) => Math.min(HEIGHT.max, Math.max(HEIGHT.min, content + HEIGHT.margin + NODE_HEADING)),
  });
  // The import button names what is selected.
  canvas.hooks.selected.add(() => {
    for (const node of canvas.state.nodes) if (node.type === "subject") canvas.renderNode(node);
  });

  // By their ids prompts name them: the copy's are others.
  canvas.hooks.copied.add((copies) => {
    const made = [...copies.values()];
    // Shared by all copies of one batch. It must be complete before any prompt is rewritten,
    // because a prompt may name a member of a subject that comes later in the list.
    const ids = new Map<string, string>();
    for (const copy of made.filter((node) => node.type === "subject" && !isSlot(node))) {
      copy.members = copy.members?.map((member) => {
        ids.set(member.id, subjectMemberId());
        return { ...member, id: ids.get(member.id)! };
      });
      for (const mark of ["coverId", "activeMemberId", "historyMemberId"] as const)
        if (copy[mark]) copy[mark] = ids.get(copy[mark]) ?? copy[mark];
    }
    // An id outside the batch stays as it is, so the copied prompt goes on naming the original
    // member.
    const renamed = (id: string) => ids.get(id) ?? id;
    for (const copy of ids.size > 0 ? made : []) {
      if (copy.prompt) copy.prompt = renameMarkers(copy.prompt, renamed);
      renameReferences(copy, renamed);
    }
  });

  extend(canvas, {
    ensureSubjectNode,
    addSubjectMembers,
    removeSubjectMember(subject, memberId) {
      // The name means the imported function here, not this method, so there is no recursion.
      if (!removeSubjectMember(subject, memberId)) return false;
      // Prompts that named the picture mean who is on it.
      const [heir] = subject.members ?? [];
      // When the last member goes there is no heir, and the prompts keep their markers.
      for (const node of heir ? canvas.state.nodes : [])
        if (node.prompt) node.prompt = renameMarkers(node.prompt, (id) => (id === memberId ? heir.id : id));
      return true;
    },
  });
  installSubjectActions(canvas);
}

export const subjectModules: ((canvas: Canvas) => void)[] = [
  installAssetPicker,
  installReplacementSlots,
  installSubjectNodes,
];
