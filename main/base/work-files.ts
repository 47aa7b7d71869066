import { mkdtempSync } from "node:fs";
import { mkdtemp, rm, rmdir } from "node:fs/promises";
import { tmpdir } from "node:os";
import { basename, dirname, join } from "node:path";
import { removeOldFiles } from "../../host/old-files";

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
  "stills",
  "stitch",
  "wm",
] as const;
type Kind = (typeof KINDS)[number];

/** In a folder of its own, since other users can read what lies in the system's. `removeWork` deletes both. */
export function temporaryFile(kind: Kind, extension: string): string {
  const folder = mkdtempSync(join(tmpdir(), `kelvo-${kind}-`));
  return join(folder, basename(folder) + extension);
}

export const temporaryFolder = (kind: Kind) => mkdtemp(join(tmpdir(), `kelvo-${kind}-`));

/** Other names that begin like ours may be somebody's data folder. */
const OWN = new RegExp(`^kelvo-(?:${KINDS.join("|")})-`);

/** Never fails: what a virus scanner still reads must not stand in for the result. Temporary files go a day later. */
export async function removeWork(path: string) {
  await rm(path, { recursive: true, force: true }).catch(() => undefined);
  const folder = dirname(path);
  if (basename(path).startsWith(`${basename(folder)}.`) && OWN.test(basename(folder))) {
    await rmdir(folder).catch(() => undefined);
  }
}

/** Deletes what killed programs have left. Other programs work here too, but none for a day on one thing. */
export const removeOldWork = (folder = tmpdir()) => removeOldFiles(folder, (name) => OWN.test(name));
