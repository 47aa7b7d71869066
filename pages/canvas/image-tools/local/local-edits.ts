/*
 * Crops, turns, watermarks or annotates a picture on a fresh drawing surface and stores the
 * result. The entry point at the end looks the action up in a table, loads the picture, lets the
 * chosen function draw it and hands the surface on to be stored. Where to cut and where to write
 * is worked out by functions that touch no canvas, so they can be tested with bare numbers.
 * Arguments arrive loosely typed, and each function turns them into usable numbers itself.
 */
import { clamp, cutTo, type Fields } from "../../../../common/values";
import type { Canvas } from "../../core/canvas";
import { type Drawn, drawingSurface, loadNativeImage, storeDrawing } from "../../core/pixels";
import { type AnnotationShape, drawAnnotationShape, getMosaicPatternCanvas } from "./annotations";

/** Edits of a picture that need no service: they are drawn in the page and make a new picture. */

const ANNOTATE_MAX_SIDE = 2048;
const WATERMARK = "KELVO DESIGN";
const FONT = '"PingFang SC", "Microsoft YaHei", sans-serif';

/** Agents write numbers as texts, and 0 where they mean nothing in particular. */
const chosen = (value: unknown, usual: number) => Number(value) || usual;

/** The part of a picture that remains, in its own pixels. */
export function cropArea(width: number, height: number, args: Fields) {
  // A missing field becomes NaN here. Like 0 it is falsy, so both count as not given below.
  const given = [args.crop_x, args.crop_y, args.crop_w, args.crop_h].map(Number);
  let area = { x: 0, y: 0, w: 1, h: 1 };
  const [a, b] = String(args.ratio ?? "")
    .split(":")
    .map(Number);
  // A single crop number other than 0 is enough to make the ratio count for nothing.
  if (given.some(Boolean)) {
    // Agents may miss; what a user has drawn is taken as it is, however narrow.
    const least = args.isDrawn ? 0 : 0.05;
    // The corner stops early enough to leave room for the least size: crop_x 0.99 becomes 0.95,
    // and 0.05 of 1600 pixels, which is 80, remains.
    const x = clamp(given[0] || 0, 0, 1 - least);
    const y = clamp(given[1] || 0, 0, 1 - least);
    // A size of 0 means the whole side, then is held to what lies beyond the corner: from crop_x
    // 0.5, a crop_w of 0.9 becomes 0.5.
    area = { x, y, w: clamp(given[2] || 1, least, 1 - x), h: clamp(given[3] || 1, least, 1 - y) };
  } else if (a > 0 && b > 0) {
    // The wanted ratio over the picture's own. Below 1 the sides are cut, otherwise top and
    // bottom: 1:1 of 1600 × 900 gives 0.5625, so 900 pixels of width stay, starting at 350. A
    // ratio such as "free" yields no numbers and keeps the whole picture.
    const share = a / b / (width / height);
    area =
      share < 1
        ? { x: (1 - share) / 2, y: 0, w: share, h: 1 }
        : { x: 0, y: (1 - 1 / share) / 2, w: 1, h: 1 / share };
  }
  // Rounding could put the corner on the far edge; one pixel is held back so that the size below
  // can be at least 1.
  const x = Math.min(width - 1, Math.round(area.x * width));
  const y = Math.min(height - 1, Math.round(area.y * height));
  return {
    x,
    y,
    width: clamp(Math.round(area.w * width), 1, width - x),
    height: clamp(Math.round(area.h * height), 1, height - y),
  };
}

/** Clockwise; a quarter turn when nothing is said. */
export const rotationAngle = (angle: unknown) => (Number(angle) === -90 ? 270 : chosen(angle, 90));

/** Where a watermark's left edge and middle line stand. */
export function watermarkPlaces(
  position: unknown,
  width: number,
  height: number,
  font: number,
  text: number,
): [x: number, y: number][] {
  // The vertical places are middle lines, so half a letter height is added to the margin. With a
  // font of 40 and a text of 200 on 1000 × 500, the margin is 32 and the default place is 768,
  // 448.
  const pad = Math.round(0.8 * font);
  const [left, right] = [pad, width - text - pad];
  const [top, bottom] = [pad + font / 2, height - pad - font / 2];
  const middle = (width - text) / 2;
  if (position === "tl") return [[left, top]];
  if (position === "tr") return [[right, top]];
  if (position === "bl") return [[left, bottom]];
  if (position === "tc") return [[middle, top]];
  if (position === "bc") return [[middle, bottom]];
  if (position === "center") return [[middle, height / 2]];
  // An unknown or missing position falls to the bottom right corner.
  if (position !== "tile") return [[right, bottom]];
  const places: [number, number][] = [];
  const step = { x: Math.max(3 * font, Math.round(text + 2 * font)), y: Math.round(3.5 * font) };
  for (let y = font; y < height; y += step.y) {
    for (let x = font; x < width; x += step.x) places.push([x, y]);
  }
  return places;
}

/**
 * Draws on a new surface and leaves the loaded picture as it is. It throws when the arguments give
 * it nothing to draw.
 */
type Draw = (image: HTMLImageElement, args: Fields) => HTMLCanvasElement;

const crop: Draw = (image, args) => {
  const { x, y, width, height } = cropArea(image.naturalWidth, image.naturalHeight, args);
  const { surface, context } = drawingSurface(width, height);
  context.drawImage(image, x, y, width, height, 0, 0, width, height);
  return surface;
};

const rotate: Draw = (image, args) => {
  const { naturalWidth: width, naturalHeight: height } = image;
  const angle = rotationAngle(args.angle);
  // A quarter turn swaps the sides of the surface. This comparison relies on rotationAngle having
  // turned -90 into 270.
  const isUpright = angle !== 90 && angle !== 270;
  const { surface, context } = isUpright ? drawingSurface(width, height) : drawingSurface(height, width);
  // The origin goes to the middle of the surface before the turn, and the picture is then drawn
  // around it. In another order it would swing out of view.
  context.translate(surface.width / 2, surface.height / 2);
  context.rotate((angle * Math.PI) / 180);
  context.drawImage(image, -width / 2, -height / 2);
  return surface;
};

const watermark: Draw = (image, args) => {
  // An empty text takes the default, but one of blanks gets past it, is trimmed to nothing and
  // fails below.
  const text = cutTo(String(args.text || WATERMARK).trim(), 40);
  if (!text) throw new Error("加水印需要提供 text 文字内容");
  const { naturalWidth: width, naturalHeight: height } = image;
  const { surface, context } = drawingSurface(width, height);
  context.drawImage(image, 0, 0);
  // The size is a percentage of the picture's width, between 2 and 20: the usual 4 gives 64 pixels
  // on a width of 1600.
  const font = Math.round((width * clamp(chosen(args.size, 4), 2, 20)) / 100);
  context.font = `500 ${font}px ${FONT}`;
  context.textBaseline = "middle";
  context.globalAlpha = clamp(chosen(args.opacity, 60) / 100, 0.05, 1);
  context.fillStyle = "#ffffff";
  context.shadowColor = "rgba(0, 0, 0, 0.45)";
  context.shadowBlur = Math.max(2, font / 10);
  // The font must be set by now, since the measured width depends on it.
  const places = watermarkPlaces(args.position, width, height, font, context.measureText(text).width);
  for (const [x, y] of places) context.fillText(text, x, y);
  return surface;
};

const annotate: Draw = (image, { annotations, text }) => {
  const label = { type: "text", x: 0.08, y: 0.1, w: 0.4, h: 0.1, text, color: "#ff3b30", fontSize: 28 };
  const given: AnnotationShape[] = (Array.isArray(annotations) ? annotations : []).filter(Boolean);
  // The plain text counts only when no annotation is given; it then becomes a single red mark near
  // the top left.
  const shapes = given.length > 0 ? given : text ? [label as AnnotationShape] : [];
  if (shapes.length === 0) throw new Error("添加标注需要提供 annotations 数组或 text 文字");
  // Larger pictures are made smaller, smaller ones keep their size: 4096 × 2048 is drawn at half,
  // as 2048 × 1024.
  const scale = Math.min(1, ANNOTATE_MAX_SIDE / Math.max(image.naturalWidth, image.naturalHeight));
  const { surface, context } = drawingSurface(image.naturalWidth * scale, image.naturalHeight * scale);
  // Read back from the surface because a canvas has whole pixels, while the scaled sides may be
  // fractions.
  const { width, height } = surface;
  context.drawImage(image, 0, 0, width, height);
  // Built once from the bare picture and shared by the mosaic strokes, so marks drawn earlier do
  // not show up in the blocks.
  const blocks = shapes.some((shape) => shape.type === "mosaic")
    ? getMosaicPatternCanvas(image, width, height)
    : undefined;
  for (const shape of shapes) drawAnnotationShape(context, shape, width, height, false, blocks);
  return surface;
};

const EDITS: Record<string, { draw: Draw; label: (args: Fields) => string }> = {
  crop: { draw: crop, label: () => "裁剪" },
  rotate: { draw: rotate, label: ({ angle }) => `旋转 ${rotationAngle(angle)}°` },
  watermark: { draw: watermark, label: () => "水印" },
  annotate: { draw: annotate, label: () => "标注" },
};

/** Edits a picture away from the canvas. */
export async function renderImageLocalEditPng(
  canvas: Canvas,
  source: { title: string; src: string },
  args: Fields,
): Promise<Drawn & { title: string }> {
  const action = String(args.action ?? "").trim();
  // Own keys only, or an action such as "toString" would find something inherited. The check comes
  // before loading, so an unknown action costs no download.
  if (!Object.hasOwn(EDITS, action)) throw new Error(`不支持的本地图片编辑动作：${action}`);
  const { draw, label } = EDITS[action];
  // The size reported below is the surface's, as cropping, turning and annotating may change it.
  const surface = draw(await loadNativeImage(canvas, source.src), args);
  return {
    src: await storeDrawing(canvas, surface, action),
    width: surface.width,
    height: surface.height,
    title: String(args.title || `${source.title} ${label(args)}`),
  };
}
