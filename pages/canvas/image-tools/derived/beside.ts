import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import type { Drawn } from "../../images/local-edits";
import type { Size } from "../place";

declare module "../../core/canvas" {
  interface Canvas {
    /**
     * Adds the node of what is made from a picture: beside it, and knowing where it comes from. Part of a larger step,
     * which records the undo step and redraws.
     */
    addBeside(source: CanvasNode, fields: Partial<CanvasNode>, size?: Size): CanvasNode;
    /** The same for a picture that is drawn already, as wide as its source or as asked. */
    addDrawingBeside(
      source: CanvasNode,
      drawn: Drawn,
      fields: Partial<CanvasNode>,
      width?: number,
    ): CanvasNode;
    /**
     * Draws away from the canvas, then lands the drawing beside its source, in the project where it began. `draw` may
     * answer nothing: then nothing was to be made.
     */
    derivePicture(
      source: CanvasNode,
      kind: string,
      draw: () => Promise<(Drawn & { title: string }) | undefined>,
    ): Promise<void>;
    /** Shows what the user has had made: it is selected, unless they are busy with something else by now. */
    showMade(node: CanvasNode): void;
  }
}

export function installBeside(canvas: Canvas) {
  const { state, page } = canvas;

  const addBeside: Canvas["addBeside"] = (source, fields, { width, height } = source) =>
    canvas.addNode("image", {
      ...canvas.derivedPlacement(source, width, height),
      derivedFrom: source.id,
      ...fields,
      within: true,
    }) as CanvasNode;

  const addDrawingBeside: Canvas["addDrawingBeside"] = (source, drawn, fields, width = source.width) => {
    const height = Math.round((width * drawn.height) / Math.max(1, drawn.width)) || source.height;
    const made = { src: drawn.src, status: "ready", mediaKind: "image", ...fields } as const;
    return addBeside(source, made, { width, height });
  };

  extend(canvas, {
    addBeside,
    addDrawingBeside,
    async derivePicture(source, kind, draw) {
      const project = canvas.projectMark();
      const drawn = await draw();
      if (!drawn) return;
      await canvas.landIn(project, "image-tool", () => {
        canvas.pushHistory();
        // The source may be gone by now; its place and name are not.
        const now = canvas.nodeById(source.id) ?? source;
        const title = drawn.title.slice(0, 80);
        canvas.showMade(addDrawingBeside(now, drawn, { title, derivedKind: kind }));
      });
    },
    showMade(node) {
      if (page.backgroundToolContext) return;
      const isElsewhere = state.imageTool ? state.imageTool.nodeId !== node.derivedFrom : canvas.handsOn();
      if (isElsewhere) return;
      canvas.closeImageToolPanel();
      state.selected = new Set([node.id]);
      canvas.revealNode(node);
    },
  });
}
