/*
 * Checks on Linux that closing a notice reaches the process that shows it. A shell script takes
 * the place of notify-send and keeps a marker file for as long as the notice stands, so the test
 * can watch the file.
 */
import { existsSync, mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { delimiter, join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { createNotifications } from "../../host/notifications";
import { run } from "../../host/system/run";
import { createDesk } from "./desk";

test.runIf(process.platform === "linux")(
  "a notice that is closed is withdrawn from the desktop",
  async () => {
    const dir = mkdtempSync(join(tmpdir(), "kelvo-notice-"));
    const standing = join(dir, "standing");
    // The trap is set before the marker appears, so an interrupt after that surely removes it. The
    // loop ends with the folder, so no process outlives the test.
    const script = `#!/bin/sh\ntrap 'rm "${standing}"; exit' INT\ntouch "${standing}"\nwhile [ -d "${dir}" ]; do sleep 0.05; done\n`;
    writeFileSync(join(dir, "notify-send"), script, { mode: 0o755 });
    // Put first on the path, so that the script is found before an installed notify-send.
    vi.stubEnv("PATH", dir + delimiter + process.env.PATH);
    onTestFinished(() => {
      vi.unstubAllEnvs();
      rmSync(dir, { recursive: true });
    });
    const { desk } = createDesk({
      host: { notifications: createNotifications({ run, name: "Kelvo", screen: true }) },
      mainWindow: { get: () => undefined, show: vi.fn() },
      appRoot: dir,
      log: expect.fail,
    });
    const notice = desk.notify({ title: "等待确认", body: "生成图片" });
    await expect.poll(() => existsSync(standing)).toBe(true);
    notice?.close?.();
    await expect.poll(() => existsSync(standing)).toBe(false);
  },
);
