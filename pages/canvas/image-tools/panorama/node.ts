/*
 * Registers the panorama node kind and draws its card. The body depends on the node's state: a
 * failure, a view to look into, a flat picture, or a button that asks for generation. The markup
 * carries data attributes instead of handlers; the viewer and the looking code find surface,
 * readout and switches by them.
 */
import { html, icon } from "../../../html";
import type { IconName } from "../../../markup";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";

/** A picture all around its viewer: looked into, or shown flat. */
export function installPanoramaNodes(canvas: Canvas) {
  function control(node: CanvasNode, action: string, label: string, iconName: IconName) {
    return html`<button type="button" data-panorama-action="${action}" data-panorama-id="${node.id}" aria-label="${label}" title="${label}">${icon(iconName)}</button>`;
  }

  /** What changes while one looks around is not in here: the surface must stay. */
  function live(node: CanvasNode) {
    const id = node.id;
    const press = (action: string, label: string, iconName: IconName) =>
      control(node, action, label, iconName);
    // The canvas must stay a direct child of the stage, because the viewer reaches the switches
    // through its parentElement. The readout is empty and the guides are hidden until the viewer's
    // dress sets them from the node.
    return html`<div class="node-body panorama" data-panorama-stage="${id}"><canvas data-panorama-node="${id}" role="img" tabindex="0" aria-label="全景预览，拖动环视，滚轮缩放"></canvas><div class="panorama-guides" data-pano-guides="${id}" hidden></div><div class="panorama-exit">${press("exit", "退出全景预览", "power")}</div><div class="panorama-dock"><div>${press("autorotate", "自动旋转", "rotate-3d")}</div><div>${press("zoom-out", "缩小", "minus")}<output data-pano-fov="${id}"></output>${press("zoom-in", "放大", "plus")}<i></i>${press("reset", "重置视角", "undo")}${press("fullscreen", "进入全屏模式", "maximize")}</div><div>${press("guides", "构图参考线", "grid")}</div></div></div>`;
  }

  function still(node: CanvasNode) {
    const picture = canvas.mediaAddress(node.src);
    const title = node.title || "全景图";
    return html`<button type="button" class="node-body node-media panorama-still" data-panorama-action="preview" data-panorama-id="${node.id}"><img src="${picture}" alt="${title}" draggable="false" decoding="async" /><span>${icon("panorama")}进入全景预览</span></button>`;
  }

  function failure(node: CanvasNode) {
    const reason = node.error || "接口返回了错误，可重试";
    // The hook may answer with buttons of its own; the retry button stands in when it returns null
    // or undefined.
    const actions =
      canvas.hooks.errorActions.ask(node) ??
      html`<button type="button" class="button small" data-retry-node="${node.id}">重试</button>`;
    return html`<div class="node-body node-error" role="alert">${icon("help")}<strong>全景生成失败</strong><p title="${reason}">${reason}</p><div>${actions}</div></div>`;
  }

  canvas.kinds.add({
    type: "panorama",
    title: "全景图",
    width: 420,
    height: 236,
    word: "演示",
    icon: "panorama",
    handleLabel: "连接一张图片作为全景素材",
    ownFailures: true,
    body(node) {
      // An error comes first, even when the node has a src. The preview is on unless
      // panoramaPreview is exactly false, so a node without that field opens live.
      if (node.status === "error") return failure(node);
      if (node.src) return node.panoramaPreview === false ? still(node) : live(node);
      return html`<button type="button" class="node-body node-placeholder" data-panorama-action="generate" data-panorama-id="${node.id}"><strong>720</strong>点击生成 720° 全景图</button>`;
    },
  });
}
