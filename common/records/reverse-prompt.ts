/** What a model has read out of a whole film: how it was made, its shots, and prompts that would make it again. */
export interface ReversePromptResult {
  model: string;
  credits: number | null;
  createdAt: number;
  /** Media addresses; empty when there is none. */
  firstFrameUrl: string;
  motionStoryboardUrl: string;
  contactSheets: { index: number; startSec: number; endSec: number; mediaUrl: string }[];
  forensics: null | { verdict: string; mix: ProductionShare[] };
  meta: {
    durationSec: number;
    width: number;
    height: number;
    ratio: string;
    hasAudio: boolean;
    /** Only the beginning was looked at. */
    truncated: boolean;
  };
  summary: Partial<Record<SummaryField, string>>;
  shots: ReversedShot[];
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

export interface ReversedShot {
  /** From 1. */
  index: number;
  clock: string;
  transitionLabel?: string;
  shotSize?: string;
  cameraPrimitiveZh?: string;
  cameraMovement?: string;
  subjectAction?: string;
  trajectories?: { id: string; description: string }[];
  environmentMotion?: string;
  lightingMood?: string;
  spoken?: string;
  thumbUrl?: string;
  motionThumbUrl?: string;
  singleShotPrompt?: string;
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
