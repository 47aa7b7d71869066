/*
 * Drives startPractice against a tiny gateway script that is written to a temporary folder and
 * forked as a real child process. The script answers with its own process id, so a test can tell
 * one process from its successor. Requests that fail come back as "refused" instead of throwing.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, expect, test, vi } from "vitest";
import { startPractice } from "./practice";

const folders: string[] = [];
afterEach(() => {
  for (const folder of folders.splice(0)) rmSync(folder, { recursive: true, force: true });
});

/** A gateway that answers with its process, unless its body says otherwise. */
async function practice(body = "response.end(String(process.pid))") {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-practice-"));
  folders.push(dir);
  const script = join(dir, "gateway.cjs");
  writeFileSync(
    script,
    `process.on("disconnect", () => process.exit());
     const server = require("node:http").createServer((_, response) => { response.shouldKeepAlive = false; ${body}; });
     process.on("message", (id, socket) => {
       server.emit("connection", socket);
       socket.resume();
       process.send(id);
     });`,
  );
  const log = vi.fn();
  const address = await startPractice({ script, dir, log });
  const ask = (path = "/") =>
    fetch(new URL(path, address)).then(
      (answer) => answer.text(),
      () => "refused",
    );
  return { ask, log };
}

test("the gateway starts with its first caller, for all of them, and again after it failed", async () => {
  const { ask } = await practice();
  const [first, second] = await Promise.all([ask(), ask()]);
  expect(first).toMatch(/^\d+$/);
  expect(second).toBe(first);
  process.kill(Number(first), "SIGKILL");
  // The negative lookahead accepts every process id but the first. Polling covers the time until
  // the killed child is noticed, when a request may still be refused.
  await expect.poll(ask).toMatch(new RegExp(`^(?!${first}$)\\d+$`));
});

test("callers of a gateway that cannot start hear so, and it is given up", async () => {
  const { ask, log } = await practice("process.exit(1)");
  // Each round costs at least one start, and the fifth exit closes the port. The sixth round
  // therefore meets a closed port and must be refused too.
  for (let tries = 0; tries < 6; tries += 1) {
    expect(await Promise.all([ask(), ask(), ask()])).toEqual(["refused", "refused", "refused"]);
  }
  expect(log).toHaveBeenLastCalledWith("[kelvo] 练习网关反复退出，不再重启；请重新启动程序");
});
