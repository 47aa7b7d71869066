import { orientationOf } from "../../../../common/models/resolution";
import { audioSourceOf, recordedShot } from "../../../../common/planning/long/records";
import { coveringSeconds } from "../../../../common/seconds";
import { hundredths, sum } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import {
  indexOf,
  isLongFilm,
  isLongGroup,
  isLongShot,
  type LongNode,
  longformFrameRows,
  longformShots,
  ownSourceOf,
  spanOf,
} from "./group";
import { followStoryboard } from "./run/storyboard";

/* A film's length, its shape, its plan and its numbers follow the shots that it has. */

const renamed = (title: string, name: string) => title.replace(/^(?:第 \d+ 段|摘出的分段)/, name);
const numbered = (title: string, index: number) => renamed(title, `第 ${index + 1} 段`);

export const titleOutside = (title: string) => renamed(title, "摘出的分段");

/** Answers whether a shot had left or come back. The others keep their `start`, which is their place in the source's sound. */
export function countShots(canvas: Pick<Canvas, "groupChildren">, group: LongNode): boolean {
  const { longform: record } = group;
  const rows = longformFrameRows(canvas, group);
  // The clips that an agent has written keep their titles. An undo leaves a finished shot the title that it had last.
  const { plan } = record;
  const isNamed = (title: string, index: number) => !plan || title === numbered(title, index);
  const isRight = rows.every(({ index, video }, at) => index === at && isNamed(video.title, at));
  if (isRight && rows.length === (record.shotCount ?? rows.length)) return false;

  for (const frame of canvas.groupChildren(group.id)) {
    if (!frame.longfilmFrame || rows.some((row) => row.frame === frame)) continue;
    delete frame.longfilmFrame;
    frame.title = "起点帧";
  }
  // What went on from a scene's first shot begins the scene when that is gone.
  let lacksBeginning = false;
  for (const { start, transitionType } of plan?.shots ?? []) {
    const shot = rows.find((row) => row.start === start)?.video;
    if (transitionType !== "continue") lacksBeginning = !shot;
    else if (shot && lacksBeginning) {
      shot.longform.transitionType = "hard_cut";
      lacksBeginning = false;
    }
  }
  const planned = rows.map(({ video, start }, index) => {
    const { end = 0 } = video.longform;
    const known = plan?.shots.find((shot) => shot.start === start);
    const seconds = video.videoSeconds ?? 0;
    const recorded = known ?? recordedShot({ index, start, end, seconds, span: spanOf(video) });
    return { ...recorded, index, transitionType: video.longform.transitionType };
  });
  for (const [index, { video, frame }] of rows.entries()) {
    video.longform.index = index;
    if (frame) frame.longfilmFrame = { ...frame.longfilmFrame, groupId: group.id, index };
    for (const node of plan ? [video, frame] : []) if (node) node.title = numbered(node.title, index);
  }
  const total = hundredths(sum(rows.map(({ video }) => spanOf(video))));
  Object.assign(record, { total, shotCount: rows.length }, isLongFilm(group) && { targetSeconds: total });
  delete record.stitchedAt;
  if (plan) record.plan = { ...plan, total, shots: planned };
  return true;
}

/** A shot's film grows or shrinks with it. Its place in a reference, from which it was cut, is where it was. */
export function retimeShot(canvas: Canvas, shot: LongNode, span: number) {
  const group = canvas.nodeById(shot.parentId);
  const more = hundredths(span - spanOf(shot));
  shot.longform.span = span;
  if (!isLongGroup(group)) return;
  const { longform: record } = group;
  const isLater = ({ index = 0 }: { index?: number }) => index > indexOf(shot);
  const move = <T extends { index?: number; start?: number; end?: number }>(one: T) => {
    const isOwn = one.index === shot.longform.index;
    if (one.end === undefined || (!isOwn && (!isLater(one) || record.source === "ref"))) return;
    if (!isOwn) one.start = hundredths((one.start ?? 0) + more);
    one.end = hundredths(one.end + more);
  };
  const shots = longformShots(canvas, group);
  for (const { longform } of shots) move(longform);
  const total = hundredths(sum(shots.map(spanOf)));
  Object.assign(record, { total }, isLongFilm(group) && { targetSeconds: total });
  delete record.stitchedAt;
  if (!record.plan) return;
  record.plan = { ...record.plan, total, shots: record.plan.shots.map((planned) => ({ ...planned })) };
  for (const planned of record.plan.shots) {
    move(planned);
    if (planned.index === shot.longform.index)
      Object.assign(planned, { span, seconds: coveringSeconds(span) });
  }
}

/** A new plan keeps the clips in its own shape. That is the one in which all are made by now, once the last has come. */
function followShape(canvas: Canvas, shot: LongNode) {
  const group = canvas.nodeById(shot.parentId);
  const { videoRatio: ratio } = shot;
  if (!isLongGroup(group) || !ratio) return;
  const { ratio: before } = group.longform;
  const isOther = (one: LongNode) => !one.imported && one.videoRatio !== ratio;
  if (!before || ratio === before || longformShots(canvas, group).some(isOther)) return;
  group.longform.ratio = ratio;
  const node = ownSourceOf(canvas, group);
  // Its user may have chosen another there since.
  if (node?.videoRatio === before)
    setFields(node, { videoRatio: ratio, videoOrientation: orientationOf(ratio), videoShapeChosen: true });
}

/** Why the shot cannot be made in another length; empty when its film follows it. */
export function lengthLockOf(canvas: Canvas, node: CanvasNode): string {
  const group = canvas.nodeById(node.parentId);
  const isFree = isLongShot(node) && (!isLongGroup(group) || audioSourceOf(group.longform) === "segments");
  const control = canvas.durationControl(node);
  return control.locked && !isFree ? `${control.note}要单独改，先在它的卡片上点「改成可调」` : "";
}

/** Any change may have taken a shot away. */
export function installCount(canvas: Canvas) {
  canvas.hooks.resultLanded.add((node) => {
    if (!isLongShot(node) || node.imported) return;
    followShape(canvas, node);
    const span = node.longform.nextSpan;
    // A film of the user's own is not the take that was ordered in that length.
    if (!span) return;
    // An undo brings the old take back with its length, and not the wish for another.
    canvas.inStep(undefined, () => delete node.longform.nextSpan);
    retimeShot(canvas, node, span);
  });
  canvas.hooks.changed.add(({ nodes }) => {
    const changed = nodes
      .filter(isLongGroup)
      .filter((group) => [countShots(canvas, group), followStoryboard(canvas, group)].includes(true));
    if (changed.length > 0) canvas.renderAll();
  });
}
