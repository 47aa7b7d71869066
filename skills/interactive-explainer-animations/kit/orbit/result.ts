import type { Margin } from "../compiler/pair-proof";
import type { Cut } from "../turning/data";

export const ORBIT_CHECKS = [
  "order",
  "rigid",
  "swept",
  "posed",
  "routes",
  "coverage",
  "continuity",
  "depth",
] as const;
export type OrbitCheck = (typeof ORBIT_CHECKS)[number];

/** The lines of the report in their order, each with the check that fills it. */
export const ORBIT_LINES = {
  separation: null,
  unseparated: "order",
  cycles: "order",
  forced: "order",
  swaps: "order",
  layers: "depth",
  rigid: "rigid",
  swept: "swept",
  posed: "posed",
  folds: "routes",
  self: "routes",
  crowding: "routes",
  endon: "routes",
  coverage: "coverage",
  depth: "depth",
  continuity: "continuity",
} satisfies Record<string, OrbitCheck | null>;

export type OrbitLine = keyof typeof ORBIT_LINES;
export const LINE_NAMES = Object.keys(ORBIT_LINES) as OrbitLine[];

/** What changed in a part's drawing over one step. */
export interface StepMeasure {
  /** Sixteenths of a tone band. */
  q: number;
  /** px² that appeared or vanished. */
  birth: number;
  dot: number;
  fade: number;
  /** px beyond what the motion allows. */
  motion: number;
  merge: number;
  area: number;
}

type Told = "layers" | "swept" | "posed" | "folds" | "self" | "crowding" | "endon" | "coverage" | "depth";

export interface OrbitResult extends Record<Told, { text: string }[]> {
  separation: Margin[];
  /** `framed`: the plane came from the poses that the build sampled. */
  unseparated: (Margin & { layer: string; state: string; framed?: boolean })[];
  cycles: {
    layer: string;
    state: string;
    parts: string[];
    split: (Cut & { part: string; a: string; b: string }) | null;
  }[];
  forced: { layer: string; state: string; forced: number }[];
  swaps: { layer: string; a: string; b: string; at: string; area: number }[];
  rigid: { kind: "fixed" | "route"; text: string }[];
  continuity: { part: string; group: string; at: number; m: StepMeasure | { halving: string } }[];
  stats: {
    continuity: {
      worst: Omit<StepMeasure, "area">;
      halvingChecked: number;
      halvingFails: number;
      measures: number;
    };
  } & Record<
    | "changes"
    | "orderStates"
    | "posedStates"
    | "planes"
    | "tightest"
    | "depthStates"
    | "depthPairs"
    | "seconds",
    number
  >;
  skipped: OrbitLine[];
  quick: boolean;
  changes: { family: string; x: number; count: number; pairs: string[] }[];
}

export function emptyResult(): OrbitResult {
  const worst = { q: 0, birth: 0, dot: 0, fade: 0, motion: 0, merge: 0 };
  return {
    ...(Object.fromEntries(LINE_NAMES.map((line) => [line, []])) as Record<OrbitLine, never[]>),
    stats: {
      continuity: { worst, halvingChecked: 0, halvingFails: 0, measures: 0 },
      changes: 0,
      orderStates: 0,
      posedStates: 0,
      planes: 0,
      tightest: 0,
      depthStates: 0,
      depthPairs: 0,
      seconds: 0,
    },
    skipped: [],
    quick: false,
    changes: [],
  };
}

/** Keeps one entry for each part or pair in a list: that of the state in which it is worst. */
export function worstOnly<Entry>(list: Entry[]) {
  const known = new Map<string, { at: number; badness: number }>();
  return (subject: string, badness: number, entry: Entry) => {
    const { at = list.length, badness: before = -Infinity } = known.get(subject) ?? {};
    if (badness <= before) return;
    known.set(subject, { at, badness });
    list[at] = entry;
  };
}
