/** What the user has painted over a picture, in fractions of it. */

export interface Stroke {
  /** Its width, in percent of the picture's. */
  brush: number;
  points: { x: number; y: number }[];
}

/** Points that lie closer say nothing and would fill the project's file. */
const STEP = 0.002;
const within = (value: number) => Math.round(Math.min(1, Math.max(0, value)) * 1e4) / 1e4;

export const isStroke = (value: any): value is Stroke =>
  value?.brush > 0 && Array.isArray(value.points) && value.points.length > 0;

export function extended({ brush, points }: Stroke, { x, y }: { x: number; y: number }): Stroke {
  const point = { x: within(x), y: within(y) };
  const last = points.at(-1);
  const isNear = last && Math.hypot(point.x - last.x, point.y - last.y) < STEP;
  return { brush, points: isNear ? points : [...points, point] };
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
