/*
 * Works out where each card of a workbench belongs and moves it there. relayoutPlevikGroup decides
 * whether a layout is due, putLanes collects the nodes and the film's size, and plevikGeometry
 * turns these into boxes without touching the canvas. Heights pass from top to bottom: rows of
 * slots push the segment columns down, and the columns push the voices down. The finished film's
 * node is placed from the group's outer edge, so it depends on the bounds being synced first.
 */
import { replicateTimeLabel } from "../../../../common/models/duration-control";
import { clamp } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { GROUP_PADDING, NODE_HEADING } from "../../core/constants";
import type { CanvasNode } from "../../core/types";
import { type FilmSize, layAnew, layEdge, layNode, putNode } from "../laying";
import {
  plevikKeyframeOf,
  plevikLaneOf,
  plevikMasterOf,
  plevikShots,
  plevikSlots,
  plevikVoices,
  type Workbench,
} from "./records";

/* Three lanes: what can be replaced, a column for each segment, the voices. The finished film stands to the right. */

/** Changes whenever the lanes do, so that older workbenches are laid out once more. */
const PLEVIK_LAYOUT_VERSION = 1;
const PLEVIK_COL_W = 240;
// Not 28 or 80: see GROUP_TIDY_GAP.
const PLEVIK_COL_GAP = 36;
const PLEVIK_STACK_GAP = 14;
const PLEVIK_TEXT_H = 168;
const PLEVIK_LABEL_H = 28;
const PLEVIK_LANE_GAP = 32;
// The fewest slots and the director card are as wide as the group's bar.
const PLEVIK_SLOT_W = 252;
const PLEVIK_SLOT_H = 244;
const PLEVIK_SLOT_GAP = 20;
const PLEVIK_DIRECTOR_W = 300;
const PLEVIK_VOICE_H = 120;
const SLOTS_A_ROW = 4;

function plevikGeometry(origin: { x: number; y: number }, slotCount: number, { width, height }: FilmSize) {
  // The picture keeps the film's shape at column width. A 1920 by 1080 film gives 135, which a
  // frame keeps and a video raises to 148. An unknown size counts as upright: 426.7, cut to 340
  // for a frame and 320 for a video. The heading is added after the clamp.
  const tall = PLEVIK_COL_W * (width && height ? height / width : 16 / 9);
  const frameH = Math.round(clamp(tall, 135, 340)) + NODE_HEADING;
  const videoH = Math.round(clamp(tall, 148, 320)) + NODE_HEADING;
  // The step between columns is 272 whatever the cell's width, so a cell wider than a slot must be
  // the last in its row.
  const cell = (column: number, row: number, cellWidth: number) => ({
    x: origin.x + column * (PLEVIK_SLOT_W + PLEVIK_SLOT_GAP),
    y: origin.y + PLEVIK_LABEL_H + 10 + row * (PLEVIK_SLOT_H + PLEVIK_SLOT_GAP),
    width: cellWidth,
    height: PLEVIK_SLOT_H,
  });
  const slot = (at: number, cellWidth = PLEVIK_SLOT_W) =>
    cell(at % SLOTS_A_ROW, Math.floor(at / SLOTS_A_ROW), cellWidth);
  // The director card follows the last slot. Exactly four slots would send it to a row of its own,
  // so it becomes a fifth column of the first row instead. With five slots it stands second in the
  // second row.
  const director =
    slotCount === SLOTS_A_ROW ? cell(slotCount, 0, PLEVIK_DIRECTOR_W) : slot(slotCount, PLEVIK_DIRECTOR_W);
  const lane = (y: number, laneWidth: number) => ({
    x: origin.x,
    y,
    width: laneWidth,
    height: PLEVIK_LABEL_H,
  });
  // The director card is never in a row above the last slot, so its y alone tells where the slots
  // end. With one row this lane starts 314 below the origin.
  const laneShots = lane(director.y + PLEVIK_SLOT_H + PLEVIK_LANE_GAP, 340);

  function column(at: number, hasKeyframe: boolean) {
    let y = laneShots.y + PLEVIK_LABEL_H + 10;
    // Each call takes the next box down and moves y past it. Columns repeat every 276: 240 of
    // width and a gap of 36.
    const next = (boxHeight: number) => {
      const box = {
        x: origin.x + at * (PLEVIK_COL_W + PLEVIK_COL_GAP),
        y,
        width: PLEVIK_COL_W,
        height: boxHeight,
      };
      y += boxHeight + PLEVIK_STACK_GAP;
      return box;
    };
    const frame = next(frameH);
    // Properties are evaluated in the order written, so this order is the stacking order and must
    // not be changed freely. Without a keyframe no height is taken for one, and the line and the
    // video move up.
    return {
      frame,
      keyframe: hasKeyframe ? next(frameH) : frame,
      line: next(PLEVIK_TEXT_H),
      video: next(videoH),
    };
  }
  // A column's height depends only on whether it has a keyframe, so column 0 can stand for the
  // tallest one if any segment has a keyframe.
  const laneVoice = (anyKeyframe: boolean) =>
    lane(column(0, anyKeyframe).video.y + videoH + PLEVIK_LANE_GAP, 300);
  return { laneAssets: lane(origin.y, 340), slot, director, laneShots, column, laneVoice };
}

const besideGroup = (canvas: Canvas, group: CanvasNode) => ({
  x: Math.round(group.x + group.width + 90),
  y: Math.round(group.y + canvas.groupHeaderHeight(group) + 12),
});

/** What the user has moved stays where it is, unless forced. */
export function relayoutPlevikGroup(canvas: Canvas, group: Workbench, force = false) {
  const { plevik } = group;
  // Read before the new version is written, because undefined is what later tells a new group from
  // an older one.
  const { layout } = plevik;
  if (!force && layout === PLEVIK_LAYOUT_VERSION) return;
  // Written before the check for segments, so a group that is still empty counts as laid out, and
  // its later cards need a forced layout.
  plevik.layout = PLEVIK_LAYOUT_VERSION;
  if (plevikShots(canvas, group).length === 0) return;

  // A new one looks for a place of its own.
  if (layout === undefined) putLanes(canvas, group);
  else layAnew(canvas, group, () => putLanes(canvas, group));
  // Read after putLanes has synced the bounds. For a group at 0 that is 1000 wide, a film left of
  // 1040 is moved to 1090; one farther right stays where it is.
  const master = plevikMasterOf(canvas, group);
  if (master && master.x < group.x + group.width + 40)
    putNode(master, { ...master, ...besideGroup(canvas, group) });
}

function putLanes(canvas: Canvas, group: Workbench) {
  const { plevik } = group;
  const segments = plevikShots(canvas, group);
  const slots = plevikSlots(canvas, group);
  const source = canvas.nodeById(plevik.sourceId);
  // Measured as if open, so that the lanes of a collapsed group keep the offset they need when it
  // is opened.
  const header = canvas.groupHeaderHeight({ ...group, collapsed: false });
  const origin = { x: group.x + GROUP_PADDING, y: group.y + header + GROUP_PADDING };
  // A stored 0 means no size here, hence || and not ??: the source's own measures are used
  // instead.
  const size = { width: plevik.width || source?.mediaWidth, height: plevik.height || source?.mediaHeight };
  const plan = plevikGeometry(origin, slots.length, size);

  putNode(plevikLaneOf(canvas, group, "assets"), plan.laneAssets);
  putNode(plevikLaneOf(canvas, group, "shots"), plan.laneShots);
  putNode(
    canvas.groupChildren(group.id).find(({ plevikDirector }) => plevikDirector),
    plan.director,
  );
  for (const [at, slot] of slots.entries()) putNode(slot, plan.slot(at));
  for (const [at, segment] of segments.entries()) {
    const keyframe = plevikKeyframeOf(canvas, segment);
    const column = plan.column(at, Boolean(keyframe));
    putNode(canvas.nodeById(segment.plevikShot.sourceFrameNodeId), column.frame);
    putNode(keyframe, column.keyframe);
    putNode(canvas.nodeById(segment.plevikShot.dialogueNodeId), column.line);
    putNode(segment, column.video);
  }
  // One drawn segment is enough to lower the voices for the whole group.
  const lane = plan.laneVoice(segments.some((segment) => plevikKeyframeOf(canvas, segment)));
  putNode(plevikLaneOf(canvas, group, "voice"), lane);
  // Voices stand in a single row that does not wrap, 300 apart and 280 wide.
  for (const [at, voice] of plevikVoices(canvas, group).entries()) {
    putNode(voice, {
      x: lane.x + at * 300,
      y: lane.y + PLEVIK_LABEL_H + 8,
      width: 280,
      height: PLEVIK_VOICE_H,
    });
  }

  canvas.syncGroupBounds(group);
}

/** The node where the stitched film lands. */
export function layMaster(canvas: Canvas, group: Workbench): CanvasNode {
  const { total = 0, width = 0, height = 0 } = group.plevik;
  // Two unknown sizes compare as 0 > 0, so the first segment's orientation decides. A portrait
  // first segment also makes the node upright when the film's size is wider than tall.
  const isUpright = height > width || plevikShots(canvas, group)[0]?.videoOrientation === "portrait";
  const master = layNode(canvas, "video", {
    title: `成片 · ${replicateTimeLabel(total)}`,
    prompt: "",
    ...besideGroup(canvas, group),
    ...(isUpright ? { width: 260, height: 390 } : { width: 340, height: 224 }),
    plevikMaster: { groupId: group.id, total },
  });
  group.plevik.masterId = master.id;
  layEdge(canvas, group, master, { lineage: true });
  return master;
}
