// Tells whether a build still is that of the sources as they stand.
import { existsSync, readFileSync } from "node:fs";
import { join } from "node:path";
import { filesBelow, stampOf } from "./skills.mjs";

/** Where a build notes down what it was made of. */
export const STAMP = ".stamps.json";

const SOURCES = [
  "assets",
  "build",
  "common",
  "host",
  "main",
  "pages",
  "plugins",
  "practice",
  "skills",
  "tests",
];
const TEST = /\.test\.\w+$/;

export const versionOf = (root) =>
  process.env.KELVO_VERSION || JSON.parse(readFileSync(join(root, "package.json"), "utf8")).version;

export function stampOfSources(root, version) {
  const files = SOURCES.flatMap((folder) => filesBelow(join(root, folder)).map((name) => join(folder, name)));
  return stampOf(
    ["package.json", "package-lock.json", "tsconfig.json", ...files.filter((name) => !TEST.test(name))].map(
      (name) => join(root, name),
    ),
    version,
  );
}

/** Whether `dist/` is there, and no older than its sources. */
export function isBuilt(root) {
  const record = join(root, "dist", STAMP);
  return existsSync(record) && readFileSync(record, "utf8") === stampOfSources(root, versionOf(root));
}
