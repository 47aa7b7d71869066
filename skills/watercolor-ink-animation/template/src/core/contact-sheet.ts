import { LAST_CAM, toScreen } from "./camera";
import { drawFrame } from "./frame";
import { H, makeLayer, W } from "./surface";

/** A number, or an expression over the project's global names. */
function sheetNumber(field: number | string): number {
  const value = typeof field === "string" ? new Function(`return (${field});`)() : field;
  if (!Number.isFinite(value)) throw new Error(`${field} is no number`);
  return value;
}

/** The frames in a grid. `crop` is a rectangle of the frame; `at` is a world point to follow, and a size. */
export function renderSheet(
  times: number[],
  cols = 3,
  w = 640,
  crop: number[] | null = null,
  at: (number | string)[] | null = null,
) {
  const followed = at?.map(sheetNumber);
  const [x, y, cw, ch] = followed ?? crop ?? [0, 0, W, H];
  const h = Math.round((w * ch) / cw);
  const sheet = makeLayer(cols * w, Math.ceil(times.length / cols) * h);
  sheet.imageSmoothingQuality = "high";
  sheet.font = "15px sans-serif";
  const ms = times.map((t, i) => {
    const began = performance.now();
    const frame = drawFrame(t);
    // The canvas paints only once it is read.
    frame.getContext("2d")!.getImageData(0, 0, 1, 1);
    const took = Math.round(performance.now() - began);
    const [sx, sy] = toScreen(x, y, LAST_CAM);
    const [left, upper] = followed ? [sx - cw / 2, sy - ch / 2] : [x, y];
    const [cellX, cellY] = [(i % cols) * w, Math.floor(i / cols) * h];
    sheet.drawImage(frame, left, upper, cw, ch, cellX, cellY, w, h);
    sheet.fillStyle = "rgba(0,0,0,.65)";
    sheet.fillRect(cellX, cellY, 84, 24);
    sheet.fillStyle = "#fff";
    sheet.fillText(`${t.toFixed(2)}s`, cellX + 6, cellY + 17);
    return took;
  });
  const url = sheet.canvas.toDataURL("image/jpeg", 0.9);
  if (!url.startsWith("data:image/")) throw new Error("a sheet of this size cannot be made");
  return { url, ms };
}
