import { readdir, rm } from "node:fs/promises";
import { basename, join } from "node:path";

/** The packaged program runs from a folder of its version; those of earlier ones are not needed any more. */
export async function removeOldVersions(userData: string, appRoot: string) {
  const folder = join(userData, "app");
  for (const name of await readdir(folder)) {
    if (name !== basename(appRoot)) await rm(join(folder, name), { recursive: true, force: true });
  }
}
