import { createHash, randomBytes } from "node:crypto";
import { realpathSync } from "node:fs";
import { basename, resolve } from "node:path";
import type { FolderRecord } from "../../common/records/folders";
import { isRecord, trimmedText } from "../../common/values";
import { pathKey } from "../workspace/paths";

/** A text as one part of a file's name, on every system. */
export function sanitizeFileSegment(value: unknown, fallback = "untitled"): string {
  const text = (value === undefined || value === null ? "" : String(value))
    .replace(/[<>:"/\\|?*\u0000-\u001f]/g, "_")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, 80)
    // Neither half a character nor an end that Windows drops, wherever the cut falls.
    .replace(/[. \ud800-\udbff]+$/, "");
  return text || fallback;
}

/** A place below a folder; it never leads out of it. */
export function sanitizeOutputSubdir(value: unknown, fallback: string): string {
  if (value === undefined || value === null) return fallback;
  return String(value)
    .trim()
    .replace(/^[a-z]:[\\/]+/i, "")
    .split(/[\\/]+/)
    .map((part) => part.trim())
    .filter((part) => part && part !== "." && part !== "..")
    .map((part) => sanitizeFileSegment(part, ""))
    .filter(Boolean)
    .join("/");
}

/** The directory with its links resolved, as far as it exists. */
export function normalizeDirPath(path: unknown): string {
  const whole = resolve(trimmedText(path));
  try {
    return realpathSync(whole);
  } catch {
    return whole;
  }
}

const computedId = (root: string) =>
  `fld_${createHash("sha1").update(pathKey(root), "utf8").digest("hex").slice(0, 8)}`;

/** The id that belongs to the path, unless a folder that moved away from there has kept it. */
export function makeFolderId(root: string, folders: FolderRecord[]): string {
  let id = computedId(root);
  while (folders.some((folder) => folder.id === id)) id = `fld_${randomBytes(4).toString("hex")}`;
  return id;
}

export const defaultName = (root: string) => (basename(root) || root).slice(0, 60);

/** A stored record in today's form; nothing when it names no path. */
export function sanitizeRecord(stored: unknown, now: string): FolderRecord | null {
  if (!isRecord(stored)) return null;
  const path = trimmedText(stored.rootPath) || trimmedText(stored.root);
  if (!path) return null;
  const rootPath = normalizeDirPath(path);
  const createdAt = trimmedText(stored.createdAt);
  return {
    id: trimmedText(stored.id).slice(0, 64) || computedId(rootPath),
    name: trimmedText(stored.name).slice(0, 60) || defaultName(rootPath),
    rootPath,
    collapsed: Boolean(stored.collapsed),
    defaultOutputSubdir: sanitizeOutputSubdir(stored.defaultOutputSubdir, "outputs"),
    createdAt: createdAt || now,
    updatedAt: trimmedText(stored.updatedAt) || createdAt || now,
  };
}
