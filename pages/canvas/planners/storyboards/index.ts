/*
 * Puts three film tools on the canvas toolbar and wires up the bar of a split storyboard. Two of
 * them plan: each looks for the group already made from the film and has a function that starts a
 * new one. The third re-enacts an existing split and sends the user to the split tool when there
 * is none. `canvas.splitGroupOf` must be installed by the time a tool is used.
 */
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { addActions, planningTool } from "../entries";
import { runSplitRecap, runSplitShots, splitRoleReplaced, splitRoleSlots } from "./recast";
import {
  keepReplicatePrompts,
  replicateGroupOf,
  runReplicateStoryboard,
  startReplicateStoryboard,
} from "./replicate";
import { startSplitVideo } from "./split";
import { splitGroupBarMarkup } from "./split-bar";

/** The two short roads to a film's re-creation. */
export function installStoryboards(canvas: Canvas) {
  function startRecapVideo(source: CanvasNode) {
    const group = canvas.splitGroupOf(source.id);
    if (group) return runSplitRecap(canvas, group);
    canvas.toast("先用「拆分视频」把这条片子拆开：换角重拍要按它的分镜逐镜重演");
    canvas.openImageTool("split", source);
  }

  function chooseFace(group: CanvasNode) {
    const cards = splitRoleSlots(canvas, group);
    // Takes the first role without a replacement, so repeated use walks through the cards: with
    // the first of three replaced, the second is next. When all are replaced, it is the first
    // card's turn again.
    const card = cards.find((one) => !splitRoleReplaced(one)) ?? cards[0];
    if (card) canvas.handleSubjectAction(card, "add-file");
    else canvas.toast("这个编组里没有可替换的角色", "alert");
  }

  canvas.toolbarTools.add(
    planningTool(canvas, {
      tool: {
        id: "replicate",
        label: "复刻分镜",
        desc: "按原片的画面和台词逐镜重拍",
        icon: "film",
        place: "more",
        order: 2,
      },
      hint: "听出台词并切好镜头，每镜铺一张场景帧、一段台词和一个待生成的视频。先把一张人物图连到这条视频，就能换人。",
      price: "按转写用量扣文本额度",
      groupOf: (source) => replicateGroupOf(canvas, source.id),
      start: (source) => startReplicateStoryboard(canvas, source),
    }),
    planningTool(canvas, {
      tool: {
        id: "split",
        label: "拆分视频",
        desc: "拆成角色、场景和分镜",
        icon: "scissors",
        place: "more",
        order: 4,
      },
      hint: "找出镜头切点，认出人物和场景，听出台词，铺成可以换角重拍的素材。这一步不出片。",
      price: "按转写和识别用量扣文本额度",
      groupOf: (source) => canvas.splitGroupOf(source.id),
      start: (source) => startSplitVideo(canvas, source),
    }),
    {
      id: "recap",
      label: "换角重拍",
      desc: "用你的人物重演拆好的分镜",
      icon: "users",
      on: "film",
      place: "more",
      order: 6,
      send: startRecapVideo,
    },
  );
  keepReplicatePrompts(canvas);
  // A group without `split` yields a falsy value here instead of markup.
  canvas.hooks.groupBar.add((group) => group.split && splitGroupBarMarkup(canvas, group));
  addActions(canvas, "data-split", (node): node is CanvasNode => Boolean(node.split), {
    upload: chooseFace,
    // Same run as the toolbar's recap tool, but started from the group, so no look-up by source is
    // needed.
    recap: (group) => runSplitRecap(canvas, group),
    run: (group) => runSplitShots(canvas, group),
  });
  // Lets other code start the run through the canvas without importing this folder.
  extend(canvas, { runReplicateStoryboard: (group) => runReplicateStoryboard(canvas, group) });
}
