/*
 * Finds the place for a node that is added without a position. Pictures are gathered into strips,
 * columns that share a key taken from the title; untitled ones share a batch token kept between
 * calls. A picture goes to its grid slot if it has one, else under or beside its strip, while
 * other kinds land to the right of everything. Choosing a place can already move other nodes down,
 * so autoPlacement is more than a query. The header over a strip is made separately, by
 * ensureStripLabel.
 */
import { STRIP_MAX, stripGroupKey } from "../../../common/planning/strips";
import { type Box, overlaps } from "../core/boxes";
import { type Canvas, extend } from "../core/canvas";
import { MEDIA_MAX_SIDE, NODE_HEADING } from "../core/constants";
import { timeMark } from "../core/lookups";
import { setFields } from "../core/set-fields";
import { HEADER_RISE } from "../core/strip-headers";
import type { CanvasNode, Point } from "../core/types";
import { inner } from "./inner";
import { gridSlot, parseAtImageSlotNum } from "./titles";

interface Size {
  width: number;
  height: number;
}

/** The column of pictures that a new one joins. */
export interface Strip {
  /**
   * The shot's key from the title, or the token of an untitled batch.
   */
  key: string;
  /** The header's text; a batch without a shot's name has none. */
  label: string;
  /**
   * False as soon as one picture of the strip stands, even if a full column sends the next one to
   * a new column.
   */
  isNew: boolean;
}

export type Placement = Point & { strip?: Strip };

declare module "../core/canvas" {
  interface Canvas {
    /** Where a node that nobody places by hand lands; what lies below a new frame may move down. */
    autoPlacement(kind: string, title: string, size?: Size): Placement;
  }
}

export const STRIP_COL_GAP = 40;
export const STRIP_FRAME_GAP = 28;
const BATCH_MS = 30 * 60_000;
const BESIDE_ALL = 80;
const SAME_COLUMN = 4;
const SAME_PLACE = 24;

export const right = (box: Box) => box.x + box.width;
export const bottom = (box: Box) => box.y + box.height;

/** The first place to the right of a start where a box of this size covers no node. */
export function freeColumnX(nodes: Box[], startX: number, top: number, size: Size): number {
  let x = Math.round(startX);
  // Each hit moves x past the node found and tests again, as another may stand there: from 100, a
  // node that ends at 300 sends x to 340. The limit of 64 bounds the search.
  for (let tries = 0; tries < 64; tries += 1) {
    const inTheWay = nodes.find((node) => overlaps(node, { ...size, x, y: top }));
    if (!inTheWay) return x;
    x = Math.round(right(inTheWay) + STRIP_COL_GAP);
  }
  return x;
}

/** The box of a picture that will have this ratio. */
export function imageNodeSizeForRatio(ratio: string, preset: Size): Size {
  const [, w, h] = /^\s*(\d+(?:\.\d+)?)\s*:\s*(\d+(?:\.\d+)?)\s*$/.exec(ratio) ?? [];
  // Text that is no ratio, or has a zero side, gets the preset as it is, with no heading added.
  if (!Number(w) || !Number(h)) return { width: preset.width, height: preset.height };
  const scale = MEDIA_MAX_SIDE / Math.max(Number(w), Number(h));
  return {
    width: Math.max(120, Math.round(Number(w) * scale)),
    height: Math.max(90, Math.round(Number(h) * scale)) + NODE_HEADING,
  };
}

/** What may have to make way for frames. A group stands for all that is in it, unless they stand within. */
export function piecesBeside(canvas: Canvas, frames: CanvasNode[]): CanvasNode[] {
  // The frames' own group is left out too, so that its other members count one by one instead of
  // the group that holds them.
  const own = new Set(frames.flatMap(({ id, parentId }) => [id, parentId ?? ""]));
  const isBound = ({ parentId }: CanvasNode) => !!canvas.nodeById(parentId) && !own.has(parentId!);
  return canvas.state.nodes.filter((node) => !own.has(node.id) && !isBound(node));
}

export function moveDown(canvas: Canvas, pieces: Iterable<CanvasNode>, shift: number) {
  // Children move here along with their group, so pieces must not hold both, or the children would
  // move twice. piecesBeside keeps to that.
  const moved = [...pieces];
  for (const node of moved.flatMap((piece) => [piece, ...canvas.groupChildren(piece.id)]))
    node.y = Math.round(node.y + shift);
  canvas.syncGroupsOf(moved.map((node) => node.id));
}

export function installStrips(canvas: Canvas) {
  const { state } = canvas;
  const batch = { token: "", usedAt: 0 };

  const content = () => state.nodes.filter((node) => canvas.isContent(node) && !canvas.isGroup(node));
  const beside = (frames: CanvasNode[]) => piecesBeside(canvas, frames).filter(canvas.isContent);
  // The title wins over the stored key, so a picture renamed after a shot joins that shot's strip.
  const stripKeyOf = (node: CanvasNode) => stripGroupKey(node.title) || node.stripKey || "";

  /** Pictures without a shot's name that are made one soon after the other belong together. */
  function untitledBatchToken() {
    const now = Date.now();
    // The time runs from the last use, not from the start of the batch: pictures at 0, 25 and 50
    // minutes share one token.
    if (!batch.token || now - batch.usedAt > BATCH_MS) batch.token = `untitled-${timeMark()}`;
    batch.usedAt = now;
    return batch.token;
  }

  function stripIdentity(title: string) {
    const label = stripGroupKey(title);
    return { key: label || untitledBatchToken(), label };
  }

  /** What lies where the frame will stand moves down, with all that is under it. */
  function pushStripTail(key: string, column: CanvasNode[], frame: Box) {
    const others = piecesBeside(canvas, column).filter(
      (node) => !(node.type === "label" && node.stripKey === key),
    );
    const blockers = others.filter((node) => overlaps(node, frame));
    if (blockers.length === 0) return;
    // The blocker that needs most decides: under a frame ending at 400, nodes at 350 and 380 need
    // 78 and 48, so all move by 78 and keep their distances.
    const shift = Math.round(Math.max(...blockers.map((node) => bottom(frame) - node.y + STRIP_FRAME_GAP)));
    const moved = new Set<CanvasNode>();
    // The endless box catches whatever stands below. A node is marked before its own tail is
    // searched, which ends the recursion.
    const clear = (above: Box, isUnder = (_: Box) => true) => {
      const below = { ...above, height: Number.POSITIVE_INFINITY };
      for (const node of others) {
        if (moved.has(node) || !overlaps(node, below) || !isUnder(node)) continue;
        moved.add(node);
        // It may be wider than the column.
        clear(node, (other) => other.y >= node.y);
      }
    };
    clear(frame);
    moveDown(canvas, moved, shift);
  }

  function nextInStrip(key: string, label: string, frames: CanvasNode[], size: Size): Placement {
    const strip = { key, label, isNew: false };
    // Only the rightmost column grows; earlier ones of the same strip are full or were left
    // behind.
    const x = Math.max(...frames.map((frame) => frame.x));
    const column = frames.filter((frame) => Math.abs(frame.x - x) < SAME_COLUMN);
    const top = Math.round(Math.min(...column.map((frame) => frame.y)));
    if (column.length >= STRIP_MAX) {
      return {
        x: freeColumnX(beside(column), Math.max(...column.map(right)) + STRIP_COL_GAP, top, size),
        y: top,
        strip,
      };
    }
    // As wide and high as the largest of the column and the new picture, so room is made for the
    // bigger of them.
    const box = {
      x: Math.round(x),
      y: Math.round(Math.max(...column.map(bottom)) + STRIP_FRAME_GAP),
      width: Math.round(Math.max(size.width, ...column.map((frame) => frame.width))),
      height: Math.round(Math.max(size.height, ...column.map((frame) => frame.height))),
    };
    pushStripTail(key, column, box);
    return { x: box.x, y: box.y, strip };
  }

  function stripPlacement(size: Size, title: string): Placement | undefined {
    const { key, label } = stripIdentity(title);
    const images = content().filter((node) => node.type === "image");
    if (images.length === 0) return undefined;
    const frames = images.filter((node) => stripKeyOf(node) === key);
    if (frames.length > 0) return nextInStrip(key, label, frames, size);
    const top = Math.round(Math.min(...images.map((node) => node.y)));
    const x = freeColumnX(beside([]), Math.max(...images.map(right)) + STRIP_COL_GAP, top, size);
    return { x, y: top, strip: { key, label, isNew: true } };
  }

  /** References "@图1" to "@图9" stand three in a row behind the first. */
  function slotPlacement(title: string): Point | undefined {
    const slot = gridSlot(title);
    const images = state.nodes.filter((node) => node.type === "image");
    const first = slot > 1 ? images.find((node) => parseAtImageSlotNum(node.title) === 1) : undefined;
    if (!first) return undefined;
    const step = { x: Math.max(first.width || 220, 200) + 48, y: Math.max(first.height || 370, 320) + 64 };
    // Slot 5 stands one step right and one down. With the first at 100, 100 and 320 by 400 in
    // size, the steps are 368 and 464, which gives 468, 564.
    const x = Math.round(first.x + ((slot - 1) % 3) * step.x);
    const y = Math.round(first.y + Math.floor((slot - 1) / 3) * step.y);
    const isTaken = images.some(
      (node) => Math.abs(node.x - x) < SAME_PLACE && Math.abs(node.y - y) < SAME_PLACE,
    );
    return isTaken ? undefined : { x, y };
  }

  function autoPlacement(kind: string, title: string, given?: Size): Placement {
    const size = given ?? canvas.kinds.get(kind);
    const nodes = content();
    if (nodes.length === 0) {
      const centre = canvas.viewportCenter();
      const place = {
        x: Math.round(centre.x - size.width / 2),
        y: Math.round(centre.y - size.height / 2),
      };
      return kind === "image" ? { ...place, strip: { ...stripIdentity(title), isNew: true } } : place;
    }
    // A free grid slot comes first, and then stripPlacement is not called, so no batch is begun or
    // prolonged.
    const own = kind === "image" ? (slotPlacement(title) ?? stripPlacement(size, title)) : undefined;
    if (own) return own;
    return {
      x: Math.round(Math.max(...nodes.map(right)) + BESIDE_ALL),
      y: Math.round(Math.min(...nodes.map((node) => node.y))),
    };
  }

  function ensureStripLabel(key: string, anchor: Point) {
    if (!key) return undefined;
    const place = { x: Math.round(anchor.x), y: Math.round(anchor.y - HEADER_RISE) };
    const known = state.nodes.find((node) => node.type === "label" && node.stripKey === key);
    // The pictures that it stood above are gone.
    if (known) return setFields(known, place);
    // A key of 10 characters gives a width of 124; short keys stay at 120 and long ones stop at
    // 240.
    return canvas.addNode("label", {
      within: true,
      title: key,
      stripKey: key,
      ...place,
      width: Math.min(240, Math.max(120, 9 * key.length + 34)),
      height: 24,
    });
  }

  extend(canvas, { autoPlacement });
  extend(inner(canvas), { ensureStripLabel, stripKeyOf });
}
