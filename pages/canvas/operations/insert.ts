import { cutTo } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import type { AddNodeOptions } from "../core/model";
import type { ToolResult } from "../core/operations";
import type { CanvasNode } from "../core/types";

export interface InsertedMedia {
  kind?: string;
  src: string;
  title?: string;
  prompt?: string;
  width?: number;
  height?: number;
}

declare module "../core/canvas" {
  interface Canvas {
    /** Makes a node for a prompt and shows it above the middle of the canvas; an action of the add menu makes none. */
    createNodeFromPrompt(text: string, type?: string, options?: AddNodeOptions): CanvasNode | undefined;
  }
}

declare global {
  interface Window {
    /** Puts a picture or clip from a web page on the shown canvas, and answers at once. */
    kelvoCanvasInsertMedia?(media: InsertedMedia): ToolResult;
  }
}

/** Where a new node's lower edge stands, so that its generation card has room below. */
const PROMPT_NODE_BOTTOM = 0.34;

export function installInsertion(canvas: Canvas) {
  const { state, page } = canvas;

  function createNodeFromPrompt(text: string, type = "image", options: AddNodeOptions = {}) {
    state.selected = new Set();
    Object.assign(page, { pendingPosition: null, pendingConnection: null });
    const node = canvas.addNode(type, { prompt: text.trim(), ...options });
    if (!node) return undefined;
    canvas.ensureGeneration(node);
    const area = canvas.element("canvasArea").getBoundingClientRect();
    state.panX = Math.round(area.width / 2 - (node.x + node.width / 2) * state.zoom);
    state.panY = Math.round(area.height * PROMPT_NODE_BOTTOM - (node.y + node.height) * state.zoom);
    canvas.applyTransform();
    state.selected = new Set([node.id]);
    canvas.renderAll();
    return node;
  }

  extend(canvas, { createNodeFromPrompt });

  window.kelvoCanvasInsertMedia = ({ kind: given, src, title, prompt, width, height }) => {
    const kind = given === "video" ? "video" : "image";
    const hasSize = Number(width) > 0 && Number(height) > 0;
    const result = canvas.applyTool("canvas_write_node", {
      kind,
      title: cutTo(String(title || (kind === "video" ? "网页视频" : "网页素材")), 80),
      src: String(src ?? "").trim(),
      prompt: String(prompt ?? "").trim(),
      status: "ready",
      imported: true,
      ...(hasSize && { width, height }),
    }) as ToolResult;
    if (result.ok) canvas.scheduleProjectSave("browser-import");
    return result;
  };
}
