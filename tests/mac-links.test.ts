import { spawn } from "node:child_process";
import { mkdirSync, mkdtempSync, readFileSync, rmSync, symlinkSync, writeFileSync } from "node:fs";
import { hostname, tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Target } from "puppeteer-core";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import type { Host } from "../host";
import { findBrowser } from "../host/browser/find";
import { removeFolder } from "./support/folders";
import { startBareHost } from "./support/host";
import { PATIENCE } from "./support/limits";
import { openBrowser, openScreen } from "./support/screen";

/**
 * A Mac's browser as far as Linux' Chromium can stand for it: it stays when its last window has gone, and a second
 * start with its profile opens what macOS would hand to it.
 */
const opened: string[][] = [];
let opens = true;
vi.mock("../host/system/run", async (importOriginal) => ({
  ...(await importOriginal<object>()),
  async run(program: string, args: string[]) {
    const isOpen = program === "/usr/bin/open";
    if (isOpen) opened.push(args);
    return { code: isOpen && opens ? 0 : 1, stdout: Buffer.alloc(0), stderr: "" };
  },
}));

const screen = await openScreen();
const chromium = findBrowser(process.env.KELVO_BROWSER) ?? "";
const LINUX = ["--no-sandbox", "--password-store=basic"];
const until = (condition: () => unknown) => expect.poll(async () => Boolean(await condition())).toBe(true);

let folder: string;
let app: string;
let profile: string;
let host: Host;
let looking: Browser;
let connect: () => Promise<Browser>;

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  app = join(folder, "Chromium.app");
  profile = join(folder, "host", "browser");
  vi.stubEnv("DISPLAY", screen?.display);
  vi.stubEnv("HOME", folder);
  vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
  const programs = join(app, "Contents", "MacOS");
  mkdirSync(programs, { recursive: true });
  const stays = join(folder, "stays.sh");
  writeFileSync(stays, `#!/bin/sh\nexec "${chromium}" ${LINUX.join(" ")} --keep-alive-for-test "$@"\n`, {
    mode: 0o755,
  });
  const browser = openBrowser(stays, programs, profile);
  connect = browser.connect;
  host = await startBareHost({ dataDir: folder, browser: browser.script, headless: false });
});
afterAll(async () => {
  await looking?.disconnect();
  await Promise.all([host?.windows.destroyAll(), host?.sessions.closeAll()]);
  await host?.server.close();
  screen?.close();
  vi.restoreAllMocks();
  removeFolder(folder);
});

test.skipIf(!screen)("on a Mac the user's own browser and ours get what is meant for them", async () => {
  const html = { headers: { "content-type": "text/html" } };
  const page =
    '<!doctype html><html><head></head><a href="/pressed" style="position: fixed; inset: 0">link</a>';
  host.server.handleOrigin("main", () => new Response(page, html));
  const window = host.windows.open({ origin: "main", title: "", width: 800, height: 600 });
  await until(() => window.pages().length > 0);
  looking = await connect();
  const fromSystem = (...args: string[]) =>
    spawn(chromium, [`--user-data-dir=${profile}`, ...LINUX, ...args], { stdio: "ignore" });
  const shown = () => looking.targets().filter((one) => one.type() === "page");
  const named = (end: string) => (one: Target) => one.url().endsWith(end);

  // A link goes to the user's browser, and stays where it is when that does not open.
  fromSystem("http://127.0.0.1:9/mail?a=1&b=2");
  await until(() => opened.length === 1);
  expect(opened.pop()).toEqual(["-n", "-a", app, "--args", "http://127.0.0.1:9/mail?a=1&b=2"]);
  await until(() => shown().length === 1);
  opens = false;
  fromSystem("http://127.0.0.1:9/kept");
  await until(() => opened.pop());
  const kept = await looking.waitForTarget(named("/kept"), { timeout: PATIENCE });
  opens = true;

  // What a page of ours opens is not the system's.
  const main = (await (await looking.waitForTarget(named(`window=${window.id}`))).page())!;
  await main.keyboard.down("Shift");
  await main.click("a");
  await main.keyboard.up("Shift");
  const pressed = await looking.waitForTarget(named("/pressed"), { timeout: PATIENCE });

  // A press on the icon is for the user's browser where that does not run, else for ours.
  const place = join(folder, "Library/Application Support/Chromium");
  const lock = join(place, "SingletonLock");
  mkdirSync(place, { recursive: true });
  for (const runs of [true, false]) {
    if (runs) symlinkSync(`${hostname()}-${process.pid}`, lock);
    else rmSync(lock);
    window.hide();
    fromSystem();
    await until(() => window.visible);
    expect(opened.splice(0)).toEqual(runs ? [] : [["-n", "-a", app]]);
  }

  // A notice is a page's, for a press on one of the system's own would open its script editor.
  let presses = 0;
  await host.notifications.show({ title: "等待确认", body: "生成图片", onClick: () => (presses += 1) });
  const unseen = await (await looking.waitForTarget((one) => one.url().includes("//desktop."))).asPage();
  await until(async () => {
    await unseen.evaluate("notices[0].dispatchEvent(new Event('click'))");
    return presses > 0;
  });

  // With its last window the browser ends, not before: the empty ones have been closed.
  const ended = new Promise((resolve) => looking.once("disconnected", resolve));
  window.close();
  await until(() => window.closed);
  await (await kept.page())!.close();
  expect(looking.connected).toBe(true);
  await (await pressed.page())!.close();
  await ended;
});

test.skipIf(!screen)("a Mac's link that reaches the unseen browser is nothing for its pages", async () => {
  const size = { width: 800, height: 600 };
  const popups: string[] = [];
  const space = host.sessions.space("one");
  const page = await space.open(size, { popup: (url) => void popups.push(url) });
  const file = join(space.folder, "DevToolsActivePort");
  const address = `http://127.0.0.1:${readFileSync(file, "utf8").split("\n")[0]}/json`;
  // Linux hands nothing to an unseen browser; its debugger opens the page in the same way.
  await fetch(`${address}/new?http://127.0.0.1:9/mail`, { method: "PUT" });
  await until(() => opened.length === 1);
  expect(opened.pop()).toEqual(["-n", "-a", app, "--args", "http://127.0.0.1:9/mail"]);
  await until(async () => !(await (await fetch(`${address}/list`)).text()).includes("/mail"));
  expect([popups, page.gone]).toEqual([[], false]);
});
