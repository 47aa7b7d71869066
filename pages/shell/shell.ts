import type { CatalogEntry, ChatModel } from "../../common/models/types";
import type { FolderAsset } from "../../common/records/folders";
import type { AccountParts } from "./account/parts";
import type { FolderMeta, ProjectMeta } from "./records";
import type { Replica } from "./replica";
import { type ComposerScope, createState } from "./state";

/**
 * What every module of the shell gets. It reads all that `replica` offers (`shell.showToast(…)`) and holds the
 * operations that the shell's modules share among themselves.
 *
 * A module is a function `install(shell)`: it adds what every page script may call to `shell.replica` and the
 * rest to `shell`, and sets up its handlers. Operations are looked up when they are called, so the order of
 * the modules matters only for what happens while the page starts.
 */
export interface Shell
  extends Replica,
    Library,
    Screens,
    Navigation,
    Models,
    Composer,
    AccountParts,
    Folders,
    Projects {
  replica: Replica;
}

interface Library {
  /** The folder list came from the folder store; before that, folder ids of projects cannot be checked. */
  foldersSyncedFromDisk: boolean;
  folderById(id: string): FolderMeta | undefined;
  projectByName(name: string): ProjectMeta | undefined;
  /** The project on the canvas, or the one whose conversation is shown; empty when there is none. */
  shownProjectName(): string;
  persistProjects(): void;
  persistFolders(): void;
  autoProjectName(at?: Date): string;
  /** Saves an empty document for a new project; never over one that exists. */
  createProjectFile(projectName: string, folderId: string): Promise<void>;
  moveProjectRuntimeState(fromName: string, toName: string): void;
  /** The name of the project on the canvas, which is in the library afterwards, unless it is an empty spare one. */
  ensureCanvasProject(): string;
  /** The unnamed canvas that is shown takes this name as soon as it can. */
  isComing(name: string): boolean;
  /** Canvases that nobody asked for: none of them is a project before something is on it. */
  readonly spareCanvases: Set<string>;
  /** Shows a fresh canvas that joins the library with its first content. */
  showSpareCanvas(): void;
  keepCanvasCovers(): void;
  saveCanvasProjectOnExit(): void;
  /** Shows a bound folder, or a directory inside one, in the system's file manager. */
  openOnDisk(place: { folderId: string } | { dirPath: string }): Promise<void>;
  /** Opens a folder of the sidebar that was collapsed. */
  expandFolder(id: string): void;
  createCanvasInFolder(folderId?: string, options?: { silent?: boolean }): Promise<string>;
}

interface Screens {
  renderRecentProjects(): void;
  /** Marks the sidebar's rows of the project on the canvas. */
  markActiveRows(): void;
  syncHomeProjectPicker(): void;
  closeCardMenus(): void;
  closeSortMenu(): void;
  closeCreateMenu(): void;
}

interface Navigation {
  restoreTheme(): void;
  /** The hidden mode's flags at the canvas's threshold. */
  enterCanvasUnlock(): void;
  leaveCanvasUnlock(): void;
  toggleSidebar(): void;
  /** Answers false when there is no window to act on (the page runs in a browser tab). */
  windowAction(action: "minimize" | "toggle-maximize" | "close"): boolean;
  closeComposerPicker(options?: { keepInsertion?: boolean }): void;
  /** Ends the lock of a dialog opened with `locked`; only the flow that set it calls this. */
  unlockModal(): void;
}

interface Models {
  /** The composer's model lists; `v3Models` holds the chat models. */
  v3Models: ChatModel[];
  imageModels: CatalogEntry[];
  videoModels: CatalogEntry[];
  audioModels: CatalogEntry[];
  selectedV3Model(): ChatModel | undefined;
  selectedImageModel(): CatalogEntry | undefined;
  selectedVideoModel(): CatalogEntry | undefined;
  selectedAudioModel(): CatalogEntry | undefined;
  /** The models of a list that a picker may show. */
  modelsForDisplay<Model extends { id: string }>(list: Model[]): Model[];
  resetLockedModelDefaults(): void;
}

interface Composer {
  /** The folder whose files the "@" picker lists. */
  targetFolderForComposer(): FolderMeta | null;
  /** Empty when the name is not that of an image. */
  imageMimeForName(name: string): string;
}

interface Folders {
  moveProjectToFolder(project: ProjectMeta | undefined, targetFolderId?: string): Promise<boolean>;
  relocateFolderAction(folder: FolderMeta): Promise<FolderMeta | undefined>;
  openFolderContextMenu(folderId: string, anchor: Element | { x: number; y: number }): void;
  closeFolderContextMenu(): void;
  openRenameFolderModal(folder: FolderMeta | undefined): void;
  openRemoveFolderModal(folder: FolderMeta | undefined): void;
  /** Answers whether the file became an attachment of that composer. */
  importFolderAssetToChat(
    asset: Pick<FolderAsset, "absPath" | "name"> & { size?: number },
    scope?: ComposerScope,
  ): Promise<boolean>;
}

interface Projects {
  /** Answers whether the new name stays. */
  renameProject(project: ProjectMeta, rawName: string): Promise<boolean>;
  /** Answers how many were removed. */
  deleteProjects(projects: ProjectMeta | (ProjectMeta | undefined)[]): number;
  openProjectModal(project: ProjectMeta): void;
  openRenameModal(project: ProjectMeta): void;
  openDeleteModal(project: ProjectMeta, onDone?: () => void): void;
  openBatchDeleteModal(projects: ProjectMeta[], onDone?: () => void): void;
  openTutorialModal(): void;
  openProjectPicker(): void;
  openCreationsModal(): void;
  openGlobalSearch(): void;
  openNativeMenu(name: string, button: HTMLElement): void;
  closeNativeMenu(): void;
}

export function createShell(): Shell {
  const replica = { state: createState() } as Replica;
  // Members of `replica` show through, also those that are added later.
  return Object.assign(Object.create(replica), { replica, foldersSyncedFromDisk: false }) as Shell;
}
