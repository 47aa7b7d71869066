/*
 * Checks the program's outer pages: the home prompt, the library and its themes, and what happens
 * when a page's script arrives late. The tests share one program but each opens its own page, and
 * the first also restarts the program to tell what lies on disk from what only the page remembers.
 * The other two hold back one script request, act meanwhile, and then let it go.
 */
import type { HTTPRequest, Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

const cardNames = (page: Page) =>
  page.$$eval(".card-name", (names) => names.map((name) => name.textContent ?? ""));

test("a wish becomes a canvas that the library still has after a restart, in the chosen theme", async () => {
  const page = await program.page();
  await page.click("#themeToggle");
  // Read after the click and compared after the restart, so the test need not know which theme the
  // program starts with.
  const theme = await page.evaluate(() => document.documentElement.dataset.theme);
  await page.type("#homePrompt", "一座雨夜的城市");
  await page.keyboard.press("Enter");
  await page.waitForSelector("#canvasPage:not([hidden])");
  // Nobody is signed in: what was typed waits beside the canvas.
  await page.waitForFunction(
    () => document.querySelector<HTMLTextAreaElement>("#chatInput")?.value === "一座雨夜的城市",
  );
  await page.keyboard.press("Escape");
  await page.evaluate(() => window.canvasDemo!.addNode("text", { text: "第一镜" }));

  await page.click("[data-route='projects']");
  const names = await cardNames(page);
  expect(names).toEqual([expect.stringMatching(/^未命名创作 \d\d-\d\d \d\d:\d\d$/)]);
  await page.click(".card-open");
  await page.click("[data-open-canvas-project]");
  await page.waitForSelector("#canvasPage:not([hidden])");
  // Asks the desktop's store and not the canvas. It is polled because the new node may be written
  // a moment later, and the page must not be closed before that.
  const stored = () =>
    page.evaluate(async (projectName) => {
      return JSON.stringify(await window.kelvoDesktop!.projects.load({ projectName }));
    }, names[0]);
  await expect.poll(stored).toContain("第一镜");
  await page.close();

  await program.restart();
  const again = await program.page();
  expect(await again.evaluate(() => document.documentElement.dataset.theme)).toBe(theme);
  // The page's own list may be gone; the store on disk brings the project back.
  await again.evaluate(() => localStorage.removeItem("kelvo-projects-v1"));
  // The list was removed from a page that had already read it; only a reload makes the library
  // start without it.
  await again.reload();
  await again.click("[data-route='projects']");
  await again.waitForSelector(".card-name");
  expect(await cardNames(again)).toEqual(names);
  await again.click(".card-open");
  await again.click("[data-open-canvas-project]");
  await again.waitForFunction(() =>
    window.canvasDemo!.getState().nodes.some((node) => node.text === "第一镜"),
  );
});

test("a page that is opened before its script came stands when it has come", async () => {
  const page = await program.page();
  expect(await page.evaluate(() => document.activeElement?.id)).toBe("homePrompt");
  // A script from the cache might never come up as a request that can be held.
  await page.setCacheEnabled(false);
  await page.setRequestInterception(true);
  // With interception on, each request waits until it is continued. The wanted script only
  // resolves the promise and so stays held, while the others pass.
  const held = new Promise<HTTPRequest>((resolve) => {
    page.on("request", (request) => {
      if (/\/characters-\w+\.js/.test(request.url())) resolve(request);
      else void request.continue();
    });
  });
  await page.reload();
  await page.click("[data-route='characters']");
  const script = await held;
  // The click has been taken, but no person can be shown as long as the script is held.
  expect(await page.$("#charactersPage:not([hidden]) [data-person]")).toBeNull();
  await script.continue();
  await page.waitForSelector("[data-person]");
  await page.close();
});

test("a wish that is sent before the canvas's script came opens the canvas when it has come", async () => {
  const page = await program.page();
  await page.setCacheEnabled(false);
  await page.setRequestInterception(true);
  const held = new Promise<HTTPRequest>((resolve) => {
    page.on("request", (request) => {
      if (/\/canvas-\w+\.js/.test(request.url())) resolve(request);
      // A picture that never comes keeps the page loading, and must not keep the canvas away.
      else if (request.resourceType() !== "image") void request.continue();
    });
  });
  // Not awaited, since the pictures are never answered and the page may never finish loading. The
  // rejection that follows from this, at the latest when the page closes, is swallowed.
  void page.reload().catch(() => undefined);
  const script = await held;
  await page.type("#homePrompt", "一座雪后的村子");
  await page.keyboard.press("Enter");
  // Pressing Enter must not be lost: the canvas is still hidden here and has to open without a
  // second press once the script is there.
  expect(await page.$("#canvasPage:not([hidden])")).toBeNull();
  await script.continue();
  await page.waitForSelector("#canvasPage:not([hidden])");
  await page.waitForFunction(
    () => document.querySelector<HTMLTextAreaElement>("#chatInput")?.value === "一座雪后的村子",
  );
  await page.close();
});
