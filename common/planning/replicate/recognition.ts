import type { CastAnalysis, ShotCast } from "../../records/shots";
import { shotFrameTime } from "../shot-schedule";

/*
 * A cast counts the shots that a model was shown. The user's plan may have other cuts, and more shots than a model is
 * shown at once, so the two are matched by time.
 */

interface Span {
  start: number;
  end: number;
}

export interface Recognition {
  cast: ShotCast;
  /** In the order in which the cast counts them. */
  shots: (Span & { frameSrc: string })[];
}

const RECOGNISED_MAX = 12;

/** The first, the last, and evenly between them. */
export function evenlyChosen<T>(items: T[], count = RECOGNISED_MAX): T[] {
  if (items.length <= count) return items;
  return Array.from({ length: count }, (_, at) => items[Math.round((at * (items.length - 1)) / (count - 1))]);
}

/** The position of the span that holds a shot's frame, else of the nearest. */
function holderOf(spans: Span[], shot: Span): number {
  const time = shotFrameTime(shot);
  const distances = spans.map(({ start, end }) =>
    time < start ? start - time : time >= end ? time - end + 0.001 : 0,
  );
  return distances.indexOf(Math.min(...distances));
}

/** A recognition in the terms of a plan. Numbers of shots count from 1 on both sides. */
export function onPlan({ cast, shots: seen }: Recognition, planned: Span[]) {
  const taken = planned.map((shot) => holderOf(seen, shot));
  const pick = (list: string[] | undefined) => list && taken.map((at) => list[at] ?? "");
  // An added shot is staged otherwise than its neighbour, but one whose cut was moved is staged as it was: each staging goes to
  // the first shot left that lies mostly where it was seen.
  const homes: number[] = [];
  for (const frame of seen) {
    const shared = planned.map(({ start, end }) => Math.min(end, frame.end) - Math.max(start, frame.start));
    const within = planned.findIndex(
      ({ start, end }, at) => shared[at] * 2 >= end - start && !homes.includes(at),
    );
    homes.push(within < 0 ? shared.indexOf(Math.max(...shared)) : within);
  }
  const visuals = cast.analysis?.shotVisuals;
  const isSame = (at: number) =>
    Math.abs(seen[taken[at]].start - planned[at].start) < 0.06 &&
    Math.abs(seen[taken[at]].end - planned[at].end) < 0.06;
  const analysis: CastAnalysis | null = cast.analysis && {
    ...cast.analysis,
    shotRoles: pick(cast.analysis.shotRoles) ?? [],
    shotVisuals: visuals && planned.map((_, at) => visuals[homes.indexOf(at)] ?? ""),
    // A neighbour's duty is a fair guess; its line would be said twice.
    shotDialogues: pick(cast.analysis.shotDialogues)?.map((line, at) => (isSame(at) ? line : "")),
  };
  return {
    analysis,
    /** The planned shots in which something is seen. */
    shotsOf: (frames: number[]) => taken.flatMap((at, shot) => (frames.includes(at + 1) ? [shot + 1] : [])),
    /** The planned shot in which a recognised frame lies. */
    shotOf: (frame: number) => (seen[frame - 1] ? holderOf(planned, seen[frame - 1]) + 1 : 1),
  };
}
