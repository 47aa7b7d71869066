/*
 * Turns one equirectangular picture into flat stills. The cameras come from the caller, who can
 * take them from panoramaAngles. The picture is loaded once, and every camera is drawn on the same
 * WebGL surface, so each result is copied out before the next one overwrites it. The copies are
 * then laid out as one picture, which is stored and returned with its size and the number of
 * views.
 */
import type { Canvas } from "../core/canvas";
import type { Drawn } from "./local-edits";
import {
  buildPanoramaSource,
  createPanoramaGl,
  disposePanorama,
  drawPanorama,
  type PanoramaCamera,
  pushTextureToGl,
} from "./panorama-view";
import { drawingSurface, loadNativeImage, storeDrawing } from "./pixels";

/**
 * The field of view is vertical, so at 4:3 a fov of 90 spans about 106 degrees across, and views
 * 90 degrees apart share a strip at their edges.
 */
const VIEW = { width: 640, height: 480 };
const GAP = 6;
const GROUND = "#0d0d10";
const radians = (degrees: number) => (degrees * Math.PI) / 180;

/** Round the horizon; for twelve also from below and above. One is the view as it stands. */
export function panoramaAngles(count: number): Partial<PanoramaCamera>[] {
  // An empty camera leaves all to the defaults in drawViews: straight ahead with a fov of 75.
  if (count === 1) return [{}];
  // A count other than 1 and 4 gives twelve: the level row, then the one looking down, then the
  // one looking up.
  const pitches = count === 4 ? [0] : [0, -30, 30];
  return pitches.flatMap((pitch) =>
    [0, 90, 180, 270].map((yaw) => ({ yaw: radians(yaw), pitch: radians(pitch), fov: 90 })),
  );
}

async function drawViews(canvas: Canvas, src: string, cameras: Partial<PanoramaCamera>[]) {
  const source = buildPanoramaSource(await loadNativeImage(canvas, src));
  const surface = document.createElement("canvas");
  Object.assign(surface, VIEW);
  const view = createPanoramaGl(surface);
  try {
    // Thrown inside the try, so that the context is given back for an unreadable picture, too.
    if (!source || !pushTextureToGl(view, source)) throw new Error("全景图片无法读取");
    return cameras.map((camera) => {
      drawPanorama(view, { yaw: 0, pitch: 0, fov: 75, ...camera });
      const cell = drawingSurface(VIEW.width, VIEW.height);
      cell.context.drawImage(surface, 0, 0);
      return cell.surface;
    });
  } finally {
    disposePanorama(view);
  }
}

function joined(views: HTMLCanvasElement[]): HTMLCanvasElement {
  if (views.length === 1) return views[0];
  // Four views make 2 × 2 at full size, 1286 × 966 with the gap. Twelve make 4 × 3 cells of 420 ×
  // 315, which comes to 1698 × 957.
  const columns = views.length === 4 ? 2 : 4;
  const width = views.length === 4 ? VIEW.width : 420;
  const height = Math.round((width * VIEW.height) / VIEW.width);
  const rows = Math.ceil(views.length / columns);
  const { surface, context } = drawingSurface(columns * (width + GAP) - GAP, rows * (height + GAP) - GAP);
  // Shows only in the gaps, since the views cover their cells.
  context.fillStyle = GROUND;
  context.fillRect(0, 0, surface.width, surface.height);
  views.forEach((view, index) => {
    const x = (index % columns) * (width + GAP);
    const y = Math.floor(index / columns) * (height + GAP);
    context.drawImage(view, x, y, width, height);
  });
  return surface;
}

/** Draws views into a panorama away from the canvas: one picture, or a grid of them. */
export async function renderPanoramaCaptureOffscreen(
  canvas: Canvas,
  src: string,
  cameras: Partial<PanoramaCamera>[],
): Promise<Drawn & { count: number }> {
  const picture = joined(await drawViews(canvas, src, cameras));
  const { width, height } = picture;
  return { src: await storeDrawing(canvas, picture, "panorama-view"), width, height, count: cameras.length };
}
