/*
 * Tries the host's own dialogs in a real browser, without the rest of the program. A bare host
 * serves one blank page, and its boxes appear there as `host-box` elements whose content lies in a
 * shadow root. The usual pattern is to start a dialog without awaiting it, act on the page, and
 * only then await the promise. All tests share that page, so each box has to be gone before the
 * next is looked for.
 */
import { existsSync, mkdirSync, mkdtempSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { Browser, Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { Host } from "../host";
import { boxComplains, choosePath, pressButton } from "./support/boxes";
import { removeFolder } from "./support/folders";
import { startBareHost } from "./support/host";
import { PATIENCE } from "./support/limits";
import { launchBrowser } from "./support/rig";

let folder: string;
let host: Host;
let browser: Browser;
let page: Page;

/**
 * Each page needs an address made by the server for this origin. The longer default timeout then
 * holds for all waits on the page.
 */
async function openPage() {
  const page = await browser.newPage();
  page.setDefaultTimeout(PATIENCE);
  await page.goto(host.server.keyedAddress("main"));
  return page;
}

beforeAll(async () => {
  folder = mkdtempSync(join(tmpdir(), "kelvo-"));
  mkdirSync(join(folder, "files"));
  writeFileSync(join(folder, "files", "a.txt"), "");
  host = await startBareHost({ dataDir: folder, headless: true });
  // The page is empty on purpose: whatever box shows up in it was put there by the host.
  host.server.handleOrigin(
    "main",
    () =>
      new Response("<html><head></head><body></body></html>", { headers: { "content-type": "text/html" } }),
  );
  host.windows.open({ origin: "main", title: "", width: 800, height: 600 });
  browser = await launchBrowser();
  page = await openPage();
});
// The optional calls cover a setup that broke off halfway. The folder goes last, after the host
// that uses it as its data folder has closed its server.
afterAll(async () => {
  await browser?.close();
  await host?.server.close();
  removeFolder(folder);
});

test("a message box answers the pressed button, also to a page that came later", async () => {
  const box = { message: "还有任务正在运行", buttons: ["继续", "退出"], cancelId: 0 };
  // Awaiting this at once would block, since the promise settles only when a button is pressed.
  // The second page is opened after the question was asked and must show it all the same.
  const pressed = host.dialogs.message(box);
  const second = await openPage();
  await pressButton(second, "退出");
  // The answer is the index of the button: 退出 is second in the list, so 1.
  expect(await pressed).toBe(1);
  // A page behind another one draws nothing, and would be looked at only once.
  await second.close();
  await page.bringToFront();
  await page.waitForFunction(() => !document.querySelector("host-box"));

  const escaped = host.dialogs.message(box);
  await page.waitForSelector("host-box");
  await page.keyboard.press("Escape");
  // Escape gives the `cancelId`, and so does taking the question back through its signal below.
  expect(await escaped).toBe(0);

  const waiting = new AbortController();
  const takenBack = host.dialogs.message({ ...box, signal: waiting.signal });
  await page.waitForSelector("host-box");
  waiting.abort();
  expect(await takenBack).toBe(0);
  await page.waitForFunction(() => !document.querySelector("host-box"));
});

test("however long the text is, question and buttons are in sight, and the text begins at its top", async () => {
  const long = "湖面上的小船\n".repeat(80);
  const question = { title: "确认", buttons: ["取消", "生成"], cancelId: 0 };
  // The long text is put once into the detail and once into the message itself, as both must leave
  // room for the buttons.
  const boxes = [
    { ...question, message: "允许生成吗？", detail: `模型 m · 5 秒\n\n${long}` },
    // The questions of web pages have no other text.
    { ...question, message: `允许生成吗？${long}` },
  ];
  for (const box of boxes) {
    const pressed = host.dialogs.message(box);
    // Measured only once a button has the focus, because focusing can scroll its surroundings and
    // push the beginning of the text out of sight.
    await page.waitForSelector("host-box >>> button:focus");
    const { outside, scrolled } = await page.$eval("host-box >>> dialog", (dialog) => {
      const parts = [dialog, ...dialog.querySelectorAll("*")];
      return {
        outside: parts.filter((part) => {
          const { top, bottom } = part.getBoundingClientRect();
          // An element inside a scrolling area keeps its full height here, even where it is
          // clipped. So the text has to scroll within its own element to pass.
          return top < 0 || bottom > innerHeight;
        }).length,
        scrolled: Math.max(...parts.map(({ scrollTop }) => scrollTop)),
      };
    });
    await pressButton(page, "取消");
    await pressed;
    // The next round would otherwise find the focused button of the old box.
    await page.waitForFunction(() => !document.querySelector("host-box"));
    expect({ outside, scrolled }).toEqual({ outside: 0, scrolled: 0 });
  }
});

test("the chooser gives only paths that exist and asks before it replaces a file", async () => {
  const files = join(folder, "files");
  const picked = host.dialogs.pickFiles({ defaultPath: files });
  // A path that does not exist brings a complaint and leaves the chooser open, so the same promise
  // is later answered by the path that does.
  await choosePath(page, join(files, "missing.txt"), "打开");
  await boxComplains(page);
  await choosePath(page, join(files, "a.txt"), "打开");
  expect(await picked).toEqual([join(files, "a.txt")]);

  writeFileSync(join(files, "b.png"), "");
  const offered = [
    { name: "图片", extensions: ["png"] },
    { name: "所有文件", extensions: ["*"] },
  ];
  const picture = host.dialogs.pickFiles({ defaultPath: files, filters: offered });
  // Compares the names of all listed files at once, joined by commas, so one too many fails like
  // one too few. Without a box the list is empty and the wait goes on.
  const lists = (names: string) =>
    page.waitForFunction(
      (names) =>
        [...(document.querySelector("host-box")?.shadowRoot?.querySelectorAll("[data-kind=file]") ?? [])]
          .map((row) => row.textContent)
          .join() === names,
      {},
      names,
    );
  // The first filter applies from the start, which hides `a.txt`.
  await lists("b.png");
  await (await page.waitForSelector("host-box >>> select"))!.select("所有文件");
  await lists("a.txt,b.png");
  await pressButton(page, "取消");
  // Cancelling gives an empty list.
  expect(await picture).toEqual([]);

  // Stays undefined as long as the promise is open, which tells a dialog still waiting from one
  // that has answered, even with null.
  let saved: string | null | undefined;
  const saving = host.dialogs.saveFile({ defaultPath: join(files, "a.txt") }).then((path) => (saved = path));
  await pressButton(page, "保存");
  await boxComplains(page);
  // Saving over an existing file has not answered yet. Only the press on 替换 below settles it.
  expect(saved).toBeUndefined();
  await pressButton(page, "替换");
  expect(await saving).toBe(join(files, "a.txt"));

  // The answered box has such a button, too.
  await page.waitForFunction(() => !document.querySelector("host-box"));
  const made = host.dialogs.pickFolder({ defaultPath: files });
  await pressButton(page, "新建文件夹");
  await pressButton(page, "新建文件夹");
  // The path field must show the new folder before 选择 is pressed, or the folder that the chooser
  // started in could be taken instead.
  await page.waitForFunction(
    (path) =>
      document.querySelector("host-box")?.shadowRoot?.querySelector<HTMLInputElement>("[name=path]")
        ?.value === path,
    {},
    join(files, "新建文件夹"),
  );
  await pressButton(page, "选择");
  expect(await made).toBe(join(files, "新建文件夹"));
  expect(existsSync(join(files, "新建文件夹"))).toBe(true);
});
