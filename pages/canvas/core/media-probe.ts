import { steadyNow } from "../../../common/steady-time";
import { mediaEvent, readableOrigin, releaseMedia } from "../../media-elements";
import { type Canvas, extend } from "./canvas";
import { type MediaSize, measureMedia } from "./media-size";

declare module "./canvas" {
  interface Canvas {
    /** In seconds; 0 when it cannot be told. */
    probeMediaDuration(src: string | undefined): Promise<number>;
    /** In pixels; null when it cannot be shown, nothing when that takes too long to tell. */
    probeMediaSize(src: string, isFilm: boolean): Promise<MediaSize | null | undefined>;
    /** One frame as a small JPEG data address; empty when there is none to be had. */
    grabPoster(src: string | undefined, at?: number): Promise<string>;
  }
}

const SIZE_MS = 5000;
const DURATION_MS = 8000;
const POSTER_MS = 5000;
/** A still at the very end may be beyond the last frame. */
const END_MARGIN = 0.05;

function drawFrame(clip: HTMLVideoElement): string {
  const surface = document.createElement("canvas");
  surface.width = clip.videoWidth || 640;
  surface.height = clip.videoHeight || 360;
  surface.getContext("2d")?.drawImage(clip, 0, 0, surface.width, surface.height);
  return surface.toDataURL("image/jpeg", 0.7);
}

export function installMediaProbes(canvas: Canvas) {
  /** Works on a clip that nobody sees. */
  async function withClip<T>(preload: "metadata" | "auto", work: (clip: HTMLVideoElement) => T) {
    const clip = document.createElement("video");
    Object.assign(clip, { preload, muted: true, playsInline: true });
    try {
      return await work(clip);
    } finally {
      releaseMedia(clip);
    }
  }

  /** Recordings do not say how long they are, and some films do not play in a page; the main process reads them all. */
  async function readLength(url: string): Promise<number> {
    const answer = await canvas.bridge?.videoTools.probe({ url }).catch(() => undefined);
    return (answer?.ok && answer.data.durationSec) || 0;
  }

  extend(canvas, {
    async probeMediaDuration(src) {
      if (!src) return 0;
      return withClip("metadata", async (clip) => {
        const known = mediaEvent(clip, "loadedmetadata", DURATION_MS);
        clip.src = canvas.mediaAddress(src);
        await known;
        return Number.isFinite(clip.duration) ? clip.duration : 0;
      }).then((seconds) => seconds || readLength(src));
    },
    probeMediaSize: (src, isFilm) =>
      new Promise((resolve) => {
        setTimeout(resolve, SIZE_MS);
        measureMedia(canvas.mediaAddress(src), isFilm).then(resolve, () => resolve(null));
      }),
    async grabPoster(src, at = 0.1) {
      if (!src) return "";
      return withClip("auto", async (clip) => {
        const end = steadyNow() + POSTER_MS;
        clip.crossOrigin = readableOrigin(src);
        const loaded = mediaEvent(clip, "loadeddata", POSTER_MS);
        clip.src = canvas.mediaAddress(src);
        if (!(await loaded)) return "";
        const last = Number.isFinite(clip.duration) ? Math.max(0, clip.duration - END_MARGIN) : at;
        const sought = mediaEvent(clip, "seeked", Math.max(0, end - steadyNow()));
        clip.currentTime = Math.min(at, last);
        return (await sought) ? drawFrame(clip) : "";
      }).catch(() => "");
    },
  });
}
