/*
 * Takes an idea all the way to a long film: plan, cards on the canvas, voices and shots, and the
 * stitched master. The tests share one program, page and set of hands, and each works in projects
 * of its own. What was spent is measured by tally(), which returns a function giving the sums
 * added since that call, while practice.films() also lists the orders of earlier tests.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { mediaFile, openProject } from "./support/hands";
import { longHands } from "./support/long-video";
import { attend } from "./support/production";
import { factsOf } from "./support/recreation";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
let hands: ReturnType<typeof longHands>;
const IDEA = "两个朋友在秋天的旧书店里找一本书";

beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await page.setViewport({ width: 1600, height: 1100 });
  await signIn(program, page);
  hands = longHands(program, page);
});
afterAll(() => program?.dispose());

const bar = () => page.evaluate(() => document.querySelector(".long-bar")?.textContent);

test("an idea of 45 seconds becomes one film, whose second shot goes on from the first", async () => {
  const { press, agree, says } = hands;
  const paid = await hands.tally();
  const id = await hands.write("书店", { prompt: IDEA });
  await page.locator("[data-generation-action='params']").click();
  await page.$eval("input#videoDurationRange", (slider) => {
    // Position 41 stands for 45 seconds, which the plan then shows as 0:45. Setting a value by
    // script fires no events, hence the two sent by hand.
    slider.value = String(45 - 4);
    for (const type of ["input", "change"]) slider.dispatchEvent(new Event(type, { bubbles: true }));
  });
  await page.locator("#generationSend[aria-label='拆分生成']").click();
  await says("#longfilmPlanBody", "4 段 · 合计 0:45");
  // The angle brackets must reach the film's prompt unchanged, as checked below, and not be taken
  // for markup.
  await page.locator("[data-film-line='1']").fill("这本书我找了<十年>。");
  await agree("铺到画布");
  // The idea can be corrected where it stands.
  await press(`[data-node-id="${id}"]`);
  await page.waitForSelector("#generationOverlay:not([hidden])");
  await press("[data-lf-run]");
  await agree("开始混合生成 (4 段)");
  await expect.poll(bar).toContain("复看：技术项全部通过");

  expect(await paid()).toEqual({ chat: 1, image: 4, speech: 2, video: 4 });
  const films = await program.practice.films();
  // A shot is found by its action, not by its place in the list.
  const told = (action: string) => films.find(({ prompt }) => prompt.includes(action))!;
  const [first, second] = [told("走进画面"), told("跟上前去")];
  expect(films.reduce((total, { seconds }) => total + seconds, 0)).toBe(45);
  // The second shot has to be sent later because it carries the first one's last frame and closing
  // clip.
  expect(films.indexOf(second)).toBeGreaterThan(films.indexOf(first));
  expect([first, second]).toMatchObject([
    {
      images: 3,
      videos: 0,
      audios: 1,
      prompt: expect.stringMatching(
        /@图1 的本段首帧.*\n.*@图2 的统一场景空镜.*\n.*@图3 的主体形象.*\n.*（小林）/,
      ),
    },
    {
      // The lead's look is not his.
      images: 2,
      videos: 1,
      audios: 1,
      prompt: expect.stringMatching(
        /@图1 的上一段末帧[\s\S]*@视频1 的上一段尾段[\s\S]*（阿远）[\s\S]*阿远：三十岁的男生，戴眼镜[\s\S]*「这本书我找了<十年>。」/,
      ),
    },
  ]);
  const film = factsOf(mediaFile(program, (await hands.master()).src));
  expect(film).toMatchObject({ hasSound: true, seconds: expect.closeTo(45, 1) });

  await press("[data-lf-review]");
  await page.waitForSelector(".long-review img[alt='第 4 段']");
  await agree("关闭");

  // The agent joins it, too, on the same card.
  const { id: cardId, src } = await hands.master();
  const group_id = (await hands.group()).id;
  const answers = [{ tool: "video_stitch_clips", args: { group_id } }, { reply: "拼好了" }];
  // Two model answers in a row: the tool call, then the closing words.
  await program.practice.answer(answers.map((said) => ({ content: JSON.stringify(said) })));
  await attend(page, { message: "你直接拼好给我", workspace: "书店" });
  const [joined, ...others] = await hands.marked("longformMaster");
  expect([joined.id, joined.src === src, others]).toEqual([cardId, false, []]);
  expect(factsOf(mediaFile(program, joined.src))).toEqual(film);
});

test("a second press, a failed shot, another project and a reload cost nothing twice", async () => {
  const { press, agree, says, toast } = hands;
  const { practice } = program;
  const paid = await hands.tally();
  const sent = (await practice.films()).length;
  const id = await hands.write("重跑", { prompt: IDEA, videoSeconds: 20 });
  // Both submissions fall into one turn of the page, and the single chat paid below shows that
  // they made one plan.
  await page.evaluate((id) => void [1, 2].map(() => window.canvasDemo!.submitGeneration(id)), id);
  await agree("铺到画布");

  // Its voices take until the second press has been heard.
  await practice.hold(true);
  // The refusal meets one shot of three. One is paid in the first run, so the second run has two
  // left: 1 + 2 = 3 videos.
  await practice.fail({
    path: "/v1/videos",
    method: "POST",
    status: 400,
    code: "invalid_request",
    message: "拒收",
  });
  await press("[data-lf-run]");
  await agree("开始混合生成 (3 段)");
  await says("[data-lf-run]:disabled", "出片中");
  // A disabled button ignores clicks, so it is enabled by hand to reach the check behind it.
  await page.$eval("button[data-lf-run]", (button) => {
    button.disabled = false;
    button.click();
  });
  await toast("还有任务在跑");
  await openProject(page, "别处");
  // Released only after the project was left, so the run's results come while another canvas is
  // open and must not land there.
  await practice.hold(false);
  await expect.poll(async () => (await paid()).video).toBe(1);
  expect(await hands.nodes()).toEqual([]);

  await openProject(page, "重跑");
  await expect.poll(bar).toContain("重跑 · 2");
  await press("[data-lf-run]");
  await says(".modal", "其中 1 段上次失败");
  // The wait starts before the press, as the progress may be gone quickly.
  const stitching = page.waitForSelector(".stitch-progress");
  await agree("开始混合生成 (2 段)");
  await stitching;
  await page.reload();
  await openProject(page, "重跑");
  const film = await hands.stitch();

  expect(factsOf(mediaFile(program, film)).seconds).toBeCloseTo(20, 1);
  expect(await paid()).toEqual({ chat: 1, image: 4, speech: 2, video: 3 });
  const orders = (await practice.films()).slice(sent).map(({ images, audios }) => `${images} ${audios}`);
  expect(orders.sort()).toEqual(["2 1", "3 1", "3 1"]);
  expect(await hands.marked("longformMaster")).toHaveLength(1);
});

test("a plan that is made while the user is elsewhere waits for them, also when the model's answers are of no use", async () => {
  const paid = await hands.tally();
  // Prose and broken JSON: both answers are paid, and the plan then falls back on the idea itself
  // as the prompt.
  await program.practice.answer([{ content: "好的，正在规划" }, { content: "{" }]);
  await program.practice.fail({ path: "/v1/chat", delay: 3000 });
  const id = await hands.write("等着", { prompt: IDEA, videoSeconds: 30 });
  await page.evaluate(async (id) => {
    const planned = window.canvasDemo!.submitGeneration(id);
    // Leaves only once planning visibly runs; the three-second delay keeps it open long enough.
    while (!document.querySelector(".node-work")) await new Promise(requestAnimationFrame);
    window.replica!.navigate("projects");
    await planned;
  }, id);
  expect(await page.$("#longfilmPlanBody")).toBeNull();
  await openProject(page, "等着");
  // Shows the waiting plan without asking the model again: the count stays at two chats.
  await page.evaluate((id) => window.canvasDemo!.submitGeneration(id), id);
  await hands.says("#longfilmPlanBody", "2 段 · 合计 0:30");
  expect(await page.$eval("textarea[data-film-prompt='1']", ({ value }) => value)).toBe(IDEA);
  expect(await paid()).toEqual({ chat: 2 });
});
