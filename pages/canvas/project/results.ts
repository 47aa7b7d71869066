/*
 * Answers what the shown project has to offer, as media for reuse and as items for delivery. Both
 * lists are worked out from canvas.state.nodes at each call, with mediaKind and isReady judging
 * the media nodes. The first goes through the nodes in their stored order and keeps one entry per
 * source. The second sorts them in reading order, turns each into an item and drops those without
 * content.
 */
import { inReadingOrder } from "../../../common/planning/reading-order";
import type { DeliveryItem } from "../../../common/records/folders";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";

type MediaKind = "image" | "video" | "audio";

declare module "../core/canvas" {
  interface Canvas {
    /** The shown project's finished pictures, films and sounds, each source once. */
    projectAssets(): { id: string; title: string; src: string; kind: MediaKind }[];
    /** What of the shown project can be delivered, as it is read: the files are numbered in this order. */
    getExportableNodes(): DeliveryItem[];
  }
}

/**
 * A missing status counts as ready. A node with status "error" is left out even when it still has
 * a source.
 */
const isReady = (node: CanvasNode) =>
  Boolean(node.src || node.resolvedMediaUrl) && (!node.status || node.status === "ready");

/** What a node shows; an image node may hold a moving still. */
function mediaKind(canvas: Canvas, node: CanvasNode): MediaKind | undefined {
  if (node.type === "image") return canvas.isVideoSource(node) ? "video" : "image";
  return node.type === "video" || node.type === "audio" ? node.type : undefined;
}

function deliverable(canvas: Canvas, node: CanvasNode): DeliveryItem | undefined {
  const { id, title } = node;
  if (node.type === "table") {
    const { columns = [], rows = [] } = node;
    // Columns without rows are enough for a table to be delivered, and so are rows without
    // columns.
    if (columns.length + rows.length === 0) return undefined;
    return { id, kind: "table", type: "table", title: title || "表格", columns, rows };
  }
  if (node.type === "text") {
    if (!node.text?.trim()) return undefined;
    return { id, kind: "text", type: "text", title: title || "文稿", text: node.text };
  }
  const kind = mediaKind(canvas, node);
  if (!kind || !isReady(node)) return undefined;
  const { status = "ready", src = "", resolvedMediaUrl = "" } = node;
  return { id, kind, type: kind, title: title || kind, status, src, resolvedMediaUrl };
}

export function installResults(canvas: Canvas) {
  extend(canvas, {
    projectAssets() {
      const bySource = new Map<string, ReturnType<Canvas["projectAssets"]>[number]>();
      for (const node of canvas.state.nodes) {
        const kind = mediaKind(canvas, node);
        // A node with only a resolvedMediaUrl is ready but has no src to serve as key, so it is
        // skipped here, though deliverable accepts it. Of two nodes with one source, the first
        // gives the id and title.
        if (!kind || !node.src || !isReady(node) || bySource.has(node.src)) continue;
        bySource.set(node.src, { id: node.id, title: node.title || "未命名素材", src: node.src, kind });
      }
      return [...bySource.values()];
    },
    getExportableNodes: () =>
      inReadingOrder(canvas.state.nodes)
        .map((node) => deliverable(canvas, node))
        .filter((item) => item !== undefined),
  });
}
