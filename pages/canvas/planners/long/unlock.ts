import { durationLockOf, unlockDuration } from "../../../../common/models/duration-control";
import { hundredths, sum } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { refusesAsBusy } from "../group-work";
import { edit } from "../laying";
import {
  isLongFilm,
  isLongGroup,
  isLongShot,
  type LongNode,
  longformFrameRows,
  longformShots,
  spanOf,
} from "./group";

const renumbered = (title: string, index: number) => title.replace(/^第 \d+ 段/, `第 ${index + 1} 段`);

/** The others close up. Their `start` stays: it is their place in the source's sound. */
function takeOut(canvas: Canvas, group: LongNode, shot: CanvasNode) {
  const { longform: record } = group;
  const exit = { x: Math.round(group.x), y: Math.round(group.y + group.height + 32), parentId: null };
  const rows = longformFrameRows(canvas, group);
  const rest = rows.filter(({ video }) => video !== shot);
  const own = rows.find(({ video }) => video === shot)?.frame;
  if (own) {
    delete own.longfilmFrame;
    own.title = "起点帧";
  }
  for (const [index, { video, frame }] of rest.entries()) {
    video.longform.index = index;
    for (const named of [video, ...(frame ? [frame] : [])]) named.title = renumbered(named.title, index);
    if (frame) frame.longfilmFrame = { ...frame.longfilmFrame, groupId: group.id, index };
  }

  const total = hundredths(sum(rest.map(({ video }) => spanOf(video))));
  Object.assign(record, { total, shotCount: rest.length }, isLongFilm(group) && { targetSeconds: total });
  delete record.stitchedAt;
  const { plan } = record;
  if (plan) {
    const shots = rest.flatMap(({ index }) => plan.shots.find((planned) => planned.index === index) ?? []);
    record.plan = { ...plan, total, shots: shots.map((planned, index) => ({ ...planned, index })) };
  }
  setFields(shot, exit);
  canvas.syncGroupBounds(group);
}

/** Gives a shot a length of its own; that of a long video leaves its film for it. Answers whether it did. */
export function unlockLongformSegment(canvas: Canvas, node: CanvasNode): boolean {
  const parent = canvas.nodeById(node.parentId);
  const owner = isLongShot(node) && isLongGroup(parent) ? parent : undefined;
  if (!durationLockOf(node) || (owner && refusesAsBusy(canvas, owner))) return false;
  const number = owner && longformShots(canvas, owner).findIndex(({ id }) => id === node.id) + 1;
  edit(canvas, () => {
    if (owner) takeOut(canvas, owner, node);
    unlockDuration(node);
  });
  canvas.revealNode(node);
  canvas.toast(
    number ? `已摘出第 ${number} 段：它不再参与这一组的缝合，时长可以单独改` : "已解锁：时长可以单独改",
  );
  return true;
}
