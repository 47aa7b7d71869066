/*
 * Follows the conversation pane through whole runs: work in a project that is not open, scrolling
 * during an answer, use by keyboard alone and a narrow window. The tests share one program and
 * mostly wait on `isChatBusy` or on the page itself instead of fixed times. Each opens its own
 * page, but the account and the projects stay, so the later tests rely on the earlier ones. The
 * scroll checks measure the distance to the end or to a line, before and after something moves it.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { hears, openProject, say } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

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
  // Answers the question that the wish asked for. Only then can the run go on while another
  // project is opened.
  await page.locator("::-p-text(电影质感)").click();
  await page.evaluate(() => window.canvasDemo!.setProject("别的"));
  // Asks about the project that was left. Without the name this would not be tied to the run that
  // is still going on there.
  await page.waitForFunction((name) => !window.replica!.isChatBusy!(name), {}, name);
  // The other project's conversation stays empty while the run ends elsewhere.
  expect(await page.$eval("#chatMessages", (list) => list.textContent)).toBe("");

  // Takes the page as an argument because it is used again after the restart, on a new one. It
  // waits for a result, since the list is filled only after the project is set.
  const shown = async (page: Page) => {
    await page.evaluate((name) => window.canvasDemo!.setProject(name), name);
    await page.waitForFunction(() => document.querySelector("#chatMessages .chat-result"));
    return page.$$eval("#chatMessages .chat-user, #chatMessages .chat-result", (found) =>
      found.map((element) => element.textContent),
    );
  };
  const said = ["先问我，再写一段介绍雨中散步的猫的文案", expect.stringContaining("已添加 1 个画布节点")];
  expect(await shown(page)).toEqual(said);
  // Exactly one node, on the canvas where the wish was made, although a different one was open
  // when it was added.
  expect(await page.evaluate(() => window.canvasDemo!.getState().nodes.map(({ type }) => type))).toEqual([
    "text",
  ]);

  const stored = () =>
    page.evaluate(
      async (projectName) => JSON.stringify(await window.kelvoDesktop!.projects.load({ projectName })),
      name,
    );
  // The answer must have reached the store before the page closes, or the restart could find only
  // half of the conversation.
  await expect.poll(stored).toContain('"role":"assistant"');
  await page.close();
  await program.restart();
  const again = await program.page();
  expect(await shown(again)).toEqual(said);

  // Whoever comes back from another page sees what was said last.
  await again.setViewport({ width: 1440, height: 420 });
  await again.click("[data-route='home']");
  await again.click(`[data-open-workspace="${name}"]`);
  await again.waitForFunction(() => {
    const { scrollHeight, clientHeight, scrollTop } = document.querySelector("#chatMessages")!;
    // At the end these cancel out: 900 high, 300 visible and scrolled to 600 leaves 0. Less than 2
    // is allowed because `scrollTop` can be a fraction while the heights are rounded. The list
    // must also overflow, as a short one is at its end wherever it stands.
    return clientHeight > 0 && scrollHeight > clientHeight && scrollHeight - scrollTop - clientHeight < 2;
  });
});

test("whoever reads an answer while it is written keeps their line, and its end stays in sight", async () => {
  const page = await program.page();
  await signIn(program, page);
  await page.setViewport({ width: 1440, height: 560 });
  await openProject(page, "读者");
  // Blank lines make each item a paragraph of its own, and sixty of them overflow the list while
  // the answer is still being written.
  const reply = Array.from({ length: 60 }, (_, at) => `第 ${at + 1} 条：先看水电，再擦货架。`).join("\n\n");
  await program.practice.answer({ content: JSON.stringify({ reply }) });
  await say(page, "写一份开店清单");
  await page.waitForFunction(() => {
    const list = document.querySelector("#chatMessages")!;
    const isLong = list.scrollHeight > 2 * list.clientHeight;
    // Scrolls within the same check that finds the list long enough, so no further text comes
    // between. The condition is then true and is not tried again, so the reader is moved only
    // once.
    if (isLong) list.querySelector(".is-streaming p")!.scrollIntoView();
    return isLong;
  });
  await hears(page, "第 60 条");
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  // Measures where the first paragraph stands relative to the list, not the scroll position, as it
  // is the line that must not move.
  const offset = await page.$eval("#chatMessages", (list) => {
    const line = list.querySelector(".chat-assistant p")!;
    return line.getBoundingClientRect().top - list.getBoundingClientRect().top;
  });
  expect(Math.abs(offset)).toBeLessThan(2);

  // Now the reader is at the end, and each smaller window must keep that end in view.
  await page.$eval("#chatMessages", (list) => list.scrollTo(0, list.scrollHeight));
  await page.type("#chatInput", "好");
  for (const height of [500, 440]) {
    await page.setViewport({ width: 1440, height });
    await page.waitForFunction(() => {
      const { scrollHeight, clientHeight, scrollTop } = document.querySelector("#chatMessages")!;
      return scrollHeight - scrollTop - clientHeight < 2;
    });
  }
  // A little above the end, too, they keep their line.
  const top = await page.$eval("#chatMessages", (list) => (list.scrollTop -= 60));
  await page.setViewport({ width: 1440, height: 400 });
  const now = await page.evaluate(async () => {
    // Nothing visible is expected to happen, so there is nothing to wait for. Three frames give an
    // unwanted scroll the time to show.
    for (let frame = 0; frame < 3; frame += 1) await new Promise(requestAnimationFrame);
    return document.querySelector("#chatMessages")!.scrollTop;
  });
  expect(now).toBe(top);
  await page.close();
});

test("a wish becomes a picture and then a film with the keyboard alone", async () => {
  const page = await program.page();
  const focused = () => page.evaluate(() => document.activeElement?.id);
  const approve = async () => {
    await page.waitForSelector("#toolConfirmApprove:not(:disabled)");
    // Whoever was typing when it appeared has not approved anything.
    await expect.poll(focused).toBe("toolConfirmText");
    // Tabs until the button has the focus, so the number of stops before it may change.
    while ((await focused()) !== "toolConfirmApprove") await page.keyboard.press("Tab");
    await page.keyboard.press("Enter");
  };
  // A node of the right type is not enough. Only with a `src` is there a result to show.
  const made = (type: string) =>
    page.waitForFunction(
      (type) => window.canvasDemo!.getState().nodes.some((node) => node.type === type && node.src),
      {},
      type,
    );
  // Nothing is clicked in this test, so the prompt has to take the focus by itself.
  await page.waitForFunction(() => document.activeElement?.id === "homePrompt");
  await page.keyboard.type("画一只在雨中散步的猫");
  await page.keyboard.press("Enter");
  await approve();
  await made("image");
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  // The focus must return from the closed question to the input, as the next wish is typed without
  // going there first.
  expect(await focused()).toBe("chatInput");
  await page.keyboard.type("做一个 4 秒的视频：猫走远了");
  await page.keyboard.press("Enter");
  await approve();
  await made("video");
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  expect(await focused()).toBe("chatInput");

  await page.keyboard.type("先问我，再写一段介绍雨中散步的猫的文案");
  await page.keyboard.press("Enter");
  await page.waitForFunction(() => document.activeElement?.matches(".choice-panel"));
  // A digit that follows typing at once may still belong to that.
  await new Promise((resolve) => setTimeout(resolve, 1600));
  // Digits count from one: 2 picks the second choice, which is the 电影质感 in the answer below.
  await page.keyboard.press("2");
  await page.waitForSelector("::-p-text(已回答：电影质感)");
  expect(await focused()).toBe("chatInput");
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  await page.close();
});

test("in a small window the conversation comes over the canvas when it is wanted", async () => {
  const page = await program.page();
  await page.setViewport({ width: 760, height: 560 });
  // Opens whichever project is listed first. The tests above have left some behind.
  await page.click("[data-open-workspace]");
  await page.waitForSelector("#canvasChat", { hidden: true });
  await page.click("#chatPaneToggle");
  await page.waitForSelector("#canvasChat", { visible: true });
  // Typed without a click, so opening the pane must also put the focus into its input.
  await page.keyboard.type("下一步");
  await page.click("#chatPaneClose");
  await page.waitForSelector("#canvasChat", { hidden: true });
  await page.setViewport({ width: 1440, height: 960 });
  // In a wide window the pane is back without the toggle, although it was closed in the narrow
  // one, and the unsent text is still in it.
  await page.waitForSelector("#canvasChat", { visible: true });
  expect(await page.$eval("#chatInput", (input) => (input as HTMLTextAreaElement).value)).toBe("下一步");
});
