import type { Point } from "./numbers";
import { H, pop, push, scale, translate, W } from "./surface";

interface Camera {
  x: number;
  y: number;
  zoom: number;
}

export let CAM: Camera | null = null;
/** The frame's last camera, which contact sheets follow. */
export let LAST_CAM: Camera | null = null;

/** Until `camEnd`, the world point (x, y) lies at the frame's centre. */
export function camBegin(x = W / 2, y = H / 2, zoom = 1) {
  CAM = LAST_CAM = { x, y, zoom };
  push();
  translate(W / 2, H / 2);
  scale(zoom);
  translate(-x, -y);
}

export function camEnd() {
  if (CAM) pop();
  CAM = null;
}

export const toScreen = (x: number, y: number, cam = CAM): Point =>
  cam ? [(x - cam.x) * cam.zoom + W / 2, (y - cam.y) * cam.zoom + H / 2] : [x, y];

export function resetCamera() {
  CAM = LAST_CAM = null;
}
