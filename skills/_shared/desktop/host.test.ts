/*
 * Drives the host with folders made by testFolder and with roots, process lists and start
 * functions passed in, so that no installed application is needed. The table takes inspectOrLaunch
 * through its verdicts as on Windows, and the macOS test covers bundles and a rejected start. The
 * next test records what would be run through a replaced runner, and the last runs built scripts
 * and reads their output and exit status.
 */
import { expect, test, vi } from "vitest";
import { runBuilt, testFolder } from "../folder.fixture";
import { createHost } from "./host";
import { pathDigest, processListing } from "./system";

const PROFILE = { vendor: "Derivative", exe: "TouchDesigner.exe", macName: "touchdesigner", files: [".toe"] };
const host = createHost(PROFILE);

// A and B are installed, C lies elsewhere, X is no installation; "?" is a process list that cannot be read.
test.each([
  ["--status", "A", "A", "inspected", ""],
  ["--status", "", "", "application_not_found", ""],
  ["--status --file P", "A", "", "invalid_arguments", ""],
  ["--launch --app A --app A", "A", "", "invalid_arguments", ""],
  ["--launch", "A", "", "launch_requested", "A"],
  ["--launch", "A B", "", "select_application", ""],
  ["--launch --app B --file P", "A B", "", "launch_requested", "B P"],
  ["--launch --file A", "A", "", "invalid_project_file", ""],
  ["--launch --app X", "A", "", "application_not_discovered", ""],
  ["--launch --file P", "A", "C", "already_running", ""],
  ["--launch", "A", "X", "running_application_unverified", ""],
  ["--launch", "A", "A A", "ambiguous_running_instances", ""],
  ["--launch --app A", "A", "C", "different_application_running", ""],
  ["--launch", "A", "?", "process_inspection_unavailable", ""],
])("%s with [%s] installed and [%s] running: %s", async (line, installed, running, code, launched) => {
  const { at, write } = testFolder();
  // P ends in upper case, so the row that launches with it also shows that the ending is compared
  // without regard to case.
  const paths: Record<string, string | null> = {
    C: write("else/TouchDesigner.exe"),
    X: write("x.bat"),
    P: write("a.TOE"),
    "?": null,
  };
  // Lies under the root in each row, and the walk must skip it: otherwise the row with nothing
  // installed would find an application, and a plain launch with only A would end in
  // select_application.
  write("root/Installer/TouchDesigner.exe");
  for (const name of installed.match(/\w/g) ?? [])
    paths[name] = write(`root/${name} 2026/bin/TouchDesigner.exe`);
  const words = (text: string) =>
    (text.match(/\S+/g) ?? []).map((word) => (word in paths ? paths[word]! : word));
  const started: unknown[] = [];
  const result = await host.inspectOrLaunch({
    args: words(line),
    platform: "win32",
    roots: [at("root")],
    // Each word is one process, so "A A" gives two equal paths and counts as two instances. "?"
    // becomes [null], which parseProcesses reports as unknown instead of empty.
    processReader: async () => host.parseProcesses("win32", JSON.stringify(words(running))),
    launchImpl: async (_, ...what) => started.push(...what.filter(Boolean)),
  });
  expect([result.code, result.hostControlVerified, started]).toEqual([code, false, words(launched)]);
  expect(result.fileNotOpened).toBe(code === "already_running" || undefined);
});

test("on macOS only whole bundles count, and only their main process; a failed start is told", async () => {
  const { root, at, write } = testFolder();
  for (const file of ["Info.plist", "MacOS/x"]) write(`2026/TouchDesigner.app/Contents/${file}`);
  write("TouchDesigner Broken.app/x");
  const app = at("2026/TouchDesigner.app");
  const listing = ["TouchDesigner", "CrashReporter"]
    .map((name) => ` ${app}/Contents/MacOS/${name}\r\n`)
    .join("");
  // CrashReporter also has TouchDesigner.app in its path, but only the last segment is compared,
  // so one bundle remains of two lines.
  expect(host.parseProcesses("darwin", listing).matching).toEqual([app]);
  const options = {
    args: ["--launch"],
    platform: "darwin",
    roots: [root],
    processReader: async () => ({ known: true, matching: [] }),
  };
  const result = await host.inspectOrLaunch({
    ...options,
    launchImpl: () => Promise.reject(new Error("no")),
  });
  expect(result).toMatchObject({ ok: false, code: "launch_failed", candidates: [app] });
});

test("a path never becomes part of a command's text, comes back as UTF-8, and names one lock however it is typed", async () => {
  const run = vi.fn(async (..._: any[]) => ({ code: 0, stdout: "" }) as any);
  // The characters $, & and ' mean something to PowerShell, so the path must travel in the
  // variable APP while the script names only $env:APP.
  const path = "C:\\软件 $&'\\blender.exe";
  await createHost({ ...PROFILE, launchVariable: "APP" }).launchApp("win32", path, undefined, run);
  await host.launchApp("darwin", "/A.app", "/a.toe", run);
  await processListing("win32", "a.exe", "comm", run);
  const [windows, mac, listing] = run.mock.calls;
  expect([windows[1].join().includes("软件"), windows[2].env.APP]).toEqual([false, path]);
  expect(mac).toEqual(["/usr/bin/open", ["-a", "/A.app", "/a.toe"], { timeoutMs: 15_000 }]);
  expect(listing[1].at(-1)).toMatch(/OutputEncoding=\[Text.Encoding]::UTF8;.*Name = 'a.exe'/);
  // Both become c:\a\b.exe, since Windows paths are normalised and lower-cased before hashing;
  // macOS paths keep their case.
  expect(pathDigest("c:/A/./b.exe", "win32")).toBe(pathDigest("C:\\a\\B.exe", "win32"));
  expect(pathDigest("/A.app", "darwin")).not.toBe(pathDigest("/a.app", "darwin"));
});

test.each([
  ["blender-workflow/scripts/blender-host.mjs", "invalid_arguments"],
  ["design-photoshop/scripts/ps-host.mjs", "invalid_arguments"],
  ["touchdesigner-workflow/scripts/td-host.mjs", "unsupported_platform"],
])("%s answers once, with status 2", async (script, code) => {
  const result = await runBuilt(script, ["--launch", "--file", "/a.toe"]);
  // Parsing the whole output as one JSON value fails if a script prints a second one.
  expect([JSON.parse(result.stdout).code, result.code]).toEqual([code, 2]);
});
