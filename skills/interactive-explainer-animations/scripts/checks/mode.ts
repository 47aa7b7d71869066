import type { Tab } from "../browser/tab";
import type { State } from "../page/stage";

export interface Settings {
  /** The states to visit, and whether they come from a file and are no sweep of angles. */
  sweep: State[];
  listed: boolean;
  fine: number;
  part?: string;
  out?: string;
  throttle: number;
}

/** Prints its findings, and calls `fail` once for each kind of failure. */
export type Mode = (tab: Tab, settings: Settings, fail: () => void) => Promise<void>;

export const labelOf = (state: State, index: number): string =>
  typeof state === "number" ? `${state.toFixed(3)}°` : `state ${index}`;

// A control is a fault that the tool plants itself. A check that misses it proves nothing.
export const CAUGHT = "fails as it should";
export const MISSED = "did not fail: the check is broken";
export const UNFLAGGED = "nothing flagged: the check is broken";
