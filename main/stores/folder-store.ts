/*
 * Binds local directories to projects and carries out what is asked of them: adding, moving,
 * removing, opening, and reading or saving their context file. One folder list is shared with the
 * asset listing and the archive, while the workspace decides which roots may be read and written.
 * Changes go through both: a root is registered before a folder takes it, and unregistered once no
 * folder uses it. Expected failures come back as refusals with a text for the user.
 */
import { existsSync } from "node:fs";
import { join, resolve } from "node:path";
import type {
  BoundFolder,
  FolderContext,
  FolderMeta,
  FolderPatch,
  FolderRecord,
  FolderRefusal,
  FolderReply,
  OpenDirRequest,
} from "../../common/records/folders";
import { trimmedText } from "../../common/values";
import type { Dialogs, Pictures } from "../../host";
import type { WorkspaceManager } from "../workspace/guard";
import { contains, pathKey } from "../workspace/paths";
import { createCanvasArchive } from "./canvas-archive";
import { createFolderAssets } from "./folder-assets";
import { CONTEXT_FILES, createFolderList, folderMeta, isDirectory } from "./folder-list";
import { defaultName, makeFolderId, normalizeDirPath, sanitizeOutputSubdir } from "./folder-records";

/**
 * Used for reading as well as saving, so a text that could be saved is within the limit when it is
 * read back. It counts UTF-16 units, not bytes.
 */
const MAX_CONTEXT_CHARS = 32_000;
/**
 * Smaller than the limit for files, since this text becomes part of the agent's prompt.
 */
const PROMPT_CONTEXT_CHARS = 6000;

export interface FolderStoreOptions {
  userData: string;
  mediaDir: string;
  workspace: WorkspaceManager;
  /** Its projects leave a folder that is removed. */
  projects: { clearFolder(folderId: string): Promise<unknown> };
  /**
   * Without `dialogs` or `openPath` the calls that need them answer with a refusal instead of
   * throwing.
   */
  dialogs?: Pick<Dialogs, "pickFolder">;
  /** Shows a directory in the system's file manager; answers why it could not. */
  openPath?: (path: string) => Promise<string>;
  pictures?: Pick<Pictures, "convert">;
  log?: (line: string) => void;
}

export type FolderStore = ReturnType<typeof createFolderStore>;

const refuse = (error: string): FolderRefusal => ({ ok: false, error });
/**
 * The extra flag lets a caller tell a closed dialog from a real failure.
 */
const canceled = (): FolderRefusal => ({ ok: false, error: "已取消", canceled: true });
const unknownFolder = () => refuse("找不到指定文件夹");

/**
 * The local folders that the user has bound to projects. Binding, renaming and removing change nothing on the disk;
 * the only files written in a folder are its context file and deliveries.
 */
export function createFolderStore(options: FolderStoreOptions) {
  const {
    userData,
    mediaDir,
    workspace,
    projects,
    dialogs,
    openPath,
    pictures,
    log = () => undefined,
  } = options;
  const folders = createFolderList(userData, log);
  // For records that were changed in place: the new time and the change are stored together.
  const touch = (folder: FolderRecord) => {
    folder.updatedAt = new Date().toISOString();
    folders.save();
  };

  /** The real root of a directory that may be bound. */
  function admit(path: string): { root: string } | FolderRefusal {
    // Links are resolved before the checks, so two ways to one directory give one root. The
    // refusals name the path as it was given.
    const root = normalizeDirPath(path);
    if (!existsSync(root)) return refuse(`目录不存在：${path}`);
    if (!isDirectory(root)) return refuse(`不是有效的文件夹：${path}`);
    return { root };
  }

  // Binding a directory that is already bound returns its folder with `reused` set. A new name is
  // then taken over, but `defaultOutputSubdir` is not.
  function addFolder(
    path: string,
    { name, defaultOutputSubdir }: Omit<FolderPatch, "collapsed"> = {},
  ): FolderReply<BoundFolder> {
    if (!trimmedText(path)) return refuse("缺少文件夹路径");
    const admitted = admit(path);
    if ("error" in admitted) return admitted;
    const { root } = admitted;
    // Comes before the list is changed, so that a refusal here leaves no folder that the workspace
    // does not admit.
    const registered = workspace.register(root);
    if (!registered.ok) return refuse(registered.error || "工作区登记失败");

    const wanted = trimmedText(name).slice(0, 60);
    const known = folders.byRoot(root);
    const now = new Date().toISOString();
    const folder = known ?? {
      id: makeFolderId(root, folders.all()),
      name: wanted || defaultName(root),
      rootPath: root,
      collapsed: false,
      defaultOutputSubdir: sanitizeOutputSubdir(defaultOutputSubdir, "outputs"),
      createdAt: now,
      updatedAt: now,
    };
    if (!known) {
      folders.add(folder);
      folders.save();
      log(`[folderStore] 已添加项目文件夹：${root}`);
    } else if (wanted) {
      folder.name = wanted;
      touch(folder);
    }
    // Built after the change, so the reply already holds the new folder or name.
    const lists = { folders: folders.metas(), roots: folders.roots() };
    return {
      ok: true,
      data: { root, name: folder.name, folder: folderMeta(folder), ...lists, reused: known !== undefined },
    };
  }

  // A dialog that throws becomes a refusal, so the caller gets a reply in either case.
  async function pickFolder(): Promise<FolderReply<BoundFolder>> {
    if (!dialogs) return refuse("当前环境不支持选择目录");
    try {
      const path = await dialogs.pickFolder({
        title: "选择项目文件夹",
        buttonLabel: "添加此文件夹",
        create: true,
      });
      return path ? addFolder(path) : canceled();
    } catch (error) {
      return refuse((error instanceof Error && error.message) || "选择文件夹失败");
    }
  }

  function updateFolder(
    idOrRoot: string,
    patch: FolderPatch,
  ): FolderReply<{ folder: FolderMeta; folders: FolderMeta[] }> {
    const folder = folders.find(idOrRoot);
    if (!folder) return unknownFolder();
    // The record is changed in place, so its earlier state is kept as text. A patch that alters
    // nothing then neither writes the file nor moves `updatedAt`.
    const before = JSON.stringify(folder);
    // A blank name keeps the old one.
    if (typeof patch.name === "string") folder.name = patch.name.trim().slice(0, 60) || folder.name;
    if (typeof patch.collapsed === "boolean") folder.collapsed = patch.collapsed;
    // Undefined leaves the place alone. Null and blank texts give "", so deliveries go to the
    // folder itself; the fallback is `outputs` when a folder is first bound.
    if (patch.defaultOutputSubdir !== undefined) {
      folder.defaultOutputSubdir = sanitizeOutputSubdir(patch.defaultOutputSubdir, "");
    }
    if (JSON.stringify(folder) !== before) touch(folder);
    return { ok: true, data: { folder: folderMeta(folder), folders: folders.metas() } };
  }

  // Points a folder to another directory and keeps its id, by which its projects refer to it.
  // Without a path the user is asked for one.
  async function relocateFolder(
    idOrRoot: string,
    newPath = "",
  ): Promise<FolderReply<{ folder: FolderMeta; folders: FolderMeta[]; roots: string[] }>> {
    const folder = folders.find(idOrRoot);
    if (!folder) return unknownFolder();
    let path = newPath.trim();
    if (!path) {
      if (!dialogs) return refuse("当前环境不支持选择目录");
      const title = `重新定位「${folder.name}」的本地文件夹`;
      path = (await dialogs.pickFolder({ title, buttonLabel: "使用此目录", create: true })) ?? "";
      if (!path) return canceled();
      // It may have been removed while the dialog was open.
      if (!folders.all().includes(folder)) return unknownFolder();
    }
    const admitted = admit(path);
    if ("error" in admitted) return admitted;
    const { root } = admitted;
    const holder = folders.byRoot(root);
    // The folder may take its own directory again; one held by another folder is refused, which
    // keeps each root with a single folder.
    if (holder && holder !== folder) return refuse(`该目录已挂载为「${holder.name}」`);
    const registered = workspace.register(root);
    if (!registered.ok) return refuse(registered.error || "工作区登记失败");

    const before = folder.rootPath;
    // Must precede the next line: with the old path still in the record, `byRoot(before)` would
    // find this very folder and the old root would stay registered.
    folder.rootPath = root;
    if (pathKey(before) !== pathKey(root) && !folders.byRoot(before)) workspace.unregister(before);
    touch(folder);
    return {
      ok: true,
      data: { folder: folderMeta(folder), folders: folders.metas(), roots: folders.roots() },
    };
  }

  async function removeFolder(
    id: string,
  ): Promise<FolderReply<{ removedId: string; folders: FolderMeta[]; roots: string[] }>> {
    // Matches the id alone and not a path, which is stricter than `folders.find`.
    const folder = folders.all().find((each) => each.id === trimmedText(id));
    if (!folder) return unknownFolder();
    folders.remove(folder);
    // Asked after the removal, so that the folder does not count as a user of its own root.
    if (!folders.byRoot(folder.rootPath)) workspace.unregister(folder.rootPath);
    // The projects are released before the shorter list is written.
    await projects.clearFolder(folder.id);
    folders.save();
    log(`[folderStore] 已从列表移除绑定（未删除硬盘文件）：${folder.rootPath}`);
    return { ok: true, data: { removedId: folder.id, folders: folders.metas(), roots: folders.roots() } };
  }

  /** The directory that a request means, as long as it lies in a bound folder. */
  function directoryOf({ dirPath, folderId, relPath }: OpenDirRequest): { dir: string } | FolderRefusal {
    // A directory given outright wins over `folderId` and `relPath`, and may lie in any bound
    // folder.
    if (trimmedText(dirPath)) {
      const dir = resolve(trimmedText(dirPath));
      const isBound = folders.roots().some((root) => contains(root, dir));
      return isBound ? { dir } : refuse("目标目录不在已挂载的文件夹范围内");
    }
    if (!trimmedText(folderId)) return refuse("缺少目标文件夹信息");
    const folder = folders.find(folderId);
    if (!folder) return unknownFolder();
    // A blank `relPath` gives the root itself, while "../.." resolves to a place above it and is
    // refused by the next check.
    const dir = resolve(folder.rootPath, trimmedText(relPath));
    if (!contains(folder.rootPath, dir)) return refuse("目标路径越界");
    // A place that does not exist yet, such as one for deliveries before the first is made, opens
    // the folder instead.
    return { dir: existsSync(dir) ? dir : folder.rootPath };
  }

  async function openDir(request: OpenDirRequest): Promise<FolderReply<{ dir: string }>> {
    if (!openPath) return refuse("当前环境不支持在文件管理器打开");
    const target = directoryOf(request);
    if ("error" in target) return target;
    // Still needed after `directoryOf`: a `dirPath` is not checked there, and a bound root may
    // itself have gone.
    if (!existsSync(target.dir)) return refuse(`目录不存在：${target.dir}`);
    if (!isDirectory(target.dir)) return refuse("目标不是目录");
    // An empty answer means success.
    const failure = await openPath(target.dir);
    return failure ? refuse(failure) : { ok: true, data: target };
  }

  // Takes a bound folder's id or path, or else a path that the workspace already authorises. No
  // context file is still a success, with `exists` false and the name under which one would be
  // saved.
  function readContext(idOrPath: string): FolderReply<FolderContext> {
    const folder = folders.find(idOrPath);
    // Registered once more, because the directory may have been away when the roots were first
    // registered.
    if (folder) workspace.register(folder.rootPath);
    const authorised = folder ? undefined : workspace.resolve(trimmedText(idOrPath));
    const rootPath = folder?.rootPath ?? (authorised?.ok ? authorised.root : "");
    if (!rootPath) return refuse("目标文件夹未挂载或未授权");
    // A file that is there and cannot be read as text must never be written over by what the page shows.
    let closed = false;
    for (const fileName of CONTEXT_FILES) {
      const read = workspace.read(fileName, { root: rootPath, limit: MAX_CONTEXT_CHARS });
      if (!read.ok) {
        // Stays set for the next name too. If `KELVO.md` is there but unreadable and
        // `.kelvo/project.md` is shown instead, saving would still replace `KELVO.md`, so the
        // reply must be marked as truncated.
        closed ||= existsSync(join(rootPath, fileName));
        continue;
      }
      const { text: content } = read.data;
      // U+FFFD is what decoding puts in place of bytes that are not valid text; writing it back
      // would destroy them.
      const truncated = closed || read.data.truncated || content.includes("\ufffd");
      return { ok: true, data: { exists: true, fileName, content, rootPath, truncated } };
    }
    const [fileName] = CONTEXT_FILES;
    return { ok: true, data: { exists: false, fileName, content: "", rootPath, truncated: closed } };
  }

  /**
   * The authorised folder in which a run works. A bound one that was missing at the start may be there by now; while it
   * is away its canvases stay usable, without a folder.
   */
  function resolveRoot(path: string): ReturnType<WorkspaceManager["resolve"]> {
    const known = workspace.resolve(path);
    // Matches a folder's id or exact root, so a path below a bound folder keeps the workspace's
    // own refusal.
    const folder = known.ok ? undefined : folders.find(path);
    if (!folder) return known;
    const back = workspace.register(folder.rootPath);
    // An empty root in a successful reply means that the folder is bound but still away.
    return { ok: true, root: back.ok ? back.root : "" };
  }

  /** The folder's context for the agent's prompt; empty when there is none. */
  function readPromptContext(rootPath: string): string {
    const context = trimmedText(rootPath) ? readContext(rootPath) : undefined;
    if (!context?.ok) return "";
    const text = context.data.content.trim();
    // Exactly 6000 characters pass whole; from 6001 on the text is cut and a line naming the file
    // is added.
    if (text.length <= PROMPT_CONTEXT_CHARS) return text;
    const note = `…（项目上下文已截断，完整内容见 ${context.data.fileName}）`;
    return `${text.slice(0, PROMPT_CONTEXT_CHARS)}\n${note}`;
  }

  // Replaces the whole context file. Null and undefined are stored as an empty file.
  function saveContext(
    idOrRoot: string,
    content: string,
  ): FolderReply<{ fileName: string; bytes: number; folder: FolderMeta; folders: FolderMeta[] }> {
    const folder = folders.find(idOrRoot);
    if (!folder) return unknownFolder();
    if (!isDirectory(folder.rootPath)) return refuse(`本地目录不存在：${folder.rootPath}`);
    const text = content === undefined || content === null ? "" : String(content);
    // Cutting it would lose the end of what the user has just written.
    if (text.length > MAX_CONTEXT_CHARS) {
      return refuse(`内容有 ${text.length} 字，超过 ${MAX_CONTEXT_CHARS} 字上限，请精简后再保存`);
    }
    workspace.register(folder.rootPath);
    // The target is `KELVO.md` even if the text was read from `.kelvo/project.md`. The older file
    // stays, but from then on the new one is read first.
    const [fileName] = CONTEXT_FILES;
    const written = workspace.write(fileName, text, { root: folder.rootPath, backup: false });
    if (!written.ok) return refuse(written.error || "保存 KELVO.md 失败");
    // The folder counts as changed although none of its own settings did.
    touch(folder);
    const { bytes } = written.data;
    return { ok: true, data: { fileName, bytes, folder: folderMeta(folder), folders: folders.metas() } };
  }

  return {
    initialRoots: folders.roots,
    /** Every bound folder becomes one that the agent may work in. */
    syncWorkspaceRegistration() {
      // The results are not looked at: a folder that is away is passed over here and tried again
      // by `resolveRoot` when a run needs it.
      for (const root of folders.roots()) workspace.register(root);
    },
    listFolders(): FolderMeta[] {
      // Gives a list that could not be written earlier another chance whenever the folders are
      // shown.
      folders.flush();
      return folders.metas();
    },
    findFolder: folders.find,
    flush: folders.flush,
    addFolder,
    pickFolder,
    updateFolder,
    relocateFolder,
    removeFolder,
    openDir,
    readContext,
    resolveRoot,
    readPromptContext,
    saveContext,
    listAssets: createFolderAssets({ folders, workspace, pictures }),
    archiveCanvas: createCanvasArchive({ folders, workspace, mediaDir }),
  };
}
