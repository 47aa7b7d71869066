import type { CanvasNode } from "./types";

/** `Object.assign` for a node: that one would take any name, and a misspelt field would be saved. */
export const setFields = <Node extends Partial<CanvasNode>>(
  node: Node,
  ...fields: Partial<CanvasNode>[]
): Node => Object.assign(node, ...fields);
