import { type FieldsOf, ofPlan } from "../node-fields";
import type { LongVideoRecord, LongVideoShotRecord } from "./long/records";
import type { OwnWords } from "./replicate/optimization";

/**
 * What the planners write on the nodes that they lay out. A group and its shots carry a mark under the same name, so
 * each member may be absent.
 */

/** The stretch of a source film that a shot stands for, in seconds. */
export interface Stretch {
  start?: number;
  end?: number;
}

/** A shot for which pictures are drawn. */
export interface Pictured {
  /** The tickets of pictures that were ordered and have not landed, by what each is to show. */
  recoveryIds?: Record<string, string>;
}

/** A shot of the re-creation workbench. */
export interface PlevikShot extends Stretch, Pictured {
  groupId?: string;
  shot?: number;
  span?: number;
  /** It is as long as its stretch, whatever the card would allow. */
  lockedSeconds?: boolean;
  dialogue?: string;
  dialogueNodeId?: string;
  sourceFrameNodeId?: string;
  frameSrc?: string;
  keyframeNodeId?: string;
  /** Its stretch of the source, without sound. */
  actionClipUrl?: string;
  /** What happens in it, and what is seen. */
  beat?: string;
  visual?: string;
  /** Its prompt as a compile or the optimiser has written it. What differs there is its user's or an agent's, and stays. */
  compiled?: string;
  /** What its line card said then. */
  compiledLine?: string;
  /** What those had written into the prompts from which the present one was optimised. */
  own?: OwnWords[];
  /** In older projects: the user has written its prompt. */
  customPrompt?: boolean;
  /** Of its inputs: as they are, as they were when a model optimised its prompt, and when it was submitted, then with what was written into its prompt. */
  currentHash?: string;
  optimizedFor?: string;
  submittedHash?: string;
  /** Why its model cannot take it as it is: too many pictures, or too long a draft. */
  referenceIssue?: string;
}

/** A storyboard that is shot anew, or one of its shots. */
export interface ReplicateMark extends Stretch {
  sourceId?: string;
  shot?: number;
  lockedSeconds?: boolean;
  dialogue?: string;
  /** On the group: the length of the source. */
  total?: number;
  shotCount?: number;
  hasCharacter?: boolean;
}

/** A long film that is made in segments, or one of them. */
export type LongformMark = LongVideoRecord & LongVideoShotRecord;

/** A film that was split into shots, or one of them. */
export interface SplitMark extends Stretch, Pictured {
  shot?: number;
  frameNodeId?: string;
  frameSrc?: string;
  /** The cards of the people who are seen in it. Older storyboards name one alone. */
  roleNodeIds?: string[];
  roleNodeId?: string;
  textNodeId?: string;
  repaintedSrc?: string;
  repaintNodeId?: string;

  // On the group
  sourceId?: string;
  layout?: number;
  shotCount?: number;
  total?: number;
  width?: number;
  height?: number;
  strategy?: string;
  roles?: string[];
  scenes?: string[];
  describeNote?: string;
  recap?: null;
}

/** The marks that the rules of a generation read. */
export const plannerMarks = {
  plevikShot: ofPlan<PlevikShot>(),
  replicate: ofPlan<ReplicateMark>(),
  longform: ofPlan<LongformMark>(),
  split: ofPlan<SplitMark>(),
};

export interface PlannerMarks extends FieldsOf<typeof plannerMarks> {}
