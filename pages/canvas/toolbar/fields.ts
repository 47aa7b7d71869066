import "../core/types";

declare module "../core/types" {
  interface CanvasNode {
    /** The settings of a picture's tools, by tool. */
    toolDraft?: Record<string, object>;
    /** Those of a film's. */
    videoDraft?: Record<string, object>;
  }
}
