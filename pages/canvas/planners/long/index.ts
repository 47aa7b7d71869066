/*
 * Hooks long videos into the canvas: its methods, the toolbar, the group bar, the order of a card
 * and the events of its media. installLongVideos first lets the sibling modules register
 * themselves, then adds what belongs to the whole. A click in the bar reaches its action through
 * BAR_ACTIONS, while an order may first have to pass questions about the storyboard and the film's
 * order.
 */
import { html, icon } from "../../../html";
import { type Canvas, extend } from "../../core/canvas";
import { longformGroupBarMarkup } from "./bar";
import { openBatchFrameDialog } from "./batch-frames";
import { installLongCopies } from "./copies";
import { installCount } from "./count";
import { openLongfilmSetup } from "./film/setup";
import { installFrames } from "./frames";
import { isLongGroup, type LongNode } from "./group";
import { installLook } from "./look";
import { openLongformBgmModal } from "./music";
import { replanLongfilm } from "./replan";
import { openLongformDuration } from "./reshoot/entry";
import { openLongformReview } from "./review";
import { runLongformGroup } from "./run/confirm";
import { filmOrderQuestion } from "./run/order";
import { noteFilmOrder, storyboardQuestion } from "./run/storyboard";
import { installJoining, stitchLongform } from "./stitch";
import { unlockLongformSegment } from "./unlock";

/**
 * The keys are attributes of clickable elements, and the loop at the end of installLongVideos
 * makes a control of each. A new action needs its entry here and an element that carries the
 * attribute.
 */
const BAR_ACTIONS: Record<string, (canvas: Canvas, group: LongNode) => unknown> = {
  "data-lf-run": runLongformGroup,
  "data-lf-stitch": stitchLongform,
  "data-lf-frames": openBatchFrameDialog,
  "data-lf-review": openLongformReview,
  "data-lf-replan": replanLongfilm,
  "data-lf-bgm": openLongformBgmModal,
};

/** Films that are longer than one take: planned from an idea, a script or a reference, or shot anew from a source. */
export function installLongVideos(canvas: Canvas) {
  installFrames(canvas);
  installLongCopies(canvas);
  installCount(canvas);
  installLook(canvas);
  installJoining(canvas);
  extend(canvas, {
    openLongfilmSetup: (node, options) => openLongfilmSetup(canvas, node, options),
    openLongformDuration: (node) => openLongformDuration(canvas, node),
    unlockLongformSegment: (node) => unlockLongformSegment(canvas, node),
  });
  canvas.toolbarTools.add({
    id: "longform",
    label: "长视频",
    desc: "按内容分段重拍，再缝回一条",
    icon: "clock",
    on: "film",
    place: "bar",
    order: 90,
    send: (node) => openLongformDuration(canvas, node),
  });

  // Both questions are worked out before either is asked. If both apply, the second is put once
  // the first lets go on, and goOn runs after the second; if one applies it stands alone, and with
  // none the hook answers undefined.
  canvas.hooks.beforeOrder.add((node) => {
    const [first, then] = [storyboardQuestion(canvas, [node]), filmOrderQuestion(canvas, node)];
    return first && then ? (goOn) => first(() => then(goOn)) : (first ?? then);
  });
  canvas.hooks.resultLanded.add(noteFilmOrder);
  // The parts noted on a master belong to the film it held, so they go when that medium leaves.
  // Nodes without the mark are untouched.
  canvas.hooks.mediumLeaves.add(({ longformMaster }) => void delete longformMaster?.parts);
  canvas.hooks.groupBar.add((group) =>
    isLongGroup(group) ? longformGroupBarMarkup(canvas, group) : undefined,
  );
  canvas.hooks.body.add(({ longformMaster, src }) =>
    longformMaster && !src
      ? html`<div class="node-body node-placeholder">${icon("film")}<strong>成片预览</strong><span>全部出片后点顶栏「缝合」</span></div>`
      : undefined,
  );
  for (const [attribute, act] of Object.entries(BAR_ACTIONS)) {
    canvas.controls.add({
      on: "click",
      attribute,
      stop: true,
      // The attribute alone is not enough: the node must be a long group, which is what the
      // actions take.
      run: ({ node }) => void (isLongGroup(node) && act(canvas, node)),
    });
  }
}
