/*
 * Registers the panorama kind, which shows its picture flat in the card, or an icon while it has
 * no src.
 */
import { escapeHtml, icon } from "../../markup";
import type { Canvas } from "../core/canvas";

/** A picture all around its viewer. */
export function installPanoramaNodes(canvas: Canvas) {
  canvas.kinds.add({
    type: "panorama",
    title: "全景图",
    width: 420,
    height: 236,
    word: "演示",
    icon: "panorama",
    body(node) {
      if (!node.src) return `<div class="node-body node-placeholder">${icon("panorama")}</div>`;
      // This body is a plain string, so address and title must be escaped before they enter the
      // attributes.
      const picture = escapeHtml(canvas.mediaAddress(node.src));
      const title = escapeHtml(node.title);
      return `<div class="node-body node-media"><img src="${picture}" alt="${title}" draggable="false" decoding="async" /></div>`;
    },
  });
}
