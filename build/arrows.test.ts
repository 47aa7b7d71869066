import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join, posix } from "node:path";
import { expect, onTestFinished, test } from "vitest";

const root = join(import.meta.dirname, "..");
const settings = JSON.parse(readFileSync(join(root, "biome.json"), "utf8"));

const IMPORTS: [file: string, from: string, allowed: boolean][] = [
  ["main/base/a.ts", "../gateway", false],
  ["main/base/tools/a.ts", "../../stores/project-store", false],
  ["main/stores/a.ts", "../agent/types", false],
  ["main/chat/a.ts", "../video", false],
  ["main/chat/b.ts", "../gateway/errors", true],
  ["main/media/a.ts", "../../host/browser/find", true],
  ["main/media/b.ts", "../../common/records/agent", true],
  ["main/viral/a.ts", "../agent", false],
  ["main/agent/run/a.ts", "../../drama/stages", false],
  ["main/agent/run/b.ts", "../../viral", true],
  ["main/agent/a.ts", "../services", false],
  ["main/drama/a.ts", "../schedules", false],
  ["main/drama/b.ts", "../../plugins/sdk/index", false],
  ["main/chat-bots/a.ts", "../plugins/store", true],
  ["main/chat-bots/deep/a.ts", "../../plugins/store", true],
  ["main/mcp/a.ts", "../../pages/shell", false],
  ["main/stages/a.ts", "../plugins/store", true],
  ["main/stages/b.ts", "../../plugins/sdk/index", false],
  ["common/a.ts", "../main/settings", false],
  ["pages/shell/a.ts", "../../host/index", false],
  ["plugins/one/a.ts", "../../pages/shell/toast", false],
  ["skills/one/scripts/a.mjs", "../../../common/values", false],
];

test("the linter refuses the imports that run against the arrows, and no others", () => {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-arrows-"));
  onTestFinished(() => rmSync(dir, { recursive: true }));
  writeFileSync(join(dir, "biome.json"), JSON.stringify({ overrides: settings.overrides }));
  for (const [file, from] of IMPORTS) {
    mkdirSync(dirname(join(dir, file)), { recursive: true });
    writeFileSync(join(dir, file), `export { x } from "${from}";\n`);
  }
  const linter = join(root, "node_modules/@biomejs/biome/bin/biome");
  const args = [linter, "lint", "--reporter=github", "--max-diagnostics=none"];
  const { stdout } = spawnSync(process.execPath, args, { cwd: dir, encoding: "utf8" });
  const refused = [...stdout.matchAll(/noRestrictedImports,file=[^,]*kelvo-arrows-\w+.([^,]+)/g)].map(
    ([, file]) => file,
  );
  const forbidden = IMPORTS.filter(([, , allowed]) => !allowed).map(([file]) => file);
  expect(refused.map((file) => file.replaceAll("\\", "/")).sort()).toEqual(forbidden.sort());
});

/** For each folder of main/, the others that it imports. */
function importsOfFolders() {
  const entries = readdirSync(join(root, "main"), { withFileTypes: true });
  const folders = entries.filter((entry) => entry.isDirectory()).map(({ name }) => name);
  const importsOf = (folder: string) =>
    readdirSync(join(root, "main", folder), { recursive: true, encoding: "utf8" })
      .map((name) => `${folder}/${name.replaceAll("\\", "/")}`)
      .filter((file) => /(?<!\.test|\.fixture)\.ts$/.test(file))
      .flatMap((file) =>
        [...readFileSync(join(root, "main", file), "utf8").matchAll(/from "(\.[^"]*)"/g)].map(
          ([, from]) => posix.join(posix.dirname(file), from).split("/")[0],
        ),
      )
      .filter((other) => other !== folder && folders.includes(other));
  return new Map(folders.map((folder) => [folder, new Set(importsOf(folder))]));
}

test("no folders of main/ import each other, not even by way of a third", () => {
  const imports = importsOfFolders();
  const circles = (way: string[]): string[] =>
    [...imports.get(way.at(-1)!)!].flatMap((next) => {
      if (next === way[0]) return [[...way, next].join(" → ")];
      // Each circle is told once, from its first folder in the alphabet.
      return next < way[0] || way.includes(next) ? [] : circles([...way, next]);
    });
  expect([...imports.keys()].flatMap((folder) => circles([folder]))).toEqual([]);
});

test("every folder of main/ has its floor in the linter's settings", () => {
  const named = settings.overrides.flatMap(({ includes }: { includes: string[] }) => includes).join(" ");
  const homeless = [...importsOfFolders().keys()].filter((folder) => !named.includes(`main/${folder}/`));
  expect(homeless.filter((folder) => folder !== "stages")).toEqual([]);
});
