import { lstat, readdir, rm } from "node:fs/promises";
import { join } from "node:path";

const DAY = 86_400_000;

/** Deletes what nobody has written to for a day. Whatever cannot be deleted, or has gone by itself, stays unsaid. */
export async function removeOldFiles(folder: string, isOurs: (name: string) => boolean = () => true) {
  const names = (await readdir(folder).catch(() => [])).filter(isOurs);
  for (const path of names.map((name) => join(folder, name))) {
    try {
      const { mtimeMs } = await lstat(path);
      if (Date.now() - mtimeMs > DAY) await rm(path, { recursive: true, force: true });
    } catch {
      // Another user's.
    }
  }
}
