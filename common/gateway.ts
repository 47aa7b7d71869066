/** Records of the gateway that pages and the main process both read. */

/** One file in the media folder; pages load it by `mediaUrl`. */
export interface SavedMediaFile {
  name: string;
  filePath: string;
  mediaUrl: string;
  bytes: number;
  kind?: "image" | "video" | "audio" | "asset";
  [field: string]: unknown;
}

export type TaskFile = SavedMediaFile & { kind: "image" | "video" | "audio" | "asset" };

/** Who asked for a generation: the node and project that wait for it. */
export interface GenerationClient {
  nodeId?: string;
  projectName?: string;
  externalJobId?: string;
  /** The run of the node that asked. */
  runId?: string;
  [field: string]: unknown;
}

/** A task as its query answers it; files are in the media folder already. */
export interface MiraboTask {
  taskId: string;
  /** As the gateway spells it; only exactly "succeeded" comes with files. */
  state: string;
  model: string | null;
  seconds: number | null;
  durationSec: number | null;
  credits: number | null;
  budget: number | null;
  elapsedMs: number | null;
  /** {message, code} once the task has failed. */
  error: TaskError | null;
  files: TaskFile[];
}

export interface MiraboImageRequest {
  prompt: string;
  model?: string;
  /** Width "x" height in pixels. */
  size?: string;
  quality?: string;
  n?: number;
  background?: string;
  refImages?: string[];
  /** Splits one source image into layers. */
  layerDecomposition?: boolean;
  timeout?: number;
  /**
   * The buyer's own name for this purchase, which it has on disk before it asks. Under it the result is kept, through
   * reloads and restarts, until the buyer says that it has landed.
   */
  ticket?: string;
  /** Only callers in the main process can cancel, and only until the request leaves. */
  signal?: AbortSignal;
}

export interface MiraboImageFile extends SavedMediaFile {
  layerName?: string;
  zIndex?: number;
  boundingBox?: unknown;
}

export interface MiraboImageResult {
  files: MiraboImageFile[];
  revisedPrompt: string | null;
  credits: number | null;
  budget: number | null;
  layerCount: number | null;
  model: string;
  size: string;
  quality: string;
}

/** What a film shall be. */
export interface VideoOrder {
  prompt?: string;
  apiModel?: string;
  model?: string;
  seconds?: number | string;
  duration?: unknown;
  ratio?: string;
  resolution?: string;
  resolutionTier?: string;
  orientation?: string;
  stylePreset?: number | string;
  seed?: number | string;
  /** What each reference shows; names and roles only. */
  refSlots?: Record<string, unknown>[];
  audioRoles?: Record<string, unknown>[];
  refImages?: string[];
  refAudios?: string[];
  refVideos?: (string | { src: string; name?: string; durationSec?: number; mime?: string })[];
  /** The user saw a prompt whose "@图1" tokens point at fixed places of the image list. */
  reviewedPrompt?: boolean;
  videoSubjectToReplace?: string;
  vendor?: string;
  kind?: string;
  workflow?: string;
  /** The canvas's own id of the model. */
  variant?: string;
  /** Width "x" height in pixels. */
  size?: string;
}

export interface MiraboVideoRequest extends VideoOrder {
  client?: GenerationClient;
  /** Only callers in the main process can cancel, and only until the request leaves. */
  signal?: AbortSignal;
}

export interface MiraboVideoSubmission {
  taskId: string;
  state: string;
  model: string;
  seconds: number | null;
  reserved: number | null;
  budget: number | null;
  quoteReason: string | null;
}

export interface TaskError {
  message?: string;
  code?: string | null;
  hint?: string;
}

export interface VideoQuote {
  secondsRange: [shortest: number, longest: number];
  /** Null when no price is known. */
  credits: number | null;
}

/** The fields differ by model family; each family reads its own, and some under two names. */
export interface MiraboAudioRequest {
  prompt: string;
  model?: string;
  format?: string;
  sampleRate?: number;
  sample_rate?: number;
  channels?: number;
  references?: { audioData?: string }[];
  voiceId?: string;
  voice_id?: string;
  voiceDesc?: string;
  voice_desc?: string;
  volume?: number;
  enable_cbr?: boolean;
  bit_rate?: number;
  quality?: number;
  rate?: number;
  seed?: number;
  enable_aigc_tag?: boolean;
  pitch?: number;
  pitchRate?: number;
  pitch_rate?: number;
  speechRate?: number;
  speech_rate?: number;
  loudnessRate?: number;
  loudness_rate?: number;
  previewText?: string;
  bitrate?: number;
  speed?: number;
  vol?: number;
  emotion?: string;
  languageBoost?: string;
  language?: string;
  emotionMode?: string;
  emotionVector?: Record<string, number>;
  emotionAudio?: string;
  client?: GenerationClient;
}

export interface MiraboAudioSubmission {
  taskId: string;
  pollUrl: string;
  state: string;
  model: string;
  voiceId: string;
  voiceName: string;
  reserved: number | null;
  budget: number | null;
  credits: number | null;
}

export interface MiraboAudioTask {
  taskId: string;
  /** In lower case. */
  state: string;
  durationSec: number | null;
  voiceId: string | null;
  credits: number | null;
  /** {message, code} once the task has failed. */
  error: TaskError | null;
  files: SavedMediaFile[];
}

export interface ClonedVoice {
  id: string;
  name: string;
  durationSec: number | null;
  previewUrl: string;
}

export interface MinimaxVoice {
  id: string;
  name: string;
  description: string;
  category: string;
  createdTime: unknown;
}

export interface TranscriptionRequest {
  audioBase64: string;
  mimeType?: string;
  seconds?: number;
  model?: string;
  language?: string;
  timeout?: number;
}

export interface TranscribedWord {
  start: number;
  end: number;
  word: string;
  prob: number;
}

export interface TranscribedSegment {
  start: number;
  end: number;
  text: string;
  words: TranscribedWord[];
}

export interface Transcription {
  text: string;
  /** All times are seconds. */
  duration: number;
  segments: TranscribedSegment[];
  words: TranscribedWord[];
  model: string;
  elapsedMs: number;
  credits: number;
}
