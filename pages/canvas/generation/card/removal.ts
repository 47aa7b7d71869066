/*
 * Takes a reference off a node when its remove button on the card or in the prompt is clicked.
 * What else must go depends on where it came from: a subject's member leaves the subject, a
 * connected node loses its edge, and one added by hand has neither. History is pushed before the
 * first change, so that one undo step covers the whole removal.
 */
import { dropReference } from "../../../../common/models/prompt-text";
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { cardOf } from "./inner";

const TOLD = {
  member: "已从主体移除这张素材",
  edge: "已移除素材，画布连线已断开",
  manual: "已移除素材",
};

export function installReferenceRemoval(canvas: Canvas) {
  const { state, hooks } = canvas;

  function disconnect(sourceId: string, targetId: string) {
    // Edges marked `lineage` stay, even between the same two nodes.
    state.edges = state.edges.filter(
      (edge) => edge.lineage || edge.from !== sourceId || edge.to !== targetId,
    );
  }

  // Answers false, with nothing changed, when no source is found; `removeManual` relies on that to
  // go on by index.
  function removeReferenceById(node: CanvasNode, refId: string | undefined): boolean {
    const origin = canvas.referenceSourceOf(node, refId);
    if (!origin) return false;
    canvas.pushHistory();
    const { kind, id, sourceId = "" } = origin;
    dropReference(node, id);
    if (kind === "member") {
      const subject = canvas.nodeById(sourceId)!;
      canvas.removeSubjectMember(subject, id);
      // The subject's other members still arrive over the same edge, so it is cut only when the
      // last one has gone.
      if (!canvas.scene.ensureSubjectNode(subject).members?.length) disconnect(sourceId, node.id);
    } else if (kind === "edge") disconnect(sourceId, node.id);

    canvas.renderAll();
    canvas.redrawCard(node);
    if (kind !== "manual") hooks.edgesChanged.run();
    hooks.changed.run(state);
    canvas.toast(TOLD[kind]);
    return true;
  }

  /** By its place in the list: references of old projects may have no id. */
  function removeManual(node: CanvasNode, index: number) {
    const reference = node.references[index];
    if (!reference || removeReferenceById(node, reference.id)) return;
    canvas.pushHistory();
    // Compared as an object, since an id may be missing.
    node.references = node.references.filter((one) => one !== reference);
    canvas.redrawCard(node);
    hooks.changed.run(state);
    canvas.toast(TOLD.manual);
  }

  canvas.cardControls.push(
    {
      on: "click",
      control: "[data-remove-connected]",
      // A member's own id goes before that of the connected node.
      run: (node, { dataset }) =>
        removeReferenceById(node, dataset.removeConnectedMember ?? dataset.removeConnected),
    },
    {
      on: "click",
      control: "[data-remove-reference]",
      run: (node, { dataset }) => removeManual(node, Number(dataset.removeReference)),
    },
    {
      on: "click",
      control: "[data-remove-prompt-token]",
      run: (node, { dataset }) => removeReferenceById(node, dataset.removePromptToken),
    },
  );
  extend(cardOf(canvas), { removeReferenceById });
}
