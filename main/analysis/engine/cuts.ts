import { pickSceneCuts } from "../../video/split/scan";
import type { Watched } from "./watch";

export interface Boundary {
  time: number;
  kind: "cut" | "fade" | "flash";
}

/** How far before and after a dip the picture is looked at, and how near to it a cut is the same event. */
const AROUND = 0.6;
const SAME = 0.25;

/** The picture goes to black or to white for a moment, and comes back. */
const DIPS = [
  { kind: "fade", longest: 1.5, isIn: (light: number) => light < 16, isOut: (light: number) => light > 35 },
  {
    kind: "flash",
    longest: 0.5,
    isIn: (light: number) => light > 235,
    isOut: (light: number) => light < 205,
  },
] as const;

function dipsOf({ frames }: Watched) {
  return DIPS.flatMap(({ kind, longest, isIn, isOut }) => {
    const runs: { start: number; end: number }[] = [];
    for (const [index, { time, brightness }] of frames.entries()) {
      if (!isIn(brightness)) continue;
      if (index > 0 && isIn(frames[index - 1].brightness)) runs[runs.length - 1].end = time;
      else runs.push({ start: time, end: time });
    }
    const isSeen = (start: number, end: number) =>
      frames.some(({ time, brightness }) => time >= start && time <= end && isOut(brightness));
    return runs
      .filter(
        ({ start, end }) =>
          end - start <= longest && isSeen(start - AROUND, start) && isSeen(end, end + AROUND),
      )
      .map((run) => ({ ...run, kind }));
  });
}

/** Where each shot but the first begins. */
export function boundariesOf(watched: Watched): Boundary[] {
  const { frames, seconds } = watched;
  const dips = dipsOf(watched);
  const { cuts } = pickSceneCuts(frames, { duration: seconds, detail: true, uncapped: true });
  const hard = cuts.filter(
    (time) => !dips.some(({ start, end }) => time > start - SAME && time < end + SAME),
  );
  return [
    ...hard.map((time) => ({ time, kind: "cut" as const })),
    ...dips.map(({ start, end, kind }) => ({ time: (start + end) / 2, kind })),
  ].sort((a, b) => a.time - b.time);
}
