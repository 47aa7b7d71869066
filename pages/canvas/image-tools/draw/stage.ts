import { html, type Markup } from "../../../html";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { shapeOf } from "../../toolbar/place";

/** The picture as large as the panel allows, with `over` laid exactly on it. */
export function stageMarkup(
  canvas: Canvas,
  node: CanvasNode,
  alt: string,
  over?: Markup | Markup[],
  attributes?: Markup,
) {
  const address = canvas.mediaAddress(node.src);
  return html`<div class="draw-stage" style="--shape:${shapeOf(node)}" ${attributes}><img src="${address}" alt="${alt}" draggable="false" />${over}</div>`;
}

/** Makes a surface as fine as it is shown, and empties it; nothing while it has no size. */
export function freshSurface(surface: HTMLCanvasElement | null) {
  const context = surface?.clientWidth ? surface.getContext("2d") : null;
  if (!surface || !context) return undefined;
  const fineness = Math.max(1, devicePixelRatio || 1);
  const width = Math.round(surface.clientWidth * fineness);
  const height = Math.round(surface.clientHeight * fineness);
  if (surface.width !== width || surface.height !== height) Object.assign(surface, { width, height });
  else context.clearRect(0, 0, width, height);
  return { context, width, height };
}
