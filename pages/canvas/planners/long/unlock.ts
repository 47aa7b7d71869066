/*
 * Releases a shot from its locked duration and, when it is a long film's segment inside that
 * film's group, first moves it out of the group, both within one edit.
 */
import { durationLockOf, unlockDuration } from "../../../../common/models/duration-control";
import type { Canvas } from "../../core/canvas";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { refusesAsBusy } from "../group-work";
import { edit } from "../laying";
import { countShots, titleOutside } from "./count";
import { isLongGroup, isLongShot, type LongNode, longformShots } from "./group";

function takeOut(canvas: Canvas, group: LongNode, shot: CanvasNode) {
  // Measured from the group's bounds before they are synced below: a group at y 100 and 400 high
  // puts the shot at y 532.
  const exit = { x: Math.round(group.x), y: Math.round(group.y + group.height + 32), parentId: null };
  setFields(shot, exit, { title: titleOutside(shot.title) });
  countShots(canvas, group);
  canvas.syncGroupBounds(group);
}

/** Gives a shot a length of its own; that of a long video leaves its film for it. Answers whether it did. */
export function unlockLongformSegment(canvas: Canvas, node: CanvasNode): boolean {
  const parent = canvas.nodeById(node.parentId);
  const owner = isLongShot(node) && isLongGroup(parent) ? parent : undefined;
  if (!durationLockOf(node) || (owner && refusesAsBusy(canvas, owner))) return false;
  // Read before the edit, while the shot still has its place in the group; without an owner it
  // stays undefined, and the plainer message is shown.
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
