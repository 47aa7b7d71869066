import { innerPart } from "../../core/canvas";
import type { CanvasNode } from "../../core/types";
import type { PanoramaCamera } from "./camera";
import type { PanoramaPainter } from "./painter";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  /** Looks into a panorama over the whole window. The node keeps the camera with which it is left. */
  openPanoramaFullscreen(node: CanvasNode | undefined): void;

  readonly panoramaPainter: PanoramaPainter;

  /** Shows a panorama as this camera sees it. */
  applyPanoramaCamera(node: CanvasNode, camera: PanoramaCamera): void;
  /** Where a node's panorama is seen on the canvas. */
  panoramaSurface(id: string): HTMLCanvasElement | undefined;
  /** Shows what the node's switches and camera say now. */
  paintPanorama(node: CanvasNode): void;
  /** The panorama that the user turns by hand, or that hides the canvas. */
  panoramaHeld: { id: string; covers?: boolean } | null;
}

export const inner = innerPart<Inner>();
