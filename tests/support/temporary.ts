import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { basename, join } from "node:path";
import { removeFolder } from "./folders";

const NAME = "kelvo-tests-";

/** The system's temporary folder of a run is one of its own, which goes with it and all that the tests leave there. */
export default function ownTemporaryFolder() {
  // The run's other project has made it.
  if (basename(tmpdir()).startsWith(NAME)) return undefined;
  const folder = mkdtempSync(join(tmpdir(), NAME));
  for (const name of ["TMPDIR", "TEMP", "TMP"]) process.env[name] = folder;
  return () => removeFolder(folder);
}
