import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./account";
import { type Program, startProgram } from "./rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

test("a wish is worked on while its user is elsewhere, and what was said is there after a restart", async () => {
  const page = await program.page();
  await signIn(program, page);
  await page.type("#homePrompt", "先问我，再写一段介绍雨中散步的猫的文案");
  await page.keyboard.press("Enter");
  await page.waitForSelector("#canvasPage:not([hidden])");
  const name = await page.evaluate(() => window.canvasDemo!.getProjectName());
  const answer = await page.waitForSelector("::-p-text(电影质感)");
  await answer!.click();
  await page.evaluate(() => window.canvasDemo!.setProject("别的"));
  await page.waitForFunction((name) => !window.replica!.isChatBusy!(name), {}, name);
  expect(await page.$eval("#chatMessages", (list) => list.textContent)).toBe("");

  const shown = async (page: Page) => {
    await page.evaluate((name) => window.canvasDemo!.setProject(name), name);
    await page.waitForFunction(() => document.querySelector("#chatMessages .chat-result"));
    return page.$$eval("#chatMessages .chat-user, #chatMessages .chat-result", (found) =>
      found.map((element) => element.textContent),
    );
  };
  const said = ["先问我，再写一段介绍雨中散步的猫的文案", expect.stringContaining("已添加 1 个画布节点")];
  expect(await shown(page)).toEqual(said);
  expect(await page.evaluate(() => window.canvasDemo!.getState().nodes.map(({ type }) => type))).toEqual([
    "text",
  ]);

  await page.close();
  await program.restart();
  expect(await shown(await program.page())).toEqual(said);
});

test("in a small window the conversation comes over the canvas when it is wanted", async () => {
  const page = await program.page();
  await page.setViewport({ width: 760, height: 560 });
  await page.click("[data-open-workspace]");
  await page.waitForSelector("#canvasChat", { hidden: true });
  await page.click("#chatPaneToggle");
  await page.waitForSelector("#canvasChat", { visible: true });
  await page.keyboard.type("下一步");
  await page.click("#chatPaneClose");
  await page.waitForSelector("#canvasChat", { hidden: true });
  await page.setViewport({ width: 1440, height: 960 });
  await page.waitForSelector("#canvasChat", { visible: true });
  expect(await page.$eval("#chatInput", (input) => (input as HTMLTextAreaElement).value)).toBe("下一步");
});
