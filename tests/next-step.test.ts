/*
 * Takes a skill into the chat, answers its question, and then breaks a later run to see whether it
 * can go on without paying again. The page and the signed-in program are shared with no reset
 * between the tests, so the second builds on the canvas that the first left behind.
 */
import { expect, test } from "vitest";
import { decide } from "./support/hands";
import { page, program } from "./support/signed-in";

const CHAT = "/v1/chat/completions";
const idle = () => page.waitForFunction(() => !window.replica!.isChatBusy!());
const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes.map(({ type }) => type));

test("a skill is taken from its page into the conversation, asks there, and runs", async () => {
  await page.click("[data-route='skills']");
  const row = page.locator("[data-skill='idea-storyboard']");
  await row.hover();
  await page.waitForSelector("[data-skill='idea-storyboard'].is-playing");
  await row.click();
  await page.locator("[data-use-skill]").click();
  await page.waitForSelector("#chatInput:focus");
  await page.keyboard.type("先问我，再写一张雨中散步的猫的分镜");
  await page.keyboard.press("Enter");
  await page.waitForSelector("#chatSuggestion .choice-option");
  // Runs are kept by project name; this one must remember which skill it was started with.
  const asked = await page.evaluate(() => window.replica!.state.runs[window.canvasDemo!.getProjectName()]);
  expect(asked.skillId).toBe("idea-storyboard");
  // The digit answers once the user has stopped typing.
  await new Promise((resolve) => setTimeout(resolve, 1600));
  await page.keyboard.press("2");
  await page.waitForSelector("::-p-text(已回答：电影质感)");
  await idle();
  expect(await nodes()).toEqual(["table"]);
});

test("a run that broke off goes on from its suggestion, and what was bought stays bought", async () => {
  // Two chat requests pass before the fault sets in and lasts until it is cleared, so the run
  // breaks after the picture has been bought.
  await program.practice.fail({ path: CHAT, after: 2, status: 400, message: "请求不符合要求", times: 0 });
  await page.type("#chatInput", "画一只在雨中散步的猫");
  await page.keyboard.press("Enter");
  await decide(page);
  await page.waitForSelector("[data-suggestion]");
  await idle();
  // Read before going on, so that the same number afterwards proves that the picture was not
  // bought a second time.
  expect(await program.practice.paid()).toMatchObject({ image: 1 });

  await program.practice.clear();
  await page.locator("[data-suggestion='0']").click();
  await page.waitForSelector("::-p-text(做好了，已经放在画布上)");
  await idle();
  expect(await program.practice.paid()).toMatchObject({ image: 1 });
  // The table comes from the first test; the continued run adds one picture and no duplicate.
  expect(await nodes()).toEqual(["table", "image"]);
});
