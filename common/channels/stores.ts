/*
 * Typed calls and events through which a page reaches stored projects, background generations,
 * bound folders and the knowledge base. Most entries pass the request and reply through as they
 * are; only project load and save run a converter on the way. Generations and knowledge pair their
 * calls with an `onChanged` event, so a page can read once and then follow changes. Folder edits
 * have no such event here: updating, relocating, removing and saving a context answer with a
 * `folders` list beside their own result, and relocating and removing add `roots`.
 */
import type {
  ArchiveRequest,
  BoundFolder,
  Delivery,
  FolderAssets,
  FolderAssetsRequest,
  FolderContext,
  FolderMeta,
  FolderPatch,
  FolderReply,
  OpenDirRequest,
} from "../records/folders";
import type {
  GenerationChange,
  GenerationFilter,
  GenerationJob,
  GenerationSelector,
  InflightNode,
} from "../records/generation-jobs";
import type {
  KnowledgeEntry,
  KnowledgeInput,
  KnowledgeListRequest,
  KnowledgeOverview,
  KnowledgeRemoved,
  KnowledgeSearchRequest,
  KnowledgeWritten,
} from "../records/knowledge";
import {
  type ProjectListReply,
  type ProjectLoadReply,
  type ProjectLoadRequest,
  type ProjectRefusal,
  type ProjectSaveReply,
  packSave,
  unpackLoad,
} from "../records/projects";
import { call, event, packing, unpacking } from "./define";

/**
 * `save` takes what `packSave` accepts and sends what it returns; `load` hands the raw reply to
 * `unpackLoad`, and the caller gets a `ProjectLoadReply`. The wire types are derived from those
 * two functions, so changing a signature there changes the channel's type here, and the handler at
 * the other end must follow. `forget` and `setFolder` may answer with a `ProjectRefusal`, so
 * narrow the reply before reading its fields.
 */
export const projects = {
  list: call<void, ProjectListReply>("kelvo:project:list"),
  load: unpacking<ProjectLoadRequest | undefined, Parameters<typeof unpackLoad>[0], ProjectLoadReply>(
    "kelvo:project:load",
    unpackLoad,
  ),
  save: packing<Parameters<typeof packSave>[0], ReturnType<typeof packSave>, ProjectSaveReply>(
    "kelvo:project:save",
    packSave,
  ),
  forget: call<{ projectName: string }, { ok: true } | ProjectRefusal>("kelvo:project:forget"),
  setFolder: call<
    { projectName: string; folderId: string },
    { ok: true; projectName: string; folderId: string } | ProjectRefusal
  >("kelvo:project:set-folder"),
};

/** Submitted generations that the main process follows in the background. */
export const generations = {
  list: call<GenerationFilter | undefined, { ok: true; jobs: GenerationJob[] }>("kelvo:generation:list"),
  ack: call<GenerationSelector, { ok: true; removed: number }>("kelvo:generation:ack"),
  inflight: call<void, { ok: true; nodes: InflightNode[] }>("kelvo:generation:inflight"),
  onChanged: event<GenerationChange>("kelvo:generation:changed"),
};

/** Local folders bound to projects. */
export const workspace = {
  /** The folders that the agent may work in. */
  list: call<void, { ok: true; data: { root: string; name: string }[] }>("kelvo:workspace:list"),
  folders: call<void, { ok: true; data: FolderMeta[] }>("kelvo:workspace:folders"),
  pick: call<void, FolderReply<BoundFolder>>("kelvo:workspace:pick"),
  updateFolder: call<
    { id: string } & FolderPatch,
    FolderReply<{ folder: FolderMeta; folders: FolderMeta[] }>
  >("kelvo:workspace:update-folder"),
  relocateFolder: call<
    { id: string },
    FolderReply<{ folder: FolderMeta; folders: FolderMeta[]; roots: string[] }>
  >("kelvo:workspace:relocate-folder"),
  removeFolder: call<
    { id: string },
    FolderReply<{ removedId: string; folders: FolderMeta[]; roots: string[] }>
  >("kelvo:workspace:remove-folder"),
  openDir: call<OpenDirRequest, FolderReply<{ dir: string }>>("kelvo:workspace:open-dir"),
  readContext: call<{ folderId: string }, FolderReply<FolderContext>>("kelvo:workspace:read-context"),
  saveContext: call<
    { folderId: string; content: string },
    FolderReply<{ fileName: string; bytes: number; folder: FolderMeta; folders: FolderMeta[] }>
  >("kelvo:workspace:save-context"),
  listAssets: call<FolderAssetsRequest, FolderReply<FolderAssets>>("kelvo:workspace:list-assets"),
  archiveCanvas: call<ArchiveRequest, FolderReply<Delivery>>("kelvo:workspace:archive-canvas"),
};

/**
 * `list` answers the overview in `data` and the matching entries apart in `filtered`, while
 * `search` puts its entries in `data`. The event carries the same overview type as `list`, so one
 * page state can take either.
 */
export const knowledge = {
  list: call<
    KnowledgeListRequest | undefined,
    { ok: true; data: KnowledgeOverview; filtered: KnowledgeEntry[] }
  >("kelvo:kb:list"),
  search: call<KnowledgeSearchRequest, { ok: true; data: KnowledgeEntry[] }>("kelvo:kb:search"),
  upsert: call<KnowledgeInput, KnowledgeWritten<KnowledgeOverview>>("kelvo:kb:upsert"),
  delete: call<{ id: string }, KnowledgeRemoved<KnowledgeOverview>>("kelvo:kb:delete"),
  onChanged: event<KnowledgeOverview>("kelvo:kb:changed"),
};
