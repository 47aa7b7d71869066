import type { SavedMediaFile } from "../../../common/gateway";
import { type FieldsOf, kept, ofMedium } from "../../../common/node-fields";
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

export const imageToolFields = {
  /** A general model stood in for one that is made for this. */
  approximate: kept<boolean>(),
  /** When it was last made to look taken. */
  deaiDone: ofMedium<number>(),
  reversedPrompt: ofMedium<string>({ isRead: true, take: String }),
  reversedPromptModel: ofMedium<string>(),
  reversedPromptCredits: ofMedium<number | null>(),
  reversedPromptAt: ofMedium<number>(),
  live: ofMedium<LivePhoto>({ take: (said) => said }),
  /** On the film that is to become a live photo: what its user chose, `prompt` being their own words. */
  liveOrder: kept<Pick<LivePhoto, "motion" | "target" | "prompt"> & { tier?: string }>(),

  panoramaCamera: kept<PanoramaCamera>(),
  panoramaAutoRotate: kept<boolean>(),
  panoramaGuides: kept<boolean>(),
  panoramaPreview: kept<boolean>(),
  /** Its picture is 2:1 and has no seam. */
  panoramaNormalized: kept<boolean>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof imageToolFields> {}
}
