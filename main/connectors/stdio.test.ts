/*
 * Starts a server installed as a `.cmd` file through the stdio transport, lists its tools and
 * stops it, then expects a missing command to fail with its usual message. On other systems the
 * platform is replaced for the import.
 */
import { mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import { expect, test, vi } from "vitest";

test("on Windows what npm has installed starts, and what is not there is told as before", async () => {
  const bin = mkdtempSync(join(tmpdir(), "kelvo-npm-"));
  const server = resolve(import.meta.dirname, "../../tests/support/outside-server.mjs");
  writeFileSync(join(bin, "notes-mcp.cmd"), `@"${process.execPath}" "${server}" %*\r\n`);
  const own = Object.getOwnPropertyDescriptor(process, "platform")!;
  if (process.platform !== "win32") {
    // A script of the shell stands in for the interpreter of batch files.
    const script = `#!/bin/sh\ncase "$6" in *notes-mcp.cmd*) exec "${process.execPath}" "${server}" ;; esac\nexit 1\n`;
    writeFileSync(join(bin, "cmd"), script, { mode: 0o755 });
    vi.stubEnv("comspec", join(bin, "cmd"));
    Object.defineProperty(process, "platform", { ...own, value: "win32" });
  }
  // Imported this late because cross-spawn reads the platform while it loads and must find win32.
  // What is read later, such as `detached` in start(), sees the real one again.
  const { createStdioTransport } = await import("./stdio");
  Object.defineProperty(process, "platform", own);

  const open = async (command: string) => {
    const env = { PATH: `${bin};${process.env.PATH}`, PATHEXT: ".exe;.cmd" };
    const transport = createStdioTransport({ command, env, onClose: () => {}, log: () => {} });
    await transport.start();
    return transport;
  };
  const notes = await open("notes-mcp");
  expect(await notes.rpc.request("tools/list")).toMatchObject({ tools: [{ name: "Write-Note" }, {}, {}] });
  await notes.stop();

  await expect(open("missing-mcp")).rejects.toThrow("无法启动 missing-mcp");
});
