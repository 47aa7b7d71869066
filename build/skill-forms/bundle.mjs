// What the forms share: one source with all that it imports, as readable text.
import { mkdirSync, writeFileSync } from "node:fs";
import { dirname, join, relative, resolve } from "node:path";
import { build } from "esbuild";

/** Where a step's result goes, relative to the skill. */
export const outputOf = ({ from, to }, extension = ".mjs") => to ?? from.replace(/\.tsx?$/, extension);

export function writeOutput(target, name, text) {
  mkdirSync(dirname(join(target, name)), { recursive: true });
  writeFileSync(join(target, name), text);
}

/** Imports of the sources in `keep` stay imports, of their built files: there is one copy of them and their state. */
function keeping(step, source) {
  const kept = new Map(
    (step.keep ?? []).map((from) => [resolve(source, from).replace(/\.tsx?$/, ""), outputOf({ from })]),
  );
  return {
    name: "keep",
    setup(bundler) {
      bundler.onResolve({ filter: /^\./ }, ({ path, resolveDir, kind }) => {
        const built = kind !== "entry-point" && kept.get(resolve(resolveDir, path));
        if (!built) return undefined;
        const way = relative(dirname(outputOf(step)), built).replaceAll("\\", "/");
        return { path: way.startsWith(".") ? way : `./${way}`, external: true };
      });
    },
  };
}

/** `external` names packages that stay imports. `import text from "./a.js" with { type: "text" }` gives a file's text. */
export async function bundle(step, { source }, options) {
  const { outputFiles } = await build({
    absWorkingDir: source,
    entryPoints: [join(source, step.from)],
    bundle: true,
    write: false,
    charset: "utf8",
    logLevel: "warning",
    external: step.external ?? [],
    plugins: [keeping(step, source)],
    ...options,
  });
  return outputFiles[0].text;
}
