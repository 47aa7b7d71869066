import { randomBytes } from "node:crypto";
import { lstat, mkdtemp, readdir, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";

/* Files that live as long as one piece of work, in the system's temporary folder. */

const KINDS = [
  "asr",
  "grid",
  "link",
  "live",
  "quickcut",
  "ref",
  "see",
  "see-frames",
  "sheet",
  "stitch",
  "wm",
] as const;
type Kind = (typeof KINDS)[number];

/** Whoever asks for one deletes it. */
export const temporaryFile = (kind: Kind, extension: string) =>
  join(tmpdir(), `kelvo-${kind}-${Date.now()}-${randomBytes(4).toString("hex")}${extension}`);

export const temporaryFolder = (kind: Kind) => mkdtemp(join(tmpdir(), `kelvo-${kind}-`));

/** Other names that begin like ours may be somebody's data folder. */
const OWN = new RegExp(`^kelvo-(?:${KINDS.join("|")})-`);
const DAY = 86_400_000;

/** Deletes what killed programs have left. Other programs work here too, but none for a day on one thing. */
export async function removeOldWork(folder = tmpdir()) {
  const names = (await readdir(folder).catch(() => [])).filter((name) => OWN.test(name));
  for (const path of names.map((name) => join(folder, name))) {
    try {
      const { mtimeMs } = await lstat(path);
      if (Date.now() - mtimeMs > DAY) await rm(path, { recursive: true, force: true });
    } catch {
      // Another user's, or gone by itself.
    }
  }
}
