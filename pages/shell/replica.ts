import type { AccountSession, QuotaBucket } from "../../common/channels/account";
import type { LegalStatus, UpdateInfo } from "../../common/channels/shell";
import type { CatalogEntry } from "../../common/models/types";
import type { AgentAttachment } from "../../common/records/agent";
import type { Fields } from "../../common/values";
import type { CitationAsset } from "../canvas/commands/assets";
import type { AttachmentSource } from "../conversation/attachments/record";
import type { ChatAttachment, ChatEntry, SendOptions } from "../conversation/records";
import type { SkillEntry } from "../conversation/skills/catalogue";
import type { CommandRange } from "../conversation/skills/ranges";
import type { DecisionRef } from "../conversation/stage/drama";
import type { PointsSnapshot } from "./account/quota";
import type { NameQuestion } from "./dialog-parts";
import type { FolderMeta, ProjectMeta } from "./records";
import type { ComposerScope, PickerKind, ShellState } from "./state";

/** `window.replica`: how the canvas and the other page scripts reach the shell. */
export interface Replica
  extends Basics,
    Library,
    Navigation,
    ModelPreferences,
    Account,
    Attachments,
    Composer,
    Folders,
    Conversation {}

export interface ModalOptions {
  wide?: boolean;
  /** A named style of the dialog. */
  variant?: string;
  hideClose?: boolean;
  /** Nothing but the flow that opened it may replace or close it. */
  locked?: boolean;
}

interface Basics {
  state: ShellState;
  /** Fixed pictures of the page. */
  ASSETS: Readonly<Record<AssetName, string>>;
  icon(name: string, extraClass?: string): string;
  escapeHtml(value: unknown): string;
  /** One at a time; any icon but "check" marks a notice: something failed or waits for the user. */
  showToast(message: string, iconName?: string): void;
  modalRoot: HTMLElement;
  /**
   * The page's one dialog; `content` is markup and starts with `modalTitle`. Answers the dialog's element, or nothing
   * while a locked one keeps its place.
   */
  openModal(content: string, options?: ModalOptions): HTMLElement | undefined;
  closeModal(): void;
  /** A dialog that asks for one name. */
  askForName(question: NameQuestion): void;
  modalTitle(title: string, iconName: string): string;
}

export type AssetName = "city" | "robot" | "street" | "particles" | "emptyLight" | "emptyDark";

interface Library {
  projectFolderId(projectName: string): string;
  activeFolderForProject(projectName: string): FolderMeta | null;
  activeFolderExportDir(projectName: string): string;
  startNewCreation(folderId?: string): void;
  registerProject(name: string, covers?: string[], folderId?: string): string;
  touchProject(name: string, covers?: string[]): string;
  /** Something of this project is being kept: a spare canvas joins the library by it. */
  keepProject(name: string): void;
  syncFoldersFromDisk(): Promise<number>;
  syncProjectsFromDisk(): Promise<number>;
  syncWorkspaceAndProjects(): Promise<void>;
  /** The conversation with the run state that belongs to it. */
  moveConversation(fromName: string, toName: string): void;
  /** The name goes back to the project that had it before; answers the one under which this project goes on. */
  giveWay(name: string): string;
  onProjectRestored(name: string, folderId?: string): void;
  render(): void;
  renderCanvasFolderBar(): void;
}

export interface NavigateOptions {
  /** The workshop's tab; absent, the one that was shown last. */
  workshopTask?: string;
  /** The workshop's way back stays what it was. */
  restoreWorkshopSource?: boolean;
}

interface Navigation {
  navigate(route: string, options?: NavigateOptions): void;
  openWorkspace(name: string): void;
  setTheme(theme: string): void;
}

interface ModelPreferences {
  syncGatewayAudioModels(models: CatalogEntry[]): void;
  isNsfwUnlocked(): boolean;
  setNsfwUnlocked(value: boolean): void;
}

interface Folders {
  openMoveProjectModal(project?: ProjectMeta | null): void;
  openFolderSettingsModal(folder: FolderMeta | null): Promise<void>;
  pickAndAddFolder(options?: {
    selectForHome?: boolean;
    filterLibrary?: boolean;
  }): Promise<FolderMeta | undefined>;
  openFolderAssetsModal(folder: FolderMeta | null): Promise<void>;
  openArchiveCanvasModal(folder: FolderMeta | null): void;
}

interface Account {
  openLoginModal(): void;
  refreshAccountSession(options?: { toast?: boolean }): Promise<AccountSession>;
  /** Leads to the sign-in dialog when nobody is signed in; a promise only while that is not known yet. */
  requireModelLogin(): boolean | Promise<boolean>;
  /** Leads to the shop when less than `minimum` is left, or nothing. */
  requireQuota(bucket: QuotaBucket, minimum?: number): Promise<boolean>;
  /** Null when it is not known. */
  getQuotaRemaining(bucket: QuotaBucket, snapshot?: PointsSnapshot | null): number | null;
  /** Both take the error of a failed model call and answer true when the user has been told what to do. */
  handleModelAuthError(error: unknown): Promise<boolean>;
  handleQuotaShortfall(error: unknown): Promise<boolean>;
  openAccount(initialTab?: string): Promise<void>;
  openLegalDoc(id: "terms" | "privacy", options?: { returnTo?: string }): Promise<void>;
  openLegalConsent(status: LegalStatus): void;
  initLegalConsent(): Promise<void>;
  initUpdater(): Promise<void>;
  applyUpdateState(info: UpdateInfo | null | undefined): void;
  paintAbout(): void;
  updateStatusText(info: UpdateInfo | null | undefined): string;
  pointsBuyButtonMarkup(): string;
  openPointsShop(wanted?: QuotaBucket): Promise<void>;
  openModelCenter(focusKey?: boolean): Promise<void>;
  openModelPrefsModal(): void;
}

interface Attachments {
  /** Answers how many were added; every file that was not is told. */
  addChatFiles(files: Iterable<File>, scope?: ComposerScope): Promise<number>;
  /** True when the paste became attachments. */
  handleChatPaste(event: ClipboardEvent, scope?: ComposerScope): boolean;
  /** Settles when no file is on its way into a composer; a message that leaves earlier would go without it. */
  attachmentsRead(): Promise<void>;
  /** Prepared attachments as a message carries them. */
  attachmentPayload(prepared: readonly ChatAttachment[]): AgentAttachment[];
  /** Makes pictures small enough to be sent; rejects with the words for the user. */
  prepareChatAttachments(attachments: readonly ChatAttachment[]): Promise<ChatAttachment[]>;
  isImageAttachment(attachment: { kind?: string } | null | undefined): boolean;
  renderChatMentions(): void;
  attachmentBucket(scope?: ComposerScope): ChatAttachment[];
  addChatMention(source: AttachmentSource, scope?: ComposerScope): boolean;
  removeChatMention(id: string, scope?: ComposerScope): void;
  /** Empties the chat composer; with the attachments of a sent message only of those. */
  clearChatMentions(sent?: readonly ChatAttachment[]): void;
}

interface Composer {
  refreshComposerTrigger(input: HTMLTextAreaElement, scope: ComposerScope): void;
  /** What the next message is sent with. */
  composerSelection(): Fields;
  openComposerPicker(
    kind: PickerKind,
    trigger?: HTMLElement | null,
    options?: { keepInsertion?: boolean; query?: string },
  ): void;
  renderComposerControls(): void;
  /** The skills library; the list stays the same, its content follows `loadSkills`. */
  skills: SkillEntry[];
  /** Reads the library again: skills can be added while the program runs. Answers whether it could be read. */
  loadSkills(): Promise<boolean>;
  /** Where a text names skills as "/id". */
  skillCommandRanges(text: string): CommandRange<SkillEntry>[];
  stripSkillCommand(text: string): string;
  renderComposerFlair(input: HTMLTextAreaElement | null): void;
  /** Adds what is offered after the end of the text; false when there is nothing. */
  acceptComposerGhost(input: HTMLTextAreaElement): boolean;
  /** Shows the conversation, and leaves the keyboard where it is. */
  openChatPane(): void;
  /** The chat composer holds another conversation's message now, or none. */
  resetChatComposerState(): void;
  /** What of the shown canvas a message can cite. */
  projectCitationAssets(): CitationAsset[];
}

interface Conversation {
  /** True when the message was sent or queued. */
  sendChatMessage(text: string, options?: SendOptions): Promise<boolean | "queued">;
  renderAssistantMarkdown<Host extends HTMLElement>(host: Host, content: unknown): Host;
  renderChatSession(projectName?: string): void;
  exportChatHistory(projectName?: string): ChatEntry[];
  restoreChatSession(projectName: string, entries: unknown[]): void;
  persistChatSessionSave(projectName: string, reason?: string): void | Promise<void>;
  updateChatSuggestion(projectName?: string): void;
  setChatSuggestionsDismissed(dismissed: boolean, projectName?: string): void;
  /** Answers whether there was one to accept. */
  acceptChatSuggestion(index?: number): boolean;
  trySkillInChat(id: string, options?: { silent?: boolean }): boolean;
  clearChatSession(projectName?: string): void;
  renderAgentBudget(projectName?: string): void;
  resetAgentBudget(projectName?: string): void;
  agentToolsMode(): "auto" | "on" | "off";
  setAgentToolsMode(mode: "auto" | "on" | "off"): void;
  isStepByStepMode(): boolean;
  setStepByStepMode(enabled: boolean): void;
  toggleStepByStepMode(): void;
  isStepToggleVisible(): boolean;
  setStepToggleVisible(visible: boolean): void;
  agentWorkspaceRoot(): string;
  setAgentWorkspaceRoot(root: string): void;
  pickAgentWorkspace(): Promise<string>;
  isChatBusy(projectName?: string): boolean;
  /** A run waits for an answer, and what the composer holds can be one. */
  takesWords(projectName?: string): boolean;
  syncChatBusyUi(): void;
  dispatchQueuedChat(): void;
  renderChatQueue(projectName?: string): void;
  cancelQueuedChat(projectName?: string, silent?: boolean): void;
  liveDramaDecision(project: string, decision: DecisionRef): ChatEntry | null;
  mountDramaDecision(host: HTMLElement, project: string, decision: DecisionRef): void;
}
