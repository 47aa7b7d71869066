// Packages as one ES module that runs alone: in Node.js when `to` ends in .mjs, else in a page.
import { resolve } from "node:path";
import { build } from "esbuild";
import { writeOutput } from "./bundle.mjs";
import { writeLicences } from "./licences.mjs";

/**
 * An ES module has no require of its own, yet bundled CommonJS code may still call it for Node's
 * built-in modules.
 */
const REQUIRE =
  'import { createRequire as requireFrom } from "node:module";\nconst require = requireFrom(import.meta.url);';

export default async function vendor({ from, to }, skill) {
  const { outputFiles, metafile } = await build({
    absWorkingDir: skill.source,
    entryPoints: [resolve(skill.source, from)],
    bundle: true,
    write: false,
    metafile: true,
    format: "esm",
    logLevel: "error",
    ...(to.endsWith(".mjs")
      ? { platform: "node", target: "node20", banner: { js: REQUIRE } }
      : { target: "es2022" }),
  });
  writeOutput(skill.target, to, outputFiles[0].text);
  const folders = Object.keys(metafile.inputs).flatMap(
    (input) => input.match(/^(?!\().*node_modules\/(?:@[^/]+\/)?[^/]+/) ?? [],
  );
  // The set leaves one licence a package, however many of its files were bundled.
  writeLicences(
    skill,
    to,
    [...new Set(folders)].sort().map((folder) => resolve(skill.source, folder)),
  );
}
