/** What a model has read out of a whole film, with every field there. */
export interface VideoDna {
  meta: {
    durationSec: number;
    /** Only so much was looked at. */
    analyzeEndSec: number;
    truncated: boolean;
    width: number;
    height: number;
    fps: number;
    hasAudio: boolean;
    ratio: string;
  };
  summary: Record<SummaryField, string>;
  styleAnchor: string;
  environmentAnchor: string;
  firstFrameImagePrompt: string;
  i2vMotionPrompt: string;
  overallSoundscape: string;
  nonDiegeticMusic: string;
  shots: DnaShot[];
}

export interface ContactSheet {
  index: number;
  startSec: number;
  endSec: number;
  cols: number;
  rows: number;
  mediaUrl: string;
}

/** How a film was made, its shots, and prompts that would make it again. */
export interface ReversePromptResult extends VideoDna {
  jobId: string;
  model: string;
  credits: number | null;
  createdAt: number;
  /** Media addresses; empty when there is none. */
  firstFrameUrl: string;
  motionStoryboardUrl: string;
  /** What found the cuts. */
  sbdEngine: string;
  cuts: number[];
  contactSheets: ContactSheet[];
  transcript: null | { text: string; segments: { start: number; end: number; text: string }[] };
  forensics: null | { verdict: string; mix: ProductionShare[]; packaging: unknown[]; aspects: unknown[] };
  prompts: {
    h3T2va: string;
    h3Ref2va: string;
    seedance: string;
    firstFrame: string;
    i2v: string;
    /** Parts of at most 15 seconds. */
    segments?: Partial<Record<"h3T2va" | "h3Ref2va" | "seedance", PromptSegment[]>>;
  };
}

export interface ProductionShare {
  label: string;
  labelZh: string;
  /** From 0 to 1. */
  ratio: number;
}

export type SummaryField =
  | "verdict"
  | "productionMethod"
  | "subjectSummary"
  | "hookAnalysis"
  | "pacingStyle"
  | "editingBreakdown"
  | "cameraAndLens"
  | "trajectorySummary"
  | "lightingAndColor"
  | "packagingAndEffects"
  | "soundAndMusic";

export interface DnaTrack {
  id: string;
  target: string;
  pathShape: string;
  pathShapeZh: string;
  /** [x, y] in shares of the picture. */
  from: [number, number] | null;
  to: [number, number] | null;
  easing: string;
  easingZh: string;
  description: string;
}

export interface DnaShot {
  /** From 1. */
  index: number;
  startSec: number;
  endSec: number;
  durationSec: number;
  clock: string;
  shotSize: string;
  cutType: string;
  transitionIn: string;
  transitionDir: string;
  transitionLabel: string;
  cameraPrimitive: string;
  cameraPrimitiveZh: string;
  cameraSpeed: string;
  speedCurve: string;
  shakeLevel: number;
  cameraMovement: string;
  trajectories: DnaTrack[];
  subjectAction: string;
  environmentMotion: string;
  lightingMood: string;
  spoken: string;
  audioCue: string;
  singleShotPrompt: string;
  thumbUrl: string;
  motionThumbUrl: string;
}

export interface PromptSegment {
  index: number;
  startSec: number;
  endSec: number;
  seconds: number;
  text: string;
}

export interface ReversePromptRequest {
  model: string;
  withAudio: boolean;
  withMotion: boolean;
  withForensics: boolean;
}
