import { loadSharp, svg } from "./picture";

/** A region in thousandths of the picture: left, top, right, bottom. */
export type Box = [number, number, number, number];

export interface Layer {
  name: string;
  box: Box;
}

/** The layers that a request names with their boxes, from the front to the back; without any, subject and background. */
export function layersIn(prompt: string): Layer[] {
  const named = [...prompt.matchAll(/\d+\.\s*(.+?)：<bbox>(\d+) (\d+) (\d+) (\d+)<\/bbox>/g)];
  if (named.length > 0) return named.map(([, name, ...box]) => ({ name, box: box.map(Number) as Box }));
  return [
    { name: "主体", box: [200, 180, 800, 840] },
    { name: "背景", box: [0, 0, 999, 999] },
  ];
}

const frameOf = async (picture: Uint8Array) => {
  const sharp = await loadSharp();
  const { width = 1, height = 1, orientation = 1 } = await sharp(picture).metadata();
  return orientation > 4 ? { width: height, height: width } : { width, height };
};

/** One layer in its place on a transparent picture of the source's size; what covers everything is softened. */
export async function cutLayer(picture: Uint8Array, { box }: Layer): Promise<Buffer> {
  const sharp = await loadSharp();
  const frame = await frameOf(picture);
  const [left, top, right, bottom] = box;
  if (right - left > 950 && bottom - top > 950) return sharp(picture).rotate().blur(24).png().toBuffer();
  const [wide, high] = [((right - left) * frame.width) / 999, ((bottom - top) * frame.height) / 999];
  const [x, y] = [(left * frame.width) / 999, (top * frame.height) / 999];
  const shape = `<rect x="${x}" y="${y}" width="${wide}" height="${high}" rx="${Math.min(wide, high) * 0.08}" fill="#fff"/>`;
  return keep(picture, svg(frame, shape));
}

/** The middle of the picture without its surroundings. */
export async function cutOut(picture: Uint8Array): Promise<Buffer> {
  const frame = await frameOf(picture);
  const { width, height } = frame;
  const shape = `<defs><radialGradient id="edge"><stop offset=".93" stop-color="#fff"/><stop offset="1" stop-color="#fff" stop-opacity="0"/></radialGradient></defs>
    <ellipse cx="${width / 2}" cy="${height / 2}" rx="${width * 0.36}" ry="${height * 0.42}" fill="url(#edge)"/>`;
  return keep(picture, svg(frame, shape));
}

async function keep(picture: Uint8Array, shape: Buffer): Promise<Buffer> {
  const sharp = await loadSharp();
  return sharp(picture)
    .rotate()
    .ensureAlpha()
    .composite([{ input: shape, blend: "dest-in" }])
    .png()
    .toBuffer();
}

/** Fills what is white in the mask from its surroundings and leaves the rest as it was. */
export async function erase(picture: Uint8Array, mask: Uint8Array): Promise<Buffer> {
  const sharp = await loadSharp();
  const { width, height } = await frameOf(picture);
  const size = { width, height };
  const around = await sharp(picture)
    .rotate()
    .removeAlpha()
    .blur(Math.max(6, width / 28))
    .toBuffer();
  const area = sharp(mask).resize(width, height, { fit: "fill" }).greyscale().blur(3).extractChannel(0);
  const patch = await sharp(around)
    .joinChannel(await area.raw().toBuffer(), { raw: { ...size, channels: 1 } })
    .png()
    .toBuffer();
  return sharp(picture)
    .rotate()
    .composite([{ input: patch }])
    .png()
    .toBuffer();
}
