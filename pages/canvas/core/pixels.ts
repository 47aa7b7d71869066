import { readableOrigin } from "../../media-elements";
import { storeMedia } from "../../store-media";
import type { Canvas } from "./canvas";

/** A picture that the page has drawn and stored. */
export interface Drawn {
  src: string;
  width: number;
  height: number;
}

const UNREADABLE = "图片读取失败，可能是跨域或文件损坏";

/** A picture whose pixels may be read. */
export async function loadNativeImage(canvas: Canvas, src: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.crossOrigin = readableOrigin(src);
  image.src = canvas.mediaAddress(src);
  try {
    await image.decode();
  } catch {
    throw new Error(UNREADABLE);
  }
  return image;
}

export function drawingSurface(width: number, height: number) {
  const surface = document.createElement("canvas");
  surface.width = Math.max(1, Math.round(width));
  surface.height = Math.max(1, Math.round(height));
  const context = surface.getContext("2d");
  if (!context) throw new Error("当前环境不支持 Canvas 2D");
  return { surface, context };
}

async function pngOf(surface: HTMLCanvasElement): Promise<Blob> {
  let blob: Blob | null;
  try {
    blob = await new Promise((resolve) => surface.toBlob(resolve, "image/png"));
  } catch {
    throw new Error("图片像素受跨域限制，无法本地处理；请改用应用内生成的图片");
  }
  if (!blob) throw new Error("图片太大，无法在本机处理");
  return blob;
}

/** A picture in the form that every clipboard takes. */
export async function readAsPng(canvas: Canvas, src: string): Promise<Blob> {
  const image = await loadNativeImage(canvas, src);
  const { surface, context } = drawingSurface(image.naturalWidth, image.naturalHeight);
  context.drawImage(image, 0, 0);
  return pngOf(surface);
}

/** Enough to tell two screenshots of the same window apart. */
const COMPARED_SIDE = 1024;
/** What a clipboard changes when it writes a picture in its own way. */
const NOISE = 3;

/** Whether two files show the very same picture. */
export async function isSamePicture(files: [Blob, Blob]): Promise<boolean> {
  const [bytes, others] = await Promise.all(
    files.map(async (file) => new Uint8Array(await file.arrayBuffer())),
  );
  if (bytes.length === others.length && bytes.every((byte, at) => byte === others[at])) return true;
  const [one, other] = await Promise.all(files.map((file) => createImageBitmap(file)));
  if (one.width !== other.width || one.height !== other.height) return false;
  const scale = Math.min(1, COMPARED_SIDE / Math.max(one.width, one.height));
  const [seen, compared] = [one, other].map((picture) => {
    const { surface, context } = drawingSurface(one.width * scale, one.height * scale);
    context.drawImage(picture, 0, 0, surface.width, surface.height);
    return context.getImageData(0, 0, surface.width, surface.height).data;
  });
  return seen.every((value, at) => Math.abs(value - compared[at]) <= NOISE);
}

/** Writes a drawing to the media folder and answers its address; inlined it would soon fill the project's file. */
export async function storeDrawing(
  canvas: Canvas,
  surface: HTMLCanvasElement,
  prefix: string,
): Promise<string> {
  const blob = await pngOf(surface);
  return storeMedia(canvas, blob, { prefix, ext: ".png", otherwise: "图片没有保存到媒体库" });
}
