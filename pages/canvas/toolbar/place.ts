import type { CanvasNode } from "../core/types";

/** Where what belongs to a picture stands, in pixels of the canvas area. */

export interface Size {
  width: number;
  height: number;
}
export interface Frame extends Size {
  left: number;
  top: number;
}

/** How wide a node's medium is for its height; a node itself is a little higher. */
export const shapeOf = ({ mediaWidth, mediaHeight, width, height }: CanvasNode) =>
  mediaWidth && mediaHeight ? mediaWidth / mediaHeight : width / height;

const MARGIN = 8;
const CLEARANCE = 6;
const clamp = (value: number, low: number, high: number) =>
  Math.max(low, Math.min(value, Math.max(low, high)));

const meets = (a: Frame, b: Frame) =>
  a.left < b.left + b.width + CLEARANCE &&
  a.left + a.width + CLEARANCE > b.left &&
  a.top < b.top + b.height + CLEARANCE &&
  a.top + a.height + CLEARANCE > b.top;

const centred = (node: Frame, width: number, area: Size) =>
  clamp(node.left + node.width / 2 - width / 2, MARGIN, area.width - width - MARGIN);

/** The toolbar: above its picture, else below, else on it; never over what is open there. */
export function toolbarPlace(node: Frame, bar: Size, area: Size, topRoom: number, taken: Frame[]) {
  const left = centred(node, bar.width, area);
  const within = (top: number) => clamp(top, topRoom, area.height - bar.height - MARGIN);
  const above = node.top - bar.height - MARGIN;
  const below = node.top + node.height + 10;
  const isFree = (frames: Frame[]) => (top: number) =>
    !frames.some((frame) => meets({ ...bar, left, top }, frame));
  const beside = taken.flatMap(({ top, height }) => [top - bar.height - MARGIN, top + height + MARGIN]);
  const places = [above, below, ...beside, node.top + MARGIN];
  const whole = places.filter((top) => top === within(top));
  const top = whole.find(isFree([node, ...taken])) ?? places.map(within).find(isFree(taken));
  return { left, top: top ?? within(above), isCovered: top === undefined };
}

/** A panel: below its picture, else beside it, else wherever it is whole. */
export function panelPlace(node: Frame, panel: Size, area: Size, topRoom: number) {
  const lowest = area.height - panel.height - MARGIN;
  const below = node.top + node.height + 14;
  if (below <= lowest) return { left: centred(node, panel.width, area), top: clamp(below, topRoom, lowest) };
  const top = clamp(node.top, topRoom, lowest);
  const right = node.left + node.width + 16;
  if (right + panel.width <= area.width - MARGIN) return { left: Math.max(MARGIN, right), top };
  const left = node.left - panel.width - 16;
  if (left >= MARGIN) return { left: Math.min(left, area.width - panel.width - MARGIN), top };
  return { left: centred(node, panel.width, area), top: clamp(lowest, topRoom, lowest) };
}
