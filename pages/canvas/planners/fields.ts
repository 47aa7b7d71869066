import { type FieldsOf, kept, ofPlan } from "../../../common/node-fields";
import { plannerMarks } from "../../../common/planning/marks";
import type { SlotEntry } from "../../../common/planning/replicate/slots";
import type { CastAnalysis } from "../../../common/records/shots";

/** "motion": each segment follows its silent source clip; "replace": keyframes and prompt only; "script": new lines. */
export type PlevikRoute = "motion" | "replace" | "script";
/** One description for all segments; samples of the first segment's voices; the source's own sound. */
export type PlevikAudio = "text-voice" | "ai-voice" | "original";

/** The group of a re-creation workbench. */
export interface PlevikGroup {
  layout?: number;
  /** Variants of one film share it. */
  sourceId?: string;
  sourceUrl?: string;
  route?: PlevikRoute;
  audioStrategy?: PlevikAudio;
  language?: string;
  voiceDescription?: string;
  /** A replacement acts in every segment, unless the user has chosen some. */
  shareMaterials?: boolean;
  /** One keyframe a segment, or one and two action frames. */
  density?: "single" | "multi";
  total?: number;
  width?: number;
  height?: number;
  baselineCpm?: number;
  /** All that was said in the source. */
  heard?: string;
  /** Whom its lines name, also those who have no slot. */
  speakers?: string[];
  analysis?: Partial<CastAnalysis> | null;
  /** The user's brief for a rewrite. */
  direction?: string;
  voiceNodeIds?: string[];
  masterId?: string;
  skippedSynth?: boolean;
  stitchedAt?: number;
}

/** Something in the source film that the user may replace; the replacement is the node's only member. */
export interface PlevikSlot extends Partial<SlotEntry> {
  groupId?: string;
  /** The user has chosen its `frames`. */
  framesExplicit?: boolean;
}

/** Of the nodes in a segment's column. */
interface InColumn {
  groupId: string;
  shotNodeId: string;
  shot: number;
}

export interface PlevikKeyframe extends InColumn {
  /** The action frames in their order; empty where one is still missing. */
  extras: string[];
  /** The source's frames from which they are drawn. */
  extraSourceSrcs: string[];
  /** Of what it was drawn from. */
  assetHash: string;
}

/** A role or a scene of a split film. */
export interface SplitSlot {
  kind: "role" | "scene";
  key?: string;
  name?: string;
  originalName?: string;
  preview?: string;
  /** Some shots in which it is seen, from 1. */
  frames?: number[];
}

export const plannerFields = {
  ...plannerMarks,
  /** From what it was copied, the newest first: an agent's film goes on in its copy when it is gone itself. */
  copyOf: kept<string[]>(),
  plevik: ofPlan<PlevikGroup>(),
  plevikSlot: ofPlan<PlevikSlot>(),
  plevikLane: ofPlan<string>(),
  plevikDialogue: ofPlan<InColumn & { span: number; beat: string }>(),
  plevikDirector: ofPlan<{ groupId: string }>(),
  plevikKeyframe: ofPlan<PlevikKeyframe>(),
  plevikSourceFrame: ofPlan<{ groupId: string; shot: number }>(),
  /** `slotId` and `slotSrc`: from whom it was cut. Older ones have only their `role`, which is the slot's title. */
  plevikVoice: ofPlan<{ groupId: string; role: string; slotId?: string; slotSrc?: string }>(),
  plevikMaster: ofPlan<{ groupId: string; total: number }>(),

  splitSlot: ofPlan<SplitSlot>(),
  splitLane: ofPlan<string>(),
  splitFrame: ofPlan<boolean>(),
  splitDialogue: ofPlan<boolean>(),
  /** `faces`: the addresses of the people that it was painted with. */
  splitRepaint: ofPlan<{ groupId: string; shot: number; faces?: string[] }>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof plannerFields> {}
}
