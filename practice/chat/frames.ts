import type { Asked } from "./asked";
import { drawing, filmOf } from "./drama/film";
import { skillIn } from "./progress";

/** Draws what a new storyboard lacks, when the program says so; undefined for every other request. */
export function framesAnswer(asked: Asked): object | undefined {
  const note = asked.turns.at(-1)?.text.match(/分镜里的 (Clip.*) 还没有关键帧/)?.[1];
  return note && skillIn(asked.system)
    ? drawing(
        filmOf(asked),
        note.split("、").map((clip) => `${clip}_KF1`),
      )
    : undefined;
}
