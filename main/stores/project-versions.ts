import { readdirSync } from "node:fs";
import { basename, join } from "node:path";
import type { ProjectRecord } from "../../common/records/projects";
import { previousName } from "../base/json-files";
import { readLarge } from "./large-files";
import type { IndexEntry, ProjectIndex } from "./project-index";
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
  if (stored === "unreadable") return "damaged";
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

/** Lists again every project of the folder that a lost index no longer knows. */
export async function relist(dir: string, index: ProjectIndex): Promise<void> {
  const files = readdirSync(dir).filter(
    (file) => /\.json$/i.test(file) && !/^index\.json$|\.(?:prev|damaged)\.json$/i.test(file),
  );
  const found: [name: string, entry: IndexEntry][] = [];
  for (const file of files) {
    for (const each of [file, previousName(file)]) {
      const version = await readVersion(dir, each);
      if (version === null || version === "damaged" || !version.projectName) continue;
      const { projectName, projectId, ownerKey, folderId } = version;
      const { savedAt, reason, doc } = recordOf(version);
      const counts = { nodes: doc.nodes.length, edges: doc.edges?.length ?? 0, bytes: version.bytes.length };
      found.push([projectName, { file, projectId, ownerKey, folderId, savedAt, reason, ...counts }]);
      break;
    }
  }
  const timeOf = ([, { savedAt }]: (typeof found)[number]) => Date.parse(savedAt ?? "") || 0;
  found.sort((a, b) => timeOf(b) - timeOf(a));
  const ids = new Set([...index.projects.values()].map(({ projectId }) => projectId));
  for (const [name, entry] of found) {
    // A rename that was cut off left the project under both names; the newer file is the project.
    if (index.projects.has(name) || (entry.projectId && ids.has(entry.projectId))) continue;
    ids.add(entry.projectId);
    index.projects.set(name, entry);
  }
  index.lastProject ||= found[0]?.[0] ?? "";
}

/** Takes the projects out of the index that have no version left; answers whether there were any. */
export function dropDeleted(dir: string, index: ProjectIndex): boolean {
  let files: Set<string>;
  try {
    files = new Set(readdirSync(dir).map((file) => file.normalize().toLowerCase()));
  } catch {
    // A folder that cannot be read says nothing of what lies in it.
    return false;
  }
  const isThere = (file: string) =>
    [file, previousName(file)].some((one) => files.has(one.normalize().toLowerCase()));
  const gone = [...index.projects].filter(
    ([name, { file }]) => !isThere(fileFor(name)) && !(file && isThere(file)),
  );
  for (const [name] of gone) index.projects.delete(name);
  if (gone.some(([name]) => name === index.lastProject))
    index.lastProject = index.projects.keys().next().value ?? "";
  return gone.length > 0;
}
