/*
 * Runs real programs through the command runner inside a fresh temporary folder and checks the
 * answer each one gets. Most tests write a small Node script into that folder and run it by name;
 * others use fake executables or look only at whether an order was denied. The tests share the
 * folder and the files left in it, so a process id file is overwritten by each case that needs it.
 * Cases that need a Python build a runner of their own.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, realpathSync, symlinkSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createCommandRunner } from "./command-runner";

/**
 * With null for Python and no folders to add, a command keeps its own name and gets no notice
 * before its output.
 */
const runtimes = {
  ensureForCommand: async () => null,
  pathPrefixEntries: () => [],
  ffmpegDirEntries: () => [],
};
const { runCommand } = createCommandRunner({ runtimes });

/**
 * The real path matters: the runner expects one, and a script prints its resolved folder, which is
 * compared with this.
 */
const root = realpathSync(mkdtempSync(join(tmpdir(), "kelvo-run-")));
const script = (text: string) => {
  const name = `${Math.random().toString(36).slice(2)}.mjs`;
  writeFileSync(join(root, name), text);
  return name;
};
/**
 * What a test passes stands last, so it can replace any of the defaults.
 */
const run = (text: string, more: Parameters<typeof runCommand>[0] = {}) =>
  runCommand({ command: "node", args: [script(text)], cwd: root, root, ...more });

/** One that nobody has fetched yet is dead all the same. */
const isAlive = (pid: number) =>
  /^[^Z\s]/.test(spawnSync("ps", ["-o", "stat=", "-p", String(pid)], { encoding: "utf8" }).stdout.trim());

test("a command answers how it ended, and its output without credentials", async () => {
  const ended = await run(`
    console.log("雨 sk-abcdefghijklmnop1234 Bearer abcdefghijklmnopqrstuvwxyz");
    console.error('{"api_key": "0123456789", "password":"short"} ' + process.cwd());
    process.exit(3)`);
  // The folder at the end of stderr proves where the script ran. A short password is expected to
  // stay, while the ten-character key goes.
  expect(ended).toMatchObject({
    ok: false,
    exitCode: 3,
    reason: "命令退出码 3",
    stdout: "雨 [REDACTED] Bearer [REDACTED]\n",
    stderr: `{"api_key=[REDACTED]", "password":"short"} ${root}\n`,
  });
});

test.each([
  ["python", "a.py"],
  ["pip", "-m pip a.py"],
  ["python3", "a.py"],
])("%s runs where the system has python3 alone", async (command, said) => {
  // This folder becomes the whole PATH, since a given variable replaces the one the runner
  // composes. Only `python3` can be found there.
  const bin = mkdtempSync(join(tmpdir(), "kelvo-bin-"));
  // The fake prints its arguments, so `pip a.py` shows up as `-m pip a.py`.
  writeFileSync(join(bin, "python3"), '#!/bin/sh\necho "$@"\n', { mode: 0o755 });
  const python = { pythonPath: "python3", source: "path", version: "3.11.7" } as const;
  const { runCommand } = createCommandRunner({
    runtimes: { ...runtimes, ensureForCommand: async () => python },
  });
  const ended = await runCommand({ command, args: ["a.py"], cwd: root, root, env: { PATH: bin } });
  expect([ended.reason, ended.stdout]).toEqual(["", `[runtime] python 3.11.7（path）\n${said}\n`]);
});

// Its interpreter is a script of the shell.
test.skipIf(process.platform === "win32")(
  "on Windows python3 is the Python that was found, not the one that opens the shop",
  async () => {
    const bin = mkdtempSync(join(tmpdir(), "kelvo-bin-"));
    const comspec = join(bin, "cmd");
    // `python3` is put there on purpose: were the PATH searched as on other systems, the name
    // would stay and the last check would fail.
    for (const name of ["cmd", "python3"])
      writeFileSync(join(bin, name), '#!/bin/sh\necho "$4"\n', { mode: 0o755 });
    const python = { pythonPath: "/own/python.exe", source: "kelvodesign", version: "3.12.7" } as const;
    const { runCommand } = createCommandRunner({
      runtimes: { ...runtimes, ensureForCommand: async () => python },
    });
    const own = Object.getOwnPropertyDescriptor(process, "platform")!;
    Object.defineProperty(process, "platform", { ...own, value: "win32" });
    // Restored even when the check fails, else later tests would run as if on Windows.
    onTestFinished(() => void Object.defineProperty(process, "platform", own));
    const order = { command: "python3", args: ["a.py"], cwd: root, root, env: { PATH: bin, comspec } };
    expect((await runCommand(order)).stdout).toMatch(/&python "a.py"\n$/);
  },
);

test("a flood is cut at the limit, and the command still ends as it would", async () => {
  // The script exits only once its whole output is written. A runner that stopped reading at the
  // limit would leave it stuck on a full pipe until the timeout.
  const flood = `process.stdout.write("x".repeat(200_000), () => process.exit(0))`;
  const ended = await run(flood, { maxOutputBytes: 10 });
  expect(ended).toMatchObject({ ok: true, truncated: true });
  expect(ended.stdout).toBe(`${"x".repeat(10)}\n…（输出已截断，超过 10 字节）`);
  // Exactly ten bytes at a limit of ten are not a cut.
  expect(await run(`process.stdout.write("x".repeat(10))`, { maxOutputBytes: 10 })).toMatchObject({
    stdout: "x".repeat(10),
    truncated: false,
  });
});

/** Starts a child that would outlive it, and tells that one's id. */
const parent = (after: string) => `
  import { spawn } from "node:child_process";
  import { writeFileSync } from "node:fs";
  const child = spawn(process.execPath, ["-e", "setInterval(() => {}, 1000)"], { stdio: "inherit" });
  writeFileSync("child.pid", String(child.pid));
  ${after}`;
const childPid = () => Number(readFileSync(join(root, "child.pid"), "utf8"));

// The child inherits the output pipes. In the last case they stay open after the parent's exit, so
// the answer comes only once the runner has killed the leftovers after half a second.
test.each([
  ["its time is over", "", { timeoutMs: 2000 }, { signal: "SIGKILL", reason: "执行超时（2000ms）" }],
  ["it is cancelled", "", { stopAfter: 2000 }, { signal: "SIGABRT", reason: "已取消" }],
  ["it ends and leaves a child", "child.unref(); process.exit(0);", {}, { ok: true, exitCode: 0 }],
])("when %s, all that it started ends too", async (_, after, { stopAfter, ...more }: any, expected) => {
  const signal = stopAfter ? AbortSignal.timeout(stopAfter) : undefined;
  expect(await run(parent(after), { ...more, signal })).toMatchObject(expected);
  const pid = childPid();
  // The runner answers without waiting for the killed processes to vanish, hence the repeated
  // look.
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false));
});

test("commands stay in the folder, however they are told to leave it", async () => {
  const outside = realpathSync(mkdtempSync(join(tmpdir(), "kelvo-out-")));
  symlinkSync(outside, join(root, "way-out"));
  mkdirSync(join(root, "web"));
  writeFileSync(join(root, ".env"), "KEY=1");
  const denied = async (command: string, args: string[], cwd = root) =>
    (await runCommand({ command, args, cwd, root })).denied;
  // `-2` shares its beginning with the root but is another folder. `way-out/../x` looks like a
  // file of the root as text, yet through the link it lies beside the outside folder. `--pref` is
  // a shortened `--prefix`.
  const cases: [string, string[], string?][] = [
    ["ls", [], outside],
    ["ls", [], `${root}-2`],
    ["ls", [], join(root, "way-out")],
    ["ls", [], join(root, "missing")],
    ["git", ["-C", "../", "status"]],
    ["git", [`--git-dir=${outside}`, "status"]],
    ["npm", ["--pref", outside, "test"]],
    ["make", [`-C${outside}`]],
    ["cat", ["/etc/passwd"]],
    ["cat", ["way-out/x"]],
    ["cat", ["way-out/../x"]],
    ["git", ["-C", "way-out/..", "status"]],
    ["cat", [".env"]],
  ];
  // The arguments stand on both sides so that a failure shows which case it was.
  for (const [command, args, cwd] of cases)
    expect([args, await denied(command, args, cwd)]).toEqual([args, true]);
  // Only the refusal counts here: git may still fail, as `web` is no repository.
  expect(await denied("ls", ["-a", "web"])).toBe(false);
  expect(await denied("git", ["-C", "web", "status"])).toBe(false);
});

test("the program's own keys stay with it", async () => {
  vi.stubEnv("KELVO_MIRABO_KEYS", "own");
  // Null means leave it out; it must not arrive as the text "null".
  const env = { ADDED: "yes", LEFT_OUT: null };
  const { stdout } = await run(
    "const { KELVO_MIRABO_KEYS, ADDED, LEFT_OUT, LANG } = process.env; console.log([KELVO_MIRABO_KEYS, ADDED, LEFT_OUT, LANG])",
    { env },
  );
  expect(stdout).toBe("[ undefined, 'yes', undefined, 'C.UTF-8' ]\n");
  vi.unstubAllEnvs();
});
