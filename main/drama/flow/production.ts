import type { Checkpoint, Run } from "../../agent/run/state";
import type { XijuGuard } from "../guard";

/** A run under a guard. Everybody in this folder gets this record. */
export interface Production {
  run: Run;
  guard: XijuGuard;
  /** What the run goes on from. */
  from?: Checkpoint;
  /** The user wants nothing else than that it goes on. */
  goesOn: boolean;
  /** How often the host has read documents itself; it keeps the ids of their cards apart. */
  referenceBatch: number;
  /** What happens once a run. */
  done: Set<"stage4Handoff" | "stage6Handoff" | "stage6Cue" | "hostStage6">;
  /** The user has turned down the host's card, and has confirmed nothing since. */
  isDeclined: boolean;
  /** Not every picture of the newest batch was made. */
  lacksPictures: boolean;
  /** The same of its clips. */
  lacksClips: boolean;
}

/** Whether it happens now for the first time. */
export function isFirst({ done }: Production, event: Parameters<Production["done"]["add"]>[0]): boolean {
  return !done.has(event) && Boolean(done.add(event));
}

export const isStepByStep = ({ input, settings }: Run) => input.stepByStep ?? settings.stepByStep;
