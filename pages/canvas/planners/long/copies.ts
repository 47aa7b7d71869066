/*
 * Makes copied nodes of a long film point to the copies of what they speak of. `renamePictures`
 * does so for one node by a map from old ids to new nodes, while the hook renames speakers and
 * clears what a copied shot must not take along. An id without a copy stays as it is.
 */
import { renameReferences } from "../../../../common/models/prompt-text";
import { renameMarkers } from "../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { isLongGroup, isLongShot } from "./group";
import { keepOrder, wouldDiffer } from "./run/storyboard";

/** A shot or a first frame speaks of other pictures and voices than before. A copy of a picture is called after its node. */
export function renamePictures(node: CanvasNode, nodes: Map<string | undefined, { id: string } | undefined>) {
  const renamed = (id: string) => {
    // Splits off the prefix so that the node's own id can be looked up: if `a` was copied as `b`,
    // `lf-frame-a` becomes `lf-frame-b`.
    const [, lead = "", nodeId] = /^(lf-(?:ref|frame)-)?(.*)$/.exec(id) ?? [];
    return lead + (nodes.get(nodeId)?.id ?? nodeId);
  };
  const retold = (text = "") => renameMarkers(text, renamed);
  node.prompt = retold(node.prompt);
  // A field that is missing stays missing here and below.
  node.madeFrom &&= node.madeFrom.map(renamed);
  node.longfilmWritten &&= retold(node.longfilmWritten);
  for (const moment of [node.longfilmFrame?.told, node.longfilmFrame?.drawn])
    if (moment) moment.text = retold(moment.text);
  if (!isLongShot(node)) return;
  for (const own of ["rawPrompt", "written", "readAs"] as const)
    node.longform[own] &&= retold(node.longform[own]);
  renameReferences(node, renamed);
}

/** A copied film finds its own pictures and voices. */
export function installLongCopies(canvas: Canvas) {
  canvas.hooks.copied.add((copies) => {
    const renamed = (id: string) => copies.get(id)?.id ?? id;
    for (const [id, node] of copies) {
      if (isLongGroup(node) && node.longform.called) {
        const names = Object.entries(node.longform.called);
        // Both the key and the value of each pair may hold markers.
        node.longform.called = Object.fromEntries(
          names.map((both) => both.map((name) => renameMarkers(name, renamed))),
        );
      }
      if (!isLongShot(node)) continue;
      node.longform.speaking = node.longform.speaking?.map((name) => renameMarkers(name, renamed));
      for (const own of ["hasPictures", "tailOf"] as const) delete node.longform[own];
      // Those whose cards were deleted have come along.
      node.longform.voices = node.longform.voices?.filter((voice) => !canvas.nodeById(voice));
      const original = canvas.nodeById(id);
      // The original may no longer be on the canvas; then there is nothing to compare the copy
      // with.
      if (original) keepOrder(canvas, node, original, wouldDiffer(canvas, original));
    }
  });
}
