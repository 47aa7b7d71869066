import { STRIP_MAX } from "../../../common/planning/strips";
import { overlaps } from "../core/boxes";
import type { Canvas } from "../core/canvas";
import { timeMark } from "../core/lookups";
import { setFields } from "../core/set-fields";
import { HEADER_RISE } from "../core/strip-headers";
import type { CanvasNode } from "../core/types";
import { inner } from "./inner";
import { bottom, moveDown, piecesBeside, right, STRIP_COL_GAP, STRIP_FRAME_GAP } from "./strips";

/** The gaps that programs left between the pictures of a row; no hand is that exact. */
const ROW_GAPS = new Set([28, 80]);

/** Rows of equal pictures with one of those gaps, each in reading order. */
function programRows(images: CanvasNode[]): CanvasNode[][] {
  const rows: CanvasNode[][] = [];
  for (const image of [...images].sort((a, b) => a.y - b.y || a.x - b.x)) {
    const row = rows.find(
      ([first]) =>
        Math.abs(first.y - image.y) < 4 &&
        Math.abs(first.width - image.width) < 2 &&
        Math.abs(first.height - image.height) < 2,
    );
    if (row) row.push(image);
    else rows.push([image]);
  }
  return rows
    .map((row) => row.sort((a, b) => a.x - b.x))
    .filter((row) => {
      const gaps = new Set(row.slice(1).map((image, index) => Math.round(image.x - right(row[index]))));
      return gaps.size === 1 && ROW_GAPS.has([...gaps][0]);
    });
}

function byShot(canvas: Canvas, row: CanvasNode[]): [key: string, frames: CanvasNode[]][] {
  const shots = new Map<string, CanvasNode[]>();
  for (const frame of row) {
    const key = inner(canvas).stripKeyOf(frame);
    shots.set(key, [...(shots.get(key) ?? []), frame]);
  }
  return [...shots];
}

/** One column a shot took the place of one long row; old projects are brought to it when they open. */
export function relayoutLegacyStrips(canvas: Canvas): number {
  const { state } = canvas;
  const rows = programRows(state.nodes.filter((node) => node.type === "image"));
  const shots = rows.flatMap((row) => byShot(canvas, row));
  if (shots.length === 0) return 0;
  shots.sort(([, [a]], [, [b]]) => a.y - b.y || a.x - b.x);

  const frames = shots.flatMap(([, group]) => group);
  const left = Math.round(Math.min(...frames.map((frame) => frame.x)));
  const top = Math.round(Math.min(...frames.map((frame) => frame.y)));
  const height = Math.max(...frames.map((frame) => frame.height));
  const columnOf = new Map<string, number>();
  let x = left;
  shots.forEach(([key, group], place) => {
    if (key && !columnOf.has(key)) columnOf.set(key, x);
    for (let start = 0; start < group.length; start += STRIP_MAX) {
      const column = group.slice(start, start + STRIP_MAX);
      column.forEach((frame, index) => {
        frame.x = x;
        frame.y = Math.round(top + index * (height + STRIP_FRAME_GAP));
        // Later pictures must not join a batch that is long over.
        if (!key) frame.stripKey = `untitled-${timeMark()}-${place}-${start / STRIP_MAX}`;
      });
      // Its own width: with the widest of all, smaller pictures could end up in a row with an old gap again.
      x = Math.round(x + Math.max(...column.map((frame) => frame.width)) + STRIP_COL_GAP);
    }
  });

  const headers = state.nodes.filter((node) => node.type === "label" && columnOf.has(node.stripKey ?? ""));
  for (const header of headers) {
    setFields(header, { x: columnOf.get(header.stripKey ?? ""), y: top - HEADER_RISE });
  }
  const lowest = Math.max(...frames.map(bottom));
  makeRoom(canvas, frames, { x: left, y: top, width: x - STRIP_COL_GAP - left, height: lowest - top });
  canvas.syncGroupsOf([...frames, ...headers].map((node) => node.id));
  return frames.length;
}

function makeRoom(
  canvas: Canvas,
  frames: CanvasNode[],
  block: { x: number; y: number; width: number; height: number },
) {
  const others = piecesBeside(canvas, frames).filter(canvas.isContent);
  const blockers = others.filter((node) => overlaps(node, block));
  if (blockers.length === 0) return;
  const first = Math.min(...blockers.map((node) => node.y));
  const shift = Math.round(bottom(block) + STRIP_COL_GAP - first);
  const band = { ...block, y: Number.NEGATIVE_INFINITY, height: Number.POSITIVE_INFINITY };
  const moved = others.filter((node) => node.y >= first && node.x < right(band) && right(node) > band.x);
  moveDown(canvas, moved, shift);
}
