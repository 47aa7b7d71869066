import type { SavedMediaFile } from "../gateway";
import { call, type Envelope } from "./define";

/** Local work on films. */
export const videoTools = {
  audio: call<{ url: string; quality?: "media" }, Envelope<SavedMediaFile & { durationSec: number }>>(
    "kelvo:video:audio",
  ),
};
