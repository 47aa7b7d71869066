import { cutTo } from "../../../../common/values";
import { type Canvas, extend } from "../../core/canvas";
import type { Drawn } from "../../core/pixels";
import { drawingSurface, loadNativeImage } from "../../core/pixels";
import type { CanvasNode } from "../../core/types";
import { renderImageLocalEditPng } from "../local/local-edits";

declare module "../../core/canvas" {
  interface Canvas {
    /** Puts an edited copy beside the source, without a model; the edit's action names it. */
    deriveLocalEdit(source: CanvasNode, edit: { action: string; [setting: string]: unknown }): Promise<void>;
    /** Whether a picture is cut out: a few soft edges do not count. */
    imageHasAlpha(src: string): Promise<boolean>;
    /** Shows what the user has had made: it is selected, unless they are busy with something else by now. */
    showMade(node: CanvasNode): void;
  }
}

const SAMPLE = 256;
const OPAQUE = 250;
const CUT_OUT = 0.02;

export function installBeside(canvas: Canvas) {
  const { state, page } = canvas;

  extend(canvas, {
    deriveLocalEdit(source, edit) {
      const { title, src = "" } = source;
      const draw = () => renderImageLocalEditPng(canvas, { title: title || "图片", src }, edit);
      return derivePicture(source, edit.action, draw);
    },
    async imageHasAlpha(src) {
      const image = await loadNativeImage(canvas, src);
      const width = Math.min(SAMPLE, image.naturalWidth);
      const { surface, context } = drawingSurface(width, (width * image.naturalHeight) / image.naturalWidth);
      context.drawImage(image, 0, 0, surface.width, surface.height);
      const { data } = context.getImageData(0, 0, surface.width, surface.height);
      let clear = 0;
      for (let at = 3; at < data.length; at += 4) clear += Number(data[at] < OPAQUE);
      return clear / (data.length / 4) > CUT_OUT;
    },
    showMade(node) {
      if (page.backgroundToolContext) return;
      const { imageTool } = state;
      const isIts = imageTool?.nodeId === node.derivedFrom && imageTool?.id === node.derivedKind;
      if (imageTool ? !isIts : canvas.handsOn()) return;
      canvas.closeImageToolPanel();
      state.selected = new Set([node.id]);
      canvas.revealNode(node);
    },
  });

  /**
   * Draws away from the canvas, then lands the drawing beside its source, in the project where it began. `draw` may
   * answer nothing: then nothing was to be made.
   */
  async function derivePicture(
    source: CanvasNode,
    kind: string,
    draw: () => Promise<(Drawn & { title: string }) | undefined>,
  ) {
    const project = canvas.projectMark();
    const drawn = await draw();
    if (!drawn) return;
    await canvas.landIn(project, "image-tool", () => {
      canvas.pushHistory();
      // The source may be gone by now; its place and name are not.
      const now = canvas.nodeById(source.id) ?? source;
      const title = cutTo(drawn.title, 80);
      canvas.showMade(canvas.addDrawingBeside(now, drawn, { title, derivedKind: kind }));
      canvas.toast(`已添加${canvas.kinds.get("image").word}节点`);
    });
  }
}
