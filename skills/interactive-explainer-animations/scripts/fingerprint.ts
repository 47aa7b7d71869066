// One short text that changes whenever a file of the kit does.
import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";

const INLINER = "scripts/inline-kit.mjs";

/**
 * The test for "/." keeps out hidden files and folders, such as kit/.cache/x.
 */
export const KIT_FILES = (path: string): boolean =>
  path === INLINER || (path.startsWith("kit/") && !path.includes("/."));

const sha256 = (content: string | Uint8Array) => createHash("sha256").update(content).digest("hex");

export function fingerprintOf(
  entries: Iterable<readonly [path: string, content: string | Uint8Array]>,
): string {
  // The path is part of each line, so renaming a file changes the result even when its content
  // stays the same. Sorting the lines later makes the order of the entries irrelevant.
  const lines = [...entries]
    .filter(([path]) => KIT_FILES(path))
    .map(([path, content]) => `${path}\0${sha256(content)}\n`);
  if (!lines.length) throw new Error("fingerprint: no kit files found");
  return `sha256:${sha256(lines.sort().join(""))}`;
}

export function fingerprintOfSkill(skillRoot: string): string {
  const below = (folder: string): string[] =>
    readdirSync(join(skillRoot, folder), { withFileTypes: true }).flatMap((entry) => {
      // A plain slash, not join, keeps the paths the same on each platform, as KIT_FILES and the
      // hash need.
      const path = `${folder}/${entry.name}`;
      return entry.isDirectory() ? below(path) : entry.isFile() ? [path] : [];
    });
  return fingerprintOf([...below("kit"), INLINER].map((path) => [path, readFileSync(join(skillRoot, path))]));
}
