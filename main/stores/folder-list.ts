/*
 * Keeps the list of bound folders in memory and mirrors it to a JSON file. The first call that
 * needs the list reads and cleans the stored records; after that the same array and record objects
 * are handed out to callers. They change these in place, and nothing reaches the disk until `save`
 * is called.
 */
import { existsSync, statSync } from "node:fs";
import { join } from "node:path";
import type { FolderMeta, FolderRecord } from "../../common/records/folders";
import { recordsOf } from "../../common/values";
import { pathKey } from "../workspace/paths";
import { normalizeDirPath, sanitizeRecord } from "./folder-records";
import { createMirrorFile } from "./mirror-file";

/**
 * Written for the record; reading goes by whether there is a `folders` array, not by this number.
 */
const SCHEMA_VERSION = 2;

/**
 * In order of preference: the first that can be read is shown, and saving writes to the first
 * name.
 */
export const CONTEXT_FILES = ["KELVO.md", ".kelvo/project.md"] as const;

/**
 * `statSync` throws for a path that is missing or cannot be reached, which counts as no directory.
 * A link to a directory counts as one.
 */
export const isDirectory = (path: string) => {
  try {
    return statSync(path).isDirectory();
  } catch {
    return false;
  }
};

/** The record with what the disk says at this moment. */
export function folderMeta(folder: FolderRecord): FolderMeta {
  const { rootPath, defaultOutputSubdir } = folder;
  const exists = isDirectory(rootPath);
  const contextFile = exists ? CONTEXT_FILES.find((name) => existsSync(join(rootPath, name))) : undefined;
  return {
    ...folder,
    exists,
    hasKelvoMd: contextFile !== undefined,
    contextFile: contextFile ?? "",
    defaultExportDir: join(rootPath, defaultOutputSubdir),
  };
}

/** The bound folders, the newest first, with their file `workspaces.json`. */
export function createFolderList(userData: string, log: (line: string) => void) {
  const file = createMirrorFile(join(userData, "workspaces.json"), (message) =>
    log(`[folderStore] 保存 workspaces.json 失败：${message}`),
  );
  // Undefined means not read yet, which differs from an empty list.
  let loaded: FolderRecord[] | undefined;

  function save() {
    const list = all();
    file.save({
      schemaVersion: SCHEMA_VERSION,
      roots: list.map(({ rootPath }) => rootPath),
      folders: list,
      updatedAt: new Date().toISOString(),
    });
  }

  function all(): FolderRecord[] {
    if (loaded) return loaded;
    // Set before the records are read, because `byRoot` in the loop calls `all` again; without it
    // the two would call each other without end.
    loaded = [];
    const stored = file.read();
    const isCurrent = Array.isArray(stored?.folders);
    // The first version knew nothing but paths.
    const roots = Array.isArray(stored?.roots) ? stored.roots : [];
    const items = isCurrent ? stored?.folders : roots.map((rootPath: unknown) => ({ rootPath }));
    const now = new Date().toISOString();
    for (const item of recordsOf(items)) {
      const record = sanitizeRecord(item, now);
      // The first record of a directory wins: stored paths a, "", b, a give the folders a and b.
      if (record && !byRoot(record.rootPath)) loaded.push(record);
    }
    // An old list is written back at once in the new form; with nothing usable in it the file is
    // left as it is.
    if (!isCurrent && loaded.length > 0) save();
    return loaded;
  }

  const byRoot = (root: string) => all().find((folder) => pathKey(folder.rootPath) === pathKey(root));

  return {
    all,
    byRoot,
    save,
    /** Tries a write that failed once more. */
    flush: file.flush,
    /** By its id, or by the directory itself; a path below one is not the folder. */
    find(idOrRoot: unknown): FolderRecord | undefined {
      // A blank text ends here, since as a path it would resolve to the working directory.
      const text = typeof idOrRoot === "string" ? idOrRoot.trim() : "";
      if (!text) return undefined;
      return all().find(({ id }) => id === text) ?? byRoot(normalizeDirPath(text));
    },
    // Adding and removing touch the memory alone, so the caller has to `save` afterwards.
    add: (folder: FolderRecord) => void all().unshift(folder),
    // The record must be one from `all()`: for a stranger `indexOf` gives -1, and `splice` would
    // take the last folder.
    remove: (folder: FolderRecord) => void all().splice(all().indexOf(folder), 1),
    metas: () => all().map(folderMeta),
    roots: () => all().map(({ rootPath }) => rootPath),
  };
}

export type FolderList = ReturnType<typeof createFolderList>;
