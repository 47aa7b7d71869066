import { createHash } from "node:crypto";
import { mkdirSync, rmdirSync, rmSync, statSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

// Longer paths cannot name a socket.
const LONGEST = 100;
const TRIES = 50;
const WAIT = 100;
const STALE = 5000;

function addressOf(dataDir: string): string {
  const id = createHash("sha256").update(dataDir).digest("hex").slice(0, 20);
  if (process.platform === "win32") return `\\\\.\\pipe\\host-${id}`;
  const own = join(dataDir, "instance.sock");
  return Buffer.byteLength(own) <= LONGEST ? own : join(tmpdir(), `host-${id}.sock`);
}

/**
 * Makes the program a single instance for its user-data folder. Answers false when another one runs; that one
 * hears of it through `onSecond`.
 */
export async function takeInstanceLock(dataDir: string, onSecond: () => void): Promise<boolean> {
  const path = addressOf(dataDir);
  const server = createServer((socket) => {
    socket.on("error", () => undefined);
    socket.end("running");
    onSecond();
  });
  server.unref();
  const take = () =>
    new Promise<boolean>((resolve, reject) => {
      const failed = (error: NodeJS.ErrnoException) =>
        error.code === "EADDRINUSE" ? resolve(false) : reject(error);
      server.once("error", failed);
      server.listen(path, () => {
        server.off("error", failed);
        resolve(true);
      });
    });
  const alive = () =>
    new Promise<boolean>((resolve) => {
      const socket = connect(path);
      socket.on("error", () => resolve(false));
      socket.on("data", () => resolve(true));
    });

  // A killed program leaves its socket behind. Only one start at a time may clear it away, or two that come
  // together would each remove the other's.
  const clearing = `${path}.clearing`;
  const begin = () => {
    try {
      mkdirSync(clearing);
      return true;
    } catch {
      const since = statSync(clearing, { throwIfNoEntry: false })?.mtimeMs ?? Date.now();
      if (Date.now() - since > STALE) rmdirSync(clearing);
      return false;
    }
  };
  for (let attempt = 0; attempt < TRIES; attempt += 1) {
    if (await take()) return true;
    if (await alive()) return false;
    if (!begin()) {
      await new Promise((resolve) => setTimeout(resolve, WAIT));
      continue;
    }
    try {
      if (await alive()) return false;
      rmSync(path, { force: true });
      if (await take()) return true;
    } finally {
      rmdirSync(clearing);
    }
  }
  return false;
}
