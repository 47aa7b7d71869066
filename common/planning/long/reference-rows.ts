import { stretchesOf } from "../../seconds";
import { hundredths } from "../../values";
import type { LongfilmBeat, LongfilmPlanShot } from "./records";
import type { ShotPlan } from "./shot-planner";

/* The shot table of a film that follows a reference video. */

/** The seconds of every shot that needs a description: a generation with cuts holds several. */
export const longfilmRefFlatShots = ({ shots }: ShotPlan): number[] =>
  shots.flatMap(({ cuts, span }) =>
    stretchesOf(
      cuts.map(({ offset }) => offset),
      span,
    ).map(({ start, end }) => hundredths(end - start)),
  );

/** The descriptions are taken by their place; a missing one is the idea. */
export function referenceRows(
  { shots }: ShotPlan,
  idea: string,
  described: LongfilmBeat[],
): LongfilmPlanShot[] {
  const waiting = [...described];
  return shots.map((shot) => {
    const beats = Array.from({ length: shot.cuts.length + 1 }, () => {
      const { prompt = "", line = "" } = waiting.shift() ?? {};
      return { prompt: prompt || idea || "沿用参考视频这一段的画面、机位与运镜，重拍一遍", line };
    });
    const all = (field: keyof LongfilmBeat) => beats.flatMap((beat) => beat[field] || []).join(" ");
    return { ...shot, beats, prompt: all("prompt"), line: all("line") };
  });
}
