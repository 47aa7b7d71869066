import { type Dirent, readdirSync, readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { setImmediate as others } from "node:timers/promises";
import { decodeText } from "../../common/decode-text";
import { cutTo } from "../../common/values";
import { isDeniedName, isSkippedDir, MAX_WALK_DEPTH, relativeTo } from "./paths";

const SEARCH_FILE_BYTES = 512 * 1024;
/** How long a search keeps everything else in the program waiting at a time. */
const SLICE_MS = 20;

export interface SearchMatch {
  rel: string;
  /** Counted from 1. */
  line: number;
  text: string;
}

/** The folder's entries; a folder that cannot be read has none. */
export function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

/** `**` crosses folders, `*` and `?` stay within one; everything else stands for itself. */
function globToRegExp(glob: string): RegExp {
  const source = glob.replace(/\\/g, "/").replace(/\*\*\/|\*\*|\*|\?|[^*?]+/g, (part) => {
    if (part === "**/") return "(?:[^/]*/)*";
    if (part === "**") return "[\\s\\S]*";
    if (part === "*") return "[^/]*";
    if (part === "?") return "[^/]";
    return part.replace(/[.+^${}()|[\]\\]/g, "\\$&");
  });
  return new RegExp(`^${source}$`, "i");
}

function readText(path: string): string | null {
  try {
    if (statSync(path).size > SEARCH_FILE_BYTES) return null;
    const bytes = readFileSync(path);
    return bytes.includes(0) ? null : decodeText(bytes);
  } catch {
    return null;
  }
}

/** Finds the lines that hold a text, in every file below a folder. A folder full of pictures takes many seconds. */
export async function searchFolder(
  root: string,
  query: string,
  maxResults: number,
  glob: string,
  signal?: AbortSignal,
) {
  const wanted = query.toLowerCase();
  const pattern = glob ? globToRegExp(glob) : null;
  const matches: SearchMatch[] = [];
  let scanned = 0;
  let since = Date.now();

  /** True when the search has all that it may answer. */
  function searchFile(path: string): boolean {
    const rel = relativeTo(root, path);
    // Before reading: no line of a credential file may leak through a search.
    if (isDeniedName(path) || (pattern && !pattern.test(rel))) return false;
    const text = readText(path);
    if (text === null) return false;
    scanned += 1;
    for (const [index, line] of text.split(/\r?\n/).entries()) {
      if (!line.toLowerCase().includes(wanted)) continue;
      matches.push({ rel, line: index + 1, text: cutTo(line.trim(), 240) });
      if (matches.length >= maxResults) return true;
    }
    return false;
  }

  async function walk(folder: string, level: number): Promise<boolean> {
    for (const entry of entriesOf(folder)) {
      if (Date.now() - since > SLICE_MS) {
        await others(undefined, { signal });
        since = Date.now();
      }
      const path = join(folder, entry.name);
      const isEntered = entry.isDirectory() && !isSkippedDir(entry.name) && level < MAX_WALK_DEPTH;
      if (entry.isFile() ? searchFile(path) : isEntered && (await walk(path, level + 1))) return true;
    }
    return false;
  }

  const truncated = await walk(root, 1);
  return { matches, truncated, scanned, root };
}
