import type { ProjectSaveReply } from "../../../common/records/projects";
import type { ChatEntry } from "../../conversation/records";
import { innerPart } from "../core/canvas";
import type { CanvasDocument, CanvasSaveRequest, ProjectState } from "./types";

/** What the files of this folder offer one another, and nobody else. */
export interface Inner {
  /** A project that is not shown, read from disk when it is not in memory; nothing for the shown one. */
  ensureBackgroundProjectState(name: string): Promise<ProjectState | undefined>;

  /** Names this page to the project store. */
  readonly editorId: string;
  /** The save request of a project in memory, the shown one when no state is given. */
  projectDocument(reason: string, name?: string, project?: ProjectState): CanvasSaveRequest;
  projectFingerprint(): string;
  chatHistoryOf(projectName: string): ChatEntry[];
  /** Puts a stored conversation before what has been said since. */
  restoreChat(projectName: string, stored: unknown): void;
  hasQuickCutContent(quickcut: CanvasDocument["quickcut"] | undefined): boolean;
  /** Anything that the user would miss. */
  hasContent(doc: Partial<CanvasDocument> | null | undefined): boolean;

  /** What stands in the conversation's text box belongs to this project from now on. */
  keepDraft(projectName: string): void;
  /** Puts a project's begun message into the text box. */
  showDraft(projectName: string): void;
  /** The same when the start has decided which project is shown; what was typed meanwhile stays. */
  showFirstDraft(): void;
  /** Nothing as the new name: the project is gone. */
  moveDraft(from: string, to?: string): void;

  /** Fills the shown canvas with its stored document. */
  loadProjectDocFromDisk(name: string): Promise<boolean>;
  /** Clears what belonged to the document that was shown before. */
  resetCanvasView(): void;
  /** Fits the view now, or when the canvas is next seen. */
  fitWhenShown(): void;

  /**
   * Has the store move a project to the request's name, between the writes under either name. `refused` gives the old
   * name back before the next write looks for it.
   */
  storeNewName(
    from: string,
    request: CanvasSaveRequest,
    refused: (answer: ProjectSaveReply | undefined) => void,
  ): Promise<ProjectSaveReply | undefined>;
  /** Settles when the store has heard of the last new name; until then it finds a project under its old one. */
  renameUnderWay(): Promise<unknown> | null;
  /** Has the store delete a project, also when a rename to its name is still on the way. */
  forgetStored(projectName: string): void;
  /** Runs a write of the shown project that must not meet another; saves asked for meanwhile follow it. */
  writeAlone(job: () => Promise<boolean>): Promise<boolean>;

  /** Another window had changed the project: what was done here goes on in the copy that the store has made. */
  continueInCopy(mark: string, copy: string, projectId: string): void;
}

export const inner = innerPart<Inner>();
