/*
 * Takes short dramas from an idea to clips on a canvas in a real browser page, and checks what is
 * paid for on the way. The tests share one program and one page. The first works by hand through
 * the chat box and puts a new `page` in place after a kill and restart, so the later ones run on
 * the restarted program. Paid counts go on growing across tests and restarts, which is why the
 * later tests note a count at their start and compare with it.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { hears, mediaFile, say } from "./support/hands";
import { PATIENCE } from "./support/limits";
import { longHands } from "./support/long-video";
import { approveUntil, attend, choose, nodesOf, offered } from "./support/production";
import { factsOf } from "./support/recreation";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page);
});
// The question mark matters when the start itself failed, as `program` is then still undefined.
afterAll(() => program?.dispose());

const WISH = "目标时长：30秒。产品：旋转拖把";
const PAUSE = "[data-stage-resume]";

/**
 * Draws a 320 by 320 picture with one dark bar inside the page and hands it to the chat box as a
 * made-up paste event, so neither a file nor the system clipboard is needed.
 */
async function pastePhoto() {
  await page.$eval("#chatInput", async (input) => {
    const photo = new OffscreenCanvas(320, 320);
    photo.getContext("2d")!.fillRect(120, 40, 80, 240);
    const clipboardData = new DataTransfer();
    clipboardData.items.add(new File([await photo.convertToBlob()], "拖把.png", { type: "image/png" }));
    input.dispatchEvent(new ClipboardEvent("paste", { clipboardData, bubbles: true, cancelable: true }));
  });
  // The picture is encoded and taken in asynchronously; words sent before it counts as a mention
  // would go without it.
  await page.waitForFunction(() => window.replica!.state.chatMentions.length === 1);
}

/**
 * Rewrites one table cell as a user would. `change` gets the whole old text, and its result
 * replaces all of it, so it must return the parts that are to stay as well.
 */
async function editCell(place: string, change: (text: string) => string) {
  await page.evaluate(() => window.canvasDemo!.fit());
  const cell = (await page.waitForSelector(`[data-table-cell="${place}"]`))!;
  const text = await cell.evaluate((cell) => cell.textContent!);
  await page.locator(`[data-table-cell="${place}"]`).click({ count: 2 });
  // Selecting and typing act on whatever has the focus, so the double click must first have turned
  // the cell into the active element.
  await page.waitForFunction((cell) => document.activeElement === cell, {}, cell);
  await cell.evaluate((cell) => getSelection()!.selectAllChildren(cell));
  await page.keyboard.sendCharacter(change(text));
  await page.keyboard.press("Tab");
}

/**
 * Clicks through the DOM, so the button's place on the screen does not matter, and waits until it
 * is gone, so that a later wait for PAUSE cannot find the old one.
 */
const goOn = async () => {
  await page.$eval(PAUSE, (button) => (button as HTMLElement).click());
  await page.waitForSelector(PAUSE, { hidden: true });
};

test("a product photo becomes a drama of 30 seconds, through an edit by hand and a power cut", async () => {
  await page.click("[data-route='skills']");
  await page.locator("[data-skill='duanju-poxi']").click();
  await page.locator("[data-use-skill]").click();
  // The skill has put its words there.
  await page.waitForFunction(() => document.activeElement?.id === "chatInput");
  await pastePhoto();
  await page.type("#chatInput", "旋转拖把\n");
  const outlines = await offered(page);
  // Other labels may be offered too; only those that begin with a letter from A to E and a title
  // mark count as outlines.
  expect(outlines.filter((label) => /^[A-E]《/.test(label))).toHaveLength(5);
  await choose(page, outlines[1]);

  await page.waitForSelector(PAUSE);
  const line = "三年的水电都是我交的";
  // Only the words between the quotation marks change. A cell without such marks would stay as it
  // was, and the look into the prompts further down would fail.
  await editCell("1,3", (text) => text.replace(/「.*」/, `「${line}」`));
  await say(page, "确认");
  // The button of the pause just confirmed has to go first, or it would pass for the next pause.
  await page.waitForSelector(PAUSE, { hidden: true });
  await approveUntil(page, PAUSE);
  // Writes the canvas out before the kill, so that the restarted program has this state to open.
  await page.evaluate(() => window.canvasDemo!.flushSave("manual"));
  await program.kill();
  await page.close();

  await program.restart();
  page = await program.page();
  await page.click("[data-open-workspace]");
  await page.waitForSelector(PAUSE);
  await goOn();
  await hears(page, "全流程已落地");
  // Seven pictures for the whole road, counted across the kill: going on after the restart bought
  // none a second time. The number of chats is left open.
  expect(await program.practice.paid()).toEqual({ image: 7, chat: expect.any(Number) });
  const clips = await nodesOf(page, "video");
  const [group] = await nodesOf(page, "group");
  // Two clips of 15 seconds make the 30. They are still empty, since no film has been ordered yet.
  const clip = { videoSeconds: 15, videoRatio: "9:16", parentId: group.id, status: "empty" };
  expect(clips).toMatchObject([clip, clip]);
  // The line typed by hand stands in the first clip's prompt only, so the edit outlived the power
  // cut.
  expect(clips.map(({ prompt }) => prompt!.includes(line))).toEqual([true, false]);
  const photo = (await nodesOf(page, "image")).find(({ title }) => title === "产品_1_原图")!;
  const edges = await page.evaluate(() => window.canvasDemo!.getState().edges);
  // The direction counts: the edge must lead from the photo to the clip.
  const showsPhoto = (id: string) => edges.some(({ from, to }) => from === photo.id && to === id);
  expect(clips.map(({ id }) => showsPhoto(id))).toEqual([false, true]);

  const hands = longHands(program, page);
  await page.evaluate(() => window.canvasDemo!.fit());
  await hands.press("[data-lf-run]");
  await hands.agree("并发生成 2 段");
  await expect.poll(async () => (await hands.master())?.src).toBeTruthy();
  // With 0 digits the length may differ from 30 by less than half a second.
  expect(factsOf(mediaFile(program, (await hands.master()).src)).seconds).toBeCloseTo(30, 0);
  // Two films are added and the pictures stay at seven.
  expect(await program.practice.paid()).toMatchObject({ image: 7, video: 2 });
});

test("a stop among the keyframes loses none that is paid for, and going on buys only the rest", async () => {
  const before = (await program.practice.paid()).image;
  const bought = async () => (await program.practice.paid()).image - before;
  const workspace = "中途停下";
  const keyframes = { path: "/v1/images", containing: "两边对峙" };
  // Holds back the matching pictures for as long as PATIENCE, which leaves time to stop while they
  // are under way.
  await program.practice.fail({ ...keyframes, delay: PATIENCE, times: 0 });
  // Not awaited here, because the cancel has to come while the run is going on.
  const run = attend(page, { workspace, skillId: "duanju-dushi", message: WISH });
  // At the stop some have been ordered and are not there.
  await expect.poll(() => program.practice.delayed()).toBeGreaterThan(0);
  await page.evaluate(() => window.kelvoDesktop!.mirabo.cancelAgent({}));
  const stopped = await run;
  expect(stopped).toMatchObject({ stopReason: "cancelled", resumable: true });
  // Without this the resumed run would meet the same delay.
  await program.practice.clear();
  const { reply } = await attend(page, { workspace, resumeRunId: stopped.checkpointId });
  expect(reply).toContain("全流程已落地");
  // Eight bought over both runs and eight on the canvas. A picture bought twice or lost at the
  // stop would make the two numbers differ.
  expect([await bought(), (await nodesOf(page, "image")).length]).toEqual([8, 8]);
});

test("without pauses the host asks twice; a film ordered first is refused, and a card that is turned down comes again", async () => {
  const { video } = await program.practice.paid();
  const early = { tool: "generate_video", args: { prompt: "婆媳吵架", seconds: 15 } };
  // This prepared answer comes first, so the run opens with an order for a film before any stage
  // is done.
  await program.practice.answer({ content: JSON.stringify(early) });
  const run = await attend(page, { workspace: "抢先", skillId: "duanju-dushi", message: WISH }, [
    "",
    "需要调整分镜",
    "",
    "重绘指定资产",
  ]);
  expect(run.refusals).toEqual([expect.stringMatching(/^generate_video: 拦截/)]);
  // Seven characters keep just "Stage" and its number. Stages 3 and 5 stand there twice, because
  // each is turned down once and then asked about again.
  expect(run.asked.map((header) => header.slice(0, 7))).toEqual(
    [2, 3, 3, 5, 5].map((stage) => `Stage ${stage}`),
  );
  const clips = await nodesOf(page, "video");
  expect(clips.map(({ prompt }) => prompt!.includes("今天这本账必须交出来"))).toEqual([true, false]);
  // The refused order was not paid for, and the run left its clips without buying films.
  expect((await program.practice.paid()).video).toBe(video);
});
