import type { Canvas } from "./canvas";
import { makeWay } from "./room";
import type { CanvasNode } from "./types";

export interface FittingCards {
  type: string;
  /** The node's field that remembers for which content it was measured. */
  field: `${string}FitKey` & keyof CanvasNode;
  /** The content as far as it decides the height; nothing for a card that keeps its size. */
  key(node: CanvasNode): string | undefined;
  /** The element in the card that is as high as its content. */
  content: string;
  /** The node's height for a content of so many pixels. */
  height(content: number): number;
  /**
   * Whether what lies below moves on when the card has grown with another key. Not where it grows only for a while, or is
   * only looked at in another way: nothing comes back.
   */
  pushes?(before: string, now: string): boolean;
}

/** Less is not worth moving everything below for. */
const WORTH = 3;

/** Makes cards as high as their content, once for each change of it: a size that the user dragged stays. */
export function fitHeights(canvas: Canvas, { type, field, key, content, height, pushes }: FittingCards) {
  canvas.hooks.nodesDrawn.add(() => {
    for (const node of canvas.state.nodes) {
      if (node.type !== type) continue;
      const now = key(node);
      if (now === undefined || node[field] === now) continue;
      // Neither the view's zoom nor a card that is just appearing changes this height.
      const measured = canvas.nodeElement(node.id)?.querySelector<HTMLElement>(content)?.offsetHeight;
      // Another page is shown, or the card is folded away.
      if (!measured) continue;
      const earlier = node[field];
      node[field] = now;
      const fitted = Math.round(height(measured));
      if (Math.abs(fitted - node.height) < WORTH) continue;
      const { x, y, width, height: before } = node;
      node.height = fitted;
      const moved =
        earlier && pushes?.(earlier, now) && !node.parentId
          ? makeWay(canvas.state.nodes, node, { x, y, width, height: before })
          : [];
      for (const one of [node, ...moved]) canvas.paintNodeGeometry(one);
    }
  });
}
