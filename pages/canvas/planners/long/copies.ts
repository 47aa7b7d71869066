import { renameReferences } from "../../../../common/models/prompt-text";
import { renameMarkers } from "../../../../common/prompts/prompt-tokens";
import type { Canvas } from "../../core/canvas";
import { isLongShot } from "./group";

/** A shot may have a copy of a picture's node, which is called after it. */
export const renamedBy = (nodes: Map<string | undefined, { id: string } | undefined>) => (id: string) => {
  const [, lead = "", nodeId] = /^(lf-(?:ref|frame)-)?(.*)$/.exec(id) ?? [];
  return lead + (nodes.get(nodeId)?.id ?? nodeId);
};

/** The shots and first frames of a copied film speak of their own group's pictures and voices. */
export function installLongCopies(canvas: Canvas) {
  canvas.hooks.copied.add((copies) => {
    const renamed = renamedBy(copies);
    const retold = (text: string) => renameMarkers(text, renamed);

    const made = [...copies.values()];
    for (const frame of made) if (frame.longfilmFrame) frame.prompt = retold(frame.prompt ?? "");
    for (const shot of made.filter(isLongShot)) {
      shot.prompt = retold(shot.prompt ?? "");
      for (const own of ["rawPrompt", "written"] as const) shot.longform[own] &&= retold(shot.longform[own]);
      renameReferences(shot, renamed);
      for (const own of ["hasPictures", "tailOf", "voices"] as const) delete shot.longform[own];
    }
  });
}
