import { at, listOf } from "../../../../common/values";

/** What the user has painted over a picture, in fractions of it. */

export interface Point {
  x: number;
  y: number;
}
export interface Stroke {
  /** Its width, in percent of the picture's. */
  brush: number;
  points: Point[];
}

/** Points that lie closer say nothing and would fill the project's file. */
const STEP = 0.002;
const within = (value: number) => Math.round(Math.min(1, Math.max(0, value)) * 1e4) / 1e4;

export const isStroke = (value: unknown): value is Stroke =>
  Number(at(value, "brush")) > 0 && listOf(at(value, "points")).length > 0;

/** The place on the picture that is nearest to a point. */
export const onPicture = ({ x, y }: Point): Point => ({ x: within(x), y: within(y) });

/** A line that goes on to a point; the same list when that is no further. */
export function withPoint(points: Point[], to: Point): Point[] {
  const point = onPicture(to);
  const last = points.at(-1);
  const isNear = last && Math.hypot(point.x - last.x, point.y - last.y) < STEP;
  return isNear ? points : [...points, point];
}

export function paintStrokes(context: CanvasRenderingContext2D, strokes: Stroke[], color: string) {
  const { width, height } = context.canvas;
  Object.assign(context, { strokeStyle: color, lineCap: "round", lineJoin: "round" });
  for (const { brush, points } of strokes) {
    context.lineWidth = Math.max(1, (brush / 100) * width);
    context.beginPath();
    // A stroke that ends where it begins is a dot.
    for (const { x, y } of [points[0], ...points]) context.lineTo(x * width, y * height);
    context.stroke();
  }
}
