import type { ShotScan } from "../../../common/records/shots";
import { hundredths } from "../../../common/values";
import type { MediaError } from "../../media/errors";
import { from, type Work } from "../../media/ffmpeg";
import { type Bench, need, type Source } from "../bench";

export interface SceneSample {
  time: number;
  /** How different the picture is from the one before, from 0 to 1. */
  score: number;
}

interface Sense {
  floor: number;
  ceiling: number;
  /** Seconds between two cuts. */
  gap: number;
  /** Seconds at either end of the film. */
  margin: number;
  maxShots: number;
}

export const MAX_SHOTS = 12;
const USUAL: Sense = { floor: 0.18, ceiling: 0.45, gap: 2, margin: 2, maxShots: MAX_SHOTS };
/** Finds whatever may be a cut, for somebody who looks at each. */
const DETAIL: Sense = { floor: 0.06, ceiling: 0.18, gap: 0.25, margin: 0, maxShots: 24 };
const SCENE_FPS = 4;
const SCENE_SCORES = "select='gte(scene,0)',metadata=print:file=-";
/** Between two looks, a cut may lie this far to either side. */
const AROUND = 0.2;
/** What is seen before that only tells how much the film moves. */
const LEAD = 0.1;

/** The time stands somewhere in the first of two lines, the score in the second. */
export function sceneReader(take: (sample: SceneSample) => void) {
  let time = Number.NaN;
  return (line: string) => {
    const stamp = /pts_time:\s*(-?[\d.]+)/.exec(line);
    if (stamp) {
      time = Number(stamp[1]);
      return;
    }
    const score = /lavfi\.scene_score=\s*([\d.]+)/.exec(line);
    if (score && time >= 0) take({ time, score: Number(score[1]) });
    if (score) time = Number.NaN;
  };
}

/** A cut stands out from the film's own unrest: a fixed mark would miss soft films and cut up wild ones. */
export function pickSceneCuts(
  samples: SceneSample[],
  options: { duration: number; maxShots?: number; detail?: boolean; uncapped?: boolean },
): { cuts: number[]; threshold: number } {
  const { duration, maxShots, detail, uncapped } = options;
  if (samples.length === 0 || !(duration > 0)) return { cuts: [], threshold: 0 };
  const sense = detail ? DETAIL : USUAL;
  // The first picture has nothing that it could differ from. The second has no change before it that its own could
  // exceed: in a film that moves from the beginning it would always be a cut.
  const rest = samples.slice(1);
  if (rest[0]?.time < samples[0].time + DETAIL.gap) rest[0] = { ...rest[0], score: 0 };
  const scores = rest.map(({ score }) => score).sort((a, b) => a - b);
  const high = scores[Math.round((scores.length - 1) * 0.9)] ?? 0;
  const threshold = Math.min(sense.ceiling, Math.max(sense.floor, high * 1.8));
  const most = Math.min(sense.maxShots, Math.max(1, Number(maxShots) || MAX_SHOTS)) - 1;
  const candidates = rest
    .filter(({ time, score }) => score >= threshold && time > sense.margin && time < duration - sense.margin)
    .sort((a, b) => b.score - a.score);
  const cuts: number[] = [];
  for (const { time } of candidates) {
    if (cuts.length >= most && !uncapped) break;
    if (cuts.every((cut) => Math.abs(cut - time) >= sense.gap)) cuts.push(time);
  }
  return { cuts: cuts.map(hundredths).sort((a, b) => a - b), threshold };
}

/** Not the first picture of a shot, which may still be half of the shot before. */
export function representativeTime(start: number, end: number): number {
  const span = Math.max(0, end - start);
  return hundredths(start + span * (span <= 0.4 ? 0.5 : 0.4));
}

export interface ScanRequest {
  url: string;
  maxShots?: number;
  detail?: boolean;
  /** Only so much of the beginning is looked at. */
  seconds?: number;
}

/** Where one shot of a film ends and the next begins. */
export function createScan({ ffmpeg, openFilm, failed }: Bench) {
  /** The first picture of the new shot: a shot must not begin with the end of the one before. */
  async function exactly({ file }: Source, cut: number, signal?: AbortSignal): Promise<number> {
    const start = Math.max(0, cut - AROUND - LEAD);
    const near: SceneSample[] = [];
    const part = ["-ss", start.toFixed(3), "-t", String(LEAD + 2 * AROUND), ...from(file), "-map", "0:V:0"];
    const look = ["-vf", `scale=320:-2,${SCENE_SCORES}`, "-an", "-f", "null", "-"];
    const onLine = sceneReader((sample) => sample.time >= LEAD && near.push(sample));
    await ffmpeg.convert([...part, ...look], { signal, quick: true, onLine });
    const change = near.reduce((one, other) => (other.score > one.score ? other : one), {
      time: 0,
      score: 0,
    });
    return change.score > 0 ? hundredths(start + change.time) : cut;
  }

  return async function scanShots(
    { url, maxShots, detail = false, seconds }: ScanRequest,
    { signal, onProgress }: Work = {},
  ): Promise<ShotScan> {
    const unplayable = ["读不出原片时长：先确认这条视频能播放", "NO_DURATION"] as const;
    const source = await openFilm(url).catch((error: MediaError) => {
      need(!/^(?:EMPTY_MEDIA|NOT_FOUND|NOT_LOCAL)$/.test(error.code), "没有可分析的视频", "EMPTY_MEDIA");
      need(error.code !== "BAD_MEDIA", ...unplayable);
      throw error;
    });
    const { seconds: duration, width, height } = source;
    need(duration > 0, ...unplayable);
    const samples: SceneSample[] = [];
    const read = sceneReader((sample) => {
      samples.push(sample);
      onProgress?.(Math.min(1, sample.time / duration));
    });
    const scan = [
      "-vf",
      detail ? SCENE_SCORES : `fps=${SCENE_FPS},${SCENE_SCORES}`,
      "-an",
      "-f",
      "null",
      "-",
    ];
    await ffmpeg
      .convert(
        [...(seconds ? ["-t", String(Number(seconds))] : []), ...from(source.file), "-map", "0:V:0", ...scan],
        { signal, seconds: duration, onLine: read },
      )
      .catch(failed);
    const picked = pickSceneCuts(samples, { duration, maxShots, detail });
    const { threshold } = picked;
    // Those that are looked for in detail come from every picture already.
    const cuts = detail
      ? picked.cuts
      : await Promise.all(picked.cuts.map((cut) => exactly(source, cut, signal).catch(() => cut)));
    return {
      durationSec: hundredths(duration),
      width,
      height,
      ...(detail ? { cutCandidates: cuts } : { cuts }),
      strategy: detail ? "scene-candidates" : cuts.length > 0 ? "scene" : "",
      threshold: Number(threshold.toFixed(3)),
      sampleCount: samples.length,
      peak: samples.reduce((peak, { score }) => Math.max(peak, score), 0),
    };
  };
}
