// Copies the kit and its tools into a folder. What is there already stays as it is.
import { cpSync, existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { runAsProgram } from "../../_shared/front";

await runAsProgram(import.meta.url, ([folder = "."]) => {
  const skill = fileURLToPath(new URL("..", import.meta.url));
  for (const name of ["kit", "scripts", "references"]) {
    const target = resolve(folder, name);
    const known = existsSync(target);
    if (target !== join(skill, name)) cpSync(join(skill, name), target, { recursive: true, force: false });
    console.log(known ? `${name}/: added what was missing, overwrote nothing` : `${name}/: copied`);
  }
});
