// Reports the tools that the engine needs, and links them into a project on request. It installs nothing.
import { mkdirSync, rmSync, symlinkSync } from "node:fs";
import { join, resolve } from "node:path";
import { printJson, runAsProgram } from "../../_shared/front";
import { readOptions } from "../../_shared/options";
import { executableOf, findTool, LINK_FOLDER, type ToolEntry } from "../tools/search";
import { findChrome } from "../vendor/palvex-motion/cli/lib/chrome";

/**
 * Links each tool found outside PATH under its plain command name, so that a packaged build with a
 * longer file name can be called as `ffmpeg`.
 */
function link(project: string, found: Record<string, ToolEntry | null>) {
  const dir = resolve(project, LINK_FOLDER);
  mkdirSync(dir, { recursive: true });
  const tools: string[] = [];
  for (const [name, entry] of Object.entries(found)) {
    if (!entry || entry.source === "PATH") continue;
    const place = join(dir, executableOf(name));
    // symlinkSync throws if the place is taken, so an older link is removed first; running this
    // again is therefore fine.
    rmSync(place, { force: true, recursive: true });
    symlinkSync(entry.path, place);
    tools.push(name);
  }
  return { dir, tools };
}

await runAsProgram(import.meta.url, async (args) => {
  const options = readOptions(args);
  const media = { ffmpeg: await findTool("ffmpeg"), ffprobe: await findTool("ffprobe") };
  // Null rather than undefined, which JSON would drop, so the report still shows the `chrome` key.
  const tools = { ...media, chrome: findChrome() ?? null };
  // A bare `--link` means the current folder. Chrome is not linked, since it is looked up by
  // findChrome instead.
  const linked = options.has("link") ? link(options.text("link") ?? ".", media) : null;
  // Keeps the names whose lookup gave nothing; one is enough to make `ready` false and the exit
  // code 2.
  const missing = Object.entries(tools).flatMap(([name, found]) => (found ? [] : [name]));
  const ready = missing.length === 0;
  const note = ready
    ? "All engine tools found. Run om from inside the project so .tools/bin is on PATH (or set OM_TOOLS_DIR)."
    : `Missing: ${missing.join(", ")}. Ask the user before installing; preview stills and the single-file preview only need Chrome, render/sound/qa need ffmpeg + ffprobe.`;
  printJson({ node: process.version, ...tools, linked, missing, ready, note });
  return ready ? 0 : 2;
});
