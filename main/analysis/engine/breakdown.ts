/*
 * Turns measured shots into the records of a breakdown and sums them up for the reader. Each shot
 * becomes a flat record with its place in time, its verdict and its camera values, and the summary
 * is computed from these records, not from the shots. The types are mostly taken from what the
 * functions return, so changing a returned field changes the format as well.
 */
import { sum } from "../../../common/values";
import { rounded, TRANSITION_ZH } from "../words";
import type { Shot } from "./shots";
import { type Verdict, verdictOf } from "./verdicts";

/** The records of `breakdown.json`. */

export type ShotRecord = ReturnType<typeof shotRecord>;

export interface Breakdown {
  source: {
    filename: string;
    duration: number;
    width: number;
    height: number;
    fps: number;
    has_audio: boolean;
  };
  analysis: { seconds: number; vlm: { used: boolean; status: string } };
  audio: { has_audio: boolean };
  assets: { storyboard: string; motion_storyboard: string };
  summary: ReturnType<typeof summaryOf>;
  shots: ShotRecord[];
}

/** What both kinds of result say of a shot. */
export const placeOf = ({ index, start, end, duration, enters }: Shot) => ({
  index,
  start,
  end,
  duration,
  transition_in: enters,
  transition: { type: enters, direction: "none" },
});

/**
 * The points of a track are left out; all its other fields are kept.
 */
export const trackRecords = ({ tracks }: Shot) => tracks.map(({ points: _, ...track }) => track);

export const shotRecord = (shot: Shot, assets: { sheet: string; motion_sheet: string }) => ({
  id: shot.id,
  ...placeOf(shot),
  base: verdictOf(shot),
  features: {
    camera_primitive: shot.camera.primitive,
    camera_primitive_zh: shot.camera.primitiveZh,
    camera_speed: shot.camera.speed,
    speed_curve: shot.camera.speedCurve,
    shake_level: shot.camera.shakeLevel,
    zoom_per_s: shot.camera.zoomPerS,
    pan_px_per_s: shot.camera.panPxPerS,
    pan_dir_deg: shot.camera.panDirDeg,
    rot_deg_per_s: shot.camera.rotDegPerS,
    local_motion_ratio: shot.camera.localMotionRatio,
    kenburns_score: shot.camera.kenburnsScore,
  },
  motion_tracks: trackRecords(shot),
  assets,
});

/**
 * Names come in the order of their first appearance: a, b, a gives "a ×2、b ×1".
 */
const tally = (names: string[]) =>
  [...new Set(names)].map((name) => `${name} ×${names.filter((one) => one === name).length}`).join("、");

/**
 * Shares go by time and not by number. Of shots of 2, 3 and 5 seconds, the first and last of one
 * label, that label has 7 of 10 seconds, a ratio of 0.7 shown as 70%.
 */
export function summaryOf(shots: ShotRecord[]) {
  const secondsOf = (some: ShotRecord[]) => sum(some.map(({ duration }) => duration));
  // A total of 0 would make the ratios NaN; divided by 1 they come out as 0.
  const whole = secondsOf(shots) || 1;
  // A later shot replaces an earlier one of the same label, which does no harm as only the label
  // and its Chinese name are used.
  const kinds = new Map<string, Verdict>(shots.map(({ base }) => [base.label, base]));
  const mix = [...kinds.values()]
    .map(({ label, label_zh }) => {
      const seconds = secondsOf(shots.filter(({ base }) => base.label === label));
      return { label, label_zh, ratio: rounded(seconds / whole, 4), seconds: rounded(seconds, 2) };
    })
    .sort((a, b) => b.ratio - a.ratio);
  // The first shot has nothing before it, so n shots have n - 1 joints. A kind without a
  // translation appears under its own name.
  const joints = shots.slice(1).map(({ transition_in: kind }) => TRANSITION_ZH.get(kind) ?? kind);
  // The confidence is weighted by duration: 0.9 over 2 seconds and 0.6 over 4 give 4.2 / 6 = 0.7.
  return {
    verdict: `共 ${shots.length} 镜：${mix.map(({ label_zh, ratio }) => `${label_zh} ${Math.round(ratio * 100)}%`).join("、")}`,
    confidence: rounded(sum(shots.map(({ base, duration }) => base.confidence * duration)) / whole, 3),
    shots: shots.length,
    avg_shot_s: rounded(whole / shots.length, 2),
    production_mix: mix,
    aspects: [
      `运镜：${tally(shots.map(({ features }) => features.camera_primitive_zh))}`,
      joints.length > 0 ? `转场：${tally(joints)}` : "一镜到底",
    ],
  };
}
