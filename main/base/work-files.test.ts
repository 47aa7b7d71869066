/*
 * Checks on the real file system how temporary work is named, shielded and removed, with file
 * times set back by two days in place of waiting.
 */
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  statSync,
  utimesSync,
  writeFileSync,
} from "node:fs";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { expect, test } from "vitest";
import { removeOldWork, removeWork, temporaryFile } from "./work-files";

test("only work that was left days ago is removed, and nobody's data", async () => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-work-"));
  const old = new Date(Date.now() - 2 * 86_400_000);
  for (const name of ["kelvo-stitch-old", "kelvo-stitch-new", "kelvo-data", "kelvo-2-stitch-x"]) {
    mkdirSync(join(folder, name));
    writeFileSync(join(folder, name, "piece.mp4"), "film");
    // Comes after the file is written, since a new entry would set the folder's time to now again.
    if (!name.endsWith("new")) utimesSync(join(folder, name), old, old);
  }
  writeFileSync(join(folder, "kelvo-see-1-a.jpg"), "picture");
  utimesSync(join(folder, "kelvo-see-1-a.jpg"), old, old);
  await removeOldWork(folder);
  // The old "kelvo-2-stitch-x" stays because "2" is not a kind of work, while the old picture goes
  // although it is a plain file.
  expect(readdirSync(folder).sort()).toEqual(["kelvo-2-stitch-x", "kelvo-data", "kelvo-stitch-new"]);
});

test.skipIf(process.platform === "win32")(
  "no other user can read a film's sound, and nothing of it stays",
  async () => {
    const file = temporaryFile("asr", ".mp3");
    writeFileSync(file, "sound");
    expect(statSync(dirname(file)).mode & 0o777).toBe(0o700);
    await removeWork(file);
    expect(existsSync(dirname(file))).toBe(false);
  },
);
