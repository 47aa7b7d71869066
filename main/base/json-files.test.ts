import fs, { mkdtempSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { moveInto, writeFileAtomic } from "./json-files";

/** Refuses the first moves as the system does while another program has the old file open. */
function refuseMoves(platform: string, refusals: number) {
  const own = Object.getOwnPropertyDescriptor(process, "platform")!;
  Object.defineProperty(process, "platform", { ...own, value: platform });
  const { renameSync } = fs;
  let left = refusals;
  const moves = vi.spyOn(fs, "renameSync").mockImplementation((from, to) => {
    left -= 1;
    if (left >= 0) throw Object.assign(new Error("operation not permitted"), { code: "EPERM" });
    renameSync(from, to);
  });
  syncBuiltinESMExports();
  onTestFinished(() => {
    Object.defineProperty(process, "platform", own);
    moves.mockRestore();
    syncBuiltinESMExports();
  });
  return moves;
}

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
  expect(readdirSync(folder)).toEqual(["preferences.json"]);
});

test("nobody waits to move a folder onto one that is there", () => {
  const moves = refuseMoves("win32", 99);
  const folders = ["kelvo-new-", "kelvo-there-"].map((name) => mkdtempSync(join(tmpdir(), name)));
  expect(() => moveInto(folders[0], folders[1], 30)).toThrow("not permitted");
  expect(moves).toHaveBeenCalledOnce();
});
