import { createHash } from "node:crypto";
import { copyFile, type FileHandle, link, open, rename, rm } from "node:fs/promises";
import { setTimeout as sleep } from "node:timers/promises";
import { previousName } from "../shell/json-files";

export const UNNAMED = "未分组";

/** The part of the file's name that people can read. */
export function safeName(projectName: string): string {
  const text = (projectName || UNNAMED)
    .replace(/[\\/:*?"<>|]/g, "_")
    .replace(/[\r\n\t]/g, " ")
    .trim()
    .slice(0, 40);
  return text || UNNAMED;
}

/** Two names that read alike, or share their beginning, still get files of their own. */
export const fileFor = (projectName: string) =>
  `${safeName(projectName)}-${createHash("sha1").update(projectName, "utf8").digest("hex").slice(0, 8)}.json`;

async function withFile<Result>(path: string, flags: string, work: (file: FileHandle) => Promise<Result>) {
  const file = await open(path, flags);
  try {
    return await work(file);
  } finally {
    await file.close();
  }
}

/** The whole file in one piece; null when it is missing or cannot be read. */
export async function readWhole(path: string): Promise<Buffer | null> {
  try {
    return await withFile(path, "r", async (file) => {
      const { size } = await file.stat();
      const bytes = Buffer.allocUnsafe(size);
      let filled = 0;
      while (filled < size) {
        const { bytesRead } = await file.read(bytes, filled, size - filled, filled);
        if (bytesRead === 0) break;
        filled += bytesRead;
      }
      return bytes.subarray(0, filled);
    });
  } catch {
    return null;
  }
}

async function endsWhole(path: string): Promise<boolean> {
  return withFile(path, "r", async (file) => {
    const { size } = await file.stat();
    const { bytesRead, buffer } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1));
    return bytesRead === 1 && buffer.toString() === "}";
  });
}

/** What was found damaged is kept too: somebody may still get the last minutes of work out of it. */
const asideName = (path: string) => path.replace(/\.json$/, ".damaged.json");

/** A damaged version goes aside; it must not push out the good one before it. */
async function keepVersion(path: string, damaged: boolean) {
  try {
    const isWhole = !damaged && (await endsWhole(path));
    const copy = isWhole ? previousName(path) : asideName(path);
    await rm(copy, { force: true });
    await link(path, copy).catch(() => copyFile(path, copy));
  } catch {
    // There was no version before, or the copy failed: the save itself goes on.
  }
}

/** Virus scanners hold a file for a moment, and some systems then refuse to replace it. */
async function move(from: string, to: string) {
  for (let attempt = 1; ; attempt += 1) {
    try {
      await rename(from, to);
      return;
    } catch (error) {
      const isHeld = ["EPERM", "EACCES", "EBUSY"].includes((error as NodeJS.ErrnoException).code ?? "");
      if (!isHeld || attempt === 8) throw error;
      await sleep(attempt * 20);
    }
  }
}

/**
 * Writes beside the file and moves it into place; the folder holds a complete version at every moment. `keep` says
 * what becomes of the version before.
 */
export async function replaceFile(
  path: string,
  parts: Uint8Array[],
  keep: "nothing" | "previous" | "damaged",
) {
  const temporary = `${path}.tmp`;
  try {
    await withFile(temporary, "w", async (file) => {
      for (const part of parts) {
        for (let at = 0; at < part.length; ) {
          at += (await file.write(part, at, part.length - at)).bytesWritten;
        }
      }
      // On the disk itself, so that a power cut after the move cannot leave an empty file.
      await file.sync();
    });
    if (keep !== "nothing") await keepVersion(path, keep === "damaged");
    await move(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Deletes a project's file with all that belongs to it; what cannot be deleted stays. */
export async function removeVersions(path: string) {
  for (const each of [path, previousName(path), asideName(path), `${path}.tmp`]) {
    await rm(each, { force: true }).catch(() => undefined);
  }
}
