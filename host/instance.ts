import { createHash } from "node:crypto";
import { rmSync } from "node:fs";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";

/**
 * Makes the program a single instance for its user-data folder. Answers false when another one runs; that one
 * hears of it through `onSecond`.
 */
export async function takeInstanceLock(dataDir: string, onSecond: () => void): Promise<boolean> {
  const id = createHash("sha256").update(dataDir).digest("hex").slice(0, 20);
  const path = process.platform === "win32" ? `\\\\.\\pipe\\host-${id}` : join(tmpdir(), `host-${id}.sock`);
  const server = createServer((socket) => {
    socket.on("error", () => undefined);
    socket.end("running");
    onSecond();
  });
  server.unref();
  const take = () =>
    new Promise<boolean>((resolve) => {
      server.once("error", () => resolve(false));
      server.listen(path, () => resolve(true));
    });
  const alive = () =>
    new Promise<boolean>((resolve) => {
      const socket = connect(path);
      socket.on("error", () => resolve(false));
      socket.on("data", () => resolve(true));
    });

  if (await take()) return true;
  if (await alive()) return false;
  // A killed program leaves its socket file behind.
  rmSync(path, { force: true });
  server.removeAllListeners("error");
  return take();
}
