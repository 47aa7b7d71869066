import type { Box } from "./boxes";
import { type Canvas, extend } from "./canvas";
import { MEDIA_MAX_SIDE, NODE_HEADING } from "./constants";
import type { Drawn } from "./pixels";
import type { CanvasNode } from "./types";

declare module "./canvas" {
  interface Canvas {
    /**
     * A free place for what was made from a node: beside it, below what is there already. From the middle of a group it
     * goes out by the nearer way: beside a high frame, below a wide one.
     */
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
/** As many results of one row stand side by side before one goes to the next. */
const COLUMNS = 4;

export function installDerivedPlacement(canvas: Canvas) {
  extend(canvas, {
    derivedPlacement(source, givenWidth, givenHeight) {
      const width = Math.round(givenWidth);
      const height = Math.round(givenHeight);
      let nextColumn = width + 60;
      let top = Math.round(source.y);
      let x = Math.round(source.x + source.width + GAP);
      let columns = 1;
      const group = canvas.nodeById(source.parentId);
      if (group) {
        const beside = Math.max(x, Math.round(group.x + group.width + CLEARANCE));
        const isHigh = group.height > group.width;
        if (isHigh) columns = COLUMNS;
        // A picture may arrive wider than its card.
        nextColumn = Math.max(nextColumn, MEDIA_MAX_SIDE + GAP);
        if (isHigh || beside < x + CLEARANCE) x = beside;
        else top = Math.max(top, Math.round(group.y + group.height + CLEARANCE));
      }
      const others = canvas.state.nodes.filter((node) => !node.hidden && node.id !== source.id);
      const isTaken = (x: number, y: number) =>
        others.some(
          (node: CanvasNode) =>
            x < node.x + node.width + CLEARANCE &&
            x + width + CLEARANCE > node.x &&
            y < node.y + node.height + CLEARANCE &&
            y + height + CLEARANCE > node.y,
        );
      for (let step = 0; step < MAX_STEPS; step += 1) {
        const y = top + step * (height + 30);
        for (let column = 0; column < columns; column += 1) {
          const left = x + column * nextColumn;
          if (!isTaken(left, y)) return { x: left, y, width, height };
        }
      }
      return { x: x + columns * nextColumn, y: top, width, height };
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
