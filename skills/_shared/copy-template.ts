import { constants, copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { isFile } from "./files";
import { CommandError } from "./front";

/** Starts a project from a template. A folder that has its `page` holds a project already; nothing is overwritten. */
export function copyTemplate(template: URL, folder: string | undefined, page: string): void {
  if (!folder || folder.startsWith("--")) throw new CommandError("name the project's folder");
  const [source, target] = [fileURLToPath(template), resolve(folder)];
  if (existsSync(join(target, page))) throw new CommandError(`${target} holds a project already`);

  const isCopied = (name: string) =>
    isFile(join(target, name)) && readFileSync(join(target, name)).equals(readFileSync(join(source, name)));
  const missing = readdirSync(source, { recursive: true, encoding: "utf8" }).filter(
    (name) => name !== page && isFile(join(source, name)) && !isCopied(name),
  );
  // The project would silently run the user's file in place of its own.
  const taken = missing.find((name) => existsSync(join(target, name)));
  if (taken) throw new CommandError(`${join(target, taken)} is in the way; nothing was copied`);

  // The page comes last: a copy that was cut short is no project yet, and the next run completes it.
  for (const name of [...missing, page]) {
    mkdirSync(dirname(join(target, name)), { recursive: true });
    copyFileSync(join(source, name), join(target, name), constants.COPYFILE_EXCL);
  }
  console.log(`new project in ${target}`);
}
