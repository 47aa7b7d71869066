import type { CanvasNode } from "../core/types";

/** What the toolbar offers once its owner is installed, who declares it again without the question mark. */
export interface ImageToolNeighbours {
  /** Shows a node's picture over the whole window. */
  openImagePreview?(node: CanvasNode | undefined): void;
  /** What the buttons of a panorama do. */
  runPanoramaAction?(node: CanvasNode | undefined, kind: string): void;
}

declare module "../core/canvas" {
  interface Canvas extends ImageToolNeighbours {}
}
