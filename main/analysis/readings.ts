/*
 * Boils an engine's loosely typed JSON down to records with fixed fields. slimBreakdown takes a
 * decomposition that is already parsed, while readMotionProbe reads its own file from the result
 * folder. Both place shots through the same helper and pass each picture to the folder's show, so
 * building a record also copies files into the media folder. telemetryOf reads nothing: it
 * reshapes a finished breakdown into the record that a probe would give.
 */
import { join } from "node:path";
import {
  type CameraTelemetry,
  type DecomposedShot,
  LABEL_ZH,
  LABELS,
  type MotionTelemetry,
  type ReverseBreakdown,
  type ReviewNote,
} from "../../common/records/decomposition";
import {
  asNumber,
  asText,
  at,
  type Fields,
  fieldsOf,
  isRecord,
  listOf,
  recordsOf,
} from "../../common/values";
import type { ResultFolder } from "./results";
import { rounded, spanClock } from "./words";

/** An engine's files, which can be very large, as the little that pages and prompts need of them. */

function extractCameraTelemetry(given: unknown): CameraTelemetry {
  // A number that is missing or unreadable becomes 0 through rounded, so the record cannot tell
  // "not measured" from a measured zero. Texts with a fallback behave alike: no speed reads as
  // "static", no curve as "constant".
  const features = fieldsOf(given);
  return {
    primitive: asText(features.camera_primitive || features.camera) || "static",
    primitiveZh: asText(features.camera_primitive_zh),
    speed: asText(features.camera_speed) || "static",
    speedCurve: asText(features.speed_curve) || "constant",
    shakeLevel: rounded(features.shake_level, 2),
    zoomPerS: rounded(features.zoom_per_s, 4),
    panPxPerS: rounded(features.pan_px_per_s, 1),
    panDirDeg: rounded(features.pan_dir_deg, 1),
    rotDegPerS: rounded(features.rot_deg_per_s, 2),
    localMotionRatio: rounded(features.local_motion_ratio, 3),
    kenburnsScore: rounded(features.kenburns_score, 3),
  };
}

/**
 * Shared by both kinds of file, so that a shot's times are rounded alike in each, to hundredths:
 * 3.14159 becomes 3.14.
 */
const placeOf = (shot: Fields) => ({
  index: asNumber(shot.index),
  start: rounded(shot.start, 2),
  end: rounded(shot.end, 2),
  duration: rounded(shot.duration, 2),
  beats: listOf(shot.beats),
});

/**
 * The runner-up beside the chosen label. With label "a" and probs a 0.7, b 0.25, c 0.015, the
 * filter drops a as chosen and c as too small, and b is returned with p 0.25.
 */
function alternativeOf(base: Fields): DecomposedShot["alt"] {
  const [other] = Object.entries(fieldsOf(base.probs))
    .filter(([label, chance]) => label !== base.label && asNumber(chance) > 0.02)
    .sort(([, a], [, b]) => asNumber(b) - asNumber(a));
  // Nothing else lies above 0.02, so there is no alternative to show.
  if (!other) return null;
  // The lookup also narrows the plain text to a known label, which LABEL_ZH needs as its key. A
  // label outside LABELS is shown under its own name.
  const known = LABELS.find((label) => label === other[0]);
  return { label: other[0], labelZh: known ? LABEL_ZH[known] : other[0], p: rounded(other[1], 3) };
}

/**
 * One shot of a decomposition. It takes the engine's measured evidence before the general one,
 * cuts the lists to five and three entries, and waits for both of its pictures before it resolves.
 */
async function shotOf(shot: Fields, folder: ResultFolder, jobId: string): Promise<DecomposedShot> {
  const base = fieldsOf(shot.base);
  const place = placeOf(shot);
  // The shot's index belongs in the prefix: show removes a file of the same name before it copies,
  // so equally named sheets of two shots would otherwise replace each other. runReview builds the
  // same prefix, so a sheet shown there is replaced and not kept twice.
  const show = (name: string) => folder.show(at(shot, "assets", name), `reverse-${jobId}-s${place.index}`);
  return {
    ...place,
    clock: spanClock(shot.start, shot.end),
    label: asText(base.label),
    labelZh: asText(base.label_zh),
    confidence: rounded(base.confidence, 3),
    alt: alternativeOf(base),
    decidedBy: asText(base.decided_by),
    uncertain: asText(base.uncertain),
    disputed: asText(base.disputed),
    evidence: listOf(base.measured ?? base.evidence).slice(0, 5),
    seen: listOf(base.seen).slice(0, 3),
    transition: asText(shot.transition_in),
    transitionDetail: isRecord(shot.transition) ? shot.transition : null,
    camera: extractCameraTelemetry(shot.features),
    trajectories: listOf(shot.motion_tracks),
    sheet: await show("sheet"),
    motionSheet: await show("motion_sheet"),
  };
}

/**
 * The caller gives the parsed file and the review's note, which is passed on unchanged. The
 * report's path is only put together here; whether the file exists is not checked.
 */
export async function slimBreakdown(
  raw: Fields,
  { folder, jobId, review }: { folder: ResultFolder; jobId: string; review: ReviewNote },
): Promise<ReverseBreakdown> {
  // The names on the left depend on the order of the list on the right; change both together.
  const [source, summary, plan, audio] = [raw.source, raw.summary, raw.production_plan, raw.audio].map(
    fieldsOf,
  );
  // These pictures belong to the whole job, so their prefix has no shot number.
  const show = (name: string) => folder.show(at(raw, "assets", name), `reverse-${jobId}`);
  const shots: DecomposedShot[] = [];
  // One shot after another: the list keeps the engine's order, and only one picture is copied at a
  // time.
  for (const shot of recordsOf(raw.shots)) shots.push(await shotOf(shot, folder, jobId));
  // Of the plan's lists only the lengths go on; the entries themselves stay in the engine's file.
  const count = (name: string) => listOf(plan[name]).length;
  return {
    jobId,
    outDir: folder.path,
    report: join(folder.path, "report.html"),
    source: {
      name: asText(source.filename),
      duration: rounded(source.duration, 1),
      width: asNumber(source.width),
      height: asNumber(source.height),
      fps: rounded(source.fps, 2),
      hasAudio: !!source.has_audio,
    },
    elapsed: rounded(at(raw, "analysis", "seconds"), 1),
    vlm: {
      used: !!at(raw, "analysis", "vlm", "used"),
      status: asText(at(raw, "analysis", "vlm", "status")) || "off",
    },
    review,
    mix: recordsOf(summary.production_mix).map(({ label, label_zh, ratio, seconds }) => ({
      label: asText(label),
      labelZh: asText(label_zh || label),
      ratio: rounded(ratio, 4),
      seconds: rounded(seconds, 1),
    })),
    summary: {
      verdict: asText(summary.verdict),
      confidence: rounded(summary.confidence, 3),
      shots: asNumber(summary.shots) || shots.length,
      avgShot: rounded(summary.avg_shot_s, 2),
      aspects: listOf(summary.aspects).slice(0, 8),
      packaging: listOf(summary.packaging).slice(0, 8),
      production: asText(summary.production),
      realMaterial: summary.real_material ?? null,
      vlmNote: asText(summary.vlm),
    },
    remake: {
      modelName: asText(plan.model_name),
      calls: asNumber(plan.calls),
      units: count("units"),
      genShots: asNumber(plan.gen_shots),
      local: count("local"),
      avatar: count("avatar"),
      footage: count("footage"),
      summary: asText(plan.summary),
    },
    audio: {
      hasAudio: !!audio.has_audio,
      voice: !!at(audio, "voice", "present"),
      music: !!at(audio, "music", "present"),
      bpm: asNumber(at(audio, "music", "tempo_bpm")),
      noBeat: !!at(audio, "music", "no_beat"),
    },
    storyboard: await show("storyboard"),
    motionStoryboard: await show("motion_storyboard"),
    shots,
  };
}

/**
 * Fails when the file is missing or is no JSON, since nothing here catches what read throws; the
 * caller has to deal with it.
 */
export async function readMotionProbe(folder: ResultFolder, jobId: string): Promise<MotionTelemetry> {
  const raw = await folder.read("motion_probe.json");
  // Unlike in slimBreakdown, the work on all shots starts at once and this holds promises. The
  // camera's fields are passed on under the engine's own names, not through
  // extractCameraTelemetry.
  const shots = recordsOf(raw.shots).map(async (shot) => ({
    ...placeOf(shot),
    transitionIn: asText(shot.transition_in) || "cut",
    transition: isRecord(shot.transition) ? shot.transition : null,
    camera: fieldsOf(shot.camera),
    trajectories: listOf(shot.trajectories),
    motionSheetUrl: await folder.show(shot.motion_sheet, `vrev-mp-${jobId}-s${asNumber(shot.index)}`),
  }));
  // Promise.all keeps the order of the shots, and one failed copy fails the whole reading. The
  // storyboard is copied only after the shots are done.
  return {
    elapsed: rounded(raw.elapsed, 2),
    sbdEngine: asText(raw.sbd_engine) || "shots_hist_adaptive",
    sbdOnnx: raw.sbd_onnx ?? null,
    cuts: listOf(raw.cuts).map(asNumber),
    shots: await Promise.all(shots),
    motionStoryboardUrl: await folder.show(raw.motion_storyboard, `vrev-mp-${jobId}`),
  };
}

/** A decomposition has measured all that a motion probe does, under other names. */
export const telemetryOf = ({ elapsed, motionStoryboard, shots }: ReverseBreakdown): MotionTelemetry => ({
  elapsed,
  sbdEngine: "ozodo_video_shots",
  cuts: shots.slice(1).map(({ start }) => start),
  motionStoryboardUrl: motionStoryboard,
  shots: shots.map(({ index, start, end, duration, beats, trajectories, ...shot }) => ({
    index,
    start,
    end,
    duration,
    beats,
    trajectories,
    transitionIn: shot.transition || "cut",
    transition: shot.transitionDetail,
    camera: { ...shot.camera },
    motionSheetUrl: shot.motionSheet,
  })),
});
