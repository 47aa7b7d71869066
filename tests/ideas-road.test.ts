/*
 * Plays the user in the real page: opens a project, sends a skill command, picks idea cards,
 * approves the steps and reads the video nodes that result. Both tests share one signed-in
 * program. The first relies on the pool of cards in the user data, which outlasts its restarts,
 * and makes the chat path slow and then failing, so that cards must come from the pool and at last
 * from the library. It clears the fault at the end, because the second test needs written ideas
 * again.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { libraryCards } from "../main/ideas/blessing/library";
import { signIn } from "./support/account";
import { openProject, say } from "./support/hands";
import { approveUntil, choose, nodesOf, offered } from "./support/production";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page);
});
afterAll(() => program?.dispose());

const CHAT = "/v1/chat/completions";
const REDRAW = "换一批创意";
const BLESSING = "/guanyin-songyuan 生成祝福视频。角色：观音。时长：30秒。";
/**
 * This compares with the library of one role, so it fits just the films about 观音.
 */
const inLibrary = (title: string) => libraryCards("观音").some((card) => card.title === title);

const pool = () =>
  Object.values<{ title: string; shown: number }[]>(
    JSON.parse(readFileSync(join(program.userData, "blessing-ideas.pool.json"), "utf8")),
  ).flat();

async function begin(project: string, message: string) {
  await openProject(page, project);
  await page.evaluate(() => window.replica!.loadSkills!());
  await say(page, message);
  // The redraw entry stands among the offered labels but is no card, so callers get the titles
  // alone.
  return (await offered(page)).filter((label) => label !== REDRAW);
}

async function finish() {
  await approveUntil(page, "#chatMessages .chat-result");
  // The result can appear while the chat is still working, so the nodes are read after it has come
  // to rest.
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  return nodesOf(page, "video");
}

test("a blessing is picked from written cards; later ones come from the pool, and without a model from the library", async () => {
  const first = await begin("观音", BLESSING);
  // An opened card is taller than the window leaves room for.
  await page.locator(".choice-card summary").click();
  await page.waitForSelector(".choice-card[open]");
  const foot = await page.$eval("#chatStopButton", (button) => button.getBoundingClientRect().bottom);
  expect(foot).toBeLessThan(960);
  // The difference is the height of text that does not fit; 0 means the head of the card is shown
  // whole.
  const hidden = await page.$eval(".choice-head", (head) => head.scrollHeight - head.clientHeight);
  expect(hidden).toBe(0);
  await choose(page, REDRAW);
  const second = (await offered(page)).slice(0, -1);
  // Two hands of four make eight different titles, so the redraw repeated nothing.
  expect(new Set([...first, ...second]).size).toBe(8);
  expect([...first, ...second].filter(inLibrary)).toEqual([]);
  // The card is copied before it is chosen, so that the spoken lines of the finished clips can be
  // traced back to it.
  const picked = JSON.stringify(pool().find(({ title }) => title === second[2]));
  await choose(page, second[2]);
  const clips = await finish();
  expect(await program.practice.paid()).toEqual({ image: 1, chat: expect.any(Number) });
  const lines = clips.flatMap(({ dialogue }) => dialogue!.split("\n"));
  // Thirty seconds become two clips of 15.
  expect(clips).toMatchObject([{ videoSeconds: 15 }, { videoSeconds: 15 }]);
  expect(new Set(lines).size).toBe(6);
  for (const line of lines) expect(picked).toContain(line);

  // At least four unseen cards must be in the file before the restart, since the next project has
  // to deal a full hand from them.
  await expect.poll(() => pool().filter(({ shown }) => shown === 0).length).toBeGreaterThanOrEqual(4);
  await page.close();
  await program.restart();
  page = await program.page();
  // With the model held back, the four cards below cannot be freshly written ones.
  await program.practice.fail({ path: CHAT, times: 0, delay: 600_000 });
  const pooled = await begin("再来", BLESSING);
  expect(pooled).toHaveLength(4);
  expect(
    pooled.filter((title) => inLibrary(title) || first.includes(title) || second.includes(title)),
  ).toEqual([]);
  await page.close();

  await program.restart();
  page = await program.page();
  await program.practice.fail({ path: CHAT, times: 0, status: 400 });
  // The replacement turns the 30 seconds of the message into 15.
  const spare = await begin("断网", BLESSING.replace("30", "15"));
  expect(spare.filter(inLibrary)).toHaveLength(4);
  // Left alone, it would choose for itself and go on to buy.
  await page.locator("#chatStopButton").click();
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  await program.practice.clear();
});

test("a growth video gets another idea when its first frame is there", async () => {
  // The total includes what the first test paid, so the end is compared with this figure; it
  // counts as 0 if no image was paid.
  const { image = 0 } = await program.practice.paid();
  const [first] = await begin("励志", "/lizhi-qingxing 做一条爆款涨粉视频");
  await choose(page, first);
  // This option comes with the finished frame, so the first idea's picture is already paid when it
  // is picked.
  await choose(page, (await offered(page)).find((label) => label.includes("换一套"))!);
  const [second] = await offered(page);
  expect(second).not.toBe(first);
  await choose(page, second);
  await choose(page, (await offered(page))[0]);
  expect(await finish()).toMatchObject([{ videoSeconds: 30 }]);
  // One frame for each of the two ideas: a start of 1 must end at 3.
  expect((await program.practice.paid()).image).toBe(image + 2);
});
