import {
  chmodSync,
  closeSync,
  copyFileSync,
  fsyncSync,
  mkdirSync,
  openSync,
  rmSync,
  statSync,
  writeFileSync,
} from "node:fs";
import { basename, dirname, join } from "node:path";
import { moveInto } from "../base/json-files";

export interface WorkspaceEdit {
  find: string;
  replace?: string;
  /** Every occurrence instead of the first. */
  all?: boolean;
}

export interface DiffSummary {
  added: number;
  removed: number;
  lines: number;
}

/** How large a change is, not where: a line that only moved counts as neither. */
export function diffSummary(before: string, after: string): DiffSummary {
  const linesOf = (text: string) => text.split("\n").map((line) => line.trim());
  const [old, now] = [linesOf(before), linesOf(after)];
  const missingIn = (lines: string[], others: string[]) => {
    const known = new Set(others);
    return lines.filter((line) => !known.has(line)).length;
  };
  return { added: missingIn(now, old), removed: missingIn(old, now), lines: now.length };
}

const FOREIGN_END = /(?<!\r)\n/;

/** Models write plain line ends, also for a file of Windows; who names its own means them. */
function inLineEndsOf(text: string, find: string, replace: string): [find: string, replace: string] {
  const isMeant = find.includes("\r") || !text.includes("\r\n");
  if (isMeant || (FOREIGN_END.test(text) && text.includes(find))) return [find, replace];
  return [find.replace(/\n/g, "\r\n"), replace.replace(/\r?\n/g, "\r\n")];
}

/** Applies all edits in memory; one that does not fit fails the whole change. */
export function applyEdits(text: string, edits: WorkspaceEdit[]): string {
  return edits.reduce((current, edit, index) => {
    if (typeof edit?.find !== "string" || !edit.find) throw new Error(`第 ${index + 1} 条编辑缺少 find 片段`);
    const [find, replace] = inLineEndsOf(
      current,
      edit.find,
      typeof edit.replace === "string" ? edit.replace : "",
    );
    if (!current.includes(find)) {
      throw new Error(`片段未匹配：${find.replace(/\s+/g, " ").slice(0, 60)}`);
    }
    return edit.all === true ? current.split(find).join(replace) : current.replace(find, () => replace);
  }, text);
}

/** Writes beside the file and moves it into place, so that nobody ever reads half of it. */
export function atomicWrite(path: string, text: string) {
  const folder = dirname(path);
  mkdirSync(folder, { recursive: true });
  // A long name with its ending added could be longer than the file system allows.
  const name = basename(path).slice(0, 40);
  const temporary = join(folder, `.${name}.kelvo-tmp-${process.pid}-${Date.now()}`);
  try {
    const file = openSync(temporary, "w");
    try {
      writeFileSync(file, text);
      fsyncSync(file);
    } finally {
      closeSync(file);
    }
    const before = statSync(path, { throwIfNoEntry: false });
    if (before) chmodSync(temporary, before.mode);
    moveInto(temporary, path);
  } catch (error) {
    try {
      rmSync(temporary, { force: true });
    } catch {
      // The first failure is the one to report.
    }
    throw error;
  }
}

/** Copies the file into the backup folder and answers where the copy is. */
export function backUp(folder: string, path: string): string {
  const stamp = new Date().toISOString().replace(/[:.]/g, "-");
  const name =
    basename(path)
      .replace(/[^A-Za-z0-9._-]/g, "_")
      .slice(0, 120) || "file";
  mkdirSync(folder, { recursive: true });
  const copy = join(folder, `${stamp}-${name}`);
  copyFileSync(path, copy);
  return copy;
}
