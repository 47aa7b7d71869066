import { cpSync, existsSync } from "node:fs";
import { join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { CommandError } from "./front";

/** Starts a project from a template. A folder that has its `page` holds a project already; nothing is overwritten. */
export function copyTemplate(template: URL, folder: string | undefined, page: string): void {
  if (!folder || folder.startsWith("--")) throw new CommandError("name the project's folder");
  const target = resolve(folder);
  if (existsSync(join(target, page))) throw new CommandError(`${target} holds a project already`);
  cpSync(fileURLToPath(template), target, { recursive: true, force: false });
  console.log(`new project in ${target}`);
}
