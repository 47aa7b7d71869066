import { drawWorld } from "../timeline";
import { resetBoil } from "./boil";
import { resetCamera } from "./camera";
import { setClock } from "./clock";
import { drawLetters, LETTERS } from "./letters";
import { makeGrain, makePaper } from "./paper";
import { type Layer, layerOf, SURFACE } from "./surface";

type Overlay = (context: Layer, t: number) => void;

/** Drawn last and crisp, above the paper's grain. */
export let overlayHook: Overlay | null = null;
export function setOverlay(overlay: Overlay | null) {
  overlayHook = overlay;
}

let frameLayers: { paper: HTMLCanvasElement; grain: HTMLCanvasElement; out: Layer };

export function makeFrameLayers(out: HTMLCanvasElement) {
  frameLayers = { paper: makePaper(), grain: makeGrain(), out: layerOf(out) };
}

export function composite(t: number) {
  const { out, grain } = frameLayers;
  out.reset();
  out.drawImage(SURFACE.canvas, 0, 0);
  drawLetters(out);
  out.globalCompositeOperation = "multiply";
  out.drawImage(grain, 0, 0);
  out.globalCompositeOperation = "source-over";
  overlayHook?.(out, t);
}

/** Says when a shot failed, and at which line outside the kit. */
function frameFailure(error: unknown, t: number): Error {
  const places = (error as Error)?.stack?.match(/\bsrc\/[^\s:)]+\.js:\d+/g) ?? [];
  const place = places.find((one) => !/^src\/(core|pebbo|timeline)\.js/.test(one));
  return new Error(`${error} (at ${t.toFixed(2)} s${place ? `, ${place}` : ""})`, { cause: error });
}

/** Makes the finished frame, and answers the canvas that holds it. */
export function drawFrame(t: number): HTMLCanvasElement {
  // Everything, and first: the frame before may have thrown half way.
  SURFACE.reset();
  LETTERS.length = 0;
  resetCamera();
  setClock(t);
  resetBoil();
  SURFACE.drawImage(frameLayers.paper, 0, 0);
  try {
    drawWorld(t);
    composite(t);
  } catch (error) {
    throw frameFailure(error, t);
  }
  return frameLayers.out.canvas;
}

export const renderAt = (t: number, type = "image/png", quality?: number) =>
  drawFrame(t).toDataURL(type, quality);
