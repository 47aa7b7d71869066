import { at } from "../../common/values";
import type { CanvasApi } from "../canvas/api";
import type { Workshop } from "./workshop";

/** Other screens to which the workshop hands things; a program may have been built without some. */

export const recreation = () => at(window.canvasDemo, "plevik") as { start(nodeId: string): unknown } | undefined;

export const browserPane = () =>
  at(window, "kelvoBrowserPane") as { open(): Promise<unknown>; setSubnav(view: "publish"): unknown } | undefined;

/** Shows the canvas with a new node; nothing, and the user told so, when it did not take one. */
export function placeOnCanvas({ shell, warn }: Workshop, ...node: Parameters<CanvasApi["addNode"]>) {
  shell.navigate("canvas");
  const placed = window.canvasDemo?.addNode(...node);
  if (!placed) warn("没能添加到画布，请重试");
  return placed;
}
