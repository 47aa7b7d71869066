/*
 * Checks both ends of a call to Windows without Windows: small scripts take the place of the
 * process that would do the work, and the program's own tray, chooser, keychain, folder and opener
 * talk to them through createCalls. The first test follows an icon from its answer to its end. The
 * second lets the process fail in three ways and expects a fallback or a readable message from
 * whoever asked.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { homedir, tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test, vi } from "vitest";
import { createOpener } from "../open";
import { openSecretBox, systemKeychain } from "../secrets";
import { systemChooser } from "../system/chooser";
import { createTray } from "../tray";
import { createUserFolder } from "../user-folder";
import { createCalls } from "./call";

const folder = mkdtempSync(join(tmpdir(), "kelvo-calls-"));
afterAll(() => rmSync(folder, { recursive: true }));
const run = () => expect.fail("another program was asked");

/** A process that stands in for the one that calls Windows. */
function calls(source: string) {
  // The .mjs ending lets the script use import, and the random name keeps one test's script from
  // replacing another's.
  const script = join(folder, `${Math.random()}.mjs`);
  writeFileSync(script, source);
  return createCalls(script);
}

test("the icon stands once it is told so, hears its menu, and goes with its program", async () => {
  const left = join(folder, "left");
  // The first message carries a task and is answered; a later one carries a menu and is answered
  // with the place of its first enabled entry. For the menu below that is 2, since entry 0 has no
  // onClick and entry 1 is a separator.
  const callWindows = calls(`
    import { writeFileSync } from "node:fs";
    process.on("message", ({ task, wanted, menu }) =>
      process.send(task ? { answer: wanted.file } : { event: menu.findIndex((item) => item?.enabled) }));
    process.on("disconnect", () => writeFileSync(${JSON.stringify(left)}, ""));
  `);
  const pressed = vi.fn();
  const tray = createTray({ icon: folder, onClick: expect.fail }, callWindows)!;
  expect(tray.stands).toBe(false);
  tray.set("提示", [{ label: "一个任务" }, null, { label: "打开", onClick: pressed }]);
  await expect.poll(() => tray.stands).toBe(true);
  await expect.poll(() => pressed.mock.calls.length).toBe(1);
  tray.destroy();
  await expect.poll(() => existsSync(left)).toBe(true);
  expect(tray.stands).toBe(false);
});

test.each([
  ["cannot begin", "throw new Error()"],
  ["crashes at its work", 'process.on("message", () => process.kill(process.pid, "SIGKILL"))'],
  ["is refused", 'process.once("message", () => process.send({ failure: "拒绝访问。" }))'],
])("when the process %s, the program goes on without a system's dialog, icon and key", async (_, source) => {
  const callWindows = calls(source);
  const words = { title: "", buttonLabel: "", folder, name: "" };
  const question = { kind: "files" as const, ...words, multiple: false, create: false, filters: [] };
  expect(await systemChooser(run, callWindows)!(question)).toBe(undefined);

  const key = join(folder, "master-key");
  // A key from an earlier run must survive the failure: if a new one were written over it, what
  // was sealed with the old one could not be opened again.
  writeFileSync(key, "sealed before");
  const lines: string[] = [];
  const keychain = systemKeychain({ service: "K", dataDir: folder, run }, callWindows);
  const box = openSecretBox(keychain, (line) => lines.push(line));
  await box.opened;
  expect(box.available()).toBe(false);
  expect(lines).toEqual([expect.stringMatching(/^系统钥匙串不可用：(系统没有回答|拒绝访问。)$/)]);
  expect(readFileSync(key, "utf8")).toBe("sealed before");

  expect(await createUserFolder(callWindows)("Desktop")).toBe(join(homedir(), "Desktop"));
  expect(await createOpener(run, callWindows).path(folder)).toMatch(/^(系统没有回答|拒绝访问。)$/);
  const tray = createTray({ icon: folder, onClick: expect.fail }, callWindows)!;
  tray.set("提示", []);
  // A second process, started after the tray's, is awaited to give the tray's own time to fail
  // before its state is read.
  await callWindows("showIcon", {}).answer.catch(() => undefined);
  expect(tray.stands).toBe(false);
});
