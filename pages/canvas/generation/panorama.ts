import type { Canvas } from "../core/canvas";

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

async function loadImage(address: string): Promise<HTMLImageElement> {
  const image = new Image();
  image.crossOrigin = "use-credentials";
  image.src = address;
  await image.decode();
  return image;
}

/** The picture at 2:1 with a seamless edge, as an address that can be stored; nothing when it cannot be drawn. */
export async function normalizePanoramaImage(canvas: Canvas, src: string): Promise<string | null> {
  const image = await loadImage(canvas.mediaAddress(src));
  const surface = document.createElement("canvas");
  surface.width = PANORAMA_TARGET_WIDTH;
  surface.height = Math.round(PANORAMA_TARGET_WIDTH / 2);
  const context = surface.getContext("2d");
  if (!context) return null;
  context.drawImage(image, 0, 0, surface.width, surface.height);
  const pixels = context.getImageData(0, 0, surface.width, surface.height);
  blendSeam(pixels);
  context.putImageData(pixels, 0, 0);
  const data = surface.toDataURL("image/png");
  // Inline it would soon fill the project file.
  const saved = await canvas.bridge?.media?.save?.({ data, prefix: "panorama", ext: ".png" });
  return saved?.ok ? saved.data.mediaUrl : canvas.bridge ? null : data;
}
