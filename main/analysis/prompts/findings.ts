import type { MotionTelemetry, ReverseBreakdown } from "../../../common/records/decomposition";

export const MAX_DNA_SHOTS = 24;

/** What is known of a film before a model has looked at it. */
export interface Findings {
  meta: { durationSec: number; width: number; height: number; fps: number; hasAudio: boolean };
  ratio: string;
  /** The telemetry's, when it has any. */
  cuts: number[];
  transcript?: { text: string; segments: { start: number; end: number; text: string }[] };
  forensics?: Pick<ReverseBreakdown, "summary" | "mix">;
  motionTelemetry?: MotionTelemetry;
}

const RATIOS = ["9:16", "16:9", "3:4", "4:3", "1:1", "21:9"];

export function inferAspectRatio(width: number, height: number): string {
  const miss = (ratio: string) => {
    const [wide, high] = ratio.split(":").map(Number);
    return Math.abs(Math.log(wide / high / (width / height)));
  };
  return width > 0 && height > 0
    ? RATIOS.reduce((best, one) => (miss(one) < miss(best) ? one : best))
    : RATIOS[0];
}
