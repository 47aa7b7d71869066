export type Layer = CanvasRenderingContext2D;

export const W = 1920;
export const H = 1080;

/** Kept in memory and not on the GPU: that is faster without one, and gives the same bytes everywhere. */
export const layerOf = (canvas: HTMLCanvasElement) => canvas.getContext("2d", { willReadFrequently: true })!;

export const makeLayer = (width = W, height = H) =>
  layerOf(Object.assign(document.createElement("canvas"), { width, height }));

/** The 2-D context that all painting goes onto. */
export const SURFACE = makeLayer();

export const push = () => SURFACE.save();
export const pop = () => SURFACE.restore();
export const translate = (x: number, y: number) => SURFACE.translate(x, y);
export const rotate = (angle: number) => SURFACE.rotate(angle);
export const scale = (x: number, y = x) => SURFACE.scale(x, y);

/** Draws with the origin at (x, y), turned by `rot`. */
export function drawAt(x: number, y: number, rot: number, draw: () => void) {
  push();
  translate(x, y);
  rotate(rot);
  draw();
  pop();
}

/** Answers a white texture in any colour, and keeps the copies of the latest colours. */
export function tinter(makeTexture: () => HTMLCanvasElement) {
  const copies = new Map<string, HTMLCanvasElement>();
  let texture: HTMLCanvasElement | undefined;
  return (col: string) => {
    const known = copies.get(col);
    if (known) return known;
    texture ??= makeTexture();
    const copy = makeLayer(texture.width, texture.height);
    copy.fillStyle = col;
    copy.fillRect(0, 0, texture.width, texture.height);
    copy.globalCompositeOperation = "destination-in";
    copy.drawImage(texture, 0, 0);
    if (copies.size >= 96) copies.delete(copies.keys().next().value!);
    copies.set(col, copy.canvas);
    return copy.canvas;
  };
}
