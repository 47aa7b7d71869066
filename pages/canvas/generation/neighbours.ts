import type { CanvasNode, Point } from "../core/types";

/**
 * What other subsystems add to a generation. A run does without whatever is not installed; the owner declares its
 * member again in its own module, without the question mark.
 */
export interface GenerationNeighbours {
  /** Sets up a film that one take cannot give; settles when its dialog is shown. */
  openLongfilmSetup?(node: CanvasNode, options: { target?: number; forceSplit?: boolean }): Promise<unknown>;
  /** Asks how a long film that the node holds is to be made anew in segments. */
  openLongformDuration?(node: CanvasNode): unknown;
  /** Frees a shot from the length that its plan gave it. */
  unlockLongformSegment?(node: CanvasNode): boolean;
  syncLongfilmFrameRefsOf?(node: CanvasNode): unknown;

  syncPlevikShotDraft?(group: CanvasNode, shot: CanvasNode): unknown;
  /** The signature of what the user would review now. */
  plevikReviewKey?(shot: CanvasNode): string;
  plevikReviewReady?(shot: CanvasNode): boolean;
  openPlevikReview?(group: CanvasNode, shots: CanvasNode[]): unknown;

  /* The scenes of the de-AI tool; a picture of one is told what makes it look taken. */
  deaiDetectScene?(text: string): string;
  deaiSceneName?(key: string): string;
  deaiSceneRepairZh?(key: string): string[];

  imageHasAlpha?(src: string): Promise<boolean>;
  derivedPlacement?(source: CanvasNode, width: number, height: number): Point;
}

declare module "../core/canvas" {
  interface Canvas extends GenerationNeighbours {}
}
