/*
 * Turns camera angles into one stored picture of a panorama. The picture is loaded first, then
 * each camera is painted on a canvas element of its own, and the views are joined and handed to
 * storage. Values that a camera leaves out come from AGENT_CAMERA.
 */
import type { Canvas } from "../../core/canvas";
import type { Drawn } from "../../core/pixels";
import { drawingSurface, storeDrawing } from "../../core/pixels";
import { AGENT_CAMERA, type PanoramaCamera } from "./camera";
import { inner } from "./inner";
import type { Size } from "./painter";

const AGENT_VIEW: Size = { width: 640, height: 480 };
const GAP = 6;
const GROUND = "#0d0d10";

/** One view as it is, several as a grid. */
function joined(views: HTMLCanvasElement[]): HTMLCanvasElement {
  if (views.length === 1) return views[0];
  const [columns, width] = views.length === 4 ? [2, 640] : [4, 420];
  const height = Math.round((width * views[0].height) / views[0].width);
  const rows = Math.ceil(views.length / columns);
  // The last column and row need no gap after them. Four views of 640 by 480 give 2 * 646 - 6 =
  // 1286 by 966; twelve shrink to 420 by 315 and give 1698 by 957.
  const { surface, context } = drawingSurface(columns * (width + GAP) - GAP, rows * (height + GAP) - GAP);
  context.fillStyle = GROUND;
  context.fillRect(0, 0, surface.width, surface.height);
  views.forEach((view, index) => {
    const x = (index % columns) * (width + GAP);
    const y = Math.floor(index / columns) * (height + GAP);
    context.drawImage(view, x, y, width, height);
  });
  return surface;
}

/** What the cameras see in a panorama, as one stored picture. */
export async function renderPanoramaCaptureOffscreen(
  canvas: Canvas,
  src: string,
  cameras: Partial<PanoramaCamera>[],
  size: Size = AGENT_VIEW,
): Promise<Drawn & { count: number }> {
  await inner(canvas).panoramaPainter.load(src);
  const views = cameras.map((camera) => {
    const surface = document.createElement("canvas");
    // False means the picture is not ready, for instance after a lost context; nothing is stored
    // then.
    if (!inner(canvas).panoramaPainter.paint(surface, src, { ...AGENT_CAMERA, ...camera }, size))
      throw new Error("全景图片无法读取");
    return surface;
  });
  const picture = joined(views);
  return {
    src: await storeDrawing(canvas, picture, "panorama-view"),
    width: picture.width,
    height: picture.height,
    count: cameras.length,
  };
}
