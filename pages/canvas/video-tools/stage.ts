import { previewAddress } from "../../../common/previews";
import { html, type Markup } from "../../html";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { shapeOf } from "../toolbar/place";

/** The film in a tool's panel, as it would become. */
export function filmStage(
  canvas: Canvas,
  node: CanvasNode,
  { shape = shapeOf(node), style = "", over }: { shape?: number; style?: string; over?: Markup },
) {
  const src = canvas.mediaAddress(node.src);
  // All that there is to see of a film that the browser cannot play.
  const still = canvas.mediaAddress(previewAddress(node.src ?? "", 512));
  return html`<div class="film-stage"><div class="film-frame" style="--shape:${shape.toFixed(4)}"><video src="${src}" poster="${still}" style="${style}" muted playsinline preload="auto"></video>${over}</div></div>`;
}

/** The panel shows the picture at which the film stands on the canvas. */
export function showSameMoment(canvas: Canvas, { id }: CanvasNode) {
  const panel = canvas.element("imageToolPanel").querySelector("video");
  const film = canvas.nodeElement(id)?.querySelector("video");
  if (panel && film) panel.currentTime = film.currentTime || 0;
}
