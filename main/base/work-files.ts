import { randomBytes } from "node:crypto";
import { mkdtemp, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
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

/** Whoever asks for one deletes it with `removeWork`. */
export const temporaryFile = (kind: Kind, extension: string) =>
  join(tmpdir(), `kelvo-${kind}-${Date.now()}-${randomBytes(4).toString("hex")}${extension}`);

export const temporaryFolder = (kind: Kind) => mkdtemp(join(tmpdir(), `kelvo-${kind}-`));

/** Never fails: what a virus scanner still reads must not stand in for the result. Temporary files go a day later. */
export const removeWork = (path: string) => rm(path, { recursive: true, force: true }).catch(() => undefined);

/** Other names that begin like ours may be somebody's data folder. */
const OWN = new RegExp(`^kelvo-(?:${KINDS.join("|")})-`);

/** Deletes what killed programs have left. Other programs work here too, but none for a day on one thing. */
export const removeOldWork = (folder = tmpdir()) => removeOldFiles(folder, (name) => OWN.test(name));
