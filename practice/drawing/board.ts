import { paletteFor } from "./palettes";
import { loadSharp, type PictureRequest, svg } from "./picture";
import { createRandom } from "./random";
import { paint } from "./scenes";

/** The layout of a storyboard that a prompt asks for. */
export function boardIn(prompt: string) {
  const [, rows, cols] = /([1-6]) 行 × ([1-6]) 列/.exec(prompt)?.map(Number) ?? [];
  return rows ? { rows, cols } : undefined;
}

/** Equal frames, each a scene of its own with its number, and thin lines between them. */
export async function drawBoard(request: PictureRequest, { rows, cols }: { rows: number; cols: number }) {
  const story = request.prompt.split("故事：").at(-1) ?? "";
  const [width, height] = [request.width / cols, request.height / rows];
  const frames = Array.from({ length: rows * cols }, (_, index) => {
    const random = createRandom(`${story}|${request.seed}|${index}`);
    const { sky, layers } = paint(story, random, paletteFor(story, random), { width, height });
    // Each scene names its gradients as if it were alone.
    const scene = `${sky}${layers.join("")}`.replace(/(id="|url\(#|href="#)/g, `$1frame${index}-`);
    const number = `<text x="16" y="${height - 16}" font-size="${height / 8}" font-family="sans-serif" fill="#fff">${index + 1}</text>`;
    const place = `x="${(index % cols) * width}" y="${Math.floor(index / cols) * height}" width="${width}" height="${height}"`;
    return `<svg ${place}>${scene}${number}</svg><rect ${place} fill="none" stroke="#fff" stroke-width="3"/>`;
  });
  const sharp = await loadSharp();
  return sharp(svg(request, frames.join("")))
    .png({ compressionLevel: 3 })
    .toBuffer();
}
