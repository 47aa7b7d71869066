/*
 * Takes a film from its address to its shots, one picture of each and, if wanted, a described
 * cast. splitAll runs the steps in order, since the cuts give the times for the pictures and the
 * pictures are what gets described. The single steps are also handed out for callers who want only
 * one of them.
 */
import type { ShotFrame, SplitResult } from "../../../common/records/shots";
import type { Work } from "../../media/ffmpeg";
import type { VideoTools } from "..";
import { need } from "../bench";
import { createRecognition, numberedCast, type RecognitionOptions } from "./recognition";
import { MAX_SHOTS, representativeTime } from "./scan";

export interface VideoSplitOptions extends RecognitionOptions {
  videoTools: Pick<VideoTools, "scanShots" | "extractFrame">;
}

export interface SplitRequest {
  url: string;
  maxShots?: number;
  withDescribe?: boolean;
}

export type VideoSplit = ReturnType<typeof createVideoSplit>;

/** A film's shots, one picture of each, and its cast. Only the cast costs anything. */
export function createVideoSplit({ videoTools, ...options }: VideoSplitOptions) {
  const { scanShots, extractFrame } = videoTools;
  const { describeShots, describeFramesRaw } = createRecognition(options);

  /** One by one: a single selection silently leaves out the times that lie between two pictures. */
  async function extractFrames({ url, times }: { url: string; times?: number[] }, work: Work = {}) {
    const wanted = (Array.isArray(times) ? times : []).slice(0, MAX_SHOTS);
    need(wanted.length > 0, "没有要抽取的时间点", "EMPTY_TIMES");
    const frames: ShotFrame[] = [];
    for (const given of wanted) {
      // Negative times and anything that is not a number become the beginning of the film.
      const time = Math.max(0, Number(given) || 0);
      const { mediaUrl, name, bytes } = await extractFrame({ url, time }, { signal: work.signal });
      frames.push({ time: Math.round(time * 100) / 100, mediaUrl, name, bytes, durationSec: 0 });
      work.onProgress?.(frames.length / wanted.length);
    }
    return { frames };
  }

  async function splitAll(
    { url, maxShots, withDescribe = true }: SplitRequest,
    { signal, onProgress }: Work = {},
  ): Promise<SplitResult> {
    // Fits a step's own 0 to 1 into its part of the whole: with (0.5, 0.2), half of the pictures
    // report 0.6. Describing reports nothing, so progress ends at 0.7.
    const step = (begin: number, size: number): Work => ({
      signal,
      onProgress: (share) => onProgress?.(begin + share * size),
    });
    const scan = await scanShots({ url, maxShots }, step(0, 0.5));
    const { cuts = [] } = scan;
    // Each shot ends at the next cut, the last one at the end of the film. Cuts at 3 and 7 in 10
    // seconds give the times 1.2, 4.6 and 8.2.
    const times = [0, ...cuts].map((start, shot) =>
      representativeTime(start, cuts[shot] ?? scan.durationSec),
    );
    const { frames } = await extractFrames({ url, times }, step(0.5, 0.2));
    if (!withDescribe)
      return { ...scan, cuts, frames, cast: numberedCast(frames.length), note: "", credits: 0 };
    // The details of the face check are taken out here and do not reach the result of a split.
    const { cvInfo: _, ...described } = await describeShots({ frames }, { signal });
    return { ...scan, cuts, frames, ...described };
  }

  return { scanShots, extractFrames, describeShots, describeFramesRaw, splitAll };
}
