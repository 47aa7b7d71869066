/*
 * Lists the buttons that stand on a node's toolbar beside the tools, each with the media it
 * applies to and what a press does. The work is handed on to the canvas, with the node as
 * argument. Order in the list is kept from the panorama's views to making a picture or film anew.
 */
import { isRunning } from "../../../common/records/node-status";
import type { IconName } from "../../markup";
import type { Canvas } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import type { Medium } from "./chosen";

export interface ToolbarAction {
  id: string;
  label: string;
  icon: IconName;
  /** On whose toolbar it stands. */
  on: Medium[];
  /** Its sign alone would not tell. */
  isNamed?: boolean;
  /** It stands in the menu. */
  isHidden?: boolean;
  /**
   * Left out by the actions that set no condition of their own.
   */
  isReady?(node: CanvasNode): boolean;
  run(node: CanvasNode): unknown;
}

/** What the toolbar offers beside the tools. */
export function toolbarActions(canvas: Canvas): ToolbarAction[] {
  const PICTURES: Medium[] = ["image", "panorama"];

  // Only an explicit false switches the preview off; a node that says nothing about it counts as
  // live.
  const isLive = (node: CanvasNode) => node.panoramaPreview !== false && !isRunning(node);
  const views = (id: string, label: string, icon: IconName): ToolbarAction => ({
    id,
    label,
    icon,
    on: ["panorama"],
    isReady: isLive,
    isNamed: true,
    // The id doubles as the name of the panorama action, so renaming one changes what is run.
    run: (node) => canvas.runPanoramaAction(node, id),
  });

  function cite(node: CanvasNode) {
    // Nodes without a title are cited under a general name, used as both title and name.
    const title = node.title || "画布图片";
    canvas.ui.addChatMention({ id: node.id, title, name: title, src: node.src, kind: "image" });
    canvas.ui.openChatPane();
    canvas.element("chatInput").focus();
  }

  /** The button that was pressed would keep the keyboard, and what is typed then be lost. */
  function makeAnew(node: CanvasNode) {
    canvas.openGenerationFor(node);
    canvas.focusPromptEditor();
  }

  // An id is unique only within a medium: "download" and "regenerate" each occur twice, for
  // pictures and for films. Look an action up by both.
  return [
    views("capture", "截图", "camera"),
    views("capture4", "4 视角", "grid"),
    views("capture12", "12 视角", "layout"),
    { id: "chat", label: "添加到对话", icon: "message", on: PICTURES, run: cite },
    { id: "download", label: "下载图片", icon: "download", on: PICTURES, run: canvas.exportMediaNode },
    {
      id: "preview",
      label: "全屏查看",
      icon: "maximize",
      on: ["image"],
      // Looked up on the canvas at the press, whereas exportMediaNode above is read as the list is
      // built and has to be installed by then.
      run: (node) => canvas.openImagePreview(node),
    },
    { id: "download", label: "下载到本地", icon: "download", on: ["film"], run: canvas.exportMediaNode },
    {
      id: "play",
      label: "全屏播放",
      icon: "maximize",
      on: ["film"],
      run: (node) => canvas.openVideoFullscreen(node),
    },
    { ...views("fullscreen", "全屏环视", "maximize"), isReady: undefined, isNamed: false },
    {
      id: "regenerate",
      label: "重新生成",
      icon: "sparkles",
      on: ["image"],
      isHidden: true,
      run: makeAnew,
    },
    {
      id: "regenerate",
      label: "重新生成这段视频",
      icon: "sparkles",
      on: ["film"],
      run: makeAnew,
    },
  ];
}
