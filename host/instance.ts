import { createHash } from "node:crypto";
import { realpathSync, rmSync, statSync, writeFileSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { tryListen } from "./listen";

// Longer paths cannot name a socket.
const LONGEST = 100;
// As long as a program may take to end.
const TRIES = 200;
const WAIT = 100;
const STALE = 5000;
const SILENT = 15_000;

function addressOf(dataDir: string): string {
  // One folder has many names: through links, or in other letter case.
  const folder = realpathSync.native(dataDir);
  const id = createHash("sha256").update(folder).digest("hex").slice(0, 20);
  if (process.platform === "win32") return `\\\\.\\pipe\\host-${id}`;
  const own = join(folder, "instance.sock");
  return Buffer.byteLength(own) <= LONGEST ? own : join(tmpdir(), `host-${id}.sock`);
}

/**
 * Makes the program a single instance for its user-data folder. Answers false when another one runs; that one
 * hears of it through `onSecond`, and says whether it goes on. One that is about to end is waited for; one that
 * says nothing at all is a failure with the code ETIMEDOUT.
 */
export async function takeInstanceLock(dataDir: string, onSecond: () => boolean): Promise<boolean> {
  const path = addressOf(dataDir);
  const server = createServer((socket) => {
    socket.on("error", () => undefined);
    socket.end(onSecond() ? "running" : "ending");
  });
  server.unref();
  async function take(): Promise<boolean> {
    const problem = await tryListen(server, { path });
    if (problem && problem !== "EADDRINUSE")
      throw Object.assign(new Error(`${problem}: ${path}`), { code: problem });
    return !problem;
  }
  /** What the other instance says of itself; empty when there is none. */
  const other = () =>
    new Promise<string>((resolve, reject) => {
      const socket = connect(path);
      socket.setTimeout(SILENT, () => {
        reject(Object.assign(new Error("The running instance does not answer"), { code: "ETIMEDOUT" }));
        socket.destroy();
      });
      socket.on("data", (said) => resolve(String(said)));
      socket.on("error", () => resolve(""));
      // It ended before it could say anything.
      socket.on("close", () => resolve(""));
    });

  // A killed program leaves its socket behind. Only one start at a time may clear it away, or two that come
  // together would each remove the other's. Their lock is an empty file: that fits on a full disk.
  const clearing = `${path}.clearing`;
  const unlock = () => rmSync(clearing, { recursive: true, force: true });
  const begin = () => {
    // A pipe ends with its program, and no file can stand beside it.
    if (process.platform === "win32") return false;
    try {
      writeFileSync(clearing, "", { flag: "wx" });
      return true;
    } catch (error) {
      if ((error as NodeJS.ErrnoException).code !== "EEXIST") throw error;
      const since = statSync(clearing, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
      if (Date.now() - since > STALE) unlock();
      return false;
    }
  };
  for (let attempt = 0; attempt < TRIES; attempt += 1) {
    if (await take()) return true;
    const found = await other();
    if (found === "running") return false;
    if (found || !begin()) {
      await new Promise((resolve) => setTimeout(resolve, WAIT));
      continue;
    }
    try {
      if (await other()) continue;
      rmSync(path, { force: true });
      if (await take()) return true;
    } finally {
      unlock();
    }
  }
  return false;
}
