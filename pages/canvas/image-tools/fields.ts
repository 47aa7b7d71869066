import type { SavedMediaFile } from "../../../common/gateway";
import type { LivePhotoRequest } from "../../../common/records/media";
import type { PanoramaCamera } from "./panorama/camera";

/** A picture that moves for a moment, and the files that phones take for it. */
export interface LivePhoto {
  stillSrc?: string;
  videoSrc?: string;
  /** A smaller film to show on the canvas. */
  previewSrc?: string;
  motion?: string;
  prompt?: string;
  target?: LivePhotoRequest["target"];
  outputs?: SavedMediaFile[];
  at?: number;
}

declare module "../core/types" {
  interface CanvasNode {
    /** A general model stood in for one that is made for this. */
    approximate?: boolean;
    /** When it was last made to look taken. */
    deaiDone?: number;
    reversedPrompt?: string;
    reversedPromptModel?: string;
    reversedPromptCredits?: number | null;
    reversedPromptAt?: number;
    live?: LivePhoto;
    /** On the film that is to become a live photo: what its user chose, `prompt` being their own words. */
    liveOrder?: Pick<LivePhoto, "motion" | "target" | "prompt"> & { tier?: string };

    panoramaCamera?: PanoramaCamera;
    panoramaAutoRotate?: boolean;
    panoramaGuides?: boolean;
    panoramaPreview?: boolean;
    /** Its picture is 2:1 and has no seam. */
    panoramaNormalized?: boolean;
  }
}
