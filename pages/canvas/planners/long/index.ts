import { icon } from "../../../markup";
import { type Canvas, extend } from "../../core/canvas";
import { longformGroupBarMarkup } from "./bar";
import { openBatchFrameDialog } from "./batch-frames";
import { installLongCopies } from "./copies";
import { installFrames } from "./frames";
import { isLongGroup, type LongNode } from "./group";
import { openLongformBgmModal } from "./music";
import { openLongformReview } from "./review";
import { runLongformGroup } from "./run/confirm";
import { stitchLongform } from "./stitch";
import { unlockLongformSegment } from "./unlock";

const BAR_ACTIONS: Record<string, (canvas: Canvas, group: LongNode) => unknown> = {
  "data-lf-run": runLongformGroup,
  "data-lf-stitch": stitchLongform,
  "data-lf-frames": openBatchFrameDialog,
  "data-lf-review": openLongformReview,
  "data-lf-bgm": openLongformBgmModal,
};

/** Films that are longer than one take: planned from an idea, a script or a reference, or shot anew from a source. */
export function installLongVideos(canvas: Canvas) {
  installFrames(canvas);
  installLongCopies(canvas);
  extend(canvas, {
    unlockLongformSegment: (node) => unlockLongformSegment(canvas, node),
  });

  canvas.hooks.groupBar.add((group) =>
    isLongGroup(group) ? longformGroupBarMarkup(canvas, group) : undefined,
  );
  canvas.hooks.body.add(({ longformMaster, src }) =>
    longformMaster && !src
      ? `<div class="node-body node-placeholder">${icon("film")}<strong>成片预览</strong><span>全部出片后点顶栏「缝合」</span></div>`
      : undefined,
  );
  for (const [attribute, act] of Object.entries(BAR_ACTIONS)) {
    canvas.controls.add({
      on: "click",
      attribute,
      stop: true,
      run: ({ node }) => void (isLongGroup(node) && act(canvas, node)),
    });
  }
}
