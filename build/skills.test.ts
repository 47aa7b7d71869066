/*
 * Takes two small skills through a series of builds in a temporary folder, where each build
 * depends on the stamps and files that the one before left. The ids that buildSkills returns show
 * what was rebuilt, and one built script is run to show that it works.
 */
import { spawnSync } from "node:child_process";
import { cpSync, mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { buildSkills, filesBelow } from "./skills.mjs";

test("a skill is built when it has changed, ships no sources, and its script runs through a link", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-skills-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const [sources, built] = [join(folder, "skills"), join(folder, "dist")];
  const write = (name: string, text: string) => {
    mkdirSync(dirname(join(sources, name)), { recursive: true });
    writeFileSync(join(sources, name), text);
  };
  cpSync(join(import.meta.dirname, "../skills/_shared/front.ts"), join(sources, "_shared/front.ts"));
  // Because of keep, say.mjs imports word.mjs at run time and does not carry a copy of it.
  const steps = [{ form: "script", from: ["scripts/say.ts", "kit/word.ts"], keep: ["kit/word.ts"] }];
  write("one/skill.build.json", JSON.stringify({ steps }));
  write("one/SKILL.md", "一");
  write("one/kit/word.ts", 'export const word: string = "你好";');
  write("one/kit/word.fixture.json", "{}");
  write(
    "one/scripts/say.ts",
    `import { runAsProgram } from "../../_shared/front";
     import { word } from "../kit/word";
     await runAsProgram(import.meta.url, (args) => { console.log(word); return args.length; });`,
  );
  write("two/SKILL.md", "二");

  expect(await buildSkills(sources, built)).toEqual(["one", "two"]);
  expect(filesBelow(join(built, "one"))).toEqual(["SKILL.md", "kit/word.mjs", "scripts/say.mjs"]);
  // Node resolves the link for import.meta.url but leaves it in process.argv[1], so the two paths
  // differ in this run.
  symlinkSync(join(built, "one"), join(folder, "link"));
  // Changing the built word proves the import: a bundled copy would still print the old one. The
  // exit status 2 is the number of arguments.
  writeFileSync(join(built, "one/kit/word.mjs"), 'export const word = "只有一份";');
  const run = spawnSync(process.execPath, [join(folder, "link/scripts/say.mjs"), "a", "b"], {
    encoding: "utf8",
  });
  expect([run.stdout, run.status]).toEqual(["只有一份\n", 2]);

  // Neither skill has an "examples" step, so a release has the same stamps and builds nothing.
  expect(await buildSkills(sources, built, { release: true })).toEqual([]);
  write("two/SKILL.md", "二，改过");
  expect(await buildSkills(sources, built)).toEqual(["two"]);
  // Shared files count in the stamp of every skill, so "one" is rebuilt though its own files are
  // unchanged, while the output of the removed "two" is deleted.
  write("_shared/more.ts", "");
  rmSync(join(sources, "two"), { recursive: true });
  expect(await buildSkills(sources, built)).toEqual(["one"]);
  expect(filesBelow(join(built, "two"))).toEqual([]);
});
