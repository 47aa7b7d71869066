// Tells whether the frames in a project's out/frames still belong to its files and settings.
import { createHash, type Hash } from "node:crypto";
import {
  closeSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  readSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { join, resolve } from "node:path";
import { fieldsIn, isFile } from "../files";

const CACHE_VERSION = 1;
/** `.om` holds the record of a film's studio, which changes whenever that is opened. */
const NO_INPUTS = ["out", "node_modules", ".git", ".om"];
/** File managers write these into a folder that is merely looked at. */
const LEFT_BEHIND = [".DS_Store", "Thumbs.db", "desktop.ini"];
const FRAME_FILE = /^f\d{5,}\.jpg(?:\.tmp)?$/;

export interface FrameSettings {
  fps: number;
  /** What is drawn in place of the film itself. */
  loop?: string | null;
}

export const framesFolder = (rootDir: string) => resolve(rootDir, "out/frames");
const manifestFile = (rootDir: string) => join(framesFolder(rootDir), ".render-cache.json");

const PIECE = Buffer.alloc(1024 * 1024);

/** In pieces: footage may be larger than what can be read at once. */
function hashContent(hash: Hash, path: string): void {
  const file = openSync(path, "r");
  try {
    for (let size = readSync(file, PIECE); size > 0; size = readSync(file, PIECE))
      hash.update(PIECE.subarray(0, size));
  } finally {
    closeSync(file);
  }
}

function hashFiles(hash: Hash, folder: string, way = ""): void {
  const entries = readdirSync(folder, { withFileTypes: true }).sort((a, b) => a.name.localeCompare(b.name));
  for (const entry of entries) {
    if ((!way && NO_INPUTS.includes(entry.name)) || LEFT_BEHIND.includes(entry.name)) continue;
    const path = join(folder, entry.name);
    if (entry.isDirectory()) hashFiles(hash, path, `${way}${entry.name}/`);
    else if (entry.isFile()) {
      hash.update(`${way}${entry.name}\0`);
      hashContent(hash, path);
      hash.update("\0");
    }
  }
}

function fingerprintOf(rootDir: string, { fps, loop }: FrameSettings): string {
  const hash = createHash("sha256");
  hash.update(JSON.stringify({ cacheVersion: CACHE_VERSION, fps, loop: loop ?? null }));
  hashFiles(hash, resolve(rootDir));
  return hash.digest("hex");
}

function storedFingerprint(rootDir: string): string | undefined {
  const file = manifestFile(rootDir);
  const { version, fingerprint } = fieldsIn(isFile(file) ? readFileSync(file, "utf8") : "");
  return version === CACHE_VERSION && typeof fingerprint === "string" ? fingerprint : undefined;
}

export const isFrameCacheCurrent = (rootDir: string, settings: FrameSettings) =>
  storedFingerprint(rootDir) === fingerprintOf(rootDir, settings);

/** Discards stale frames. The manifest is written before any new one, so an interrupted run can be continued. */
export function prepareFrameCache(
  rootDir: string,
  settings: FrameSettings,
  log: (line: string) => void = console.log,
) {
  const folder = framesFolder(rootDir);
  mkdirSync(folder, { recursive: true });
  const fingerprint = fingerprintOf(rootDir, settings);
  const stored = storedFingerprint(rootDir);
  if (stored === fingerprint) return { fingerprint, reused: true };

  const stale = readdirSync(folder).filter((name) => FRAME_FILE.test(name));
  if (stale.length > 0) {
    const why =
      stored === undefined ? "existing frames have no valid cache manifest" : "render inputs changed";
    log(`${why}; discarding cached frames`);
  }
  for (const name of stale) rmSync(join(folder, name));
  const file = manifestFile(rootDir);
  writeFileSync(`${file}.tmp`, `${JSON.stringify({ version: CACHE_VERSION, fingerprint }, null, 2)}\n`);
  renameSync(`${file}.tmp`, file);
  return { fingerprint, reused: false };
}
