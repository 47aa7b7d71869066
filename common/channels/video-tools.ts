import type { FilmCrop } from "../film-crop";
import type { SavedMediaFile } from "../gateway";
import { call, type Envelope, event } from "./define";

/** Work on a film. With a job's name it tells how far it is, and can be stopped. */
export interface FilmRequest {
  url: string;
  jobId?: string;
}
export type TimedFile = SavedMediaFile & { durationSec: number };
export type FilmFile = TimedFile & { width: number; height: number };

export interface FrameSheet extends SavedMediaFile {
  frames: number;
  cols: number;
  rows: number;
  /** In seconds; longer than was asked for when `stepAdjusted`. */
  intervalSec: number;
  stepAdjusted: boolean;
  sourceDurationSec: number;
  width: number;
  height: number;
}

export interface VoiceClips {
  clips: (TimedFile & { label: string; text: string; start: number; end: number })[];
  credits: number | null;
}

type Color = { brightness: number; contrast: number; saturation: number };
type Watermark = { text: string; position: string; size: number; opacity: number };
type Work<More, Made> = ReturnType<typeof call<FilmRequest & More, Envelope<Made>>>;

const work = <More, Made>(name: string): Work<More, Made> => call(`kelvo:video:${name}`);

/** Local work on films. */
export const videoTools = {
  audio: work<{ quality?: "media" }, TimedFile>("audio"),
  frame: work<{ time: number }, SavedMediaFile & { time: number }>("frame"),
  secondFrames: work<{ intervalSec?: number }, FrameSheet>("second-frames"),
  crop: work<FilmCrop, FilmFile>("crop"),
  color: work<Color, FilmFile>("color"),
  watermark: work<Watermark, FilmFile>("watermark"),
  upscale: work<{ factor: number }, FilmFile>("upscale"),
  /** The model that listens is paid. */
  extractVoices: work<object, VoiceClips>("extract-voices"),
  whiteModelRef: work<{ seconds: number; start?: number }, FilmFile & { sourceDurationSec: number }>(
    "whitemodel-ref",
  ),
  cancel: call<{ jobId: string }, { cancelled: boolean }>("kelvo:video:cancel"),
  onProgress: event<{ jobId: string; share: number }>("kelvo:video:progress"),
};
