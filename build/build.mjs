// Bundles the main process, the pages and the practice gateway into dist/.
import { cpSync, existsSync, mkdirSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { build } from "esbuild";
import { buildFaceScript } from "./faces.mjs";
import { assemble } from "./markup.mjs";
import { buildPlugins } from "./plugins.mjs";
import { buildSkills } from "./skills.mjs";
import { STAMP, stampOfSources, versionOf } from "./stamp.mjs";

export const root = dirname(dirname(fileURLToPath(import.meta.url)));
export const dist = resolve(root, process.env.KELVO_DIST ?? "dist");
const pages = join(root, "pages");

export const version = versionOf(root);
const shared = {
  absWorkingDir: root,
  bundle: true,
  sourcemap: true,
  logLevel: "warning",
  define: { KELVO_VERSION: JSON.stringify(version) },
};

const folders = (parent) =>
  existsSync(parent)
    ? readdirSync(parent, { withFileTypes: true })
        .filter((entry) => entry.isDirectory())
        .map((entry) => entry.name)
    : [];

/** Each folder of pages/ with an index.ts is one script of the page. */
const pageEntries = Object.fromEntries(
  folders(pages)
    .filter((name) => existsSync(join(pages, name, "index.ts")))
    .map((name) => [name, join(pages, name, "index.ts")]),
);

const nodeEntries = {
  "main/index": join(root, "main/index.ts"),
  "main/documents-worker": join(root, "main/documents/worker.ts"),
  "main/analysis-engine": join(root, "main/analysis/engine/index.ts"),
  "host/win32": join(root, "host/win32/index.ts"),
  "practice/index": join(root, "practice/index.ts"),
  "bench/index": join(root, "tests/bench/index.ts"),
  "bench/empty-window": join(root, "tests/bench/empty-window.ts"),
};

/** Packages that load files or start programs of their own; a release brings them along as they are. */
export const WHOLE_PACKAGES = ["sharp", "koffi", "@playwright/mcp"];

/** Folders whose own build knows what is out of date. */
const KEPT = ["skills", "plugins"];
const stamp = stampOfSources(root, version);
const record = join(dist, STAMP);

/** A script for Node.js that needs no other file. */
const buildAlone = (name, file, form) =>
  build({
    ...shared,
    entryPoints: { [name]: join(root, file) },
    outdir: dist,
    platform: "node",
    target: "node20",
    ...form,
  });

async function buildProgram() {
  for (const name of existsSync(dist) ? readdirSync(dist) : []) {
    if (!KEPT.includes(name)) rmSync(join(dist, name), { recursive: true });
  }
  mkdirSync(join(dist, "pages"), { recursive: true });

  const [hashed] = await Promise.all([
    // A file that has its content's hash in its name is kept by the browser, and a script there compiled as well.
    build({
      ...shared,
      entryPoints: { ...pageEntries, style: join(pages, "style.css") },
      outdir: join(dist, "pages"),
      entryNames: "[name]-[hash]",
      metafile: true,
      minify: true,
      target: "chrome120",
      format: "iife",
      loader: { ".svg": "dataurl", ".txt": "text" },
      external: ["/assets/*"],
    }),
    build({
      ...shared,
      entryPoints: Object.fromEntries(Object.entries(nodeEntries).filter(([, file]) => existsSync(file))),
      outdir: dist,
      platform: "node",
      target: "node20",
      format: "esm",
      external: [...WHOLE_PACKAGES, "puppeteer-core"],
      // Some packages still ask for parts of Node.js by it.
      banner: {
        js: 'import { createRequire as requireFrom } from "node:module"; const require = requireFrom(import.meta.url);',
      },
      // What is imported on demand is then also loaded on demand, with the packages that it uses.
      splitting: true,
      chunkNames: "shared/[name]-[hash]",
      loader: { ".txt": "text", ".md": "text", ".html": "text" },
    }),
    buildAlone("launcher/start", "main/launcher.ts", { format: "esm", outExtension: { ".js": ".mjs" } }),
    buildAlone("main/update-apply-helper", "main/shell/updater/apply-helper.ts", {
      format: "cjs",
      outExtension: { ".js": ".cjs" },
      sourcemap: false,
    }),
    buildFaceScript(shared, join(dist, "faces")),
    build({
      ...shared,
      entryPoints: { wire: join(root, "host/page/wire.ts"), frame: join(root, "host/page/frame.ts") },
      outdir: join(dist, "host"),
      minify: true,
      target: "chrome120",
      format: "iife",
      loader: { ".css": "text" },
    }),
    build({
      ...shared,
      entryPoints: { "quickcut/editor": join(pages, "quickcut/editor.ts") },
      outdir: join(dist, "pages"),
      target: "chrome120",
      format: "iife",
      loader: { ".svg": "dataurl", ".txt": "text" },
    }),
    build({
      ...shared,
      entryPoints: { "quickcut/editor": join(pages, "quickcut/editor.css") },
      outdir: join(dist, "pages"),
      target: "chrome120",
      loader: { ".svg": "dataurl" },
      external: ["/assets/*"],
    }),
  ]);

  const named = new Map(
    Object.keys(hashed.metafile.outputs)
      .map((file) => basename(file))
      .map((file) => [file.replace(/-\w+(?=\.\w+$)/, ""), file]),
  );
  const markups = {
    "index.html": "index.html",
    "panel.html": "panel/index.html",
    "quickcut/index.html": "quickcut/index.html",
  };
  for (const [page, markup] of Object.entries(markups)) {
    const html = assemble(markup).replace(/(?<==")\/([\w-]+\.\w+)(?=")/g, (path, file) =>
      named.has(file) ? `/${named.get(file)}` : path,
    );
    writeFileSync(join(dist, "pages", page), html);
  }
  cpSync(join(root, "assets"), join(dist, "pages/assets"), { recursive: true });
  // Last, so that a build which broke off is done again.
  writeFileSync(record, stamp);
}

await Promise.all([
  buildSkills(join(root, "skills"), join(dist, "skills")),
  buildPlugins(root, join(dist, "plugins")),
  existsSync(record) && readFileSync(record, "utf8") === stamp ? undefined : buildProgram(),
]);
