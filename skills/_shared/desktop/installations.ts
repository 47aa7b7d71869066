import { type Dirent, readdirSync, realpathSync, statSync } from "node:fs";
import { join } from "node:path";
import { isFile } from "../files";
import { isDesktop, pathsOf } from "./system";

export interface ApplicationProfile {
  /** Its folder below Windows' program files. */
  vendor: string;
  exe: string;
  /** A lower-case word of its bundle's name and of its main executable's. */
  macName: string;
  /** The kinds of project that it opens when it starts. */
  files?: string[];
  /** Where set, Windows starts it through PowerShell, which is given the path in this variable. */
  launchVariable?: string;
}

/** The real path of an installation; nothing for any other path. */
export function verifiedApp(profile: ApplicationProfile, path: string, platform: string): string | undefined {
  const { isAbsolute, basename } = pathsOf(platform);
  const name = basename(path).toLowerCase();
  try {
    const isApp =
      platform === "win32"
        ? name === profile.exe.toLowerCase() && isFile(path)
        : name.includes(profile.macName) &&
          path.endsWith(".app") &&
          isFile(join(path, "Contents/Info.plist")) &&
          statSync(join(path, "Contents/MacOS")).isDirectory();
    return isAbsolute(path) && isApp ? realpathSync(path) : undefined;
  } catch {
    return undefined;
  }
}

function entriesOf(folder: string): Dirent[] {
  try {
    return readdirSync(folder, { withFileTypes: true });
  } catch {
    return [];
  }
}

export function installationsIn(profile: ApplicationProfile, roots: string[], platform: string): string[] {
  if (!isDesktop(platform)) return [];
  const isWindows = platform === "win32";
  const walk = (folder: string, levels: number): string[] =>
    entriesOf(folder).flatMap((entry) => {
      if (/uninstall|installer/i.test(entry.name) || entry.isSymbolicLink()) return [];
      const path = join(folder, entry.name);
      if (isWindows ? entry.isFile() : entry.name.endsWith(".app"))
        return verifiedApp(profile, path, platform) ?? [];
      return entry.isDirectory() && levels > 0 ? walk(path, levels - 1) : [];
    });
  return [...new Set(roots.flatMap((root) => walk(root, isWindows ? 2 : 1)))].sort();
}
