/*
 * Reads the clipboard's list of file addresses with a program of the system, or through the
 * Windows call, and answers local paths.
 */
import { fileURLToPath } from "node:url";
import type { CallWindows } from "../win32/call";
import { findProgram, type Run } from "./run";

const LIMIT = 5000;

const paths = (text: string) =>
  text
    .split(/\r?\n/)
    .filter((line) => line.startsWith("file://"))
    .map((line) => fileURLToPath(line));

/** Files that the user copied in the file manager; none where the system has no program that can tell. */
export async function copiedFiles(run: Run, callWindows?: CallWindows): Promise<string[]> {
  if (callWindows) return callWindows("copiedFiles", undefined, { limit: LIMIT }).answer;
  if (process.platform !== "linux") return [];
  const wayland = process.env.WAYLAND_DISPLAY ? findProgram("wl-paste") : undefined;
  const x11 = findProgram("xclip");
  const type = "text/uri-list";
  // `run` never fails, so a clipboard without files or a program stopped at the limit leaves no
  // matching lines and gives an empty list.
  if (wayland) return paths((await run(wayland, ["-t", type], { limit: LIMIT })).stdout.toString());
  if (!x11) return [];
  const args = ["-selection", "clipboard", "-o", "-t", type];
  return paths((await run(x11, args, { limit: LIMIT })).stdout.toString());
}
