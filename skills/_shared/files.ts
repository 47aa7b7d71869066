import { randomUUID } from "node:crypto";
import { readFileSync, renameSync, rmSync, statSync, writeFileSync } from "node:fs";
import { isAbsolute, relative, sep } from "node:path";

/** Links are followed; what cannot be examined is no file. */
export function isFile(path: string): boolean {
  try {
    return statSync(path).isFile();
  } catch {
    return false;
  }
}

export const codeOf = (error: unknown) => (error as NodeJS.ErrnoException | undefined)?.code;

export function isInside(folder: string, path: string): boolean {
  const way = relative(folder, path);
  return way !== ".." && !way.startsWith(`..${sep}`) && !isAbsolute(way);
}

export const readJson = <Content>(file: string): Content =>
  JSON.parse(readFileSync(file, "utf8").replace(/^\uFEFF/, ""));

/** The fields of what may be JSON; none when it is not, or no object. */
export function fieldsIn(text: string): Record<string, unknown> {
  try {
    return { ...JSON.parse(text) };
  } catch {
    return {};
  }
}

/** The earlier file stays until the new one is whole and on the disk. */
export function replaceFile(file: string, content: string | Buffer, mode?: number): void {
  const draft = `${file}.${randomUUID()}.tmp`;
  try {
    writeFileSync(draft, content, { flag: "wx", mode, flush: true });
    renameSync(draft, file);
  } finally {
    rmSync(draft, { force: true });
  }
}
