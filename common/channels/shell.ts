import { call, type Envelope, event } from "./define";

export interface LegalDoc {
  id: "terms" | "privacy";
  title: string;
  version: string;
  /** For display. */
  updatedAt: string;
  summary: string;
  /** Plain text in reading order. */
  sections: { heading: string; paragraphs: string[] }[];
}

export interface LegalDocs {
  version: string;
  updatedAt: string;
  docs: LegalDoc[];
}

export interface LegalStatus {
  /** The version in force, whatever was accepted. */
  version: string;
  updatedAt: string;
  accepted: boolean;
  acceptedVersion: string;
  /** ISO time, or empty. */
  acceptedAt: string;
  /** Another version was accepted before. */
  stale: boolean;
}

export const legal = {
  docs: call<void, Envelope<LegalDocs>>("kelvo:legal:docs"),
  doc: call<{ id: string }, Envelope<LegalDoc | null>>("kelvo:legal:doc"),
  status: call<void, Envelope<LegalStatus>>("kelvo:legal:status"),
  accept: call<void, Envelope<LegalStatus>>("kelvo:legal:accept"),
};

export type UpdateKind = "installer" | "asar";

export interface LatestUpdate {
  version: string;
  kind: UpdateKind;
  notes: string;
  publishedAt: string;
  mandatory: boolean;
  url: string;
  name: string;
  sha256: string;
  size: number;
}

export interface UpdateInfo {
  currentVersion: string;
  /** Operating system and architecture, as in "win32-x64". */
  platform: string;
  feedUrl: string;
  /** Versions are looked for and downloaded without being asked. */
  auto: boolean;
  status: "idle" | "checking" | "uptodate" | "available" | "downloading" | "downloaded" | "error";
  latest: LatestUpdate | null;
  /** `percent` is null while the size is not known. */
  progress: { received: number; total: number; percent: number | null } | null;
  error: string;
  lastCheckedAt: string;
  readyToInstall: boolean;
  kind: UpdateKind | "";
  /** An installed program on a system where it can replace itself. */
  supported: boolean;
}

export const updater = {
  info: call<void, UpdateInfo>("kelvo:update:info"),
  check: call<void, UpdateInfo>("kelvo:update:check"),
  download: call<void, UpdateInfo>("kelvo:update:download"),
  install: call<void, UpdateInfo>("kelvo:update:install"),
  setAuto: call<{ auto: boolean }, UpdateInfo>("kelvo:update:auto"),
  setFeed: call<{ feedUrl: string }, { ok: true; data: UpdateInfo } | { ok: false; error: string }>(
    "kelvo:update:feed",
  ),
  onEvent: event<UpdateInfo>("kelvo:update:event"),
};
