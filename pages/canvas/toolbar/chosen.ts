import { isRunning } from "../../../common/records/node-status";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";

export type Medium = "image" | "panorama" | "film";

declare module "../core/canvas" {
  interface Canvas {
    /** The finished picture or film whose tools are at hand: the only selected node, if it shows one. */
    selectedMedium(): CanvasNode | undefined;
    /** Whose tools a node has. */
    mediumOf(node: CanvasNode): Medium | undefined;
    /** Why a tool cannot be opened on a node; empty when it can. */
    toolRefusal(node: CanvasNode, toolId: string): string;
  }
}

export function installChosenPicture(canvas: Canvas) {
  const { state } = canvas;
  const area = canvas.element("canvasArea");
  const pictureArea = { width: 0, height: 0, topRoom: 8, dockTop: 0 };

  function mediumOf(node: CanvasNode): Medium | undefined {
    if (!node.src) return undefined;
    if (node.type === "panorama") return "panorama";
    if (node.type !== "image" && node.type !== "video") return undefined;
    return canvas.isVideoSource(node) ? "film" : "image";
  }

  function toolRefusal(node: CanvasNode, toolId: string): string {
    const tool = canvas.toolbarTools.get(toolId);
    if (!tool) return "未知工具";
    if (node.type === "panorama" && !tool.panorama) return "全景节点只支持查看、截图与基础编辑";
    if (tool.plugin) return tool.plugin.missing() || (mediumOf(node) === "image" ? "" : "需要一张可读的图片");
    if (isRunning(node)) return "当前节点正在生成";
    const isFilm = mediumOf(node) === "film";
    if (tool.on === "film") {
      if (!isFilm) return "需要一段可读的视频";
      return canvas.hooks.work.ask(node) ? "这条视频还有任务在跑，等它结束再点" : "";
    }
    return mediumOf(node) && !isFilm ? "" : "需要一张可读的图片";
  }

  extend(canvas, {
    mediumOf,
    selectedMedium() {
      const [id] = state.selected;
      const node = state.selected.size === 1 ? canvas.nodeById(id) : undefined;
      return node && mediumOf(node) ? node : undefined;
    },
    toolRefusal,
  });
  extend(inner(canvas), {
    pictureArea,
    screenFrame: ({ x, y, width, height }) => ({
      left: x * state.zoom + state.panX,
      top: y * state.zoom + state.panY,
      width: width * state.zoom,
      height: height * state.zoom,
    }),
  });
  // Measured when it changes: to ask at every step of a pan would make the page lay everything out each time.
  new ResizeObserver(() => {
    const { offsetTop, offsetHeight } = area.querySelector<HTMLElement>(".canvas-topbar")!;
    const { offsetTop: dockTop } = area.querySelector<HTMLElement>(".canvas-dock")!;
    const { clientWidth: width, clientHeight: height } = area;
    Object.assign(pictureArea, { width, height, topRoom: offsetTop + offsetHeight + 8, dockTop });
    canvas.hooks.viewMoved.run();
    canvas.renderImageToolbar();
  }).observe(area);
}
