import type { Canvas } from "../core/canvas";
import { drawingSurface, loadNativeImage, storeDrawing } from "../core/pixels";

const PANORAMA_TARGET_WIDTH = 2048;
/** How much of the width is blended at each edge. */
const PANORAMA_SEAM_BAND = 0.02;

type Pixels = Pick<ImageData, "data" | "width" | "height">;

/**
 * Models guarantee no seamless panorama. At the very edge each side moves half-way to the mean of both, further in less
 * and less: the hard break where the picture meets itself goes, and nothing is invented.
 */
export function blendSeam({ data, width, height }: Pixels) {
  const band = Math.max(8, Math.round(width * PANORAMA_SEAM_BAND));
  for (let i = 0; i < band; i += 1) {
    const share = (1 - i / band) / 2;
    for (let row = 0; row < height; row += 1) {
      const left = (row * width + i) * 4;
      const right = (row * width + width - 1 - i) * 4;
      for (let colour = 0; colour < 3; colour += 1) {
        const [a, b] = [data[left + colour], data[right + colour]];
        const mean = (a + b) / 2;
        data[left + colour] = a + (mean - a) * share;
        data[right + colour] = b + (mean - b) * share;
      }
    }
  }
}

/** The picture at 2:1 with a seamless edge, as an address that can be stored. */
export async function normalizePanoramaImage(canvas: Canvas, src: string): Promise<string> {
  const image = await loadNativeImage(canvas, src);
  const { surface, context } = drawingSurface(PANORAMA_TARGET_WIDTH, PANORAMA_TARGET_WIDTH / 2);
  const { width, height } = surface;
  context.drawImage(image, 0, 0, width, height);
  const pixels = context.getImageData(0, 0, width, height);
  blendSeam(pixels);
  context.putImageData(pixels, 0, 0);
  return storeDrawing(canvas, surface, "panorama");
}
