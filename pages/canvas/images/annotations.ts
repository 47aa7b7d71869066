/** Marks on a picture. Places and sizes are fractions of it, so that they fit every size it is drawn at. */

export interface AnnotationShape {
  type: "rectangle" | "ellipse" | "line" | "arrow" | "brush" | "mosaic" | "text" | "tag";
  x?: number;
  y?: number;
  /**
   * Width and height may be negative when a mark runs left or up. For lines and arrows they are
   * the way from start to end.
   */
  w?: number;
  h?: number;
  /**
   * The path of brush and mosaic strokes, in fractions like `x` and `y`.
   */
  points?: { x: number; y: number }[];
  color?: string;
  /**
   * Given for a surface whose longer side is 700 pixels and scaled from there, as is `fontSize`.
   */
  strokeWidth?: number;
  text?: string;
  fontSize?: number;
  [field: string]: any;
}

const FONT = 'PingFang SC, "Microsoft YaHei", sans-serif';
/**
 * Missing or unreadable values give the fallback, but null and "" convert to 0 and stay 0. Where 0
 * makes no sense, callers add their own `||`.
 */
const number = (value: unknown, fallback = 0) => (Number.isFinite(Number(value)) ? Number(value) : fallback);

/** The picture in coarse blocks, which mosaic strokes let show. */
export function getMosaicPatternCanvas(image: CanvasImageSource, width: number, height: number) {
  const small = document.createElement("canvas");
  // A width of 1000 shrinks to 80, so each block comes out 12.5 pixels wide. The minimum of 4
  // keeps tiny pictures from shrinking to nothing.
  small.width = Math.max(4, Math.round(width * 0.08));
  small.height = Math.max(4, Math.round(height * 0.08));
  const blocks = document.createElement("canvas");
  Object.assign(blocks, { width, height });
  const [from, to] = [small.getContext("2d"), blocks.getContext("2d")];
  if (!from || !to) return undefined;
  from.drawImage(image, 0, 0, small.width, small.height);
  // Smoothing would blur the enlarged pixels into each other instead of leaving hard-edged blocks.
  to.imageSmoothingEnabled = false;
  to.drawImage(small, 0, 0, width, height);
  return blocks;
}

/**
 * Builds the path and leaves painting to the caller. On a fresh path the first `lineTo` merely
 * sets the starting point.
 */
function trace(context: CanvasRenderingContext2D, points: { x: number; y: number }[]) {
  context.beginPath();
  for (const { x, y } of points) context.lineTo(x, y);
  // A mere dot has a shape, too.
  if (points.length === 1) context.lineTo(points[0].x + 0.01, points[0].y);
}

function arrowHead(
  context: CanvasRenderingContext2D,
  from: { x: number; y: number },
  to: { x: number; y: number },
) {
  // Grows with the line: a width of 8 gives 28 pixels, and thin lines still get 14.
  const length = Math.max(14, 3.5 * context.lineWidth);
  const direction = Math.atan2(to.y - from.y, to.x - from.x);
  // The two corners lie behind the tip, 30 degrees to either side of the shaft.
  const corner = (turn: number) => ({
    x: to.x - length * Math.cos(direction + turn),
    y: to.y - length * Math.sin(direction + turn),
  });
  trace(context, [to, corner(-Math.PI / 6), corner(Math.PI / 6)]);
  context.closePath();
  context.fill();
}

function write(
  context: CanvasRenderingContext2D,
  shape: AnnotationShape,
  x: number,
  y: number,
  size: number,
) {
  const isTag = shape.type === "tag";
  const text = shape.text || (isTag ? "标签" : "文字");
  context.font = `600 ${size}px ${FONT}`;
  context.textBaseline = "top";
  if (!isTag) {
    context.lineWidth = Math.max(2, 0.08 * size);
    context.strokeStyle = "rgba(0, 0, 0, 0.6)";
    // The outline goes first, so that the fill covers its inner half and the letters keep their
    // shape.
    context.strokeText(text, x, y);
    context.fillText(text, x, y);
    return;
  }
  const padding = 0.35 * size;
  // Measured with the font set above. At size 24 the padding is 8.4, the box is 38.4 high and its
  // text starts 7.2 below the top.
  const box = { width: context.measureText(text).width + 2 * padding, height: 1.6 * size };
  context.globalAlpha = 0.92;
  context.beginPath();
  context.roundRect(x, y, box.width, box.height, 0.2 * Math.min(box.width, box.height));
  context.fill();
  // Only the box is slightly see-through; the text on it is opaque again.
  context.globalAlpha = 1;
  context.fillStyle = "#ffffff";
  context.fillText(text, x + padding, y + 0.3 * size);
}

/** Draws one mark on a surface of the given size; a selected one shows its frame. */
export function drawAnnotationShape(
  context: CanvasRenderingContext2D,
  shape: AnnotationShape,
  width: number,
  height: number,
  selected = false,
  mosaic?: HTMLCanvasElement,
) {
  // On a 1400 × 700 surface the scale is 2, so the default stroke of 4 becomes 8 pixels wide.
  const scale = Math.max(width, height) / 700;
  const stroke = number(shape.strokeWidth, 4) || 4;
  const from = { x: number(shape.x) * width, y: number(shape.y) * height };
  const size = { x: number(shape.w) * width, y: number(shape.h) * height };
  const to = { x: from.x + size.x, y: from.y + size.y };
  const given = Array.isArray(shape.points) ? shape.points.filter(Boolean) : [];
  const points = given.map(({ x, y }) => ({ x: number(x) * width, y: number(y) * height }));
  // Paired with the `restore` at the end, so colours, widths and font do not leak into the next
  // mark.
  context.save();
  context.lineCap = "round";
  context.lineJoin = "round";
  context.lineWidth = Math.max(2, stroke * scale);
  context.strokeStyle = context.fillStyle = shape.color || "#ff3b30";

  if (shape.type === "rectangle") context.strokeRect(from.x, from.y, size.x, size.y);
  else if (shape.type === "ellipse") {
    // A mark with negative width or height would otherwise give a negative radius, for which
    // `ellipse` throws.
    const radius = { x: Math.abs(size.x / 2), y: Math.abs(size.y / 2) };
    context.beginPath();
    context.ellipse(from.x + size.x / 2, from.y + size.y / 2, radius.x, radius.y, 0, 0, 2 * Math.PI);
    context.stroke();
  } else if (shape.type === "line" || shape.type === "arrow") {
    trace(context, [from, to]);
    context.stroke();
    if (shape.type === "arrow") arrowHead(context, from, to);
  } else if (shape.type === "text" || shape.type === "tag") {
    write(context, shape, from.x, from.y, Math.max(12, (number(shape.fontSize, 24) || 24) * scale));
  } else if (points.length > 0) {
    if (shape.type === "mosaic") {
      // Five times the usual stroke, and at least 16 pixels, so that a stroke covers something.
      context.lineWidth = Math.max(16, 5 * stroke * scale);
      // The pattern starts at the origin of the surface, so its blocks lie over the right places
      // when both have the same size. Without it a dark grey covers the stroke.
      context.strokeStyle =
        (mosaic && context.createPattern(mosaic, "no-repeat")) || "rgba(60, 60, 60, 0.85)";
    }
    trace(context, points);
    context.stroke();
  }
  if (selected) {
    // One pixel wide whatever the scale. The frame follows `x`, `y`, `w` and `h`, not the points
    // of a stroke.
    Object.assign(context, { lineWidth: 1, strokeStyle: "#007aff" });
    context.strokeRect(from.x, from.y, size.x, size.y);
  }
  context.restore();
}
