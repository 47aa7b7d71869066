/*
 * Reads the lists of projects and folders from the page's storage and writes them back as JSON.
 * Entries that lack a required text are left out, and fields that are missing or of the wrong type
 * get a default, so callers receive complete records. If reading a project drops any of its
 * covers, the whole project list is stored again at once.
 */
import { isRecord, listOf } from "../../../common/values";
import type { FolderMeta, ProjectMeta } from "../records";
import { readStoredJson, store } from "../storage";

const PROJECT_STORE_KEY = "kelvo-projects-v1";
const FOLDER_STORE_KEY = "kelvo-folders-v1";
/**
 * The limit itself still passes: 4096 characters are kept, 4097 are not.
 */
const MAX_COVER_SRC_LENGTH = 4096;

/** Only short addresses: inline pictures would soon fill the page's storage. */
export const isStorableCover = (cover: unknown): cover is string =>
  typeof cover === "string" &&
  cover !== "" &&
  cover.length <= MAX_COVER_SRC_LENGTH &&
  !cover.startsWith("data:");

/**
 * Skips the "0." and takes up to seven base 36 digits. A short fraction gives fewer: 0.5 is "0.i"
 * and yields "i". Nothing here checks that the result is unused.
 */
export const randomSuffix = () => Math.random().toString(36).slice(2, 9);

const records = (key: string) => listOf(readStoredJson(key)).filter(isRecord);
const text = (value: unknown): string => (typeof value === "string" ? value : "");

/**
 * A missing name falls back to the root path, a blank one to the fixed label. A folder counts as
 * existing unless false was stored explicitly.
 */
export function readStoredFolders(): FolderMeta[] {
  const now = new Date().toISOString();
  return records(FOLDER_STORE_KEY)
    .filter((entry) => typeof entry.id === "string" && text(entry.rootPath).trim())
    .map((entry) => {
      const rootPath = text(entry.rootPath).trim();
      const createdAt = text(entry.createdAt) || now;
      return {
        id: text(entry.id).trim(),
        name: String(entry.name ?? rootPath).trim() || "本地文件夹",
        rootPath,
        collapsed: Boolean(entry.collapsed),
        defaultOutputSubdir:
          typeof entry.defaultOutputSubdir === "string" ? entry.defaultOutputSubdir : "outputs",
        exists: entry.exists !== false,
        hasKelvoMd: Boolean(entry.hasKelvoMd),
        contextFile: text(entry.contextFile),
        defaultExportDir: text(entry.defaultExportDir) || rootPath,
        createdAt,
        updatedAt: text(entry.updatedAt) || createdAt,
      };
    });
}

export function readStoredProjects(): ProjectMeta[] {
  const now = new Date().toISOString();
  let dropped = false;
  const projects = records(PROJECT_STORE_KEY)
    .filter((entry) => text(entry.name).trim())
    .map((entry): ProjectMeta => {
      const covers = Array.isArray(entry.covers) ? entry.covers : [];
      const storable = covers.filter(isStorableCover);
      // Three covers of which one is inline leave 2 < 3, and one such project is enough to set the
      // flag for the list.
      dropped ||= storable.length < covers.length;
      return {
        id: text(entry.id) || `project-${randomSuffix()}`,
        name: text(entry.name).trim(),
        kind: "local",
        folderId: text(entry.folderId).trim(),
        covers: storable,
        createdAt: text(entry.createdAt) || now,
        updatedAt: text(entry.updatedAt) || text(entry.createdAt) || now,
      };
    });
  // Written only after a loss, so the next reading finds nothing to drop and does not write.
  if (dropped) storeProjects(projects);
  return projects;
}

export function storeProjects(projects: ProjectMeta[]): void {
  // Only the fields named here reach storage; whatever else a project carries in memory is gone
  // after a restart. A new field must be added here and in readStoredProjects.
  const stored = projects.map(({ id, name, kind, folderId, covers, createdAt, updatedAt }) => ({
    id,
    name,
    kind,
    folderId: folderId.trim(),
    covers,
    createdAt,
    updatedAt,
  }));
  store(PROJECT_STORE_KEY, JSON.stringify(stored));
}

export const storeFolders = (folders: FolderMeta[]) => store(FOLDER_STORE_KEY, JSON.stringify(folders));
