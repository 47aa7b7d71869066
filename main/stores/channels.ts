import { channels as table } from "../../common/channels";
import type { InflightNode } from "../../common/records/generation-jobs";
import type { KnowledgeOverview, KnowledgeSnapshot } from "../../common/records/knowledge";
import type { MainChannels, Page } from "../channels";
import type { WorkspaceManager } from "../workspace/guard";
import type { FolderStore } from "./folder-store";
import type { GenerationLedger } from "./generation-ledger";
import type { KnowledgeBase } from "./knowledge-base";
import type { ProjectStore } from "./project-store";

/** With these answers an edit is in the page alone; another account's canvas can be saved when that account is back. */
const UNWRITTEN = ["WRITE_FAILED", "DOC_TOO_LARGE", "PROJECT_OWNER_DENIED"];

/**
 * Answers the names of the canvases whose last edits could not be written. `moved` hears of new names, and of deleted
 * projects with an empty one.
 */
export function answerProjects(
  { handle }: MainChannels,
  store: ProjectStore,
  moved: (from: string, to: string) => void = () => {},
): () => string[] {
  const { projects } = table;
  /** With the pages that hold the edits: once these are gone, they are lost. */
  const unsaved = new Map<string, Set<Page>>();
  const holdsNothing = (name: unknown, page: Page) => unsaved.get(String(name))?.delete(page);
  handle(projects.list, () => store.list());
  handle(projects.load, (request, page) => {
    // A page that reads it to edit it holds nothing else of it.
    if (request?.editor) holdsNothing(request.projectName, page);
    return store.loadPacked(request ?? {});
  });
  handle(projects.save, async (request, page) => {
    const reply = await store.save(request ?? {});
    const name = String(request?.projectName ?? "");
    if (reply.ok) {
      holdsNothing(name, page);
      holdsNothing(request?.renameFrom, page);
      if (request.renameFrom && request.renameFrom !== name) moved(request.renameFrom, name);
    } else if (UNWRITTEN.includes(reply.error.code) && !request.createOnly) {
      // A refused rename leaves it under its old name.
      const held = request.renameFrom || name;
      unsaved.set(held, (unsaved.get(held) ?? new Set()).add(page));
    }
    return reply;
  });
  handle(projects.forget, (request) => {
    unsaved.delete(String(request?.projectName ?? ""));
    if (request?.projectName) moved(request.projectName, "");
    return store.forget(request ?? {});
  });
  handle(projects.setFolder, (request) => store.setFolder(request ?? {}));
  return () => [...unsaved].flatMap(([name, pages]) => ([...pages].some(({ gone }) => !gone) ? name : []));
}

/** Pictures have no tasks; who makes them knows which nodes still wait. */
export function answerGenerations(
  { handle }: MainChannels,
  ledger: GenerationLedger,
  pictures: () => InflightNode[],
) {
  const { generations } = table;
  handle(generations.list, (request) => ledger.list(request ?? {}));
  handle(generations.ack, (request) => ledger.ack(request ?? {}));
  handle(generations.inflight, () => ({
    ok: true as const,
    nodes: [...ledger.listInflight().nodes, ...pictures()],
  }));
}

/** The page draws its filters from this; the whole base would cross the channel at every letter of a search. */
export const overviewOf = ({ categories, counts, total }: KnowledgeSnapshot): KnowledgeOverview => ({
  categories,
  counts,
  total,
});

export function answerKnowledge({ handle }: MainChannels, base: KnowledgeBase) {
  const { knowledge } = table;
  handle(knowledge.list, (request) => ({
    ok: true as const,
    data: overviewOf(base.snapshot()),
    filtered: base.list(request ?? {}),
  }));
  handle(knowledge.search, (request) => ({ ok: true as const, data: base.search(request ?? {}) }));
  handle(knowledge.upsert, (request) => {
    const written = base.upsert(request);
    return written.ok ? { ...written, snapshot: overviewOf(written.snapshot) } : written;
  });
  handle(knowledge.delete, (request) => {
    const removed = base.remove(request?.id);
    return removed.ok ? { ...removed, snapshot: overviewOf(removed.snapshot) } : removed;
  });
}

export function answerWorkspace({ handle }: MainChannels, folders: FolderStore, guard: WorkspaceManager) {
  const { workspace } = table;
  handle(workspace.list, () => ({ ok: true as const, data: guard.listRoots() }));
  handle(workspace.folders, () => ({ ok: true as const, data: folders.listFolders() }));
  handle(workspace.pick, () => folders.pickFolder());
  handle(workspace.updateFolder, ({ id, ...patch }) => folders.updateFolder(id, patch));
  handle(workspace.relocateFolder, ({ id }) => folders.relocateFolder(id));
  handle(workspace.removeFolder, ({ id }) => folders.removeFolder(id));
  handle(workspace.openDir, (request) => folders.openDir(request));
  handle(workspace.readContext, ({ folderId }) => folders.readContext(folderId));
  handle(workspace.saveContext, ({ folderId, content }) => folders.saveContext(folderId, content));
  handle(workspace.listAssets, (request) => folders.listAssets(request));
  handle(workspace.archiveCanvas, (request) => folders.archiveCanvas(request));
}
