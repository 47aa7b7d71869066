import { generationSettings } from "../../../common/models/settings";
import { type FieldsOf, kept, ofMedium, ofOriginal, ofRun } from "../../../common/node-fields";
import { asNumber } from "../../../common/values";

export const generationFields = {
  ...generationSettings,

  // The run
  /** Tells this run from an earlier one of the node. */
  taskId: ofRun<string>(),
  /** The gateway's task: with one of these the run can be taken up again without paying. */
  remoteTaskId: ofRun<string>({ isRead: true, take: String }),
  remotePollUrl: ofRun<string>({ take: String }),
  awaitingTask: ofRun<boolean>({ take: Boolean }),
  /** What the last film or sound was ordered with, to know the same order again. */
  orderedAs: ofOriginal<string>(),
  /** Its task (of sound, where to ask for it) that the user has given up. It may bring its result after all. */
  lateTaskId: ofOriginal<string>(),
  /** What the node showed then. */
  lateOver: ofOriginal<string>(),
  /** A paid picture that can be fetched again. */
  recoveryId: ofRun<string>(),
  queuedFor: ofRun<number>(),
  resumed: ofRun<boolean>(),
  resumePending: ofRun<boolean>(),
  autoResumeCount: ofRun<number>(),
  autoResumedAt: ofRun<string>(),

  // Its result
  /** Of a film: the ids and addresses of what it was made from, and of what the one on its way was ordered with. */
  madeFrom: ofMedium<string[]>(),
  sentWith: ofRun<string[]>(),
  /** What the picture on its way was ordered with. */
  sentPrompt: ofRun<string>(),
  /** The name of the file that an agent has put there; the user may have put another in its place. */
  agentFile: kept<string>(),
  credits: kept<number | null>({ isRead: true, take: asNumber }),
  resultDemo: kept<boolean>(),
  expectTransparent: kept<boolean>(),
  transparent: kept<boolean>(),
  layerDecomposition: kept<boolean>(),
  layerIndex: kept<number>(),
  scriptChars: kept<number>(),
  audioNote: kept<string>(),
  /** The film gets the sound of its reference back. */
  keepRefAudio: kept<boolean>(),
  audioRestored: kept<boolean>(),

  // The card
  /** The sheet that is open on it. */
  picker: kept<string | null>(),
  expanded: kept<boolean>(),
  showSeed: kept<boolean>(),
  /** The prompt before a model rewrote it. */
  previousPrompt: kept<string>(),
};

declare module "../core/types" {
  interface CanvasNode extends FieldsOf<typeof generationFields> {}
}
