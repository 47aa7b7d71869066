import type { Box } from "./boxes";
import { type Canvas, extend } from "./canvas";
import { NODE_HEADING } from "./constants";
import type { Drawn } from "./pixels";
import { freePlace } from "./room";
import type { CanvasNode } from "./types";

declare module "./canvas" {
  interface Canvas {
    /** A free place for what was made from a node: beside it, below what is there already. */
    derivedPlacement(
      source: Box & { id?: string; parentId?: string | null },
      width: number,
      height: number,
    ): Box;
    /**
     * Adds the node of what is made from a picture: beside it, and knowing where it comes from. Part of a larger step,
     * which records the undo step and redraws.
     */
    addBeside(
      source: CanvasNode,
      fields: Partial<CanvasNode>,
      size?: { width: number; height: number },
    ): CanvasNode;
    /** The same for a picture that is drawn already, as wide as its source or as asked. */
    addDrawingBeside(
      source: CanvasNode,
      drawn: Drawn,
      fields: Partial<CanvasNode>,
      width?: number,
    ): CanvasNode;
  }
}

const GAP = 40;
const CLEARANCE = 18;
const MAX_STEPS = 30;

export function installDerivedPlacement(canvas: Canvas) {
  extend(canvas, {
    derivedPlacement(source, givenWidth, givenHeight) {
      const width = Math.round(givenWidth);
      const height = Math.round(givenHeight);
      const top = Math.round(source.y);
      const x = Math.round(source.x + source.width + GAP);
      const others = canvas.state.nodes.filter((node) => !node.hidden && node.id !== source.id);
      // Out of its group by the nearer way, beside the frame or below it.
      if (source.parentId) return freePlace({ x, y: top, width, height }, others);
      const isTaken = (y: number) =>
        others.some(
          (node: CanvasNode) =>
            x < node.x + node.width + CLEARANCE &&
            x + width + CLEARANCE > node.x &&
            y < node.y + node.height + CLEARANCE &&
            y + height + CLEARANCE > node.y,
        );
      for (let step = 0; step < MAX_STEPS; step += 1) {
        const y = top + step * (height + 30);
        if (!isTaken(y)) return { x, y, width, height };
      }
      return { x: x + width + 60, y: top, width, height };
    },
    addBeside: (source, fields, { width, height } = source) =>
      canvas.addNode("image", {
        ...canvas.derivedPlacement(source, width, height),
        derivedFrom: source.id,
        ...fields,
        within: true,
      }) as CanvasNode,
    addDrawingBeside(source, drawn, fields, width = source.width) {
      const height = Math.round((width * drawn.height) / Math.max(1, drawn.width)) + NODE_HEADING;
      const made = { src: drawn.src, status: "ready", mediaKind: "image", ...fields } as const;
      return canvas.addBeside(source, made, { width, height });
    },
  });
}
