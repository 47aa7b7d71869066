/*
 * Starts the packing script under a Node.js that passes for Homebrew's on macOS, and expects a
 * refusal.
 */
import { spawnSync } from "node:child_process";
import { join } from "node:path";
import { expect, test } from "vitest";

test("Homebrew's Node.js is not packed: its libraries stay behind", () => {
  // Preloaded by `--import`, so the script already sees the changed process. Only a longer name is
  // true, which tests the match by prefix.
  const homebrew = `
    Object.defineProperty(process, "platform", { value: "darwin" });
    Object.defineProperty(process, "config", { value: { variables: { node_shared: false, node_shared_libuv: true } } });`;
  const script = join(import.meta.dirname, "package.mjs");
  const options = ["--import", `data:text/javascript,${encodeURIComponent(homebrew)}`];
  const { status, stderr } = spawnSync(process.execPath, [...options, script], { encoding: "utf8" });
  expect(stderr).toContain("Homebrew");
  expect(status).toBe(1);
});
