/*
 * Starts a host on Linux with a browser path that cannot work and follows one window into the
 * system's own browser. A script named xdg-open, first in PATH, notes the address it is given, and
 * WebSocket clients then play the tabs. The steps build on each other: the number of noted
 * addresses shows whether a press opened a tab or reached the one already there.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { request } from "node:http";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { startHost } from ".";

test.runIf(process.platform === "linux").each([
  ["is found", "/nowhere/chromium"],
  ["starts", "/bin/false"],
])("where no browser %s, a window goes on as one tab of the system's own", async (_, browser) => {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  const notes = join(folder, "notes");
  writeFileSync(notes, "");
  // The shell's own line in /proc has its process number first and its group fifth, so a note
  // reads "address process group".
  const opener = `#!/bin/sh\nread -r pid name state parent group rest < /proc/$$/stat\necho $1 $pid $group >> ${notes}\n`;
  writeFileSync(join(folder, "xdg-open"), opener, { mode: 0o755 });
  vi.stubEnv("PATH", `${folder}:${process.env.PATH}`);
  const log = vi.spyOn(console, "log").mockReturnValue();
  const host = await startHost({
    name: "Test",
    id: "test.kelvo",
    command: [],
    domain: "kelvo.localhost",
    dataDir: folder,
    wireDir: "",
    browser,
    browserSetting: "",
    headless: false,
    announce: () => undefined,
  });
  // A note ends with a line break, so the last piece of the split is empty and is dropped; an
  // empty file gives no notes.
  const opened = () => readFileSync(notes, "utf8").split("\n").slice(0, -1);

  const closed = vi.fn();
  const window = host.windows.open({ origin: "main", title: "", width: 1, height: 1 }, { closed });
  void host.dialogs.message({ message: "先看这里" });
  await expect.poll(opened).toHaveLength(1);
  const [address, id, group] = opened()[0].split(" ");
  // A terminal's Ctrl+C would end the whole group, and with it the user's other tabs.
  expect(group).toBe(id);
  const { host: name, pathname, search } = new URL(address);
  const answer = () =>
    new Promise<number | undefined>((resolve) => {
      const where = { host: "127.0.0.1", port: host.server.port, path: pathname + search };
      request({ ...where, headers: { host: name } }, (reply) => resolve(reply.resume().statusCode)).end();
    });
  host.server.handleOrigin("main", () => new Response());
  // The address serves once: the first request gets the page, the same one again is refused.
  expect([await answer(), await answer()]).toEqual([200, 403]);

  const { name: key, value } = host.server.cookie();
  const told: string[] = [];
  const connect = async (query = "") => {
    const headers = { host: name, cookie: `${key}=${value}` };
    const socket = `ws://127.0.0.1:${host.server.port}/__host/socket${query}`;
    const page = new WebSocket(socket, { origin: `http://${name}`, headers });
    page.on("message", (data) => told.push(String(data)));
    await new Promise((resolve) => page.on("open", resolve));
    return page;
  };
  // Pressed while the tab is still on its way, which must not open another; the count of one
  // further down checks this.
  window.show();
  const page = await connect();
  await expect.poll(window.pages).toHaveLength(1);
  expect(host.windows.of(window.pages()[0])).toBe(window);
  // What was asked in the window that never came stands in the tab.
  await expect.poll(() => told.join()).toContain("先看这里");
  window.show();
  await expect.poll(() => told.at(-1)).toContain('"calls":true');
  page.close();
  await expect.poll(window.pages).toHaveLength(0);
  expect(opened()).toHaveLength(1);
  // What a browser that crashed had shown is no tab.
  const lost = await connect("?window=window-1");
  await expect.poll(host.channels.pages).toHaveLength(1);
  window.show();
  // The first page's arrival ended the opener's ten-second wait, so this press can open a second
  // tab at once.
  await expect.poll(opened).toHaveLength(2);
  lost.terminate();
  expect(closed).not.toHaveBeenCalled();
  await host.windows.destroyAll();
  await host.server.close();
  log.mockRestore();
  vi.unstubAllEnvs();
});
