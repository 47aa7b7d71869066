import { basename } from "node:path";
import { type BenchOptions, createBench, hundredths } from "./bench";
import { createCuts } from "./cuts";
import { createEdits } from "./edits";
import { createStitch } from "./stitch";

export type VideoTools = ReturnType<typeof createVideoTools>;

/** Local work on films, which costs nothing. Every result is a new file of the media folder. */
export function createVideoTools(options: BenchOptions) {
  const bench = createBench(options);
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
    stitchClips: createStitch(bench),
  };
}
