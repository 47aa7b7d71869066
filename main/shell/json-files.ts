import {
  chmodSync,
  closeSync,
  copyFileSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readFileSync,
  renameSync,
  rmSync,
  writeFileSync,
} from "node:fs";
import { dirname } from "node:path";

/** The file's content, or undefined when it is missing or unreadable. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
}

/** On the disk itself, so that a power cut after the move cannot leave an empty file. */
function writeThrough(file: string, text: string | Uint8Array, mode?: number) {
  const handle = openSync(file, "w", mode);
  try {
    writeFileSync(handle, text);
    fsyncSync(handle);
  } finally {
    closeSync(handle);
  }
}

/** Writes beside the target and moves it into place: a half-written file never replaces a good one. */
export function writeFileAtomic(
  file: string,
  text: string | Uint8Array,
  mode?: number,
  beforeMove?: () => void,
) {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = `${file}.${process.pid}.tmp`;
  try {
    writeThrough(temporary, text, mode);
    if (mode !== undefined) {
      try {
        chmodSync(temporary, mode);
      } catch {
        // Some systems have no such modes.
      }
    }
    beforeMove?.();
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export const previousName = (file: string) => file.replace(/\.json$/i, ".prev.json");

/** Writes the file and keeps the version before it, unless that one is torn. */
export function writeJsonKeepingPrevious(file: string, data: unknown, mode?: number) {
  writeFileAtomic(file, JSON.stringify(data, null, 2), mode, () => {
    if (readJson(file) === undefined) return;
    const previous = previousName(file);
    try {
      rmSync(previous, { force: true });
      linkSync(file, previous);
    } catch {
      try {
        // Not every file system has links; a missing copy must not keep the new version from the disk.
        copyFileSync(file, previous);
      } catch {}
    }
  });
}
