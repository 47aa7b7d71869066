import type { CanvasNode } from "./types";

/** How far the header of a strip of pictures stands above the first. */
export const HEADER_RISE = 46;

/** The headers of strips by the first of their pictures in a list: there they go when the pictures are laid anew. */
export function stripHeaders(nodes: CanvasNode[]): Map<CanvasNode, CanvasNode> {
  const headers = new Map<CanvasNode, CanvasNode>();
  for (const header of nodes.filter(({ type, stripKey }) => type === "label" && stripKey)) {
    const first = nodes.find(({ type, stripKey }) => type === "image" && stripKey === header.stripKey);
    if (first) headers.set(first, header);
  }
  return headers;
}
