import type { FilmCrop } from "../film-crop";
import type { SavedMediaFile, TranscribedSegment, Transcription } from "../gateway";
import type { AnalysisProgress, DecomposeRequest, ReverseBreakdown } from "../records/decomposition";
import type { ReversePromptRequest, ReversePromptResult } from "../records/reverse-prompt";
import type {
  DescribedShots,
  DescribeShotsRequest,
  ShotFrame,
  ShotScan,
  SplitResult,
} from "../records/shots";
import type { StitchFacts, StitchRequest } from "../records/stitch";
import { call, type Envelope, event } from "./define";

interface WorkRequest {
  /** With it the work tells how far it is, and can be stopped. */
  jobId?: string;
  /** The answer to paid work is kept under this name, also for a page that was loaded anew, until it is forgotten. */
  once?: string;
}
/** Work on a film. */
export interface FilmRequest extends WorkRequest {
  url: string;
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

export interface FilmFacts {
  name: string;
  durationSec: number;
  width: number;
  height: number;
  hasAudio: boolean;
}

export interface AudioClips {
  name: string;
  sourceDurationSec: number;
  totalClipDurationSec: number;
  clips: (TimedFile & { label: string; text: string; start: number; end: number })[];
}
export interface VoiceClips extends AudioClips {
  transcript: string;
  segments: TranscribedSegment[];
  credits: number | null;
}

export interface FilmTranscript extends Transcription {
  name: string;
  transcribedSec: number;
  /** The film goes on after what was listened to. */
  trimmed: boolean;
  sourceDurationSec: number;
}

export interface SliceRequest extends FilmRequest {
  segments: Span[];
  label?: string;
  /** Else they are silent. */
  keepAudio?: boolean;
}
export interface Slices {
  clips: (FilmFile & Span & { index: number; span: number })[];
  total: number;
  source: { durationSec: number; width: number; height: number };
}

export interface TailClipRequest extends FilmRequest {
  seconds?: number;
  includeAudio?: boolean;
  label?: string;
}
export interface TailClip extends FilmFile {
  startSec: number;
  sourceDurationSec: number;
  lastFrameUrl: string;
  lastFrameName: string;
}

type Span = { start: number; end: number };
type AskedClip = Span & { label?: string; text?: string };
type Voices = {
  roles?: (string | ({ name: string; lineHint?: string } & Partial<Span>))[];
  clips?: AskedClip[];
  seconds?: number;
  padSec?: number;
  minClipSec?: number;
  maxTotalSec?: number;
};
type Cropped = {
  cropW: number;
  cropH: number;
  sourceWidth: number;
  sourceHeight: number;
  mode: "crop" | "pad";
};
type Looking = { images: string[]; prompt?: string; system?: string; maxTokens?: number; model?: string };
type Color = { brightness: number; contrast: number; saturation: number };
type Watermark = { text: string; position: string; size: number; opacity: number };
type Work<More, Made> = ReturnType<typeof call<FilmRequest & More, Envelope<Made>>>;

const work = <More, Made>(name: string): Work<More, Made> => call(`kelvo:video:${name}`);
/** Work on something other than one film. */
const other = <Request, Made>(name: string) =>
  call<Request & WorkRequest, Envelope<Made>>(`kelvo:video:${name}`);

/** Local work on films. */
export const videoTools = {
  probe: work<object, FilmFacts>("probe"),
  audio: work<{ quality?: "media" | "asr" }, TimedFile>("audio"),
  audioClips: work<{ clips: AskedClip[]; sampleRate?: number; channels?: number }, AudioClips>("audio-clips"),
  frame: work<{ time?: number; lastFrame?: boolean }, TimedFile & { time: number }>("frame"),
  secondFrames: work<{ intervalSec?: number }, FrameSheet>("second-frames"),
  crop: work<Partial<FilmCrop>, FilmFile & Cropped>("crop"),
  color: work<Color, FilmFile>("color"),
  watermark: work<Watermark, FilmFile>("watermark"),
  upscale: work<{ factor: number }, FilmFile>("upscale"),
  /** The model that listens is paid. */
  extractVoices: work<Voices, VoiceClips>("extract-voices"),
  whiteModelRef: work<
    { seconds?: number; start?: number },
    FilmFile & { trimmed: boolean; sourceDurationSec: number }
  >("whitemodel-ref"),
  /** Paid. */
  transcribe: work<{ seconds?: number; model?: string }, FilmTranscript>("transcribe"),
  slice: work<SliceRequest, Slices>("slice"),
  tailClip: work<TailClipRequest, TailClip>("tail-clip"),
  stitch: other<StitchRequest, FilmFile & StitchFacts>("stitch"),
  /** When each line of a reading begins; empty when its pauses do not tell. */
  lineTimes: work<{ lines: string[] }, { starts: number[] }>("line-times"),

  /** `seconds`: only so much of the beginning is looked at. */
  shots: work<{ maxShots?: number; detail?: boolean; seconds?: number }, ShotScan>("shots"),
  /** The first 12 times. */
  frames: work<{ times: number[] }, { frames: ShotFrame[] }>("frames"),
  /** The model that looks is paid, in these three. */
  describe: other<DescribeShotsRequest, DescribedShots>("describe"),
  describeFrames: other<Looking, { text: string; credits: number; model: string }>("describe-frames"),
  splitAll: work<{ maxShots?: number; withDescribe?: boolean }, SplitResult>("split-all"),

  /** The engine's decomposition; its review is paid. */
  reverse: other<DecomposeRequest, ReverseBreakdown>("reverse"),
  reverseCancel: call<{ jobId: string }, Envelope<{ cancelled: boolean }>>("kelvo:video:reverse-cancel"),
  reverseActive: call<void, Envelope<string[]>>("kelvo:video:reverse-active"),
  reverseReport: other<{ outDir: string }, { path: string }>("reverse-report"),
  onReverseProgress: event<AnalysisProgress & { jobId: string }>("kelvo:video:reverse-progress"),
  /** Paid. */
  reversePrompt: work<Partial<ReversePromptRequest>, ReversePromptResult>("reverse-prompt"),
  reversePromptCancel: call<{ jobId: string }, Envelope<{ cancelled: boolean }>>(
    "kelvo:video:reverse-prompt-cancel",
  ),
  reversePromptActive: call<void, Envelope<string[]>>("kelvo:video:reverse-prompt-active"),
  onReversePromptProgress: event<AnalysisProgress & { jobId: string }>("kelvo:video:reverse-prompt-progress"),

  /** An answer that was kept `once` but is of no use. */
  forget: call<{ once: string }>("kelvo:video:forget"),
  /** Stops a job of any kind. */
  cancel: call<{ jobId: string }, { cancelled: boolean }>("kelvo:video:cancel"),
  onProgress: event<{ jobId: string; share: number }>("kelvo:video:progress"),
};
