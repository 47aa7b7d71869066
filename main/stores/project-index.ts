import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { ProjectRow } from "../../common/records/projects";
import { asNumber, isRecord } from "../../common/values";
import { type Staged, stageFile } from "./large-files";

export interface IndexEntry {
  /** The name of the project's file, without a folder. */
  file?: string;
  projectId?: string;
  ownerKey?: string;
  /** The owner stands here already, but not yet in the project's file. */
  ownerPending?: true;
  folderId?: string;
  savedAt?: string;
  reason?: string;
  nodes?: number;
  edges?: number;
  bytes?: number;
  /** Tells an undamaged file without parsing it. */
  crc32?: number;
}

export interface ProjectIndex {
  lastProject: string;
  /** A map, because any text may be a project's name, "__proto__" too. */
  projects: Map<string, IndexEntry>;
  /** The file is there and could not be read: it must not be replaced by an empty one. */
  closed?: true;
  /** There is none, or it holds no index: projects may lie in the folder that nobody lists any more. */
  lost?: true;
}

const OWNER_KEY = /^kelvo:[A-Za-z0-9_-]{1,128}$/;

export const normalizeOwnerKey = (value: unknown): string | null =>
  typeof value === "string" && OWNER_KEY.test(value) ? value : null;

const indexFile = (dir: string) => join(dir, "index.json");

export function readIndex(dir: string): ProjectIndex {
  const empty: ProjectIndex = { lastProject: "", projects: new Map(), lost: true };
  let text: string;
  try {
    text = readFileSync(indexFile(dir), "utf8");
  } catch (error) {
    return (error as NodeJS.ErrnoException).code === "ENOENT"
      ? empty
      : { lastProject: "", projects: new Map(), closed: true };
  }
  try {
    const stored = JSON.parse(text);
    if (!isRecord(stored) || !isRecord(stored.projects)) return empty;
    return {
      lastProject: typeof stored.lastProject === "string" ? stored.lastProject : "",
      projects: new Map(
        Object.entries(stored.projects as Record<string, IndexEntry>).filter(([, entry]) => isRecord(entry)),
      ),
    };
  } catch {
    return empty;
  }
}

export async function stageIndex(dir: string, index: ProjectIndex): Promise<Staged> {
  if (index.closed) throw new Error("项目目录无法读取");
  const { lastProject, projects } = index;
  const text = JSON.stringify(
    { schemaVersion: 1, lastProject, projects: Object.fromEntries(projects) },
    null,
    2,
  );
  return stageFile(indexFile(dir), [Buffer.from(text)]);
}

export async function writeIndex(dir: string, index: ProjectIndex) {
  await (await stageIndex(dir, index)).commit(index.lost ? "damaged" : "nothing");
}

/** Projects saved before there were ids get one that stays the same as long as their entry does. */
export function indexedProjectId(name: string, entry: IndexEntry | undefined): string {
  if (!entry) return "";
  if (entry.projectId) return entry.projectId;
  const text = JSON.stringify([name, entry.file ?? null, entry.savedAt ?? null]);
  return `legacy-${createHash("sha256").update(text, "utf8").digest("hex").slice(0, 32)}`;
}

/** The chosen entries as the library lists them, the last saved first. */
export function projectRows(index: ProjectIndex, chosen: (entry: IndexEntry) => boolean): ProjectRow[] {
  return [...index.projects]
    .filter(([, entry]) => chosen(entry))
    .map(([name, entry]) => ({
      name,
      projectId: indexedProjectId(name, entry),
      folderId: String(entry.folderId ?? "").trim(),
      savedAt: String(entry.savedAt ?? ""),
      reason: String(entry.reason ?? ""),
      nodes: asNumber(entry.nodes),
      edges: asNumber(entry.edges),
      bytes: asNumber(entry.bytes),
    }))
    .sort((a, b) => (a.savedAt < b.savedAt ? 1 : a.savedAt > b.savedAt ? -1 : 0));
}
