import type { ReferenceRecord } from "../../../../common/models/types";
import { audioSourceOf, musicOf } from "../../../../common/planning/long/records";
import { shownOn } from "../../../../common/planning/long/segment-pictures";
import type { Canvas } from "../../core/canvas";
import type { CanvasNode, Reference } from "../../core/types";
import { CANCEL, openDialog, paragraph } from "../dialog";
import { groupWorkOf } from "../group-work";
import { isSameIdea, materialsOf, referenceFilm } from "./film/draft";
import { startLongfilmPlan } from "./film/roads";
import { correctedScript } from "./film/script-audio";
import {
  isLongFilm,
  isMaking,
  type LongNode,
  longfilmAnchorNode,
  longformShots,
  namesOf,
  ownSourceOf,
} from "./group";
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

/**
 * Whoever has got their first photo in a segment has it in the next plan, too: what that makes anew would else show somebody
 * else. Beside a lead who was drawn, they would be taken for the lead.
 */
function wirePeople(canvas: Canvas, group: LongNode) {
  const node = ownSourceOf(canvas, group);
  if (!node) return;
  const [names, pictures] = [namesOf(group), canvas.videoImageReferences(node)];
  const peopleOn = (picture: ReferenceRecord) =>
    shownOn(picture, names, group.longform.storyBible?.materials).people;
  const lead = longfilmAnchorNode(canvas, group)?.longfilmAnchor?.photo;
  if (!pictures.some((one) => one.id === lead?.id && peopleOn(one).join() === names[0])) return;
  const shown = longformShots(canvas, group).flatMap((shot) => canvas.videoImageReferences(shot));
  // The film's own copies tell whose photo has been taken off the node since.
  const known = [...pictures, ...shown.filter(({ id }) => id.startsWith("lf-char-"))].flatMap(peopleOn);
  const photos = shown.flatMap((photo): Reference[] => {
    const { id, of = id, subjectId, src } = photo;
    const [name, ...others] = peopleOn(photo);
    if (!name || others.length > 0 || known.includes(name)) return [];
    known.push(name);
    return [{ id: of, kind: "image", name, src, subjectId }];
  });
  // Whoever leaves the new plan takes back with an undo what they did before.
  canvas.inStep(undefined, () => node.references.push(...photos));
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
  const isKnown = materials.corrected || isSameIdea(record, materials);
  if (isKnown) wirePeople(canvas, group);
  await startLongfilmPlan(canvas, {
    ...materials,
    refNode,
    mode,
    // It stands in for a director who does not answer.
    storyBible: isKnown ? storyBible : undefined,
    planVersion,
    replacesGroupId: group.id,
    target: Math.round((isNewLength && wished) || record.targetSeconds || record.total || 60),
    audioSource: audioSourceOf(record),
    keyframesFirst: keyframesFirst !== false,
    multiShot: record.plan?.multiShot,
    music: musicOf(record),
  });
}
