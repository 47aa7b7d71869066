/*
 * Checks how files are replaced while the system refuses moves. Real files in temporary folders
 * are used; only the platform's name and the refusals are faked, and the fixture's mock counts the
 * attempts.
 */
import { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { refuseMoves } from "./held.fixture";
import { moveInto, writeFileAtomic } from "./json-files";

// Three refusals are outlasted by a fourth attempt, 99 exhaust all eight, and on Linux the first
// refusal is final.
test.each([
  ["win32", 3, "new", 4],
  ["win32", 99, "old", 8],
  ["linux", 1, "old", 1],
])("on %s a file whose move is refused %i times is the %s one", (platform, refusals, content, attempts) => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-json-"));
  const file = join(folder, "preferences.json");
  writeFileSync(file, "old");
  const moves = refuseMoves(platform, refusals);
  const write = () => writeFileAtomic(file, "new");
  if (content === "new") write();
  else expect(write).toThrow("not permitted");
  expect([readFileSync(file, "utf8"), moves.mock.calls.length]).toEqual([content, attempts]);
  // No temporary file may stay behind, whether the write succeeded or failed.
  expect(readdirSync(folder)).toEqual(["preferences.json"]);
});

test("nobody waits to move a folder onto one that is there", () => {
  const moves = refuseMoves("win32", 99);
  const folders = ["kelvo-new-", "kelvo-there-"].map((name) => mkdtempSync(join(tmpdir(), name)));
  // Thirty attempts are allowed, yet a folder as the target makes the first refusal final.
  expect(() => moveInto(folders[0], folders[1], 30)).toThrow("not permitted");
  expect(moves).toHaveBeenCalledOnce();
});
