/*
 * Tries the lock against real processes and sockets. A child process listens where the lock would,
 * then is killed or ends by itself, and `takeInstanceLock` has to cope with what it meets. A disk
 * that refuses is played by replacing functions of `node:fs`.
 */
import { spawn } from "node:child_process";
import fs, { mkdirSync, mkdtempSync, symlinkSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { takeInstanceLock } from "./instance";

/** A folder with the socket of a killed program. */
async function leftBehind() {
  const dataDir = mkdtempSync(join(tmpdir(), "kelvo-"));
  const script = `require("net").createServer().listen(process.argv[1], () => console.log("up"))`;
  // The lock picks this same path as long as it fits in 100 bytes; otherwise the two would never
  // meet.
  const killed = spawn(process.execPath, ["-e", script, join(dataDir, "instance.sock")]);
  // The child prints once it listens. Killed earlier, it would leave no socket.
  await new Promise((resolve) => killed.stdout.once("data", resolve));
  killed.kill("SIGKILL");
  await new Promise((resolve) => killed.once("exit", resolve));
  return dataDir;
}

/** From now on the disk answers these calls so. */
function refuse(code: string, ...names: ("mkdirSync" | "writeFileSync")[]) {
  for (const name of names) {
    vi.spyOn(fs, name).mockImplementation(() => {
      throw Object.assign(new Error(code), { code });
    });
  }
  // Named imports of a built-in module keep the old functions until this call, so the lock would
  // not notice the spies. Restoring needs it again for the same reason.
  syncBuiltinESMExports();
  onTestFinished(() => {
    vi.restoreAllMocks();
    syncBuiltinESMExports();
  });
}

test.skipIf(process.platform === "win32")(
  "after a kill exactly one of several starts that come together wins",
  async () => {
    const dataDir = await leftBehind();
    let called = 0;
    // The count is above 0 after adding, so the answer is true: "running".
    const starts = Array.from({ length: 6 }, () => takeInstanceLock(dataDir, () => (called += 1) > 0));
    const won = (await Promise.all(starts)).filter(Boolean);
    expect(won).toHaveLength(1);
    // Each of the five losers gives up on hearing "running", which takes a call. Some may ask
    // twice, hence no exact number.
    expect(called).toBeGreaterThanOrEqual(5);
  },
);

test.skipIf(process.platform === "win32")(
  "after a kill the program starts on a full disk, and a folder that may not be written is told at once",
  async () => {
    const dataDir = await leftBehind();
    // A folder takes a block of its own, an empty file none.
    refuse("ENOSPC", "mkdirSync");
    expect(await takeInstanceLock(dataDir, () => true)).toBe(true);

    const locked = await leftBehind();
    // The code is not EEXIST, so the lock throws instead of trying again.
    refuse("EROFS", "mkdirSync", "writeFileSync");
    await expect(takeInstanceLock(locked, () => true)).rejects.toMatchObject({ code: "EROFS" });
  },
);

test.skipIf(process.platform === "win32")(
  "a start that meets an ending program takes its place",
  async () => {
    const dataDir = mkdtempSync(join(tmpdir(), "kelvo-"));
    const script = `require("net").createServer((socket) => {
    socket.end("ending");
    setTimeout(process.exit, 300);
  }).listen(process.argv[1], () => console.log("up"))`;
    const old = spawn(process.execPath, ["-e", script, join(dataDir, "instance.sock")]);
    await new Promise((resolve) => old.stdout.once("data", resolve));
    const ended = new Promise((resolve) => old.once("exit", resolve));
    const asked = Date.now();
    // Each "ending" costs a wait of 100 ms, until the old process goes about 300 ms after the
    // first question.
    expect(await takeInstanceLock(dataDir, () => true)).toBe(true);
    // It was waited for, and not pushed aside.
    expect(Date.now() - asked).toBeGreaterThan(250);
    // A killed process would give null here.
    expect(await ended).toBe(0);
  },
);

test.skipIf(process.platform === "win32")("one folder under two names has one instance", async () => {
  const home = mkdtempSync(join(tmpdir(), "kelvo-"));
  // Makes the socket's path too long, so it moves to the temporary folder under a hash of the real
  // path. Unresolved, the short link would lead to another address.
  const long = join(home, "a".repeat(100));
  mkdirSync(long);
  symlinkSync(long, join(home, "link"));
  expect(await takeInstanceLock(long, () => true)).toBe(true);
  expect(await takeInstanceLock(join(home, "link"), () => true)).toBe(false);
});
