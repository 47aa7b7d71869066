import type { IconName } from "../../../../markup";
import type { AnnotationShape } from "../../local/annotations";
import { onPicture, type Point, withPoint } from "../strokes";

/** A mark that the user has drawn. Marks are never changed, only replaced: undo steps keep the old ones. */
export interface Mark extends AnnotationShape {
  id: string;
  x: number;
  y: number;
  w: number;
  h: number;
}

export type MarkType = Mark["type"];

/** [id, name, icon] */
export const ANNOTATE_TOOLS: [id: MarkType | "select", label: string, icon: IconName][] = [
  ["select", "选择", "cursor"],
  ["rectangle", "矩形", "square"],
  ["ellipse", "椭圆", "circle"],
  ["arrow", "箭头", "arrow-up-right"],
  ["line", "直线", "slash"],
  ["brush", "画笔", "brush"],
  ["text", "文字", "text"],
  ["tag", "标签", "tag"],
  ["mosaic", "马赛克", "grid"],
];
export const ANNOTATE_COLORS = [
  "#ff3b30",
  "#ff9500",
  "#ffcc00",
  "#34c759",
  "#007aff",
  "#af52de",
  "#1c1c1e",
  "#ffffff",
];
export const STROKE_WIDTHS = [2, 4, 8];
export const FONT_SIZES = [12, 16, 24, 36, 48, 60, 72, 96];

interface Size {
  width: number;
  height: number;
}

export const isWords = (type: string) => type === "text" || type === "tag";
export const isStroke = (type: string) => type === "brush" || type === "mosaic";
/** Nothing smaller is meant: the pointer only trembled. */
const SMALLEST = 3;

/** The mark with its far end at a point; held straight, boxes are as high as wide and lines keep to steps of 45°. */
export function drawnTo(mark: Mark, to: Point, surface: Size, isStraight: boolean): Mark {
  if (isStroke(mark.type)) return { ...mark, points: withPoint(mark.points ?? [], to) };
  const point = onPicture(to);
  let across = (point.x - mark.x) * surface.width;
  let down = (point.y - mark.y) * surface.height;
  if (isStraight && (mark.type === "line" || mark.type === "arrow")) {
    const turn = (Math.round((4 * Math.atan2(down, across)) / Math.PI) * Math.PI) / 4;
    const length = Math.hypot(across, down);
    [across, down] = [length * Math.cos(turn), length * Math.sin(turn)];
  } else if (isStraight) {
    const side = Math.max(Math.abs(across), Math.abs(down));
    [across, down] = [across < 0 ? -side : side, down < 0 ? -side : side];
  }
  return { ...mark, w: across / surface.width, h: down / surface.height };
}

export const movedBy = (mark: Mark, dx: number, dy: number): Mark => ({
  ...mark,
  x: mark.x + dx,
  y: mark.y + dy,
  ...(mark.points && { points: mark.points.map(({ x, y }) => ({ x: x + dx, y: y + dy })) }),
});

/** Whether there is anything to be seen of a mark. */
export const isVisible = ({ type, w, h }: Mark, { width, height }: Size) =>
  isWords(type) || isStroke(type) || Math.hypot(w * width, h * height) >= SMALLEST;
