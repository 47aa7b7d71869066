import { chmodSync, copyFileSync, mkdirSync, readFileSync, renameSync, rmSync, writeFileSync } from "node:fs";
import { dirname } from "node:path";

/** The file's content, or undefined when it is missing or unreadable. */
export function readJson(file: string): unknown {
  try {
    return JSON.parse(readFileSync(file, "utf8"));
  } catch {
    return undefined;
  }
}

/** Writes beside the target and moves it into place: a half-written file never replaces a good one. */
export function writeFileAtomic(file: string, text: string | Uint8Array, mode?: number) {
  mkdirSync(dirname(file), { recursive: true });
  const temporary = `${file}.${process.pid}.tmp`;
  try {
    writeFileSync(temporary, text, mode === undefined ? {} : { mode });
    if (mode !== undefined) {
      try {
        chmodSync(temporary, mode);
      } catch {
        // Some systems have no such modes.
      }
    }
    renameSync(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export const previousName = (file: string) => file.replace(/\.json$/, ".prev.json");

/** The newest readable version: the file, else the one before it. */
export function readJsonOrPrevious(file: string): unknown {
  return readJson(file) ?? readJson(previousName(file));
}

/** Writes the file and keeps the version before it, unless that one is torn. */
export function writeJsonKeepingPrevious(file: string, data: unknown) {
  if (readJson(file) !== undefined) {
    const previous = previousName(file);
    copyFileSync(file, `${previous}.${process.pid}.tmp`);
    renameSync(`${previous}.${process.pid}.tmp`, previous);
  }
  writeFileAtomic(file, JSON.stringify(data, null, 2));
}
