/*
 * Registers the label kind, a headless card that shows the node's title as a lane, a strip or a
 * sticker.
 */
import { html, icon } from "../../html";
import { knownIcon } from "../../markup";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";

export function installLabelNodes(canvas: Canvas) {
  canvas.kinds.add({
    type: "label",
    title: "标签",
    width: 140,
    height: 40,
    word: "演示",
    icon: "tag",
    headless: true,
    unconnectable: true,
    isMark: true,
    body(node: CanvasNode) {
      const title = node.title;
      // The first match wins: a node with a lane mark and a stripKey is drawn as a lane.
      if (node.splitLane || node.plevikLane) return html`<div class="node-lane">${title}</div>`;
      if (node.stripKey) return html`<div class="node-strip">${title}</div>`;
      return html`<div class="node-sticker">${icon(knownIcon(node.sticker, "tag"))}<span>${title}</span></div>`;
    },
  });
}
