import { readdir, rename, rm } from "node:fs/promises";
import { basename, join } from "node:path";

/** The packaged program runs from a folder of its version; those of earlier ones are not needed any more. */
export async function removeOldVersions(userData: string, appRoot: string) {
  const folder = join(userData, "app");
  for (const name of await readdir(folder)) {
    if (name === basename(appRoot)) continue;
    // Half removed, it would look whole to a start that needs it again.
    const scrap = join(folder, `${name}.${process.pid}.tmp`);
    await rename(join(folder, name), scrap);
    await rm(scrap, { recursive: true, force: true });
  }
}
