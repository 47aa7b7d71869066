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
    key: (node) => (isSlot(node) ? undefined : `${node.members?.length ?? 0}:${node.subjectColumns || 3}`),
    content: ".subject",
    // It has more pictures.
    pushes: (before, now) => Number.parseInt(now, 10) > Number.parseInt(before, 10),
    height: (content) => Math.min(HEIGHT.max, Math.max(HEIGHT.min, content + HEIGHT.margin + NODE_HEADING)),
  });
  // The import button names what is selected.
  canvas.hooks.selected.add(() => {
    for (const node of canvas.state.nodes) if (node.type === "subject") canvas.renderNode(node);
  });

  extend(canvas, { ensureSubjectNode, addSubjectMembers, removeSubjectMember });
  installSubjectActions(canvas);
}

export const subjectModules: ((canvas: Canvas) => void)[] = [
  installAssetPicker,
  installReplacementSlots,
  installSubjectNodes,
];
