import { existsSync, readdirSync, readFileSync, statSync } from "node:fs";
import { dirname, isAbsolute, join } from "node:path";
import { fileURLToPath } from "node:url";
import { readJson } from "../../_shared/files";
import type { ShotsDoc } from "./document";

/** The same code is bundled into scripts at several depths, so assets are found from the skill's root. */
export function skillFile(name: string): string {
  let folder = dirname(fileURLToPath(import.meta.url));
  while (!existsSync(join(folder, "SKILL.md")) && dirname(folder) !== folder) folder = dirname(folder);
  return join(folder, name);
}

export const readSkillFile = (name: string) => readFileSync(skillFile(name), "utf8");

/** The keyframes that lie in a folder, as "S01a". */
export function keyframesIn(folder: string): Record<string, boolean> {
  const names = existsSync(folder) ? readdirSync(folder) : [];
  return Object.fromEntries(
    names.filter((name) => /^S\d+[ab]\.jpg$/.test(name)).map((name) => [name.slice(0, -4), true]),
  );
}

/** Only such an id may become part of a file's name. */
export const isShotId = (id: unknown) => typeof id === "string" && /^S\d+$/.test(id);

/** A path that ffmpeg takes neither for an option nor for a protocol. */
export const plainPath = (path: string) =>
  !isAbsolute(path) && /^-|^[^/\\]*:/.test(path) ? `./${path}` : path;

/** Also under two names, and through links. */
export function isSameFile(one: string, other: string): boolean {
  const [a, b] = [one, other].map((file) => statSync(file, { bigint: true, throwIfNoEntry: false }));
  return !!a && !!b && a.dev === b.dev && a.ino === b.ino;
}

export function readStudy(file: string | undefined): ShotsDoc {
  if (!file) throw new Error("要一个 shots.json");
  const doc = readJson<ShotsDoc>(file);
  if (typeof doc !== "object" || doc === null) throw new Error(`${file} 不是拉片底稿`);
  return doc;
}
