/*
 * Checks how the renderer finds its music, its programs and its launch flags, without starting
 * ffmpeg or a browser. The lookups get a made-up machine, which knows a file only if its exact
 * path is listed.
 */
import { expect, test } from "vitest";
import { testFolder } from "../../_shared/folder.fixture";
import type { Machine } from "../../_shared/programs";
import { musicIn } from "../renderer/films";
import { chromeFor, ffmpegFor, launchFlags } from "../renderer/tools";

const machine = (platform: NodeJS.Platform, files: string[], env = {}, home = "/nowhere"): Machine => ({
  platform,
  env,
  home,
  isFile: (path) => files.includes(path),
});

// Comments must be skipped, yet // inside a string is no comment, as in the site's address. A key
// that merely ends in audio doesn't count.
test.each([
  ["audio: 'a.mp3'", "a.mp3"],
  ['// audio: "old.mp3"\naudio :\n `b c.mp3`', "b c.mp3"],
  ['/* it\'s off\n audio: "old.mp3" */', undefined],
  ['site: "http://x", "audio": "a//b.mp3" // audio: "c"', "a//b.mp3"],
  ['audio: "music\\\\a.mp3"', "music\\a.mp3"],
  ['noaudio: "a.mp3"', undefined],
])("the settings %j name the music %j", (settings, music) => expect(musicIn(settings)).toBe(music));

test("tools are looked for in order, and a missing one ends with 2", () => {
  const places = ["/named", "/env", "/path/ffmpeg", "/opt/homebrew/bin/ffmpeg", "/usr/bin/ffmpeg"];
  const env = { FFMPEG_PATH: "/env", PATH: ":/path" };
  // Each round drops one more place from the front, so the next in order has to be found. The
  // empty first entry of PATH must not disturb this.
  expect(places.map((_, i) => ffmpegFor("/named", machine("darwin", places.slice(i), env)))).toEqual(places);

  const edge = "C:\\P\\Microsoft\\Edge\\Application\\msedge.exe";
  expect(chromeFor("gone.exe", machine("win32", [edge], { PROGRAMFILES: "C:\\P" }))).toBe(edge);
  const { root, write } = testFolder();
  // Compared as text, 999 would beat 1200; the higher number has to win. A browser installed on
  // the system goes before both.
  const builds = [999, 1200].map((build) =>
    write(`.cache/ms-playwright/chromium-${build}/chrome-linux64/chrome`),
  );
  expect(chromeFor(undefined, machine("linux", builds, {}, root))).toBe(builds[1]);
  expect(chromeFor(undefined, machine("linux", [...builds, "/usr/bin/chromium"], {}, root))).toBe(
    "/usr/bin/chromium",
  );
  for (const find of [ffmpegFor, chromeFor]) {
    expect(() => find(undefined, machine("linux", []))).toThrow(expect.objectContaining({ exitCode: 2 }));
  }
});

test.each([
  ["linux", {}, "--no-sandbox --use-gl=angle"],
  ["win32", {}, "--use-angle=d3d11"],
  ["darwin", {}, "--use-angle=metal"],
  ["linux", { angle: "vulkan" }, "--no-sandbox --use-angle=vulkan --enable-features=Vulkan"],
  ["darwin", { angle: "gl-egl", softGl: true }, "--use-angle=swiftshader --enable-unsafe-swiftshader"],
] as const)("on %s, %j launches with %s", (platform, choice, flags) => {
  // Only flags about the sandbox and graphics are compared, in their order.
  expect(
    launchFlags(choice, platform)
      .filter((flag) => /sandbox|angle|swift|Vulkan/.test(flag))
      .join(" "),
  ).toBe(flags);
});
