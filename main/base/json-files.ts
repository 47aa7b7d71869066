import {
  chmodSync,
  closeSync,
  copyFileSync,
  existsSync,
  fsyncSync,
  linkSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";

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

/** Only Windows refuses to replace what another program has open; elsewhere the same words are final. */
export const isHeld = (refusal: unknown) =>
  process.platform === "win32" &&
  ["EPERM", "EACCES", "EBUSY"].includes((refusal as NodeJS.ErrnoException).code ?? "");

/**
 * How many milliseconds to wait before a refused move is tried again; fails with the refusal where that is final. Virus
 * scanners open every new file for a moment.
 */
function pauseAfter(refusal: unknown, to: string, attempt: number, attempts = 8): number {
  // A folder is never replaced there, which is refused in the same words.
  const isFolder = () => statSync(to, { throwIfNoEntry: false })?.isDirectory();
  if (!isHeld(refusal) || attempt === attempts || isFolder()) throw refusal;
  return attempt * 20;
}

/** Waits half a second, or for so many attempts, until nobody holds what is replaced. */
export function moveInto(from: string, to: string, attempts?: number) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(from, to);
    } catch (refusal) {
      const pause = pauseAfter(refusal, to, attempt, attempts);
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
}

/** The same, while the program goes on. */
export async function moveWhenFree(from: string, to: string, attempts?: number) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      return renameSync(from, to);
    } catch (refusal) {
      await sleep(pauseAfter(refusal, to, attempt, attempts));
    }
  }
}

/** Virus scanners read a large one for seconds. */
export const moveDownload = (from: string, to: string) => moveWhenFree(from, to, 30);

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
    moveInto(temporary, file);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

export const previousName = (file: string) => file.replace(/\.json$/i, ".prev.json");
/** What was found damaged is kept too: somebody may still get the last minutes of work out of it. */
export const damagedName = (file: string) => file.replace(/\.json$/i, ".damaged.json");

/** Writes the file and keeps the version before it; a torn one goes aside and not over the good one before. */
export function writeJsonKeepingPrevious(file: string, data: unknown, mode?: number) {
  writeFileAtomic(file, JSON.stringify(data, null, 2), mode, () => {
    if (!existsSync(file)) return;
    const copy = readJson(file) === undefined ? damagedName(file) : previousName(file);
    try {
      rmSync(copy, { force: true });
      linkSync(file, copy);
    } catch {
      try {
        // Not every file system has links; a missing copy must not keep the new version from the disk.
        copyFileSync(file, copy);
      } catch {}
    }
  });
}

/** Deletes what killed programs had half written. Only for a start that writes nothing yet itself. */
export function removeUnfinished(folder: string) {
  try {
    for (const name of readdirSync(folder)) {
      if (/\.json(?:\.\d+)?\.tmp$/.test(name)) rmSync(join(folder, name), { force: true });
    }
  } catch {
    // They only take up space.
  }
}
