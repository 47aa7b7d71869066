import type { PlannerMarks } from "../../../common/planning/marks";

/** The group of a re-creation workbench. */
export interface PlevikGroup {
  shareMaterials?: boolean;
}

/** Something in the source film that the user may replace. */
export interface PlevikSlot {
  kind?: string;
  tier?: string;
  roleTag?: string;
  duty?: string;
  optional?: boolean;
  preview?: string;
  /** The segments in which it is seen, from 1. */
  frames?: number[];
  framesExplicit?: boolean;
  bestFrame?: number;
}

/** A role or a scene of a split film. */
export interface SplitSlot {
  kind: "role" | "scene";
  name?: string;
  originalName?: string;
  preview?: string;
}

declare module "../core/types" {
  interface CanvasNode extends PlannerMarks {
    plevik?: PlevikGroup;
    plevikSlot?: PlevikSlot;
    plevikLane?: string;
    plevikDialogue?: boolean;
    plevikDirector?: boolean;
    plevikKeyframe?: boolean;
    plevikSourceFrame?: boolean;
    plevikVoice?: boolean;
    plevikMaster?: boolean;

    splitSlot?: SplitSlot;
    splitLane?: string;
    splitFrame?: boolean;
    splitDialogue?: boolean;

    longformMaster?: boolean;
    /** What the stitching of a film is doing now. */
    stitchPhase?: string;
  }
}
