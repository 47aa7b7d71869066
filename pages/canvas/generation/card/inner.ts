import type { DirectRisks } from "../../../../common/models/direct-risks";
import { innerPart } from "../../core/canvas";
import type { CanvasNode, Reference } from "../../core/types";
import type { OptimizeLive } from "../optimiser/progress";
import type { SubmitOptions } from "../submit";
import type { Recording } from "../voice/recorder";

export interface PastedPrompt {
  /** As it is stored, with its tokens. */
  text: string;
  /** What the node needs for them beside the references that it has. */
  references: Reference[];
  /** Pictures that were put on the canvas again. */
  reimported: number;
}

/** What the files of the generation card, with its prompt, voices and pickers, offer one another, and nobody else. */
export interface Card {
  /** Asks before a long take that is likely to go wrong is paid for; going on means submitting anew. */
  confirmDirectVideoSubmit(node: CanvasNode, risks: DirectRisks, options: SubmitOptions): void;
  /** The user wants the reference video's own sound on the result. */
  keepRefAudioOn(node: CanvasNode): boolean;

  /** The user sends what the card shows. */
  sendCard(node: CanvasNode): void;

  /** Puts the open menu beside the card's model button. */
  positionVideoModelMenu(): void;
  closeVideoModelMenu(): void;

  /** The node that may show the card now. */
  selectedGenerationNode(): CanvasNode | null;

  /** The same for what follows every letter and every step of a slider: counter, summary, price, send button. */
  updateGenerationMeta(node: CanvasNode): void;
  /** Whether the card shows the node as it is now. */
  isCardCurrent(node: CanvasNode): boolean;
  /** A control has changed the node and shows that already: nothing is redrawn, but saved. */
  noteCardEdit(node: CanvasNode): void;
  /** A control has changed the node in a way that the card must show. */
  showCardEdit(node: CanvasNode): void;
  /** Shows on the node's card that its request is being looked into. */
  whileCardWaits<T>(nodeId: string, work: () => Promise<T>): Promise<T>;
  /** The markup of the parameter sheet of a kind of node. */
  readonly cardSheets: Partial<Record<string, (node: CanvasNode) => string>>;
  /** Opens a sheet of the card, or closes the one that is open. */
  openCardSheet(node: CanvasNode, sheet: string | null): void;

  /** The prompt editor of the card; nothing while no card was drawn. */
  promptEditor(): HTMLElement | null;
  /** Shows the node's prompt in the editor. What already stands there is left alone, with its caret. */
  drawPrompt(node: CanvasNode): void;
  /** Gives the node another prompt, shows it and puts the caret there; one undo step with what is typed around it. */
  writePrompt(node: CanvasNode, prompt: string, caret?: number): void;
  /**
   * Puts stored text (tokens and all) at the caret, in place of a half-typed "@…" before it. `references` are those
   * of its tokens that the node does not have yet.
   */
  insertIntoPrompt(
    node: CanvasNode,
    text: string,
    options?: { replacesMention?: boolean; references?: Reference[] },
  ): void;

  /** Takes a reference away from a node, with the connection or the subject's member from which it comes. */
  removeReferenceById(node: CanvasNode, refId: string | undefined): boolean;

  syncMentionPicker(node: CanvasNode): void;
  openPromptPicker(node: CanvasNode): void;
  mentionPickerKey(event: KeyboardEvent): boolean;

  optimizeButton(node: CanvasNode): string;
  /** Shows in the open card what is being written there; soon, since news come many times a second. */
  paintOptimizeLive(): void;

  positionOptimizeModelMenu(): void;
  closeOptimizeModelMenu(): void;

  isOptimizing(node: CanvasNode): boolean;
  /** The rewrites that are being written, by node. */
  readonly optimizeRuns: ReadonlyMap<string, OptimizeLive>;

  /** The picture of a reference in the words that were copied last, for a paste that comes before the clipboard has it. */
  copiedPicture(refId: string): Promise<string>;
  promptRefsFromClipboardHtml(html: string, node: CanvasNode): Promise<PastedPrompt | null>;

  voiceCloningMarkup(node: CanvasNode): string;
  /** The card says which voice a MiniMax speech node will speak with. */
  updateMinimaxVoiceHint(node: CanvasNode): void;

  /** Ends the take, by default to keep it. */
  stopRecording(cancelled?: boolean): void;
  readonly recordingNodeId: string | null;
  readonly recordingPhase: "opening" | "recording" | "processing" | null;
  /** How long the take was when it was stopped. */
  readonly recordingSeconds: number;
  recordingSupported(): boolean;
  /** The last take until it is used; there is one in the whole page. */
  lastRecording: Recording | null;

  recordingOverlayMarkup(node: CanvasNode): string;
  wireRecording(): void;
  stopRecordingPlayback(): void;
}

export const cardOf = innerPart<Card>();
