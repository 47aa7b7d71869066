import type { Canvas } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { makerOf } from "./landing";
import { normalizePanoramaImage } from "./panorama";

/** A node may work for another: its result moves there, and the node itself steps back. */
export function handoffDerivedResult(canvas: Canvas, node: CanvasNode) {
  const target = canvas.nodeById(node.derivedFor);
  if (!target || (target.type !== "panorama" && target.type !== "image")) return;
  canvas.inStep(undefined, () => setFields(target, { status: "ready", error: "" }));
  canvas.landResult(target, () => canvas.putMedium(target, { src: node.src }, makerOf(target, node.src)));
  node.hidden = true;
  if (target.type !== "panorama") return;
  target.panoramaNormalized = false;
  // Whoever writes in another node's card must not lose it.
  if (!canvas.handsOn()) {
    canvas.state.selected = new Set([target.id]);
    canvas.page.unpressed.add(canvas.state.selected);
  }
  void normalizeTarget(canvas, target.id, node.src ?? "", canvas.ownerProject());
}

/** Replaces the panorama's picture by the seamless one, unless it shows another by then. */
async function normalizeTarget(canvas: Canvas, targetId: string, src: string, project: string) {
  const address = await normalizePanoramaImage(canvas, src).catch(() => null);
  if (!address) return;
  await canvas
    .landIn(project, "generation", () => {
      const target = canvas.nodeById(targetId);
      if (target?.src !== src) return;
      const shown = { src: address, panoramaNormalized: true };
      canvas.aboutMedium(target, () => canvas.putMedium(target, shown, makerOf(target, address)));
    })
    .catch((error) => console.error("[panorama]", error));
}
