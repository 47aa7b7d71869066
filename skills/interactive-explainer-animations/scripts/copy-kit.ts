// Copies the kit and its tools into a folder, with `--example <name>` also that figure. What is there already stays.
import { cpSync, existsSync, readdirSync } from "node:fs";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { CommandError, runAsProgram } from "../../_shared/front";

/**
 * The parent of the folder this script lies in, so the sources are found from any working
 * directory.
 */
const skill = fileURLToPath(new URL("..", import.meta.url));

/**
 * A missing name becomes the empty string, which matches no folder and is refused with the list.
 * The shared folder is no figure of its own and comes along with each example.
 */
function exampleFolders(name = "") {
  const examples = join(skill, "examples");
  const known = existsSync(examples) ? readdirSync(examples).filter((one) => one !== "shared") : [];
  if (!known.includes(name)) throw new CommandError(`--example takes one of: ${known.join(", ")}`);
  return ["examples/shared", `examples/${name}`];
}

await runAsProgram(import.meta.url, (args) => {
  const at = args.indexOf("--example");
  // Cutting out the flag with its value leaves the target folder first in args, wherever the flag
  // stood.
  const example = at < 0 ? [] : exampleFolders(args.splice(at, 2)[1]);
  const [folder = "."] = args;
  for (const name of ["kit", "scripts", "references", ...example]) {
    const target = resolve(folder, name);
    // Asked before the copy, since afterwards the folder would be there in either case.
    const known = existsSync(target);
    // A folder is not copied onto itself, which cpSync would refuse.
    if (target !== join(skill, name)) cpSync(join(skill, name), target, { recursive: true, force: false });
    console.log(known ? `${name}/: added what was missing, overwrote nothing` : `${name}/: copied`);
  }
});
