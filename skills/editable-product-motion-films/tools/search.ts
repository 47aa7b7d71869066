// Where ffmpeg and ffprobe may be, and how the engine comes to find them.
import { existsSync, readdirSync } from "node:fs";
import { delimiter, dirname, join, resolve } from "node:path";
import { runProcess, succeeded } from "../../_shared/process";
import { thisMachine } from "../../_shared/programs";

/**
 * Relative to a project: setup-tools fills this folder, and nearestLinks looks for it.
 */
export const LINK_FOLDER = ".tools/bin";
const COMMON_FOLDERS = ["/opt/homebrew/bin", "/usr/local/bin", "/usr/bin", "/opt/local/bin"];
/**
 * Relative to the user's home folder.
 */
const HOST_RUNTIMES = [".hub-global/runtimes", ".hub/runtimes"];
/** The builds that picture packages keep inside Python runtimes. */
const PACKAGED_FFMPEG = /^ffmpeg-(?:macos|linux|win)[\w.-]*$/;

export interface ToolEntry {
  path: string;
  source: "PATH" | "common" | "host-runtime";
}

export const executableOf = (tool: string, { platform } = thisMachine()) =>
  platform === "win32" ? `${tool}.exe` : tool;

/**
 * A missing or unreadable folder counts as empty, so the search goes on past it.
 */
function entriesOf(folder: string) {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

/**
 * Walks depth first and gathers into one shared list. The limit is tested on entering a folder, so
 * a single folder may push the list beyond it.
 */
function searchBelow(
  folder: string,
  fits: (name: string) => boolean,
  levels = 8,
  hits: string[] = [],
): string[] {
  if (hits.length > 20) return hits;
  for (const entry of entriesOf(folder)) {
    const path = join(folder, entry.name);
    // A symbolic link to a folder is not a directory here, so links are not followed and cannot
    // lead the walk in circles.
    if (!entry.isDirectory()) {
      if (fits(entry.name)) hits.push(path);
    } else if (levels > 0 && !/^\.git|^node_modules$/.test(entry.name))
      searchBelow(path, fits, levels - 1, hits);
  }
  return hits;
}

/** The first candidate that really runs. */
export async function findTool(tool: string, machine = thisMachine()): Promise<ToolEntry | null> {
  const executable = executableOf(tool, machine);
  const within = (folders: string[]) =>
    folders.map((folder) => resolve(folder, executable)).filter(machine.isFile);
  // Packaged builds carry their platform in the name, as in `ffmpeg-linux-x86_64`; ffprobe must
  // match exactly.
  const fits = (name: string) => name === executable || (tool === "ffmpeg" && PACKAGED_FFMPEG.test(name));
  // In order of preference, and as functions, so that the slow walk through the runtimes starts
  // only when PATH and the common folders gave nothing that runs.
  const places: [ToolEntry["source"], () => string[]][] = [
    ["PATH", () => within((machine.env.PATH ?? "").split(delimiter).filter(Boolean))],
    ["common", () => within(COMMON_FOLDERS)],
    ["host-runtime", () => HOST_RUNTIMES.flatMap((folder) => searchBelow(join(machine.home, folder), fits))],
  ];
  // `/usr/bin` is often in PATH as well as among the common folders; a file that failed once is
  // not run again.
  const tried = new Set<string>();
  for (const [source, candidates] of places) {
    for (const path of candidates()) {
      if (tried.has(path)) continue;
      tried.add(path);
      // Being there is not enough: a build for another processor, or a broken one, fails here or
      // runs out of its 8 seconds, and the next candidate gets its turn.
      if (succeeded(await runProcess(path, ["-version"], { timeoutMs: 8000 }))) return { path, source };
    }
  }
  return null;
}

/**
 * Climbs from the folder to its parents, so om also works from a subfolder. At the top, dirname
 * returns its own argument, which ends the search.
 */
function nearestLinks(folder: string): string | undefined {
  if (existsSync(join(folder, LINK_FOLDER))) return join(folder, LINK_FOLDER);
  return dirname(folder) === folder ? undefined : nearestLinks(dirname(folder));
}

/**
 * Earlier entries win: the folder named by OM_TOOLS_DIR, then the nearest project links, then the
 * existing PATH. Parts that are unset are dropped.
 */
export const pathWithTools = ({ OM_TOOLS_DIR, PATH }: NodeJS.ProcessEnv, folder: string) =>
  [OM_TOOLS_DIR && resolve(folder, OM_TOOLS_DIR), nearestLinks(folder), PATH].filter(Boolean).join(delimiter);
