// Packs a film into one page that fetches nothing, and on request its source into an archive.
import { mkdirSync, readFileSync, statSync } from "node:fs";
import { basename, dirname, join, resolve } from "node:path";
import { fileURLToPath } from "node:url";
import { replaceFile } from "../../_shared/files";
import { CommandError, printJson, runAsProgram } from "../../_shared/front";
import { scriptJson } from "../../_shared/in-page";
import { readOptions } from "../../_shared/options";
import { inlineFilm } from "../preview/inline";
import {
  filmFolder,
  headingOf,
  LIVE,
  readComposition,
  withRuntime,
} from "../vendor/palvex-motion/cli/lib/composition";
import { playerPage } from "../vendor/palvex-motion/cli/lib/player-page";

/**
 * The closing slash matters: without it, addresses resolved against this URL would lose the last
 * folder.
 */
const ENGINE = new URL("../vendor/palvex-motion/", import.meta.url);
const LARGE = 45 * 1024 * 1024;
const WARNING = "preview is over 45 MB; most uploads cap at 50 MB — use --no-audio or lighter footage";
/** Working folders, stills named by their time, and earlier archives. */
const NOT_ARCHIVED = /^(?:\.tools|qa|tmp)\/|^[^/]+-\d+(?:\.\d+)?s\.png$|\.zip$/;

/**
 * Creates the folder if need be and returns the size in bytes for the report.
 */
function write(file: string, content: Buffer): number {
  mkdirSync(dirname(file), { recursive: true });
  replaceFile(file, content);
  return content.length;
}

async function archive(root: string, path: string) {
  // The zip code is loaded here, so a run without `--zip` does not need that module.
  const { sourceFiles, zip }: typeof import("../vendor/palvex-motion/cli/lib/export") = await import(
    new URL("cli/lib/export.mjs", ENGINE).href
  );
  // Each name starts with the film folder's own name, so the archive unpacks into one folder:
  // `my-film/index.html`.
  const entries = sourceFiles(root)
    .filter((name) => !NOT_ARCHIVED.test(name))
    .map((name) => ({
      name: `${basename(root)}/${name}`,
      data: readFileSync(join(root, name)),
      mtime: statSync(join(root, name)).mtime,
    }));
  return { path, files: entries.length, bytes: write(path, Buffer.from(zip(entries))) };
}

await runAsProgram(import.meta.url, async (args) => {
  const options = readOptions(args, ["no-audio", "no-autoplay"]);
  const root = filmFolder(options.words[0]);
  const zipFile = options.text("zip");
  // `has` without `text` means that the option was given bare; it is refused before any file is
  // written.
  if (options.has("zip") && !zipFile) throw new CommandError("--zip needs a file name");
  const preview = resolve(options.text("out") ?? join(root, "out/preview.html"));
  // Compared as full paths, so `--out index.html` given from inside the film folder is caught as
  // well as the absolute form.
  if (preview === join(root, "index.html"))
    throw new CommandError("--out would replace the film's own index.html");

  const composition = readComposition(root);
  const { html, map, inlinedFiles, missing } = inlineFilm(root, composition, {
    withAudio: !options.has("no-audio"),
  });
  // The map's assignment comes before the shim's code, which reads `__omFiles` as soon as it
  // starts; in the other order it would see an empty map and redirect nothing.
  const shim = `window.__omFiles = ${scriptJson(map)};\n${readFileSync(new URL("../preview/shim.js", import.meta.url), "utf8")}`;
  const { width, height, title } = headingOf(root, composition);
  const engine = fileURLToPath(ENGINE);
  // The film's HTML gets the runtime and the shim first, and is then wrapped in the player page,
  // whose size comes from the composition's heading.
  const page = playerPage(engine, {
    width,
    height,
    title: options.text("title") ?? title,
    autoplay: !options.has("no-autoplay"),
    film: { html: withRuntime(html, engine, LIVE, [shim]) },
  });
  const bytes = write(preview, Buffer.from(page));
  // The size warning does not stop the run. The archive is made while this report is put together,
  // after the preview is on disk, so a failure there leaves the preview in place but prints no
  // report.
  printJson({
    preview,
    bytes,
    width,
    height,
    inlinedFiles,
    runtimeFiles: Object.keys(map).length,
    missing,
    ...(bytes > LARGE && { warning: WARNING }),
    ...(zipFile && { zip: await archive(root, resolve(zipFile)) }),
  });
});
