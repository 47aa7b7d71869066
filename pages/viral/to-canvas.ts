import type { AddNodeOptions } from "../canvas/core/model";
import type { Workshop } from "./workshop";

/** Shows the canvas with a new node on free room; nothing, and the user told so, when it did not take one. */
export function placeOnCanvas({ shell, warn }: Workshop, type: string, node: AddNodeOptions) {
  // A browser left open would lie over what the user is sent to see.
  if (window.kelvoBrowserPane?.isOpen()) window.kelvoBrowserPane.close();
  shell.navigate("canvas");
  const placed = window.canvasDemo?.addNode(type, { ...node, clear: true });
  if (!placed) warn("没能添加到画布，请重试");
  return placed;
}
