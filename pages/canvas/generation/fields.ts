import type { GenerationSettings } from "../../../common/models/types";

declare module "../core/types" {
  interface CanvasNode extends GenerationSettings {
    // The run
    /** Tells this run from an earlier one of the node. */
    taskId?: string;
    /** The gateway's task: with one of these the run can be taken up again without paying. */
    remoteTaskId?: string;
    remotePollUrl?: string;
    awaitingTask?: boolean;
    /** What the last film or sound was ordered with, to know the same order again. */
    orderedAs?: string;
    /** Its task (of sound, where to ask for it) that the user has given up. It may bring its result after all. */
    lateTaskId?: string;
    /** What the node showed then. */
    lateOver?: string;
    /** A paid picture that can be fetched again. */
    recoveryId?: string;
    queuedFor?: number;
    resumed?: boolean;
    resumePending?: boolean;
    autoResumeCount?: number;
    autoResumedAt?: string;

    // Its result
    /** Of a film: the ids and addresses of what it was made from, and of what the one on its way was ordered with. */
    madeFrom?: string[];
    sentWith?: string[];
    /** What the picture on its way was ordered with. */
    sentPrompt?: string;
    /** The name of the file that an agent has put there; the user may have put another in its place. */
    agentFile?: string;
    credits?: number | null;
    resultDemo?: boolean;
    expectTransparent?: boolean;
    transparent?: boolean;
    layerDecomposition?: boolean;
    layerIndex?: number;
    scriptChars?: number;
    audioNote?: string;
    /** The film gets the sound of its reference back. */
    keepRefAudio?: boolean;
    audioRestored?: boolean;

    // The card
    /** The sheet that is open on it. */
    picker?: string | null;
    expanded?: boolean;
    showSeed?: boolean;
    /** The prompt before a model rewrote it. */
    previousPrompt?: string;
  }
}
