import { setTimeout as sleep } from "node:timers/promises";
import { findProgram, type Run } from "./run";

/** Shows a directory or opens a file with the system's own program; answers why it could not, or nothing. */
export type OpenPath = (path: string) => Promise<string>;

/** Undefined where the system has nothing to open paths with. */
export function systemOpener(run: Run): OpenPath | undefined {
  const names: Partial<Record<NodeJS.Platform, string>> = { win32: "explorer.exe", darwin: "open" };
  const program = names[process.platform] ?? findProgram("xdg-open");
  if (!program) return undefined;
  return async (path) => {
    // Some of these programs stay as long as the window they opened.
    const ended = await Promise.race([run(program, [path]), sleep(3000, null)]);
    // The Windows one answers 1 when all is well.
    const isFine = !ended || ended.code === 0 || (process.platform === "win32" && ended.code === 1);
    return isFine ? "" : ended.stderr || "系统无法打开这个位置";
  };
}
