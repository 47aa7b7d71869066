/*
 * Finds out where a connector's program lies on this computer. The caller reads the system's list
 * of installed programs once and passes it to the search with a catalogue row. The search tries
 * the row's own path patterns before the places named in that list, and Playwright has a shipped
 * command before these and Node on the PATH after them. Folders that cannot be read and a list
 * that cannot be had count as empty, so a failed look-up means "not found" and not an error.
 */
import { existsSync, readdirSync, statSync } from "node:fs";
import { delimiter, join, sep, win32 } from "node:path";
import { trimmedText } from "../../common/values";
import { runProgram } from "../base/run-program";
import type { ConnectorRow } from "./catalogue-data";
import { resolveLocalPlaywrightMcpCli } from "./commands";

/** A program as the system lists it for removal. */
export interface InstalledProgram {
  DisplayName?: string;
  InstallLocation?: string;
  DisplayIcon?: string;
}

/**
 * Applied after every segment of a pattern, so a broad star cannot multiply the folders to be read
 * at the next level.
 */
const MOST_PATHS = 40;
const REGISTRY_MS = 5000;
const UNINSTALL_KEYS = [
  "HKLM:\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
  "HKLM:\\SOFTWARE\\WOW6432Node\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
  "HKCU:\\SOFTWARE\\Microsoft\\Windows\\CurrentVersion\\Uninstall",
];

/** Empty elsewhere than on Windows, and when the system does not tell in time. */
export async function readInstalledSoftware(): Promise<InstalledProgram[]> {
  if (process.platform !== "win32") return [];
  // The trailing star asks for the subkeys, as each program has its own below these.
  const keys = UNINSTALL_KEYS.map((key) => `'${key}\\*'`).join(",");
  const query =
    "[Console]::OutputEncoding=[Text.Encoding]::UTF8; " +
    `Get-ItemProperty ${keys} -ErrorAction SilentlyContinue | Where-Object DisplayName | ` +
    "Select-Object DisplayName,InstallLocation,DisplayIcon | ConvertTo-Json -Compress";
  try {
    const args = ["-NoProfile", "-NonInteractive", "-Command", query];
    const { stdout } = await runProgram("powershell.exe", args, { timeout: REGISTRY_MS, keep: 8_000_000 });
    // PowerShell writes a bare object for one program and an array for several; flattening gives
    // an array either way. With no program the output is empty, the parse throws and the catch
    // returns an empty list.
    return [JSON.parse(stdout.trim())].flat();
  } catch {
    return [];
  }
}

function entriesIn(path: string, onlyFolders: boolean): string[] {
  try {
    return readdirSync(path, { withFileTypes: true })
      .filter((entry) => !onlyFolders || entry.isDirectory())
      .map(({ name }) => name);
  } catch {
    return [];
  }
}

/** Each "*" stands for a part of one name; nothing is searched deeper. */
export function expandGlob(pattern: string): string[] {
  // The part before the first separator is the root: "C:" on Windows, an empty text for a path
  // that starts with "/".
  const [first, ...segments] = pattern.replaceAll("/", sep).split(sep);
  let paths = [first + sep];
  for (const [index, segment] of segments.entries()) {
    if (segment.includes("*")) {
      // Escaping comes before the stars are turned, or the dot of ".*" would be escaped too. "App
      // (x86)*" becomes "App \(x86\).*".
      const source = segment.replace(/[.+^${}()|[\]\\]/g, "\\$&").replaceAll("*", ".*");
      const name = new RegExp(`^${source}$`, "i");
      // Before the last segment only folders are kept, since the search has to go on inside them.
      paths = paths.flatMap((path) =>
        entriesIn(path, index < segments.length - 1)
          .filter((entry) => name.test(entry))
          .map((entry) => join(path, entry)),
      );
    } else paths = paths.map((path) => join(path, segment));
    paths = paths.slice(0, MOST_PATHS);
  }
  return paths;
}

const unquoted = (text: unknown) => trimmedText(text).replace(/^"|"$/g, "");

/** Where a listed program may lie that belongs to the connector. */
export function installedPathCandidates(programs: InstalledProgram[], row: ConnectorRow): string[] {
  // Aliases take the place of the name and are not added to it.
  const names = (row.aliases ?? [row.name]).map((name) => name.toLowerCase());
  // An icon entry may carry an index: "C:\App\app.exe",0 is cut at the comma and then loses its
  // quotes.
  return programs
    .filter(({ DisplayName }) => names.some((name) => trimmedText(DisplayName).toLowerCase().includes(name)))
    .flatMap(({ InstallLocation, DisplayIcon }) => [InstallLocation, trimmedText(DisplayIcon).split(",")[0]])
    .map(unquoted)
    .filter(Boolean)
    .flatMap((text) => {
      // Variables such as %ProgramFiles% are filled in from the environment; an unknown one
      // becomes empty.
      const path = win32.normalize(text.replace(/%([^%]+)%/g, (_, name) => process.env[name] ?? ""));
      if (win32.extname(path)) return [path];
      const files = (row.exe ?? []).map((pattern) => pattern.split("/").at(-1)!.replaceAll("*", ""));
      return [path, ...files.map((file) => win32.join(path, file)), `${path}.exe`];
    });
}

function patternsOf(row: ConnectorRow, env: NodeJS.ProcessEnv): string[] {
  // With no drives, patterns under the program folders yield nothing outside Windows.
  const drives = process.platform === "win32" ? ["C", "D", "E", "F", "G"] : [];
  return (row.exe ?? []).flatMap((pattern) => {
    if (pattern.includes("{PF86}")) {
      return drives.map((drive) => pattern.replaceAll("{PF86}", `${drive}:\\Program Files (x86)`));
    }
    if (pattern.includes("{PF}")) {
      return drives.map((drive) => pattern.replaceAll("{PF}", `${drive}:\\Program Files`));
    }
    const { LOCALAPPDATA } = env;
    return LOCALAPPDATA ? [pattern.replaceAll("{LOCALAPPDATA}", LOCALAPPDATA)] : [];
  });
}

/** A listed program may lie on a drive that is locked or gone. */
function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

/** The first program found for the connector; empty when it is not on this computer. */
export function findProgram(
  row: ConnectorRow,
  programs: InstalledProgram[],
  env: NodeJS.ProcessEnv = process.env,
): string {
  const isPlaywright = row.id === "playwright";
  const shipped = isPlaywright && resolveLocalPlaywrightMcpCli();
  if (shipped) return shipped;
  // The glob joins plain segments without looking, so existence is checked here, with and without
  // an added ".exe".
  const found = patternsOf(row, env)
    .flatMap(expandGlob)
    .flatMap((path) => [path, `${path}.exe`])
    .find(existsSync);
  // The listed candidates include the install folder itself, so existing is not enough: it must be
  // a file.
  const listed = found ?? installedPathCandidates(programs, row).find(isFile);
  if (listed || !isPlaywright) return listed ?? "";
  const node = process.platform === "win32" ? "node.exe" : "node";
  // A plain object given as `env` is case-sensitive, unlike the process environment on Windows, so
  // both spellings are tried.
  const folders = (env.PATH ?? env.Path ?? "").split(delimiter).map(unquoted).filter(Boolean);
  return folders.map((folder) => join(folder, node)).find(existsSync) ?? "";
}
