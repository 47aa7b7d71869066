import { randomUUID } from "node:crypto";
import { existsSync, mkdirSync } from "node:fs";
import { basename, join } from "node:path";
import {
  isPackedDocument,
  type LoadedProject,
  type PackedDocument,
  type ProjectErrorCode,
  type ProjectListReply,
  type ProjectLoadReply,
  type ProjectLoadRequest,
  type ProjectRefusal,
  type ProjectRow,
  type ProjectSaveReply,
  type ProjectSaveRequest,
  packDocument,
} from "../../common/records/projects";
import { reasonOf, trimmedText } from "../../common/values";
import { previousName } from "../base/json-files";
import { checksum, removeVersions, type Staged, stageFile } from "./large-files";
import {
  type IndexEntry,
  indexedProjectId,
  normalizeOwnerKey,
  type ProjectIndex,
  projectRows,
  readIndex,
  stageIndex,
  writeIndex,
} from "./project-index";
import { fileFor, UNNAMED } from "./project-names";
import { dropDeleted, readVersion, recordOf, relist, unlistedEntry, type Version } from "./project-versions";

const SCHEMA_VERSION = 1;
export const MAX_DOC_BYTES = 48 * 1024 * 1024;

/** The account on whose behalf an outside agent calls; without a key the call is the user's own. */
export interface ProjectScope {
  ownerKey?: string | null;
}

export interface ProjectStoreOptions {
  userData: string;
  /** The owner key of the account that is signed in at this moment. */
  accountOwner?: () => string | null | undefined;
  log?: (line: string) => void;
}

export type ProjectStore = ReturnType<typeof createProjectStore>;

interface Asker {
  scoped: boolean;
  /** The account that the call names; null for the user's own calls and for a key that is none. */
  owner: string | null;
}

/** Which project a save writes. */
interface Identity {
  name: string;
  projectId: string;
  ownerKey?: string;
  folderId: string;
  /** The name and entry that a rename leaves behind. */
  former?: { name: string; entry: IndexEntry };
}

const refuse = (code: ProjectErrorCode, message: string): ProjectRefusal => ({
  ok: false,
  error: { code, message },
});
const missing = (message: string): ProjectRefusal => ({ ...refuse("NO_PROJECT", message), empty: true });
const denied = () => refuse("PROJECT_OWNER_DENIED", "当前账号没有该画布的访问权限");
const changed = () => refuse("PROJECT_CHANGED", "目标项目已改名或删除，请重新定位");

const folderIdOf = (value: unknown) => trimmedText(value).slice(0, 80);

const askerOf = (scope: ProjectScope | undefined): Asker => {
  const given = scope?.ownerKey;
  const scoped = given !== undefined && given !== null;
  return { scoped, owner: scoped ? normalizeOwnerKey(given) : null };
};

/** Documents from inside the main process come as objects; those of the page are packed already. */
function pack(doc: unknown): PackedDocument | ProjectRefusal {
  if (isPackedDocument(doc)) return doc;
  if (typeof doc !== "object" || doc === null || Array.isArray(doc)) {
    return refuse("BAD_DOC", "没有可保存的画布内容");
  }
  try {
    return packDocument(doc);
  } catch (error) {
    return refuse("SERIALIZE_FAILED", `画布内容无法序列化：${reasonOf(error)}`);
  }
}

function tooLarge(bytes: number): ProjectRefusal {
  const size = (bytes / 1_048_576).toFixed(1);
  return refuse(
    "DOC_TOO_LARGE",
    `这个项目有 ${size} MB，超过 48 MB 上限，已跳过保存（画布里可能内联了 base64 素材）`,
  );
}

/**
 * Keeps every project as one file, with an index beside them. Operations run one after the other, each from its
 * first look at the index to its last write, so that saves from several places never mix.
 */
export function createProjectStore({ userData, accountOwner, log }: ProjectStoreOptions) {
  const dir = join(userData, "projects");
  /** Files whose newest version was found unreadable. */
  const damaged = new Set<string>();
  /** By project: the pages that know its newest version, once one of them has saved it. */
  const upToDate = new Map<string, Set<string>>();
  let last: Promise<unknown> = Promise.resolve();
  /** Deletions that wait for one turn; they share a writing of the index. */
  let leaving: { names: Set<string>; done: Promise<{ ok: true }>; turn: unknown } | undefined;

  function inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = last.then(async () => {
      try {
        mkdirSync(dir, { recursive: true });
      } catch {
        // It shows in the operation's own failure.
      }
      return work();
    });
    last = result.catch(() => undefined);
    return result;
  }

  function currentOwnerKey(): string | null {
    try {
      return normalizeOwnerKey(accountOwner?.());
    } catch {
      return null;
    }
  }

  function onDisk(name: string) {
    const path = join(dir, fileFor(name));
    return existsSync(path) || existsSync(previousName(path));
  }

  /** An index that was lost is never written anew without what it listed. */
  async function complete(index: ProjectIndex) {
    if (index.lost) await relist(dir, index).catch((error) => log?.(`[kelvo] ${reasonOf(error)}`));
  }

  async function place(file: string, staged: Staged) {
    await staged.commit(damaged.has(file) ? "damaged" : "previous");
    damaged.delete(file);
  }

  function removeProjectFiles(name: string, entry: IndexEntry | undefined, keep = "") {
    const listed = entry?.file && basename(entry.file) === entry.file ? entry.file : "";
    for (const file of new Set([fileFor(name), listed])) {
      if (file && file !== keep) removeVersions(join(dir, file));
    }
  }

  function freeCopyName(index: ProjectIndex, name: string) {
    for (let number = 1; ; number += 1) {
      const copy = `${name} 副本${number > 1 ? ` ${number}` : ""}`;
      if (!index.projects.has(copy) && !onDisk(copy)) return copy;
    }
  }

  /** Decides which project a save writes, and whether it may. */
  async function identify(
    index: ProjectIndex,
    request: ProjectSaveRequest<unknown>,
    { scoped, owner }: Asker,
    actor: string | null,
  ): Promise<Identity | ProjectRefusal> {
    const name = trimmedText(request.projectName) || UNNAMED;
    const before = trimmedText(request.renameFrom);
    const renames = before !== "" && before !== name;
    const entryOf = async (each: string) =>
      index.projects.get(each) ?? (scoped ? undefined : await unlistedEntry(dir, each));
    const idOf = (each: string, entry: IndexEntry | undefined) =>
      index.projects.has(each) ? indexedProjectId(each, entry) : (entry?.projectId ?? "");

    const old = renames ? await entryOf(before) : undefined;
    const current = await entryOf(name);
    const existing = old ?? current;
    const existingOwner = normalizeOwnerKey(existing?.ownerKey);
    if (scoped && !owner) return denied();
    if (existingOwner && actor && existingOwner !== actor) return denied();

    // A rename that was cut off before the index knew of it left its own new file.
    const formerId = idOf(before, old);
    const unfinished = formerId !== "" && !index.projects.has(name) && idOf(name, current) === formerId;
    const taken = request.createOnly === true ? current || onDisk(name) : renames && current && !unfinished;
    if (taken) {
      if (scoped && normalizeOwnerKey(current?.ownerKey) !== owner) return denied();
      return refuse("PROJECT_EXISTS", `已存在项目「${name}」`);
    }
    if (request.expectedProjectId && request.expectedProjectId !== idOf(name, current)) return changed();

    const orphan = !existing && (onDisk(name) || (renames && onDisk(before)));
    if (scoped && (orphan || (existing && !existingOwner))) return denied();
    const folderId = request.folderId === undefined ? existing?.folderId : request.folderId;
    return {
      name,
      projectId: formerId || idOf(name, current) || randomUUID(),
      ownerKey: (existing || orphan ? existingOwner : actor) ?? undefined,
      folderId: folderIdOf(folderId),
      former: old && { name: before, entry: old },
    };
  }

  async function save(
    request: ProjectSaveRequest<unknown>,
    asker: Asker,
    actor: string | null,
    document: PackedDocument | ProjectRefusal,
  ): Promise<ProjectSaveReply> {
    const index = readIndex(dir);
    const identity = await identify(index, request, asker, actor);
    const { editor } = request;
    async function saveAsCopy(name: string, folderId?: string) {
      const copiedTo = freeCopyName(index, name);
      const own = { ...request, projectName: copiedTo, folderId, expectedProjectId: "" };
      const reply = await save(own, asker, actor, document);
      return reply.ok ? { ...reply, copiedTo } : reply;
    }
    if ("error" in identity) {
      // Another page has renamed or deleted it; what was done here since must still be kept.
      const isLeftBehind = editor && !request.renameFrom && identity.error.code === "PROJECT_CHANGED";
      return isLeftBehind ? saveAsCopy(trimmedText(request.projectName), request.folderId) : identity;
    }
    if ("error" in document) return document;

    const { name, projectId, ownerKey, folderId, former } = identity;
    if (editor && upToDate.get(projectId)?.has(editor) === false) {
      if (former) return refuse("PROJECT_CHANGED", "这个画布在另一个窗口里改过，请重新打开后再改名");
      return saveAsCopy(name, folderId);
    }
    const savedAt = new Date().toISOString();
    const reason = String(request.reason || "auto");
    const head = { schemaVersion: SCHEMA_VERSION, projectName: name, projectId, ownerKey, folderId };
    const parts = [
      Buffer.from(`${JSON.stringify({ ...head, savedAt, reason }).slice(0, -1)},"doc":`),
      document.packed,
      Buffer.from("}"),
    ];
    const bytes = parts.reduce((sum, part) => sum + part.length, 0);
    if (bytes > MAX_DOC_BYTES) return tooLarge(bytes);

    const file = fileFor(name);
    await complete(index);
    // Both files go to the disk side by side, and the sum is made meanwhile; the project moves into place first.
    const staging = stageFile(join(dir, file), parts);
    if (!request.background || index.lastProject === former?.name) index.lastProject = name;
    if (former) index.projects.delete(former.name);
    const { nodes, edges } = document;
    const entry = { file, projectId, ownerKey, folderId, savedAt, reason, nodes, edges, bytes };
    index.projects.set(name, { ...entry, crc32: checksum(parts) });
    const directory = stageIndex(dir, index);
    directory.catch(() => undefined);
    try {
      await place(file, await staging);
    } catch (error) {
      await directory.then((staged) => staged.discard()).catch(() => undefined);
      return refuse("WRITE_FAILED", `保存失败：${reasonOf(error)}`);
    }
    try {
      await (await directory).commit(index.lost ? "damaged" : "nothing");
    } catch (error) {
      if (former) return refuse("WRITE_FAILED", "保存了项目内容，但未能更新项目目录");
      log?.(`[kelvo] 项目目录未能写入：${reasonOf(error)}`);
    }
    if (former) removeProjectFiles(former.name, former.entry, file);
    if (editor) upToDate.set(projectId, new Set([editor]));
    return { ok: true, file, bytes, savedAt, projectId, folderId };
  }

  async function open(
    request: ProjectLoadRequest,
    { scoped, owner }: Asker,
  ): Promise<(LoadedProject<Version> & { folderId: string }) | ProjectRefusal> {
    const index = readIndex(dir);
    const name = trimmedText(request.projectName || index.lastProject);
    if (!name) return missing("还没有保存过任何项目");
    const entry = index.projects.get(name);
    if (scoped && (!owner || entry?.ownerKey !== owner || entry.ownerPending)) return denied();
    const wanted = trimmedText(request.projectId);
    const known = indexedProjectId(name, entry);
    if (wanted && wanted !== known) return changed();

    const isWanted = ({ projectName, projectId, ownerKey }: Version) =>
      (!scoped || ownerKey === owner) &&
      (!wanted || (projectName === name && (projectId ? projectId === known : known.startsWith("legacy-"))));
    const files = [...new Set([entry?.file ?? "", fileFor(name)])];
    let isDamaged = false;
    for (const recovered of [false, true]) {
      for (const main of files) {
        const file = recovered ? previousName(main) : main;
        const version = await readVersion(dir, file, entry && { name, entry });
        if (version === "damaged") {
          damaged.add(file);
          isDamaged = true;
        }
        if (version === null || version === "damaged" || !isWanted(version)) continue;
        const folderId = trimmedText(entry && "folderId" in entry ? entry.folderId : version.folderId);
        const projectId = version.projectId || known;
        if (request.editor) upToDate.get(projectId)?.add(request.editor);
        return { ok: true, doc: version, file, projectId, folderId, ...(recovered && { recovered }) };
      }
    }
    return { ...missing(`找不到项目「${name}」`), ...(isDamaged && { damaged: true }) };
  }

  async function claim(projectId: string, ownerKey: string) {
    const owner = normalizeOwnerKey(ownerKey);
    if (!owner || typeof projectId !== "string" || !projectId) return denied();
    const index = readIndex(dir);
    const found = [...index.projects].find(([name, entry]) => indexedProjectId(name, entry) === projectId);
    if (!found) return refuse("NO_PROJECT", "找不到指定画布");
    const [name, entry] = found;
    const isForeign = (key: unknown) => (normalizeOwnerKey(key) ?? owner) !== owner;
    if (isForeign(entry.ownerKey)) return denied();
    const opened = await open({ projectName: name, projectId }, askerOf(undefined));
    if (!opened.ok) return opened;
    if (isForeign(opened.doc.ownerKey)) return denied();
    const done = { ok: true as const, projectId, name };
    if (entry.ownerKey === owner && opened.doc.ownerKey === owner && !entry.ownerPending) return done;

    const text = Buffer.from(JSON.stringify({ ...recordOf(opened.doc), projectId, ownerKey: owner }));
    if (text.length > MAX_DOC_BYTES) return refuse("DOC_TOO_LARGE", "画布内容超过保存上限");
    const file = fileFor(name);
    const { ownerPending: _, ...kept } = entry;
    const claimed = {
      ...kept,
      file,
      projectId,
      ownerKey: owner,
      bytes: text.length,
      crc32: checksum([text]),
    };
    try {
      // The index reserves the owner first: should the next write fail, no other account can claim the project.
      index.projects.set(name, { ...claimed, ownerPending: true });
      await writeIndex(dir, index);
      await place(file, await stageFile(join(dir, file), [text]));
      index.projects.set(name, claimed);
      await writeIndex(dir, index);
      return done;
    } catch {
      return refuse("WRITE_FAILED", "无法完成画布归属，请使用同一账号重试");
    }
  }

  return {
    /** When everything that was asked for so far is on the disk, or has failed. */
    settled: () => last,

    /** Finds the projects again whose index was lost, and drops those whose deletion was cut off. */
    restore: () =>
      inTurn(async () => {
        const index = readIndex(dir);
        await complete(index);
        if (dropDeleted(dir, index) && !index.lost) await writeIndex(dir, index).catch(() => undefined);
        if (!index.lost || index.projects.size === 0) return;
        await writeIndex(dir, index).catch(() => undefined);
        log?.(`[kelvo] 项目目录丢失或损坏，已从项目文件重新列出 ${index.projects.size} 个项目`);
      }),

    /** The document is taken as it is at the call, whatever changes while the save waits for its turn. */
    async save(request: ProjectSaveRequest<unknown>, scope?: ProjectScope): Promise<ProjectSaveReply> {
      const asker = askerOf(scope);
      const actor = asker.scoped ? asker.owner : currentOwnerKey();
      const document = pack(request.doc);
      return inTurn(() => save(request, asker, actor, document));
    },

    async load(request: ProjectLoadRequest = {}, scope?: ProjectScope): Promise<ProjectLoadReply> {
      const opened = await inTurn(() => open(request, askerOf(scope)));
      return opened.ok ? { ...opened, doc: recordOf(opened.doc) } : opened;
    },

    /** The same for the page, which parses the text itself. */
    async loadPacked(request: ProjectLoadRequest = {}): Promise<ProjectLoadReply<Uint8Array>> {
      const opened = await inTurn(() => open(request, askerOf(undefined)));
      return opened.ok ? { ...opened, doc: opened.doc.bytes } : opened;
    },

    list: (scope?: ProjectScope): Promise<ProjectListReply> =>
      inTurn(async () => {
        const index = readIndex(dir);
        const { scoped, owner } = askerOf(scope);
        const isShown = (entry: IndexEntry) =>
          !scoped || (owner !== null && entry.ownerKey === owner && !entry.ownerPending);
        const projects = projectRows(index, isShown);
        const known = !scoped || projects.some(({ name }) => name === index.lastProject);
        return { ok: true, lastProject: known ? index.lastProject : "", projects };
      }),

    listUnowned: (): Promise<{ ok: true; projects: ProjectRow[] }> =>
      inTurn(async () => {
        const isUnowned = (entry: IndexEntry) => normalizeOwnerKey(entry.ownerKey) === null;
        return { ok: true, projects: projectRows(readIndex(dir), isUnowned) };
      }),

    /** Whether the account that is signed in may save the project: what is bought for it could not land otherwise. */
    mayChange: ({ projectName, projectId }: { projectName?: string; projectId?: string }): Promise<boolean> =>
      inTurn(async () => {
        const actor = currentOwnerKey();
        const isMeant = ([name, entry]: [string, IndexEntry]) =>
          projectId ? indexedProjectId(name, entry) === projectId : name === trimmedText(projectName);
        const owner = normalizeOwnerKey([...readIndex(dir).projects].find(isMeant)?.[1].ownerKey);
        return !owner || !actor || owner === actor;
      }),

    /** Binds a project of nobody to an account. */
    claimUnowned: (projectId: string, ownerKey: string) => inTurn(() => claim(projectId, ownerKey)),

    setFolder: (request: { projectName?: string; folderId?: string }) =>
      inTurn(async () => {
        const projectName = trimmedText(request.projectName);
        if (!projectName) return refuse("BAD_REQUEST", "缺少项目名");
        const index = readIndex(dir);
        const entry = index.projects.get(projectName);
        if (!entry) return refuse("NO_PROJECT", `找不到项目「${projectName}」`);
        entry.folderId = folderIdOf(request.folderId);
        try {
          await writeIndex(dir, index);
        } catch (error) {
          return refuse("WRITE_FAILED", `更新项目分组失败：${reasonOf(error)}`);
        }
        return { ok: true as const, projectName, folderId: entry.folderId };
      }),

    /** Unbinds every project of a folder. */
    async clearFolder(folderId: string): Promise<{ ok: true; cleared: number }> {
      const wanted = trimmedText(folderId);
      if (!wanted) return { ok: true, cleared: 0 };
      return inTurn(async () => {
        const index = readIndex(dir);
        const bound = [...index.projects.values()].filter((entry) => trimmedText(entry.folderId) === wanted);
        for (const entry of bound) entry.folderId = "";
        if (bound.length > 0) await writeIndex(dir, index).catch(() => undefined);
        return { ok: true, cleared: bound.length };
      });
    },

    async forget(request: { projectName?: string }): Promise<{ ok: true } | ProjectRefusal> {
      const name = trimmedText(request.projectName);
      if (!name) return refuse("BAD_REQUEST", "缺少项目名");
      // Nothing else may have been asked for meanwhile: it could be a save under the same name.
      if (leaving && leaving.turn === last) {
        leaving.names.add(name);
        return leaving.done;
      }
      const names = new Set([name]);
      const done = inTurn(async () => {
        leaving = undefined;
        const index = readIndex(dir);
        for (const each of names) removeProjectFiles(each, index.projects.get(each));
        await complete(index);
        for (const each of names) index.projects.delete(each);
        if (names.has(index.lastProject)) index.lastProject = index.projects.keys().next().value ?? "";
        await writeIndex(dir, index).catch(() => undefined);
        return { ok: true as const };
      });
      leaving = { names, done, turn: last };
      return done;
    },
  };
}
