/*
 * Runs startServices on a headless host with a recorder in place of channel registration, then
 * compares the recorded names with the shared channel table. A channel in the table that nobody
 * handles fails the test and is named in the failure.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { channels, topLevel } from "../common/channels";
import type { Member } from "../common/channels/define";
import { startBareHost } from "../tests/support/host";
import { startServices } from "./services";
import { settings } from "./settings";
import { createLife } from "./shell/life";
import { createMainWindow } from "./shell/main-window";

test("every call that a page can make has somebody who answers it", async () => {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-services-"));
  const host = await startBareHost({ dataDir: userData, headless: true, browser: "" });
  const log = () => undefined;
  const life = createLife({ host, timeout: 1000, log });
  // Quitting ends in process.exit, which must not reach the test's own process.
  const exit = vi.spyOn(process, "exit").mockReturnValue(undefined as never);
  // Registered before the services start, so the host also shuts down after a failure; the folder
  // goes only once exit was called.
  onTestFinished(async () => {
    host.lifecycle.quit();
    await vi.waitFor(() => expect(exit).toHaveBeenCalled());
    rmSync(userData, { recursive: true, force: true });
  });
  const answered = new Set<string>();
  const handle: typeof host.channels.handle = (_, channel) => void answered.add(channel);
  // Only the services get the recorder; life and the window keep the plain host, so handlers
  // registered through that would not count.
  startServices({
    host: { ...host, channels: { ...host.channels, handle } },
    life,
    mainWindow: createMainWindow({ host, life, log }),
    settings: { ...settings, gatewayUrl: "http://127.0.0.1:9" },
    userData,
    appRoot: join(import.meta.dirname, "../dist"),
    log,
  });
  const members = [...Object.values(channels), topLevel].flatMap((group) => Object.values<Member>(group));
  const asked = members.filter(({ kind }) => kind !== "event").map(({ channel }) => channel);
  expect(asked.filter((channel) => !answered.has(channel))).toEqual([]);
});
