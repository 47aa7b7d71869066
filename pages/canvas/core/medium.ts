import { type Canvas, extend } from "./canvas";
import { fieldsWhere } from "./fields";
import { setFields } from "./set-fields";
import type { CanvasNode } from "./types";

declare module "./canvas" {
  interface Canvas {
    /**
     * Gives a node another picture, film or sound. What was known of the old one goes in the same step, unless the same
     * change tells it of the new one; then whoever follows the node's media hears of it.
     */
    putMedium(node: CanvasNode, ...fields: Partial<CanvasNode>[]): void;
  }
}

export function installMedium(canvas: Canvas) {
  const ofMedium = fieldsWhere(canvas, ({ fate }) => fate === "ofMedium");
  canvas.hooks.mediumLeaves.add((node) => {
    for (const name of ofMedium) delete node[name];
  });
  extend(canvas, {
    putMedium(node, ...fields) {
      const { src = node.src } = setFields<Partial<CanvasNode>>({}, ...fields);
      const isOther = src !== node.src;
      if (isOther) canvas.hooks.mediumLeaves.run(node);
      setFields(node, ...fields);
      if (isOther) canvas.syncMediaNodeDimensions(node);
      if (node.src) canvas.hooks.resultLanded.run(node);
    },
  });
}
