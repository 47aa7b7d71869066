/** Marks on a picture. Places and sizes are fractions of it, so that they fit every size it is drawn at. */

export interface AnnotationShape {
  type: "rectangle" | "ellipse" | "line" | "arrow" | "brush" | "mosaic" | "text" | "tag";
  x?: number;
  y?: number;
  w?: number;
  h?: number;
  points?: { x: number; y: number }[];
  color?: string;
  strokeWidth?: number;
  text?: string;
  fontSize?: number;
}

export interface Marked {
  x: number;
  y: number;
  width: number;
  height: number;
}

const FONT = 'PingFang SC, "Microsoft YaHei", sans-serif';
const WORDS = { text: "文字", tag: "标签" };
/** Strokes, letters and blocks are given for a picture that is as long as this. */
const USUAL_SIDE = 700;
const BLOCK = 12.5;

const number = (value: unknown, fallback = 0) => (Number.isFinite(Number(value)) ? Number(value) : fallback);
const scaleOf = (width: number, height: number) => Math.max(width, height) / USUAL_SIDE;

/**
 * The picture in coarse blocks, which mosaic strokes let show. They are as coarse in a large picture as in its preview,
 * or it would give away what the preview hides.
 */
export function getMosaicPatternCanvas(image: CanvasImageSource, width: number, height: number) {
  const block = BLOCK * scaleOf(width, height);
  const small = document.createElement("canvas");
  small.width = Math.max(4, Math.round(width / block));
  small.height = Math.max(4, Math.round(height / block));
  const blocks = document.createElement("canvas");
  Object.assign(blocks, { width, height });
  const [from, to] = [small.getContext("2d"), blocks.getContext("2d")];
  if (!from || !to) return undefined;
  // Where the picture is clear, its blocks would be, too, and what is under them could be read.
  from.fillStyle = "#ffffff";
  from.fillRect(0, 0, small.width, small.height);
  from.drawImage(image, 0, 0, small.width, small.height);
  to.imageSmoothingEnabled = false;
  to.drawImage(small, 0, 0, width, height);
  return blocks;
}

function trace(context: CanvasRenderingContext2D, points: { x: number; y: number }[]) {
  context.beginPath();
  for (const { x, y } of points) context.lineTo(x, y);
  // A mere dot has a shape, too.
  if (points.length === 1) context.lineTo(points[0].x + 0.01, points[0].y);
}

/** Answers the notch at its back. */
function arrowHead(
  context: CanvasRenderingContext2D,
  from: { x: number; y: number },
  to: { x: number; y: number },
  shortest: number,
) {
  const length = Math.max(shortest, 3.5 * context.lineWidth);
  const direction = Math.atan2(to.y - from.y, to.x - from.x);
  const back = (turn: number, share = 1) => ({
    x: to.x - share * length * Math.cos(direction + turn),
    y: to.y - share * length * Math.sin(direction + turn),
  });
  const notch = back(0, 0.6);
  trace(context, [to, back(-Math.PI / 6), notch, back(Math.PI / 6)]);
  context.closePath();
  context.fill();
  return notch;
}

const isWritten = (shape: AnnotationShape): shape is AnnotationShape & { type: "text" | "tag" } =>
  shape.type === "text" || shape.type === "tag";

/** Sets the letters, and answers how much room the words take. */
function typeset(
  context: CanvasRenderingContext2D,
  shape: AnnotationShape & { type: "text" | "tag" },
  scale: number,
) {
  const size = Math.max(12, number(shape.fontSize, 24) || 24) * scale;
  const text = shape.text || WORDS[shape.type];
  context.font = `600 ${size}px ${FONT}`;
  context.textBaseline = "top";
  const { width } = context.measureText(text);
  if (shape.type === "text") return { text, size, padding: 0, width, height: 1.2 * size };
  const padding = 0.35 * size;
  return { text, size, padding, width: width + 2 * padding, height: 1.6 * size };
}

function write(
  context: CanvasRenderingContext2D,
  shape: AnnotationShape & { type: "text" | "tag" },
  x: number,
  y: number,
  scale: number,
) {
  const { text, size, padding, width, height } = typeset(context, shape, scale);
  if (shape.type === "text") {
    context.lineWidth = Math.max(2 * scale, 0.08 * size);
    context.strokeStyle = "rgba(0, 0, 0, 0.85)";
    context.strokeText(text, x, y);
    context.fillText(text, x, y);
    return;
  }
  context.globalAlpha = 0.92;
  context.beginPath();
  context.roundRect(x, y, width, height, 0.2 * Math.min(width, height));
  context.fill();
  context.globalAlpha = 1;
  context.fillStyle = "#ffffff";
  context.fillText(text, x + padding, y + 0.3 * size);
}

/** The room that a mark takes on a surface of the given size. */
export function getShapePixelBounds(
  context: CanvasRenderingContext2D,
  shape: AnnotationShape,
  width: number,
  height: number,
): Marked {
  const [x, y] = [number(shape.x) * width, number(shape.y) * height];
  if (isWritten(shape)) {
    const room = typeset(context, shape, scaleOf(width, height));
    return { x, y, width: room.width, height: room.height };
  }
  const strokes = shape.type === "brush" || shape.type === "mosaic" ? (shape.points ?? []) : [];
  const [across, down] = [strokes.map((point) => point.x * width), strokes.map((point) => point.y * height)];
  if (strokes.length === 0) {
    across.push(x, x + number(shape.w) * width);
    down.push(y, y + number(shape.h) * height);
  }
  const least = (values: number[]) => values.reduce((a, b) => Math.min(a, b));
  const most = (values: number[]) => values.reduce((a, b) => Math.max(a, b));
  const [left, top] = [least(across), least(down)];
  return { x: left, y: top, width: most(across) - left, height: most(down) - top };
}

function frame(context: CanvasRenderingContext2D, { x, y, width, height }: Marked, scale: number) {
  const gap = 6 * scale;
  context.setLineDash([4 * scale, 4 * scale]);
  Object.assign(context, { lineWidth: 1.5 * scale, strokeStyle: "#007aff" });
  context.strokeRect(x - gap, y - gap, width + 2 * gap, height + 2 * gap);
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
  const scale = scaleOf(width, height);
  const stroke = number(shape.strokeWidth, 4) || 4;
  const from = { x: number(shape.x) * width, y: number(shape.y) * height };
  const size = { x: number(shape.w) * width, y: number(shape.h) * height };
  const to = { x: from.x + size.x, y: from.y + size.y };
  const given = Array.isArray(shape.points) ? shape.points.filter(Boolean) : [];
  const points = given.map(({ x, y }) => ({ x: number(x) * width, y: number(y) * height }));
  context.save();
  context.lineCap = "round";
  context.lineJoin = "round";
  context.lineWidth = Math.max(2, stroke) * scale;
  context.strokeStyle = context.fillStyle = "#ff3b30";
  // What names no colour leaves this one.
  if (shape.color) context.strokeStyle = context.fillStyle = shape.color;

  if (shape.type === "rectangle") context.strokeRect(from.x, from.y, size.x, size.y);
  else if (shape.type === "ellipse") {
    const radius = { x: Math.abs(size.x / 2), y: Math.abs(size.y / 2) };
    context.beginPath();
    context.ellipse(from.x + size.x / 2, from.y + size.y / 2, radius.x, radius.y, 0, 0, 2 * Math.PI);
    context.stroke();
  } else if (shape.type === "line" || shape.type === "arrow") {
    // The line of an arrow ends within its head, or its round end would blunt the tip.
    const end = shape.type === "arrow" ? arrowHead(context, from, to, 14 * scale) : to;
    trace(context, [from, end]);
    context.stroke();
  } else if (isWritten(shape)) {
    write(context, shape, from.x, from.y, scale);
  } else if (points.length > 0) {
    if (shape.type === "mosaic") {
      context.lineWidth = Math.max(16, 5 * stroke) * scale;
      context.strokeStyle =
        (mosaic && context.createPattern(mosaic, "no-repeat")) || "rgba(40, 40, 45, 0.85)";
    }
    trace(context, points);
    context.stroke();
  }
  if (selected) frame(context, getShapePixelBounds(context, shape, width, height), scale);
  context.restore();
}
