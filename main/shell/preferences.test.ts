/*
 * Checks the store against real files in a temporary folder. A new store is created wherever the
 * test needs the disk read again, since each store reads it only at creation.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createPreferences } from "./preferences";

const log = () => undefined;

test("a patch keeps everything else, also after the file was damaged", () => {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-"));
  const file = join(dir, "preferences.json");
  const first = createPreferences({ dir, log });
  expect(first.read()).toEqual({ update: {} });
  first.patch("update", { feedUrl: "https://feed.invalid/" });
  first.patch("update", { auto: false });
  first.patch("legal", { version: "1" });
  expect(first.read().update).toEqual({ feedUrl: "https://feed.invalid/", auto: false });

  // The previous copy dates from before the last patch: it has both update fields but no legal
  // section yet.
  writeFileSync(file, "{ torn");
  const second = createPreferences({ dir, log });
  second.patch("legal", { version: "2" });
  expect(createPreferences({ dir, log }).read()).toEqual({
    update: { feedUrl: "https://feed.invalid/", auto: false },
    legal: { version: "2" },
  });

  // With the previous copy empty as well, the next patch has to set the torn text aside.
  writeFileSync(file, "{ torn");
  writeFileSync(join(dir, "preferences.prev.json"), "");
  createPreferences({ dir, log }).patch("legal", { version: "3" });
  expect(readFileSync(join(dir, "preferences.damaged.json"), "utf8")).toBe("{ torn");
});
