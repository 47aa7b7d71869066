/** A local folder bound to projects. */
export interface FolderRecord {
  id: string;
  /** Shown in the workbench only; the directory keeps its own name. */
  name: string;
  rootPath: string;
  collapsed: boolean;
  /** Where deliveries go, relative to the folder; empty is the folder itself. */
  defaultOutputSubdir: string;
  createdAt: string;
  updatedAt: string;
}

/** The record with what the disk says about it at this moment. */
export interface FolderMeta extends FolderRecord {
  exists: boolean;
  hasKelvoMd: boolean;
  /** "KELVO.md", ".kelvo/project.md" or empty. */
  contextFile: string;
  defaultExportDir: string;
}

export interface FolderRefusal {
  ok: false;
  error: string;
  /** The user closed the dialog. */
  canceled?: true;
}
export type FolderReply<Data> = { ok: true; data: Data } | FolderRefusal;

export interface BoundFolder {
  root: string;
  name: string;
  folder: FolderMeta;
  folders: FolderMeta[];
  roots: string[];
  /** The directory was bound already. */
  reused: boolean;
}

export interface FolderPatch {
  name?: string;
  collapsed?: boolean;
  defaultOutputSubdir?: string | null;
}

export interface OpenDirRequest {
  dirPath?: string;
  folderId?: string;
  relPath?: string;
}

export interface FolderContext {
  exists: boolean;
  fileName: string;
  content: string;
  rootPath: string;
  /** Only the beginning was read: show it, never write it back. */
  truncated: boolean;
}

export type FileKind = "image" | "video" | "audio" | "doc" | "text" | "other";

export interface FolderAsset {
  name: string;
  /** From the folder's root, separated by "/". */
  rel: string;
  absPath: string;
  kind: FileKind;
  ext: string;
  size: number;
  mtimeMs: number;
  /** A small JPEG as a data address, or empty. */
  thumb: string;
}

export interface FolderAssetsRequest {
  folderId: string;
  rel?: string;
  /** "all", "media" or one kind. */
  kind?: string;
  query?: string;
  limit?: number;
  includeThumbs?: boolean;
}

export interface FolderAssets {
  folderId: string;
  folderName: string;
  rootPath: string;
  total: number;
  items: FolderAsset[];
}

/** One result of a canvas that goes into a delivery. */
export interface DeliveryItem {
  kind?: string;
  type?: string;
  title?: string;
  name?: string;
  columns?: unknown[];
  rows?: unknown[][];
  text?: string;
  content?: string;
  src?: string;
  resolvedMediaUrl?: string;
  url?: string;
  path?: string;
  [field: string]: unknown;
}

export interface ArchiveRequest {
  folderId: string;
  canvasName?: string;
  /** Absent: the folder's own place for deliveries. */
  subdir?: string;
  items: DeliveryItem[];
}

export interface DeliveredFile {
  name: string;
  relPath: string;
  absPath: string;
  kind: string;
  bytes: number;
}

export interface Delivery {
  dir: string;
  relDir: string;
  /** In writing order; the delivery's list of contents comes last. */
  files: DeliveredFile[];
  skipped: { title: string; reason: string }[];
}
