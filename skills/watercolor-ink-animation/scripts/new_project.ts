// Makes a project from the template, and overwrites nothing.
import { constants, copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync } from "node:fs";
import { dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { isFile } from "../../_shared/files";
import { CommandError, runAsProgram } from "../../_shared/front";

const PAGE = "studio.html";
const USAGE = "usage: node new_project.mjs <dir>";

await runAsProgram(import.meta.url, ([dir, ...rest]) => {
  if (dir === "--help") return console.log(USAGE);
  if (!dir || dir.startsWith("-") || rest.length > 0) throw new CommandError(USAGE);
  const template = fileURLToPath(new URL("../template", import.meta.url));
  const project = resolve(dir);
  if (existsSync(join(project, PAGE)))
    throw new CommandError(`error: ${project} holds a project already; nothing was changed`);

  const names = readdirSync(template, { recursive: true, encoding: "utf8" }).filter(
    (name) => name !== PAGE && isFile(join(template, name)),
  );
  const isCopied = (name: string) =>
    isFile(join(project, name)) &&
    readFileSync(join(project, name)).equals(readFileSync(join(template, name)));
  const missing = names.filter((name) => !isCopied(name));
  const taken = missing.find((name) => existsSync(join(project, name)));
  if (taken) throw new CommandError(`error: ${join(project, taken)} is in the way; nothing was changed`);

  // The page comes last: a copy that was cut short is no project yet, and the next run completes it.
  for (const name of [...missing, PAGE]) {
    mkdirSync(dirname(join(project, name)), { recursive: true });
    copyFileSync(join(template, name), join(project, name), constants.COPYFILE_EXCL);
  }
  mkdirSync(join(project, "out"), { recursive: true });
  console.log(`project made in ${project}: open studio.html, or run  node render.mjs --help`);
});
