import { createHash } from "node:crypto";
import { copyFile, type FileHandle, link, open, rename, rm } from "node:fs/promises";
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

/** A torn file must not push out the good version before it. */
async function endsWhole(path: string): Promise<boolean> {
  return withFile(path, "r", async (file) => {
    const { size } = await file.stat();
    const { bytesRead, buffer } = await file.read(Buffer.alloc(1), 0, 1, Math.max(0, size - 1));
    return bytesRead === 1 && buffer.toString() === "}";
  });
}

async function keepPrevious(path: string) {
  try {
    if (!(await endsWhole(path))) return;
    const previous = previousName(path);
    await rm(previous, { force: true });
    await link(path, previous).catch(() => copyFile(path, previous));
  } catch {
    // There was no version before, or the copy failed: the save itself goes on.
  }
}

/**
 * Writes beside the file and moves it into place; the folder holds a complete version at every moment. The
 * version before stays as the previous one where `previous` asks for it.
 */
export async function replaceFile(path: string, parts: Uint8Array[], { previous }: { previous: boolean }) {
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
    if (previous) await keepPrevious(path);
    await rename(temporary, path);
  } catch (error) {
    await rm(temporary, { force: true }).catch(() => undefined);
    throw error;
  }
}

/** Deletes a project's file with all that belongs to it; what cannot be deleted stays. */
export async function removeVersions(path: string) {
  for (const each of [path, previousName(path), `${path}.tmp`]) {
    await rm(each, { force: true }).catch(() => undefined);
  }
}
