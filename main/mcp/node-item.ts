/*
 * Shortens one canvas node to a small record: long texts are cut, a table becomes a preview, and
 * fields that don't fit the node are left out.
 */
import type { NodeView } from "../../common/records/node-view";
import { asText, cutTo } from "../../common/values";

const MEDIA = new Set(["image", "video", "audio"]);

const cut = (value: unknown, length: number) => cutTo(asText(value), length);
const isFilled = (value: unknown): value is string => typeof value === "string" && value !== "";

/** A node as agents read it, whether it comes from the live canvas or from the saved project. */
export function nodeItem(node: NodeView) {
  const { id, type, title, label, status, prompt, text, src, hasSrc, columns, rows, rowCount } = node;
  // Either sign will do, since a node may bring hasSrc without its src; an empty src counts as no
  // media.
  const hasMedia = Boolean(hasSrc || src);
  // Kept whole because row_count falls back on its length: four rows without rowCount give 4,
  // though the preview shows three.
  const allRows: unknown[] = Array.isArray(rows) ? rows : [];
  return {
    node_id: asText(id),
    type: asText(type),
    title: cut(title || label, 80),
    status: asText(status) || (hasMedia ? "ready" : "empty"),
    ...(isFilled(prompt) && { prompt: cutTo(prompt, 400) }),
    ...(isFilled(text) && { text: cutTo(text, 240) }),
    ...(type === "table" && {
      columns: (Array.isArray(columns) ? columns : []).slice(0, 8).map((name) => cut(name, 60)),
      row_count: Number.isInteger(rowCount) ? rowCount : allRows.length,
      rows_preview: allRows
        .slice(0, 3)
        .map((row) => (Array.isArray(row) ? row.slice(0, 8).map((cell) => cut(cell, 40)) : [])),
    }),
    ...(MEDIA.has(type) && { has_asset: hasMedia }),
  };
}
