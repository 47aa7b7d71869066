// Source that a user reads and edits: TypeScript without its types, with its comments and blank lines.
//
// An `index.ts` takes along the modules of its folder that it imports, each after its own imports; `within` names
// another such folder. The result is a plain script: what it imports from elsewhere, earlier scripts of the page declare.
//   `block: true`    its names stay private
//   `global: "Kit"`  its names stay private, and the exports (or those of `fields`) become the fields of that global;
//                    another script has it by `import * as Kit`
//   `module: true`   an ES module: exports stay, and so do other imports (of `./a` as `./a.js`)
import { execFile } from "node:child_process";
import { existsSync, readFileSync } from "node:fs";
import { basename, dirname, join, relative, resolve, sep } from "node:path";
import { promisify } from "node:util";
import { parse } from "acorn";
import { transform } from "sucrase";
import { outputOf, writeOutput } from "./bundle.mjs";

const TYPES_ONLY = { transforms: ["typescript"], disableESTransforms: true };
/** What is left of a type: its comment. */
const ORPHAN = /^\/\*\*(?:(?!\*\/)[\s\S])*\*\/\n(?=[ \t]*(?:\n|$(?![\s\S])))/gm;

const namesOf = (pattern) =>
  pattern?.type === "Identifier"
    ? [pattern.name]
    : ((pattern?.declarations ?? pattern?.properties ?? pattern?.elements)?.flatMap(namesOf) ??
      (pattern ? namesOf(pattern.id ?? pattern.value ?? pattern.argument ?? pattern.left) : []));
const declaredBy = (node) =>
  /^(?:Variable|Function|Class)Declaration$/.test(node?.type) ? namesOf(node) : [];

const isRenamed = (specifier) => (specifier.imported ?? specifier.exported)?.name !== specifier.local.name;

/** The modules of an entry as one text, and the names that they export. */
export function joinModules(entry, { within, module: isModule = false, extension = ".js" } = {}) {
  const seen = new Set();
  const owners = new Map();
  const imports = new Set();
  const exported = [];
  const texts = [];

  function joinedFile(from, path) {
    if (!within || !path.startsWith(".")) return undefined;
    const base = resolve(dirname(from), path);
    return [`${base}.ts`, join(base, "index.ts")].find(
      (file) => file.startsWith(within + sep) && existsSync(file),
    );
  }

  function keepImport(file, node, code) {
    const path = node.source.value;
    const way = relative(within ?? dirname(entry), resolve(dirname(file), path)).replaceAll("\\", "/");
    // Joined files lie where their folders lay.
    const built = within ? way.replace(/^\.\.\/(?!\.)/, "./").replace(/^\.\.\/\./, ".") : path;
    const target = path.startsWith(".") ? built + extension : path;
    // One line a name, so that two modules may ask for the same one.
    for (const one of node.specifiers) {
      const name = code.slice(one.start, one.end);
      imports.add(`import ${one.type === "ImportSpecifier" ? `{ ${name} }` : name} from "${target}";`);
    }
    if (node.specifiers.length === 0) imports.add(`import "${target}";`);
  }

  function add(file) {
    if (seen.has(file)) return;
    seen.add(file);
    const { code } = transform(readFileSync(file, "utf8"), { ...TYPES_ONLY, filePath: file });
    let [text, at] = ["", 0];
    function drop(start, end) {
      text += code.slice(at, start);
      at = code[end] === "\n" ? end + 1 : end;
    }
    for (const node of parse(code, { ecmaVersion: "latest", sourceType: "module" }).body) {
      for (const name of declaredBy(node.declaration ?? node)) {
        // A second function of one name would silently replace the first.
        if (owners.has(name)) throw new Error(`${name} is declared in ${owners.get(name)} and in ${file}`);
        owners.set(name, file);
      }
      if (!/^(?:Import|Export)/.test(node.type)) continue;
      if (node.type === "ExportNamedDeclaration" && node.declaration) {
        exported.push(...declaredBy(node.declaration));
        if (!isModule) drop(node.start, node.declaration.start);
        continue;
      }
      const joined = node.source && joinedFile(file, node.source.value);
      if (isModule && !joined) {
        if (node.type !== "ImportDeclaration") continue;
        keepImport(file, node, code);
      } else if (
        node.type === "ExportDefaultDeclaration" ||
        node.specifiers?.some((one) => isRenamed(one) && (joined || one.type !== "ImportNamespaceSpecifier"))
      ) {
        throw new Error(`${file} cannot be joined: ${code.slice(node.start, node.end).split("\n")[0]}`);
      }
      if (joined) add(joined);
      drop(node.start, node.end);
    }
    texts.push((text + code.slice(at)).replace(ORPHAN, "").trim());
  }

  add(entry);
  // The entry's opening comment tells what the whole file is.
  const head = texts.at(-1).match(/^(?:\/\/.*(?:\n|$))*/)[0];
  texts.push(texts.pop().slice(head.length));
  return { head: head.trim(), body: [[...imports].join("\n"), ...texts].join("\n\n").trim(), exported };
}

async function formatted(text, root) {
  const biome = join(root, "node_modules/@biomejs/biome/bin/biome");
  const args = [biome, "format", "--stdin-file-path=readable.js"];
  const running = promisify(execFile)(process.execPath, args, { cwd: root, maxBuffer: 2 ** 26 });
  running.child.stdin.end(text);
  return (await running).stdout;
}

export default async function readable(step, { root, source, target }) {
  const entry = resolve(source, step.from);
  const folder = step.within ?? (basename(entry) === "index.ts" ? dirname(entry) : undefined);
  const to = step.to ?? outputOf({ from: step.from.replace(/\/index\.ts$/, ".ts") }, ".js");
  const { head, body, exported } = joinModules(entry, {
    within: folder && resolve(source, folder),
    module: step.module,
    extension: to.match(/\.m?js$/)[0],
  });
  let text = step.block ? `{\n${body}\n}` : body;
  if (step.global)
    text = `globalThis.${step.global} = (() => {\n${body}\n\nreturn { ${step.fields ?? exported} };\n})();`;
  // Without strict mode a function would leak out of its block.
  const strict = step.module ? "" : '"use strict";\n';
  writeOutput(target, to, await formatted(`${head}\n${strict}\n${text}\n`, root));
}
