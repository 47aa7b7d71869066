/*
 * Joins the workbench to a canvas and to the page's other scripts. installWorkbench adds a toolbar
 * tool, the cards, their buttons and a set of hooks, while workbenchApi starts a workbench and
 * reads its parts from outside. Buttons are registered by node kind under data-plevik, and their
 * handlers hand the work on with the canvas bound in. Edits come back through the changed hook,
 * which syncs the drafts of each workbench. A submitted segment gets the hash of what was sent,
 * and is synced again once its result has landed.
 */
import { type Canvas, extend } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { AGENT_RUN } from "../../generation/landing";
import { addActions, planningTool } from "../entries";
import { openPlevikSlotFramesModal, rescanPlevikAssets } from "./assets";
import { plevikGroupBarMarkup } from "./bar";
import { installWorkbenchCards } from "./cards";
import { editWorkbench, syncPlevikGroupDrafts, syncPlevikShotDraft } from "./compile";
import { swapKeyframe, synthesizePlevikKeyframes } from "./keyframes";
import { relayoutPlevikGroup } from "./layout";
import { togglePlevikMotionMode } from "./motion";
import { plevikReviewKey, plevikReviewReady } from "./optimise";
import {
  isKeyframe,
  isSegment,
  isSlot,
  isWorkbench,
  plevikGroupsOf,
  plevikKeyframeOf,
  plevikMasterOf,
  plevikShots,
  plevikSlots,
  plevikVoices,
  presentHash,
  type Segment,
  type Workbench,
  workbenchOf,
} from "./records";
import { openPlevikPromptModal, openPlevikReview } from "./review";
import { extractPlevikVoiceAndRunRest, runPlevikShot, runPlevikShots } from "./runs";
import { openPlevikSpeechSettings, rewritePlevikDialogues } from "./speech";
import { startPlevikReplicate } from "./start";
import { stitchPlevikWorkbench } from "./stitch";

/** For the other scripts of the page. */
export const workbenchApi = (canvas: Canvas) => ({
  async start(nodeId: string) {
    // An id that finds no node ends the call quietly: the promise resolves and nothing is started.
    const source = canvas.nodeById(nodeId);
    if (source) await startPlevikReplicate(canvas, source);
  },
  state(groupId?: string) {
    // Without an id the first workbench in node order is taken. An id that finds nothing, or a
    // node of another kind, gives null and does not fall back to that first one.
    const group = groupId ? canvas.nodeById(groupId) : canvas.state.nodes.find(isWorkbench);
    if (!isWorkbench(group)) return null;
    const shots = plevikShots(canvas, group);
    // Segments without a keyframe drop out of keyframes, so its indexes do not match those of
    // shots: with three segments and only the second one drawn, its picture is at index 0.
    return {
      group,
      shots,
      slots: plevikSlots(canvas, group),
      voices: plevikVoices(canvas, group),
      keyframes: shots.flatMap((shot) => plevikKeyframeOf(canvas, shot) ?? []),
      master: plevikMasterOf(canvas, group) ?? null,
    };
  },
});

function addWorkbenchActions(canvas: Canvas) {
  // The flag does not last: attachPlevikKeyframe sets it back to false as soon as a picture is
  // attached to one of the segments.
  function skipKeyframes(group: Workbench) {
    editWorkbench(canvas, group, ({ plevik }) => void (plevik.skippedSynth = true));
    canvas.toast("已跳过关键帧合成，将直接按当前参考图与台词出片");
  }
  function switchDensity(group: Workbench) {
    // This names the mode being switched to. A density that was never set counts as single, so the
    // first press gives multi, where two action frames are drawn beside the main one if the source
    // has an address.
    const isDense = group.plevik.density !== "multi";
    editWorkbench(canvas, group, ({ plevik }) => void (plevik.density = isDense ? "multi" : "single"));
    canvas.toast(isDense ? "已切换为高保真 3 帧/段模式" : "已切换为轻量 1 帧/段模式");
  }
  function openEditor(group: Workbench) {
    const master = plevikMasterOf(canvas, group);
    // layMaster makes this node without a film, so its presence is not enough and src is checked
    // too.
    if (master?.src) canvas.addLinkToClip(master);
    else canvas.toast("请先点击「缝合成片」生成成片节点", "alert");
  }
  function startVariant({ plevik }: Workbench) {
    // The group keeps only the source's id, and the source may have been deleted since, so it is
    // looked up at the moment of the click.
    const source = canvas.nodeById(plevik.sourceId);
    if (source) void startPlevikReplicate(canvas, source, { forceNew: true });
    else canvas.toast("原片已经不在画布上了", "alert");
  }
  // Naming the segment forces the drawing: a picture that is still fresh is bought again, together
  // with its action frames in multi mode.
  function repaintOne(segment: CanvasNode) {
    const group = workbenchOf(canvas, segment);
    if (group) void synthesizePlevikKeyframes(canvas, group, segment.id);
  }

  addActions(canvas, "data-plevik", isWorkbench, {
    rewrite: (group) => rewritePlevikDialogues(canvas, group),
    synthesize: (group) => synthesizePlevikKeyframes(canvas, group),
    "skip-synth": skipKeyframes,
    "run-first": (group) => runPlevikShots(canvas, group, "first"),
    "voice-rest": (group) => extractPlevikVoiceAndRunRest(canvas, group),
    "run-all": (group) => runPlevikShots(canvas, group, "all"),
    stitch: (group) => stitchPlevikWorkbench(canvas, group),
    "open-editor": openEditor,
    density: switchDensity,
    review: (group) => openPlevikReview(canvas, group, plevikShots(canvas, group)),
    "audio-mode": (group) => openPlevikSpeechSettings(canvas, group),
    "motion-mode": (group) => togglePlevikMotionMode(canvas, group),
    rescan: (group) => rescanPlevikAssets(canvas, group),
    variant: startVariant,
  });
  addActions(canvas, "data-plevik", isSegment, {
    "prompt-modal": (segment) => openPlevikPromptModal(canvas, segment),
    "repaint-one": repaintOne,
    "run-one": (segment) => runPlevikShot(canvas, segment),
  });
  addActions(canvas, "data-plevik", isKeyframe, {
    "preview-kf": (keyframe) => canvas.openImagePreview(keyframe),
    "swap-kf": (keyframe) => swapKeyframe(canvas, keyframe),
  });
  addActions(canvas, "data-plevik", isSlot, {
    "edit-frames": (slot) => openPlevikSlotFramesModal(canvas, slot),
  });
}

/** 视频复刻: a film is made anew segment by segment, with other people, products and lines. */
export function installWorkbench(canvas: Canvas) {
  const { hooks, state } = canvas;
  // Hooks can pass in whatever node they were called with: nothing happens unless the node is a
  // segment and its workbench was found.
  function syncShot(group: CanvasNode | undefined, shot: CanvasNode) {
    if (isWorkbench(group) && isSegment(shot)) syncPlevikShotDraft(canvas, group, shot);
  }

  canvas.toolbarTools.add(
    planningTool(canvas, {
      tool: {
        id: "ref-recreate",
        label: "视频复刻",
        desc: "换人、换商品、改台词，重做这条片子",
        icon: "copy",
        place: "bar",
        order: 5,
      },
      hint: "找出镜头切点，听出台词，认出人物、商品和场景，再给你一份可以调整的分段计划。这一步不出片。",
      price: "按转写和识别用量扣文本额度",
      // A source can have several workbenches, and the tool is given the first.
      groupOf: (source) => plevikGroupsOf(canvas, source.id)[0],
      start: (source) => startPlevikReplicate(canvas, source),
    }),
  );
  installWorkbenchCards(canvas);
  addWorkbenchActions(canvas);
  hooks.groupBar.add((group) => (isWorkbench(group) ? plevikGroupBarMarkup(canvas, group) : undefined));
  // This runs at each draw and stays cheap, because relayoutPlevikGroup returns at once for a
  // group whose layout version is current.
  hooks.beforeDraw.add(() => {
    for (const node of state.nodes) if (isWorkbench(node)) relayoutPlevikGroup(canvas, node);
  });
  // Any edit may be one of a segment's inputs: a typed line, a new picture, a deleted slot, an undo.
  hooks.changed.add(() => {
    // The filter is used for its side effect as well: it syncs all workbenches, where some() would
    // stop at the first one that changed and leave the rest stale.
    const changed = state.nodes.filter((node) => isWorkbench(node) && syncPlevikGroupDrafts(canvas, node));
    if (changed.length > 0) canvas.renderAll();
  });
  // The stored prompt becomes the baseline that outdatedPromptOf compares with the draft; without
  // one, a later change of inputs would go unnoticed there. Custom prompts get no baseline, since
  // they were not compiled from the inputs.
  hooks.opening.add((nodes) => {
    for (const { plevikShot: mark, prompt = "" } of nodes.filter(isSegment))
      if (!mark.customPrompt) mark.compiled ??= prompt;
  });
  // While it is under way its hash stays that of what was sent.
  hooks.taskTaken.add((node) => {
    if (!isSegment(node)) return;
    // The hash is worked out on a copy with its status cleared, so that it is computed from the
    // inputs and not held as that of a running task. plevikShot is copied as well, because the
    // sync below writes to it and the real segment's marks must stay untouched.
    const sent: Segment = { ...node, status: undefined, plevikShot: { ...node.plevikShot } };
    // An agent names settings of its own when it orders.
    if (node.taskId?.startsWith(AGENT_RUN)) syncShot(workbenchOf(canvas, node), sent);
    node.plevikShot.submittedHash = presentHash(sent);
  });
  // Here the node itself is synced, so that inputs edited during the run now show in its current
  // hash.
  hooks.resultLanded.add((node) => syncShot(workbenchOf(canvas, node), node));
  // Other canvas code reaches these through the canvas. syncPlevikShotDraft is the guarded
  // syncShot, which accepts a missing group.
  extend(canvas, {
    plevikReviewKey,
    plevikReviewReady,
    syncPlevikShotDraft: syncShot,
    openPlevikReview: (group, shots) => openPlevikReview(canvas, group, shots),
  });
}
