/*
 * The tools for films are put together here from one bench, and each factory adds its functions to
 * a single flat object. `transcribeAudio` is split from the other options because only
 * `createTranscribe` takes it. Names from the spread groups share one namespace, so a later one
 * would replace an earlier one of the same name.
 */
import { basename } from "node:path";
import { hundredths } from "../../common/values";
import { type BenchOptions, createBench } from "./bench";
import { createCuts } from "./cuts";
import { createEdits } from "./edits";
import { createGrid } from "./grid";
import { createSecondFrames } from "./second-frames";
import { createTranscribe, type TranscribeAudio } from "./speech";
import { createScan } from "./split/scan";
import { createStitch } from "./stitch";
import { createLineTimes } from "./stitch/lines";
import { createVoices } from "./voices";

export type VideoTools = ReturnType<typeof createVideoTools>;

export interface VideoToolsOptions extends BenchOptions {
  transcribeAudio: TranscribeAudio;
}

/** Work on films where they lie. Every result is a new file of the media folder; only listening costs anything. */
export function createVideoTools({ transcribeAudio, ...options }: VideoToolsOptions) {
  const bench = createBench(options);
  // Made before the object because `createVoices` needs it too. Both then use the same memory of
  // readings, and the same sound is not paid for twice.
  const transcribe = createTranscribe(bench, transcribeAudio);
  return {
    async probe({ url }: { url: string }) {
      const { file, seconds, width, height, fps, codec, hasSound } = await bench.open(url);
      return {
        name: basename(file),
        durationSec: hundredths(seconds),
        width,
        height,
        fps,
        codec,
        hasAudio: hasSound,
      };
    },
    ...createCuts(bench),
    ...createEdits(bench),
    extractSecondFrames: createSecondFrames(bench),
    stitchClips: createStitch(bench),
    lineTimes: createLineTimes(bench),
    scanShots: createScan(bench),
    transcribe,
    ...createVoices(bench, transcribe),
    stitchImageGrid: createGrid(bench, options.materials),
  };
}
