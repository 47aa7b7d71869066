/** What is measured of a film without a model: its shots, how the camera and the things in them move, how they were made. */

export const LABEL_ZH = {
  live_action: "实拍",
  ai_video: "AI 生成视频",
  avatar: "数字人口播",
  cg_3d: "3D 渲染",
  code_render: "代码/模板渲染",
  screen_capture: "录屏/截图",
  still_motion: "静态图推拉",
  static_hold: "静帧停留",
  anim_2d: "2D 动画",
  stop_motion: "定格动画",
  film_footage: "影视片段",
};
export type ProductionLabel = keyof typeof LABEL_ZH;
export const LABELS = Object.keys(LABEL_ZH) as ProductionLabel[];

export interface AnalysisProgress {
  stage: string;
  /** From 0 to 1; absent while the engine is being prepared. */
  percent?: number;
  line: string;
}

export interface CameraTelemetry {
  primitive: string;
  primitiveZh: string;
  speed: string;
  speedCurve: string;
  shakeLevel: number;
  zoomPerS: number;
  panPxPerS: number;
  panDirDeg: number;
  rotDegPerS: number;
  localMotionRatio: number;
  kenburnsScore: number;
}

/** An engine's own record, passed on as it is. */
type Told = Record<string, unknown>;

interface MeasuredShot {
  index: number;
  start: number;
  end: number;
  duration: number;
  beats: unknown[];
  trajectories: unknown[];
}

export interface ProbedShot extends MeasuredShot {
  transitionIn: string;
  /** Its `type` and `direction`. */
  transition: Told | null;
  camera: Told;
  motionSheetUrl: string;
}

export interface MotionTelemetry {
  elapsed: number;
  sbdEngine: string;
  sbdOnnx?: unknown;
  cuts: number[];
  motionStoryboardUrl: string;
  shots: ProbedShot[];
}

export interface DecomposedShot extends MeasuredShot {
  clock: string;
  label: string;
  labelZh: string;
  confidence: number;
  /** The next most likely label. */
  alt: { label: string; labelZh: string; p: number } | null;
  decidedBy: string;
  uncertain: string;
  disputed: string;
  evidence: unknown[];
  seen: unknown[];
  /** Here the name, unlike in a probed shot. */
  transition: string;
  transitionDetail: Told | null;
  camera: CameraTelemetry;
  motionSheet: string;
  sheet: string;
}

export interface ReviewNote {
  used: boolean;
  shots: number;
  credits: number;
  model: string;
  skipped: number;
  /** Empty when nothing went wrong. */
  reason: string;
}

export interface ReverseBreakdown {
  jobId: string;
  outDir: string;
  report: string;
  source: { name: string; duration: number; width: number; height: number; fps: number; hasAudio: boolean };
  elapsed: number;
  vlm: { used: boolean; status: string };
  review: ReviewNote;
  mix: { label: string; labelZh: string; ratio: number; seconds: number }[];
  summary: {
    verdict: string;
    confidence: number;
    shots: number;
    avgShot: number;
    aspects: unknown[];
    packaging: unknown[];
    production: string;
    realMaterial: unknown;
    vlmNote: string;
  };
  remake: Record<"calls" | "units" | "genShots" | "local" | "avatar" | "footage", number> & {
    modelName: string;
    summary: string;
  };
  audio: { hasAudio: boolean; voice: boolean; music: boolean; bpm: number; noBeat: boolean };
  storyboard: string;
  motionStoryboard: string;
  shots: DecomposedShot[];
}

export interface DecomposeRequest {
  url: string;
  depth?: "fast" | "full";
  /** A model looks at up to eight shots, and is paid for each; on unless false. */
  review?: boolean;
  jobId?: string;
}
