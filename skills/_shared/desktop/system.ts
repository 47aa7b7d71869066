// What the desktop applications' skills ask of macOS and Windows. Paths follow the given platform, not this machine.
import { createHash } from "node:crypto";
import { homedir } from "node:os";
import { join, posix, win32 } from "node:path";
import { outputOf, type Runner } from "../process";

export const MIB = 1024 * 1024;

export const isDesktop = (platform: string) => platform === "darwin" || platform === "win32";
export const pathsOf = (platform: string) => (platform === "win32" ? win32 : posix);

const pathKey = (path: string, platform: string) =>
  platform === "win32" ? win32.normalize(path).toLowerCase() : posix.normalize(path);

export const samePath = (one: string, other: string, platform: string) =>
  pathKey(one, platform) === pathKey(other, platform);

/** Names an application's lock, however its path was typed. */
export const pathDigest = (path: string, platform: string) =>
  createHash("sha256").update(pathKey(path, platform)).digest("hex").slice(0, 24);

export function applicationRoots(vendor: string, platform: string, env = process.env): string[] {
  if (platform === "darwin") return ["/Applications", join(homedir(), "Applications")];
  const folders = [env.ProgramW6432, env.ProgramFiles, env["ProgramFiles(x86)"]];
  return [...new Set(folders.flatMap((folder) => (folder ? win32.join(folder, vendor) : [])))];
}

export const powerShell = (script: string) => [
  "-NoProfile",
  "-NonInteractive",
  "-Command",
  `$ErrorActionPreference="Stop"; ${script}`,
];

/** On macOS one `column` of every process; on Windows the paths of the processes named `exe`, as JSON. */
export function processListing(
  platform: string,
  exe: string,
  column: "comm" | "command",
  run?: Runner,
): Promise<string> {
  const limits = { timeoutMs: 10_000, maxBytes: 4 * MIB };
  if (platform === "darwin") return outputOf("/bin/ps", ["-axo", `${column}=`], limits, run);
  // In the system's code page a path with Chinese letters would come back garbled.
  const script = `[Console]::OutputEncoding=[Text.Encoding]::UTF8; $p=@(Get-CimInstance Win32_Process -Filter "Name = '${exe}'" | ForEach-Object {$_.ExecutablePath}); ConvertTo-Json -InputObject $p -Compress`;
  return outputOf("powershell.exe", powerShell(script), limits, run);
}

/** Null when a process's path could not be read: that is never "nothing runs". */
export function windowsPaths(listing: string): string[] | null {
  const paths: unknown[] = [JSON.parse(listing.trim() || "[]")].flat();
  return paths.every((path): path is string => typeof path === "string" && path.trim() !== "") ? paths : null;
}

/** The bundles of the listed processes that `counts` takes for the application itself. */
export const macBundles = (listing: string, counts: (line: string) => boolean) =>
  listing
    .split("\n")
    .map((line) => line.trim())
    .filter(counts)
    .map((line) => `${line.split(".app/Contents/")[0]}.app`);
