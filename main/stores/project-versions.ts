import { basename, join } from "node:path";
import type { ProjectRecord } from "../../common/records/projects";
import { previousName } from "../shell/json-files";
import { readLarge } from "./large-files";
import type { IndexEntry } from "./project-index";
import { fileFor } from "./project-names";

/** A readable version of a project's file. */
export interface Version {
  bytes: Buffer;
  projectName?: string;
  projectId?: string;
  ownerKey?: string;
  folderId?: string;
  /** There when it took a parse to know that the file is whole. */
  record?: ProjectRecord;
}

/** Reads one file of the projects folder; "damaged" when it is there and holds no project. */
export async function readVersion(
  dir: string,
  file: string,
  listed?: { name: string; entry: IndexEntry },
): Promise<Version | "damaged" | null> {
  if (!file || basename(file) !== file) return null;
  const stored = await readLarge(join(dir, file));
  if (!stored) return null;
  const { bytes, crc32 } = stored;
  const entry = listed?.entry;
  const asWritten =
    entry?.crc32 !== undefined &&
    entry.file === file &&
    entry.bytes === bytes.length &&
    entry.crc32 === crc32;
  if (asWritten) {
    return { bytes, projectName: listed?.name, projectId: entry.projectId, ownerKey: entry.ownerKey };
  }
  try {
    const record = JSON.parse(bytes.toString());
    if (!Array.isArray(record?.doc?.nodes)) return "damaged";
    const { projectName, projectId, ownerKey, folderId } = record;
    return { bytes, record, projectName, projectId, ownerKey, folderId };
  } catch {
    return "damaged";
  }
}

export const recordOf = ({ record, bytes }: Version): ProjectRecord => record ?? JSON.parse(bytes.toString());

/**
 * What a project's own file says of it when the index has lost it: otherwise the project could never be saved
 * again, or would lose its owner.
 */
export async function unlistedEntry(dir: string, name: string): Promise<IndexEntry | undefined> {
  const file = fileFor(name);
  for (const each of [file, previousName(file)]) {
    const version = await readVersion(dir, each);
    if (version === null || version === "damaged") continue;
    const { projectId = "", ownerKey, folderId } = version;
    return { projectId, ownerKey, folderId };
  }
  return undefined;
}
