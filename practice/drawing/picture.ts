import type { OverlayOptions } from "sharp";
import { caption } from "./caption";
import { paletteFor } from "./palettes";
import { createRandom } from "./random";
import { type Frame, paint } from "./scenes";

export interface PictureRequest extends Frame {
  prompt: string;
  seed: string;
  /** The small line beneath the prompt. */
  details: string;
  references: Uint8Array[];
  /** Leaves the sky out. */
  transparent?: boolean;
}

/** The drawing library is heavy; it is loaded when the first picture is asked for. */
export const loadSharp = async () => (await import("sharp")).default;

export const svg = ({ width, height }: Frame, content: string, scale = 1) =>
  Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="${Math.round(width * scale)}" height="${Math.round(height * scale)}" preserveAspectRatio="none" viewBox="0 0 ${width} ${height}">${content}</svg>`,
  );

/** Larger scenes are drawn smaller and scaled up; their plain shapes lose nothing by it. */
const DRAWN_PIXELS = 3_000_000;

/** A picture that looks like something and says what it was made from. */
export async function drawPicture(request: PictureRequest): Promise<Buffer> {
  const { width, height, prompt, references } = request;
  const sharp = await loadSharp();
  const random = createRandom(`${prompt}|${request.seed}`);
  const scene = paint(prompt, random, paletteFor(prompt, random), request);
  const content = (request.transparent ? "" : scene.sky) + scene.layers.join("");
  const scale = Math.min(1, Math.sqrt(DRAWN_PIXELS / (width * height)));
  const plate = { input: svg(request, caption(prompt, request.details, request)) };
  // Drawn to the end first: a drawing that is scaled as it is read would be drawn anew for every strip.
  const { data, info } = await sharp(svg(request, content, scale))
    .raw()
    .toBuffer({ resolveWithObject: true });
  return sharp(data, { raw: info })
    .resize(width, height, { fit: "fill" })
    .composite([plate, ...(await thumbnailsOf(references, request))])
    .png({ compressionLevel: 3 })
    .toBuffer();
}

/** Small copies of the references along the top, in their order. */
export async function thumbnailsOf(
  references: Uint8Array[],
  { width, height }: Frame,
): Promise<OverlayOptions[]> {
  const sharp = await loadSharp();
  const side = Math.round(Math.min(width, height) * (references.length > 6 ? 0.1 : 0.16));
  const gap = Math.round(side * 0.16);
  const perRow = Math.max(1, Math.floor((width - gap) / (side + gap)));
  const line = Math.max(1, Math.round(side * 0.035));
  return Promise.all(
    references.map(async (bytes, index) => {
      const inner = side - line * 2;
      const input = await sharp(bytes, { animated: false })
        .rotate()
        .resize(inner, inner, { fit: "cover" })
        .flatten({ background: "#ffffff" })
        .extend({ top: line, bottom: line, left: line, right: line, background: "#ffffff" })
        .png()
        .toBuffer();
      const left = gap + (index % perRow) * (side + gap);
      return { input, left, top: gap + Math.floor(index / perRow) * (side + gap) };
    }),
  );
}
