/*
 * Registers the plugin kind, a headless card that shows a plug icon above the node's title.
 */
import { html, icon } from "../../html";
import type { Canvas } from "../core/canvas";

/** The card of a panel plugin. */
export function installPluginNodes(canvas: Canvas) {
  canvas.kinds.add({
    type: "plugin",
    title: "面板插件",
    width: 320,
    height: 200,
    word: "面板插件",
    icon: "plug",
    headless: true,
    body: ({ title }) =>
      html`<div class="node-body node-placeholder">${icon("plug")}<strong>${title}</strong></div>`,
  });
}
