/*
 * Checks the option reader, the process runner and the search for programs. The runner is tried on
 * real Node.js child processes, while the search gets invented machines, so its results do not
 * depend on what is installed here.
 */
import { expect, test } from "vitest";
import { readOptions } from "./options";
import { runProcess } from "./process";
import { findBrowser, findFfmpeg, type Machine } from "./programs";

test("options: both spellings, switches, and a number that is none", () => {
  // "b" stays a word because `quick` is declared a switch. "-1" counts as a value, since only a
  // leading "--" marks an option, and for the same reason `--out` gets none from `--zoom`.
  const options = readOptions(
    ["a", "--fps=3", "--quick", "b", "--at", "-1", "--out", "--zoom", "x"],
    ["quick"],
  );
  expect(options.words).toEqual(["a", "b"]);
  expect([options.number("fps", 9), options.number("at", 9), options.number("absent", 9)]).toEqual([
    3, -1, 9,
  ]);
  expect([options.has("out"), options.text("out")]).toEqual([true, undefined]);
  // `out` has no value and `zoom` has "x": both were given, so neither may fall back to 1.
  for (const name of ["out", "zoom"]) expect(() => options.number(name, 1)).toThrow(`--${name}`);
});

/**
 * The inner process inherits the output pipes and keeps writing 500 characters at a time. Killing
 * its parent alone would leave the pipes open, and the run would settle late. With a limit of 900,
 * the chunk that passes it is cut, so exactly 900 characters remain.
 */
const HOLDER = `require("child_process").spawn(process.execPath, ["-e", "process.stdout.on('error', process.exit); setInterval(() => process.stdout.write('x'.repeat(500)), 5)"], { stdio: "inherit" })`;

test.each([
  [
    "an exit code",
    "console.log('好'); process.exitCode = 3",
    {},
    { code: 3, stdout: "好\n", timedOut: false },
  ],
  ["a signal", "process.kill(process.pid)", {}, { code: null, signal: "SIGTERM", timedOut: false }],
  ["a time-out", "setInterval(() => {}, 99)", { timeoutMs: 50 }, { code: null, timedOut: true }],
  ["a child that keeps the pipes", HOLDER, { maxBytes: 900 }, { overflowed: true, stdout: "x".repeat(900) }],
  ["no start", "", { cwd: "/nowhere" }, { code: null, error: { code: "ENOENT" } }],
])("a process's end is told: %s", async (_, script, options, result) => {
  // Only the listed fields are compared.
  expect(await runProcess(process.execPath, ["-e", script], options)).toMatchObject(result);
});

/**
 * A computer on which just the named `files` exist.
 */
const machine = (platform: NodeJS.Platform, env: object, ...files: string[]): Machine => ({
  platform,
  env: { ...env },
  home: "/Users/a",
  isFile: (path) => files.includes(path),
});
const EDGE = "C:\\P\\Microsoft\\Edge\\Application\\msedge.exe";
const CHROMIUM = "/Users/a/Applications/Chromium.app/Contents/MacOS/Chromium";

// Covers fallback and precedence: "/gone" is named but absent, so the search path decides, whereas
// an existing "/own" wins over a browser on that path.
test.each([
  [machine("win32", { "PROGRAMFILES(X86)": "C:\\P" }, EDGE), EDGE],
  [machine("darwin", {}, CHROMIUM), CHROMIUM],
  [machine("linux", { PATH: "/a:/b", CHROME_PATH: "/gone" }, "/b/chromium"), "/b/chromium"],
  [machine("linux", { PATH: "/b", KELVO_BROWSER: "/own" }, "/b/chromium", "/own"), "/own"],
  [machine("linux", { PATH: "/b" }), undefined],
])("the browser is found, case %#", (computer, found) => {
  expect(findBrowser([], computer)).toBe(found);
});

test("ffprobe lies beside a named ffmpeg, and is never that program itself", () => {
  // In "/ffmpeg/ffmpeg" only the last part is replaced, so the folder keeps its name. "/own/coder"
  // has nothing to replace and is skipped, although it exists; the search path then supplies
  // "/b/ffprobe".
  const files = ["/ffmpeg/ffprobe", "/own/coder", "/b/ffprobe"];
  const probe = (FFMPEG_PATH: string) =>
    findFfmpeg("ffprobe", machine("linux", { PATH: "/b", FFMPEG_PATH }, ...files));
  expect([probe("/ffmpeg/ffmpeg"), probe("/own/coder")]).toEqual(["/ffmpeg/ffprobe", "/b/ffprobe"]);
});
