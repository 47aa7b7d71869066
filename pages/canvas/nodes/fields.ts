import "../core/types";

declare module "../core/types" {
  interface CanvasNode {
    /** The icon of a label. */
    sticker?: string;
  }
}
