/*
 * Orders pictures through the chat and checks that the program pays for one when the user
 * approves, with the prompt as edited, and for none when the user declines. The test is one
 * sequence on one page: the tally of paid pictures runs on from step to step, so the steps cannot
 * be reordered without changing the expected counts.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./account";
import { type Program, startProgram } from "./rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page, "13800000021");
  await page.evaluate(() => window.replica!.navigate("canvas"));
});
afterAll(() => program?.dispose());

async function ask(text: string) {
  // Waits until the send button submits the form, since the click below looks for it in that
  // state.
  await page.waitForSelector("#chatComposer .composer-send[type='submit']", { visible: true });
  await page.type("#chatInput", text);
  await page.click("#chatComposer .composer-send[type='submit']");
  // Returns when approval can be given; a dialog whose button is still disabled is not enough.
  await page.waitForSelector("#toolConfirmApprove:not(:disabled)");
}
/**
 * Looks through all messages, so a phrase that an earlier reply contained would be found at once.
 * Each phrase is waited for just once in this test.
 */
const says = (wanted: string) =>
  page.waitForFunction(
    (wanted) => document.querySelector("#chatMessages")?.textContent?.includes(wanted),
    {},
    wanted,
  );
/**
 * No entry for pictures means that none has been bought.
 */
const bought = async () => (await program.practice.paid()).image ?? 0;

test("the agent buys a picture when the user approves it: once, and as they changed it", async () => {
  await ask("画一只在雨中散步的猫");
  const dialog = await page.$eval(".modal", (element) => element.textContent);
  expect(dialog).toMatch(/1 张 · 1:1.*预计费用.*付款当前账号 138\*{4}0021/);
  // Whoever was still typing has approved nothing.
  await page.keyboard.press("Enter");
  expect(await bought()).toBe(0);

  await page.click("#toolConfirmPrompt", { count: 3 });
  await page.keyboard.type("雨里的橘猫");
  // A double click stands for an impatient user and must still buy one picture.
  await page.click("#toolConfirmApprove", { count: 2 });
  await says("做好了");
  expect(await bought()).toBe(1);
  const { nodes } = await page.evaluate(() => window.canvasDemo!.getState());
  // One node, carrying the edited prompt: neither the first wording nor a second copy may be on
  // the canvas.
  expect(nodes.map(({ prompt }) => prompt)).toEqual(["雨里的橘猫"]);

  await ask("再画一只狗");
  await page.keyboard.press("Escape");
  await says("未确认");
  expect(await bought()).toBe(1);
});
