/*
 * Gives tests a throwaway folder, a loopback HTTP server and a way to run built scripts under the
 * current Node.js. Folder and server register their own removal through `onTestFinished`, so both
 * must be requested while a test is running.
 */
import { mkdirSync, mkdtempSync, realpathSync, rmSync, writeFileSync } from "node:fs";
import { createServer, type RequestListener } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { dirname, join } from "node:path";
import { onTestFinished } from "vitest";
import { type RunOptions, runProcess } from "./process";

/** A folder for one test, with a name that breaks careless quoting. */
export function testFolder() {
  // Resolved because the temporary folder may itself be a link, and a program that reports real
  // paths would then not match `root`.
  const root = realpathSync(mkdtempSync(join(tmpdir(), "kelvo 技能 $&'")));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const at = (name: string) => join(root, name);
  function write(name: string, content: string | Buffer | object = ""): string {
    mkdirSync(dirname(at(name)), { recursive: true });
    const isRaw = typeof content === "string" || Buffer.isBuffer(content);
    writeFileSync(at(name), isRaw ? content : JSON.stringify(content), { mode: 0o755 });
    return at(name);
  }
  return { root, at, write };
}

export const builtFile = (path: string) => join(import.meta.dirname, "../../dist/skills", path);

/**
 * A given `env` is laid over the current one; passed alone it would replace everything, `PATH`
 * included.
 */
export const runBuilt = (script: string, args: string[], { env, ...options }: RunOptions = {}) =>
  runProcess(process.execPath, [builtFile(script), ...args], { ...options, env: { ...process.env, ...env } });

/** A loopback server for one test; answers its address. */
export async function testServer(answer: RequestListener): Promise<string> {
  const server = createServer(answer);
  // `close` only stops new connections; open ones are cut as well, or they could keep the server
  // alive.
  onTestFinished(() => void server.close().closeAllConnections());
  // Port 0 lets the system choose, so the port can be read only after listening has begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  return `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
}
