import { audioSourceOf, musicOf } from "../../../../common/planning/long/records";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import { CANCEL, openDialog, paragraph } from "../dialog";
import { groupWorkOf } from "../group-work";
import { isSameIdea, materialsOf, referenceFilm } from "./film/draft";
import { startLongfilmPlan } from "./film/roads";
import { correctedScript } from "./film/script-audio";
import { isLongFilm, isMaking, type LongNode } from "./group";
import { opensWaitingPlan, REPLAN_BUSY } from "./planning";
import { openLongformDuration } from "./reshoot/entry";

function replanReshoot(canvas: Canvas, group: LongNode, node: CanvasNode, version: number) {
  const { plan, planVersions = [] } = group.longform;
  const earlier = {
    version,
    replacesGroupId: group.id,
    music: musicOf(group.longform),
    planVersions: plan ? [...planVersions, plan] : planVersions,
  };
  openDialog(canvas, {
    title: "重新规划",
    icon: "clock",
    body: paragraph(
      `会重新看一遍原片、重新按内容事件分段，并生成第 ${version} 版计划。已出片的段这次不会自动复用，需要重新生成。`,
    ),
    actions: [CANCEL, { label: "重新规划", run: () => openLongformDuration(canvas, node, earlier) }],
  });
}

/** A group stays until its new plan is laid. */
export async function replanLongfilm(canvas: Canvas, group: LongNode) {
  const { longform: record } = group;
  const node = canvas.nodeById(record.sourceId);
  if (groupWorkOf(canvas, group) || canvas.videoBusyEntryOf(node) || isMaking(canvas, group))
    return canvas.toast(REPLAN_BUSY, "alert");
  if (!node) return canvas.toast("找不到这条片子的源节点", "alert");
  const planVersion = Math.max(1, record.plan?.version ?? 1) + 1;
  if (!isLongFilm(group)) return replanReshoot(canvas, group, node, planVersion);

  const { source = "idea", mode = "hybrid", storyBible, keyframesFirst } = record;
  const refNode = referenceFilm(canvas, node, record.refSourceId);
  if (source === "ref" && !refNode?.src) return canvas.toast("参考视频节点已经不在了，没法重新规划", "alert");
  const wired = materialsOf(canvas, node, source);
  const materials = { ...wired, corrected: correctedScript(canvas, group, wired) };
  if (source === "idea" && !materials.prompt)
    return canvas.toast("先写一句要拍什么，或连一段参考视频：长片要有东西可拆", "alert");
  // Its segments may have been shortened or taken out since; that is its length, unless the user has chosen another.
  const wished = canvas.longfilmDurationRequest(node);
  const isNewLength = record.askedSeconds !== undefined && wished > 0 && wished !== record.askedSeconds;
  if (opensWaitingPlan(canvas, { ...materials, replacesGroupId: group.id })) return;
  await startLongfilmPlan(canvas, {
    ...materials,
    refNode,
    mode,
    // It stands in for a director who does not answer.
    storyBible: materials.corrected || isSameIdea(record, materials) ? storyBible : undefined,
    planVersion,
    replacesGroupId: group.id,
    target: Math.round((isNewLength && wished) || record.targetSeconds || record.total || 60),
    audioSource: audioSourceOf(record),
    keyframesFirst: keyframesFirst !== false,
    multiShot: record.plan?.multiShot,
    music: musicOf(record),
  });
}
