// Builds plugins/ into dist/plugins/, and only when something that went into it has changed.
//
// A plugin is a folder with a manifest.json. Its page.ts and scripts/index.tsx are bundled; what is neither code nor
// style is copied. sdk/ gives the two scripts that every panel page shares.
import { cpSync, existsSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { build } from "esbuild";
import { filesBelow, stampOf } from "./skills.mjs";

export async function buildPlugins(root, target) {
  const sources = join(root, "plugins");
  const files = filesBelow(sources);
  const ids = files.flatMap((name) => /^([^/]+)\/manifest\.json$/.exec(name)?.[1] ?? []);
  const record = join(target, ".stamp.json");
  const own = [...files.map((name) => `plugins/${name}`), "build/plugins.mjs", "package-lock.json"];
  const stamp = (inputs) => stampOf([...own, ...inputs].map((name) => join(root, name)).filter(existsSync));
  const before = existsSync(record) && JSON.parse(readFileSync(record, "utf8"));
  if (before && before.stamp === stamp(before.inputs)) return;

  rmSync(target, { recursive: true, force: true });
  for (const name of files) {
    const isShipped = ids.includes(name.split("/")[0]) && !/\.(?:tsx?|css)$/.test(name);
    if (isShipped) cpSync(join(sources, name), join(target, name));
  }
  const shared = {
    absWorkingDir: root,
    outdir: target,
    bundle: true,
    minify: true,
    metafile: true,
    target: "chrome120",
    charset: "utf8",
    logLevel: "warning",
  };
  const entries = ids.flatMap((id) => [`${id}/page.ts`, `${id}/scripts/index.tsx`]);
  const built = await Promise.all([
    build({
      ...shared,
      format: "iife",
      entryPoints: {
        "__hub-sdk__": "plugins/sdk/hub-sdk.ts",
        "__agent-bridge": "plugins/sdk/agent-bridge.ts",
      },
    }),
    build({
      ...shared,
      format: "esm",
      outbase: sources,
      entryPoints: entries.filter((name) => files.includes(name)).map((name) => join(sources, name)),
    }),
  ]);
  const inputs = built
    .flatMap(({ metafile }) => Object.keys(metafile.inputs))
    .filter((name) => name.startsWith("common/"));
  writeFileSync(record, JSON.stringify({ inputs, stamp: stamp(inputs) }));
}
