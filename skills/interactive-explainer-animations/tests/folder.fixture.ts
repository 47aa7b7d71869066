// The built skill as a user has it: copied into an empty folder that has no package.json.
import { execFileSync } from "node:child_process";
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { fileURLToPath } from "node:url";
import { afterAll } from "vitest";
import { type RunOptions, runProcess } from "../../_shared/process";

export const BUILT = fileURLToPath(
  new URL("../../../dist/skills/interactive-explainer-animations", import.meta.url),
);

/** Call it at the top of a test file; the folder goes when the file's tests are done. */
export function kitFolder() {
  const root = mkdtempSync(join(tmpdir(), "kelvo-explainer-"));
  afterAll(() => rmSync(root, { recursive: true, force: true }));
  execFileSync(process.execPath, [join(BUILT, "scripts/copy-kit.mjs")], { cwd: root });
  const path = (name: string) => join(root, name);
  return {
    root,
    path,
    has: (name: string) => existsSync(path(name)),
    read: (name: string) => readFileSync(path(name), "utf8"),
    write: (name: string, text: string) => writeFileSync(path(name), text),
    node: (args: string[], options: RunOptions = {}) =>
      runProcess(process.execPath, args, { cwd: root, ...options }),
  };
}
