import type { CanvasNode } from "../core/types";

// What the generation card and a group's bar ask of the planners.
declare module "../core/canvas" {
  interface Canvas {
    /** Sets up a film that one take cannot give; settles when its dialog is shown. */
    openLongfilmSetup(node: CanvasNode, options: { target?: number; forceSplit?: boolean }): Promise<unknown>;
    /** Asks how a long film that the node holds is to be made anew in segments. */
    openLongformDuration(node: CanvasNode): unknown;
    /** Frees a shot from the length that its plan gave it. */
    unlockLongformSegment(node: CanvasNode): boolean;

    syncPlevikShotDraft(group: CanvasNode, shot: CanvasNode): unknown;
    /** The signature of what the user would review now. */
    plevikReviewKey(shot: CanvasNode): string;
    plevikReviewReady(shot: CanvasNode): boolean;
    openPlevikReview(group: CanvasNode, shots: CanvasNode[]): unknown;

    /** Submits the shots of a re-creation that are neither ready nor running. */
    runReplicateStoryboard(group: CanvasNode): Promise<void>;
  }
}
