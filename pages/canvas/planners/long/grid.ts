import { longformClock } from "../../../../common/seconds";
import type { Canvas } from "../../core/canvas";
import { GROUP_PADDING, GROUP_TIDY_GAP, NODE_HEADING } from "../../core/constants";
import { timeMark } from "../../core/lookups";
import { freePlace } from "../../core/room";
import type { CanvasNode } from "../../core/types";
import { layAnew, layEdge, layNode, moveToFreePlace, putNode, showGroup } from "../laying";
import { type LongNode, longformMasterOf } from "./group";

/* Where the nodes of a long video stand: what all shots share in a column, then a grid of frames over their shots. */

interface Size {
  width: number;
  height: number;
}

const SHOT = { width: 220, height: 194 };
const MASTER = { width: 300, height: 380 };
const SOUND = { width: 220, height: 110 };
const GAP = GROUP_TIDY_GAP;
const FRAME_GAP = 18;

const longfilmColumnsFor = (count: number) =>
  count <= 5 ? Math.max(1, count) : Math.min(8, Math.ceil(Math.sqrt(2 * count)));

/** A clip has the shape of its first frame, and is as wide as its player needs. */
export function clipFit({ width, height }: Size): Size {
  const scale = Math.max(1, SHOT.width / width);
  return { width: width * scale, height: Math.round((height - NODE_HEADING) * scale) + NODE_HEADING };
}

export const masterTitle = (seconds = 0) => `成片 · ${longformClock(seconds)}`;

export function ensureLongformMaster(canvas: Canvas, group: LongNode, isPlaced = true): CanvasNode {
  const known = longformMasterOf(canvas, group);
  if (known) return known;
  const beside = { x: Math.round(group.x + group.width + 120), y: Math.round(group.y + 40), ...MASTER };
  const master = layNode(canvas, "video", {
    ...(isPlaced ? freePlace(beside, canvas.visibleNodes(), true) : beside),
    title: masterTitle(group.longform.total),
    prompt: "",
    longformMaster: { groupId: group.id },
  });
  group.longform.masterId = master.id;
  layEdge(canvas, group, master, { id: `edge-lf-master-${timeMark()}`, lineage: true });
  return master;
}

/** Adds a sound to a group that has its place. */
export const addSound = (canvas: Canvas, group: CanvasNode, sound: CanvasNode) =>
  layAnew(canvas, group, () => placeSound(canvas, group, sound));

/** Puts a sound under what stands at the group's left. */
function placeSound(canvas: Canvas, group: CanvasNode, sound: CanvasNode) {
  const others = canvas.groupChildren(group.id).filter((node) => node !== sound);
  const x = Math.min(group.x + GROUP_PADDING, ...others.map((node) => node.x));
  const above = others.filter((node) => node.x < x + SOUND.width).map(({ y, height }) => y + height + GAP);
  const y = Math.max(group.y + canvas.groupHeaderHeight(group) + GROUP_PADDING, ...above);
  sound.parentId = group.id;
  putNode(sound, { x, y, ...SOUND });
  canvas.syncGroupBounds(group);
}

export interface Storyboard {
  /** The box of a picture. */
  cell: Size;
  /** That of a clip. */
  clip?: Size;
  shared: CanvasNode[];
  /** That were there before the group. */
  sounds?: CanvasNode[];
  rows: { frame?: CanvasNode; shot: CanvasNode }[];
}

/** Arranges a new group, gives it its master, and shows it. */
export function arrangeStoryboard(
  canvas: Canvas,
  group: LongNode,
  { cell, clip = SHOT, shared, sounds = [], rows }: Storyboard,
) {
  const [left, top] = [group.x + GROUP_PADDING, group.y + canvas.groupHeaderHeight(group) + GROUP_PADDING];
  for (const [at, node] of shared.entries())
    putNode(node, { x: left, y: top + at * (cell.height + GAP), ...cell });

  const pitch = Math.max(cell.width, clip.width) + GAP;
  const first = shared.length + sounds.length > 0 ? left + pitch : left;
  const frameRoom = rows.some(({ frame }) => frame) ? cell.height + FRAME_GAP : 0;
  const columns = longfilmColumnsFor(rows.length);
  for (const [at, { frame, shot }] of rows.entries()) {
    const x = first + (at % columns) * pitch;
    const y = top + Math.floor(at / columns) * (frameRoom + clip.height + GAP);
    putNode(frame, { x, y, ...cell });
    putNode(shot, { x, y: y + frameRoom, ...clip });
  }
  for (const sound of sounds) placeSound(canvas, group, sound);
  canvas.syncGroupBounds(group);
  moveToFreePlace(canvas, group, ensureLongformMaster(canvas, group, false));
  if (!canvas.page.backgroundToolContext) showGroup(canvas, group);
}
