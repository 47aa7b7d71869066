/*
 * Runs applyUpdate on real files in a fresh temporary folder, with the waiting, the restart and,
 * where a case needs it, the parent check or the rename replaced. The helper collects the exit
 * code, the number of starts, the milliseconds asked for and what lies in the folder afterwards.
 * No test really waits, because wait only adds up its argument.
 */
import { mkdtempSync, readdirSync, readFileSync, type renameSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { type ApplyOptions, applyUpdate } from "./apply";

async function apply(options: Partial<ApplyOptions> = {}, files: Record<string, string> = {}) {
  const resources = mkdtempSync(join(tmpdir(), "kelvo-"));
  const support = join(resources, "updates");
  for (const [name, text] of Object.entries({ "app.asar": "old", "app.asar.new": "newer", ...files })) {
    // An empty text leaves the file out, which is how a case goes without an old archive.
    if (text) writeFileSync(join(resources, name), text);
  }
  let [starts, waited] = [0, 0];
  const code = await applyUpdate({
    resources,
    support,
    newVersion: "2.0.0",
    oldVersion: "1.0.0",
    expected: 5,
    parent: 0,
    startApplication: () => void (starts += 1),
    wait: async (ms) => void (waited += ms),
    ...options,
  });
  const read = (file: string) => {
    try {
      return readFileSync(join(resources, file), "utf8");
    } catch {
      // A missing file reads as empty text, so an empty staged means that it is gone.
      return "";
    }
  };
  return {
    code,
    starts,
    waited,
    archive: read("app.asar"),
    staged: read("app.asar.new"),
    backups: readdirSync(resources)
      .filter((name) => name.startsWith("app.asar.bak-1.0.0-"))
      .map(read),
    note: read("updates/update-error.txt").replace(/^\S+ /, "").trim(),
    log: read("updates/update-apply.log"),
  };
}

test("the new archive takes the old one's place, and the old one is kept", async () => {
  const result = await apply({ parent: 7, isAlive: () => false });
  expect(result).toMatchObject({
    code: 0,
    starts: 1,
    archive: "newer",
    staged: "",
    backups: ["old"],
    note: "",
  });
});

test("a staged archive of the wrong size changes nothing and is told", async () => {
  const result = await apply({ expected: 4, isAlive: () => true, parent: 7 });
  // The staged text "newer" has 5 bytes. Zero waiting with a living parent shows that the size is
  // compared before the parent is waited for.
  expect(result).toMatchObject({ code: 1, starts: 1, archive: "old", backups: [], waited: 0 });
  expect(result.note).toBe("新包大小不符：期望 4，实际 5");
});

test("an archive in use is left as it was after 150 seconds", async () => {
  const rename = () => {
    throw Object.assign(new Error("busy"), { code: "EBUSY" });
  };
  const result = await apply({ rename });
  // 300 attempts at 500 ms each, plus the 600 ms pause before the backup.
  expect(result).toMatchObject({ code: 1, starts: 1, archive: "old", staged: "", waited: 150_600 });
  expect(result.note).toBe("app.asar 一直被占用，换名失败（150s 后放弃，旧包未动）");
  // Attempt 1 and every 20th up to 300 are logged: 1 + 15.
  expect(result.log.match(/第 \d+ 次/g)).toHaveLength(16);
});

test.each([
  ["torn", 5, "4/5"],
  ["", 0, "0/不校验"],
])("an archive that came out wrong is rolled back: '%s'", async (left, expected, sizes) => {
  // Both archives vanish and only the given text remains: 4 bytes against 5 expected, or no file
  // at all, which fails even when no size is expected.
  const rename: typeof renameSync = (from, to) => {
    rmSync(from);
    rmSync(to);
    if (left) writeFileSync(to, left);
  };
  const result = await apply({ rename, expected });
  expect(result).toMatchObject({ code: 1, starts: 1, archive: "old" });
  expect(result.note).toBe(`换完大小不符（${sizes}），已回滚到 1.0.0`);
});

test("without an old archive, a size or an end of the parent the new one is still put in place", async () => {
  const result = await apply({ expected: 0, parent: 7, isAlive: () => true }, { "app.asar": "" });
  expect(result).toMatchObject({ code: 0, archive: "newer", backups: [] });
  // The limit for the parent, the pause after it and the one before the restart.
  expect(result.waited).toBe(120_000 + 600 + 900);
  expect(result.log).toContain("期望 不校验 字节");
});
