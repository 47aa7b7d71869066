import type { CanvasNode, Reference } from "../../core/types";

export interface PastedPrompt {
  /** As it is stored, with its tokens. */
  text: string;
  /** What the node needs for them beside the references that it has. */
  references: Reference[];
  /** Pictures that were put on the canvas again. */
  reimported: number;
}

/**
 * What other subsystems add to the card. It does without whatever is not installed; the owner declares its member again
 * in its own module, without the question mark, and hears of its buttons through `canvas.cardControls`.
 */
export interface CardNeighbours {
  /* The picker that opens at an "@" (it fills the element `mentionPicker`) */

  /** Opens, refreshes or hides the picker by where the caret stands. */
  syncMentionPicker?(node: CanvasNode): void;
  /** Opens it without an "@". */
  openPromptPicker?(node: CanvasNode): void;
  /** A key in the prompt; answers whether the picker took it. Asked before anything else happens. */
  mentionPickerKey?(event: KeyboardEvent): boolean;

  /* Prompts on the clipboard */

  copyPromptWithRefs?(node: CanvasNode, plainText?: string): Promise<{ ok: boolean; images: number }>;
  /** Finds the references of a copied prompt again; nothing when it holds none. */
  promptRefsFromClipboardHtml?(html: string, node: CanvasNode): Promise<PastedPrompt | null>;

  /* The optimiser */

  /** Its buttons, beside the price; empty where there is nothing to optimise. */
  optimizeButton?(node: CanvasNode): string;
  /** While it writes, the prompt is its own: read-only, and neither drawn nor read back by the card. */
  isOptimizing?(node: CanvasNode): boolean;
  positionOptimizeModelMenu?(): void;
  closeOptimizeModelMenu?(): void;

  /* The recorder */

  /** Whether the page can record; without it there is no record button. */
  recordingSupported?(): boolean;
  /** The node whose take is running. */
  readonly recordingNodeId?: string | null;
  /** The take, over the prompt; empty when there is none. */
  recordingOverlayMarkup?(node: CanvasNode): string;
  /** Connects what `recordingOverlayMarkup` has drawn. */
  wireRecording?(): void;
  stopRecording?(cancelled?: boolean): void;
  stopRecordingPlayback?(): void;
  /** The part of an audio node's parameters that makes a voice out of a recording. */
  voiceCloningMarkup?(node: CanvasNode): string;
}

declare module "../../core/canvas" {
  interface Canvas extends CardNeighbours {}
}
