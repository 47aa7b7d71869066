/*
 * Checks when prepareFrameCache keeps the frames of a film folder and when it discards them. The
 * first test rebuilds the fingerprint by hand, so a change in the order, the separators or the
 * skipped names shows at once; the others cover a huge input and stale or unreadable manifests.
 */
import { createHash } from "node:crypto";
import { readdirSync, symlinkSync, truncateSync } from "node:fs";
import { expect, test } from "vitest";
import { testFolder } from "../folder.fixture";
import { isFrameCacheCurrent, prepareFrameCache } from "./frame-cache";

const SETTINGS = { fps: 24 };

test("the fingerprint is of the settings and of the film's own files", () => {
  const { root, at, write } = testFolder();
  for (const name of ["B.js", "a/out/x", "out/video.mp4", "node_modules/p/i.js", ".git/HEAD"])
    write(name, "1");
  for (const name of [".om/studio.log", ".DS_Store", "a/.DS_Store"]) write(name, "1");
  symlinkSync(at("B.js"), at("link"));
  // The settings run straight into the first name; after that a zero byte ends each name and each
  // content. a/out/x counts because out is skipped only at the top, and localeCompare puts it
  // before B.js. The link is neither file nor folder to the walk.
  const inputs = ['{"cacheVersion":1,"fps":24,"loop":null}a/out/x', "1", "B.js", "1", ""].join("\0");
  const fingerprint = createHash("sha256").update(inputs).digest("hex");
  expect(prepareFrameCache(root, SETTINGS)).toEqual({ fingerprint, reused: false });
  expect(prepareFrameCache(root, SETTINGS)).toEqual({ fingerprint, reused: true });
  expect(
    [SETTINGS, { fps: 30 }, { fps: 24, loop: "views" }].map((one) => isFrameCacheCurrent(root, one)),
  ).toEqual([true, false, false]);
});

test("footage beside the film may be larger than what can be read at once", () => {
  const { root, at, write } = testFolder();
  write("原片.mov");
  // Lengthens the empty file to 2 GiB, which hashContent takes in pieces of 1 MiB.
  truncateSync(at("原片.mov"), 2 ** 31);
  expect(prepareFrameCache(root, SETTINGS).reused).toBe(false);
});

test.each([
  ["scene.js", "2", "render inputs changed"],
  ["out/frames/.render-cache.json", "{", "existing frames have no valid cache manifest"],
  [
    "out/frames/.render-cache.json",
    '{"version":2,"fingerprint":""}',
    "existing frames have no valid cache manifest",
  ],
])("when %s becomes %s, the frames go once and other files stay", (file, content, why) => {
  const { root, at, write } = testFolder();
  write("scene.js", "1");
  prepareFrameCache(root, SETTINGS);
  // The first two have five or more digits and are discarded, the .tmp one included; f1.jpg does
  // not match and stays.
  for (const name of ["f00001.jpg", "f100002.jpg.tmp", "f1.jpg"]) write(`out/frames/${name}`);
  write(file, content);
  const lines: string[] = [];
  const reused = [0, 1].map(() => prepareFrameCache(root, SETTINGS, (line) => lines.push(line)).reused);
  expect([reused, lines]).toEqual([[false, true], [`${why}; discarding cached frames`]]);
  expect(readdirSync(at("out/frames"))).toEqual([".render-cache.json", "f1.jpg"]);
});
