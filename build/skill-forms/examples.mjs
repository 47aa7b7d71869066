// Every folder below `from` that has an `example.json`, which lists its sources by what they become:
//   "builds"      commands that write a page beside themselves; for a release they are run, dark and light
//   "scripts"     page scripts; what they import of `keep` and of the modules, earlier text of the page declares
//   "modules"     what a build imports and its page inlines; of the kit they can import only types
//   "components"  one file a module for a React page; the folder's sources lie beside them
// Whatever else these import is bundled into them. `keep` lists the kit's entries; `objects` names those of them
// that a page holds as one object.
import { execFile } from "node:child_process";
import { existsSync, readdirSync, readFileSync, rmSync } from "node:fs";
import { basename, join } from "node:path";
import { promisify } from "node:util";
import { parse } from "acorn";
import { bundle, outputOf, writeOutput } from "./bundle.mjs";
import script from "./script.mjs";
import sources from "./sources.mjs";
import wrapped from "./wrapped.mjs";

const RECIPE = "example.json";

/** A module as a function that is called with what it imported, so its own names never meet the kit's. */
export function importsAsArguments(text, name, objects = {}) {
  const given = new Map();
  let [body, at] = ["", 0];
  for (const node of parse(text, { ecmaVersion: "latest", sourceType: "module" }).body) {
    if (node.type.startsWith("Export")) throw new Error(`${name} is a page script and cannot export`);
    if (node.type !== "ImportDeclaration") continue;
    const object = objects[basename(node.source.value, ".mjs")];
    for (const { local, imported } of node.specifiers) {
      if (!imported && !object) throw new Error(`${name} must import from ${node.source.value} by name`);
      given.set(local.name, [object, imported?.name].filter(Boolean).join("."));
    }
    body += text.slice(at, node.start);
    at = node.end + 1;
  }
  const list = (names) => [...names].join(", ");
  return `((${list(given.keys())}) => {\n${body}${text.slice(at)}})(${list(given.values())});\n`;
}

async function example(folder, step, skill) {
  const recipe = JSON.parse(readFileSync(join(skill.source, folder, RECIPE), "utf8"));
  rmSync(join(skill.target, folder, RECIPE));
  const [builds, scripts, modules, components] = ["builds", "scripts", "modules", "components"].map((kind) =>
    (recipe[kind] ?? []).map((name) => `${folder}/${name}`),
  );
  const keep = [...step.keep, ...modules, ...components];

  async function pageScript(from) {
    const text = await bundle({ from, keep }, skill, { target: "es2022", format: "esm" });
    writeOutput(skill.target, outputOf({ from }), importsAsArguments(text, from, step.objects));
  }
  await Promise.all([
    ...builds.map((from) => script({ from, keep }, skill)),
    ...scripts.map(pageScript),
    ...modules.map((from) => wrapped({ from, keep }, skill)),
    ...components.map((from) => script({ from, keep, external: ["react", "*.css"] }, skill)),
  ]);
  if (components.length > 0) {
    sources({ from: folder }, skill);
    rmSync(join(skill.target, folder, RECIPE));
  }

  if (!skill.release) return;
  const run = (from, ...flags) =>
    promisify(execFile)(process.execPath, [join(skill.target, outputOf({ from })), ...flags]);
  for (const from of builds) await Promise.all([run(from), run(from, "--light")]);
}

export default async function examples(step, skill) {
  const folders = readdirSync(join(skill.source, step.from))
    .map((name) => `${step.from}/${name}`)
    .filter((folder) => existsSync(join(skill.source, folder, RECIPE)));
  await Promise.all(folders.map((folder) => example(folder, step, skill)));
}
