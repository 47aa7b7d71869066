/*
 * Turns addresses and references into paths on disk. localPathFromValue chooses by form: media
 * addresses go to mediaFile, file URLs are converted, and relative forms are tried under appDir
 * before mediaDir. The answer may name a file that does not exist.
 */
import { existsSync } from "node:fs";
import { basename, isAbsolute, join, relative, resolve, sep } from "node:path";
import { fileURLToPath } from "node:url";

export interface LocalFolders {
  appDir: string;
  mediaDir: string;
}

function isInside(folder: string, file: string): boolean {
  const way = relative(folder, file);
  // Between Windows drives relative returns an absolute path, so a leading ".." is not the whole
  // test.
  return way !== "" && way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

/** Media addresses come from canvases, panels and outside agents: none of them may name a file elsewhere. */
export function mediaFile(address: string, mediaDir: string): string {
  const path = decodeURIComponent(
    address
      .replace(/^kelvo-media:\/\//i, "")
      .replace(/[?#].*$/s, "")
      .replace(/^\/?media\//, "")
      .replace(/^\/+/, ""),
  );
  const file = join(mediaDir, path);
  return isInside(mediaDir, file) && existsSync(file) ? file : join(mediaDir, basename(path));
}

/** The file that a reference names; undefined when it names none. */
export function localPathFromValue(value: string, { appDir, mediaDir }: LocalFolders): string | undefined {
  if (value.startsWith("kelvo-media://")) return mediaFile(value, mediaDir);
  if (value.startsWith("file://")) return fileURLToPath(value);
  const relativeForm =
    /^(?:\.{1,2}[\\/]|\/(?!\/))/.test(value) || (!isAbsolute(value) && value.includes("/"));
  // Off Windows "C:/x.png" counts as not absolute, so it is dropped here by its drive letter.
  if (!relativeForm || /^[a-z]:[\\/]/i.test(value)) return undefined;
  const file = resolve(appDir, value);
  return existsSync(file) ? file : join(mediaDir, value.replace(/^(?:\.[\\/]|[\\/])/, ""));
}
