/*
 * Walks one signed-in page through the workshop: a link is taken apart into a template, the
 * template is adapted to a product, and its segments are filmed through a practice gateway that
 * counts what was paid. The tests build on each other: each goes on from the page and the payment
 * counts that the one before it left, so their order matters. Delays, lost replies and quotas are
 * set on the gateway before the press that is to meet them.
 */
import { execFileSync } from "node:child_process";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { storedAddress } from "../common/addresses";
import { choosePath } from "./support/boxes";
import { mediaFile } from "./support/hands";
import { page, program } from "./support/signed-in";

/**
 * Matches an enabled button only. A locator waits for its target, so a press holds off until the
 * page allows the action.
 */
const press = (action: string, value?: string) =>
  page
    .locator(`#viralPage [data-act="${action}"]${value ? `[data-value="${value}"]` : ""}:not([disabled])`)
    .click();
const fill = (field: string, text: string) => page.locator(`#viralPage [data-field="${field}"]`).fill(text);
/**
 * While the region is missing, as during a reload, the text is empty, so a poll tries again
 * instead of failing.
 */
const shown = (selector = "#viralPage") =>
  page.$eval(selector, (region) => region.textContent).catch(() => "");
const says = (text: string) => expect.poll(shown).toContain(text);
/** A toast is soon gone: the wait for it begins before what brings it. */
const toasts = (text: string) => page.waitForSelector(`.toast ::-p-text(${text})`);
const values = (field: string) =>
  page.$$eval(`[data-field="${field}"]`, (all) => all.map((one) => (one as HTMLInputElement).value));
const videos = async () => (await program.practice.paid()).video ?? 0;

async function enter(task: string) {
  await page.locator('[data-route="viral"]').click();
  await press("task", task);
}
/**
 * A reload loses the place in the page, so the studio is entered anew before anything is read from
 * it.
 */
async function reload() {
  await page.reload({ waitUntil: "load" });
  await enter("studio");
}

test("a link becomes a template, and the template a film that is paid for once", async () => {
  await enter("deconstruct");
  await fill("url", "https://www.xiaohongshu.com/explore/1");
  await press("run");
  await says("该链接是图文作品");
  // Words stand before the link, as in a shared message; the address has to be found within them.
  await fill("url", "看看这个 https://v.douyin.com/a/");
  await press("run");
  await says("逐镜拆解时间轴（3 镜）");
  expect(await shown()).toContain("抖音 · ");
  expect((await values("spoken")).map((line) => line.slice(0, 4))).toEqual([
    "每天早上",
    "这瓶精华",
    "现在下单",
  ]);
  // The gateway takes a shot for the product's only when faces were counted in others and none in it.
  expect((await values("visual")).map((text) => text.slice(3, 5))).toEqual(["主讲", "商品", "主讲"]);
  await fill("title", "<i>我的</i>模板");
  await Promise.all([toasts("已存入"), press("save")]);

  await press("task", "library");
  await says("全部 (25)");
  // In the title `</i>` stands between these two words, so a match cannot rest on the phrase as a
  // whole.
  await page.type('[data-field="query"]', "我的 模板");
  // `textContent` still holds the tags only if the title was inserted as text; parsed as markup
  // they would be gone. Nothing before the title may contain an opening quote.
  expect(await shown(".viral-cards")).toMatch(/^[^“]*<i>我的<\/i>模板/);
  await press("use");
  const photo = join(program.userData, "杯.png");
  await sharp({ create: { width: 320, height: 320, channels: 3, background: "teal" } }).toFile(photo);
  await press("photos");
  await choosePath(page, photo, "导入");
  await page.waitForSelector(".viral-tile img");
  await fill("productName", "保温杯");
  await fill("sellingPoints", "单手就能打开");
  await press("adapt");
  await page.waitForSelector('[data-field="shotSpoken"]');
  expect((await values("shotSpoken"))[0]).toContain("保温杯");

  await press("stage", "generate");
  await page.select('[data-field="videoSeconds"]', "5");
  await page.select('[data-field="videoTier"]', "480p");
  await press("optimize");
  await says("已按当前分镜和素材优化");
  // One second short of the five chosen above, so the quote is refused; with 60 left the same
  // press succeeds.
  await program.practice.quota({ bucket: "videoSeconds", left: 4 });
  await Promise.all([toasts("本段需要 5 秒视频额度，当前剩余 4 秒"), press("quote")]);
  await program.practice.quota({ bucket: "videoSeconds", left: 60 });
  await press("quote");
  await says("当前剩余 60 秒");

  // Ten minutes is far longer than the test waits, so the order is still under way when the page
  // reloads.
  await program.practice.fail({ path: "/v1/videos/generations", method: "POST", delay: 600_000, times: 1 });
  await press("confirm");
  // Reloading before the order is on record would not show that it can be taken up again.
  await expect
    .poll(() => page.evaluate(async () => (await window.kelvoDesktop!.generations.inflight()).nodes.length))
    .toBe(1);
  await reload();
  await program.practice.clear();
  await says("本段已提交");
  const player = await page.waitForSelector("#viralStudioJobs video");
  // Browsers may refuse to play sound without a user's gesture, so the film is muted first.
  await player!.evaluate((film) => Object.assign(film, { muted: true }).play());
  await page.waitForFunction(
    () => document.querySelector<HTMLVideoElement>("#viralStudioJobs video")!.currentTime > 0,
  );
  // The film's address leads to the stored file, whose length is measured there. Rounding allows
  // for a container that is slightly off, as 5.04 becomes 5.
  const file = mediaFile(program, storedAddress(await player!.evaluate((film) => film.src)));
  const length = execFileSync(
    "ffprobe",
    ["-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", file],
    { encoding: "utf8" },
  );
  expect([Math.round(Number(length)), await videos()]).toEqual([5, 1]);
  // A finished order has to leave the list of jobs.
  await expect
    .poll(() => page.evaluate(async () => (await window.kelvoDesktop!.generations.list()).jobs))
    .toEqual([]);
});

test("after a lost reply no single press pays again", async () => {
  // The added words make the prompt differ from the one already filmed.
  await fill("videoPrompt", `${(await values("videoPrompt"))[0]}，再轻一些`);
  await press("quote");
  await program.practice.fail({ path: "/v1/videos/generations", method: "POST", lose: "reply", times: 1 });
  await press("confirm");
  await page.waitForSelector("#viralStudioJobs .field-error");
  // The first film and this one make two: the order was charged although its reply was lost. With
  // no confirm button left, a single press cannot order again.
  expect([await page.$('[data-act="confirm"]'), await videos()]).toEqual([null, 2]);
});

test("whoever has a keyframe made learns that a lost reply may be charged", async () => {
  await press("stage", "script");
  await program.practice.fail({ path: "/v1/images", method: "POST", lose: "reply", times: 1 });
  await Promise.all([toasts("可能已经生成并计费"), press("keyframe")]);
});

test("a keyframe and a take that are on their way at a reload reach their segment, each paid once", async () => {
  await program.practice.fail({ path: "/v1/images", method: "POST", delay: 600_000, times: 1 });
  await program.practice.hold(true);
  await press("keyframe");
  await press("take");
  // A speech that is counted has reached the gateway; an earlier reload could cut its order off.
  await expect.poll(async () => (await program.practice.paid()).speech).toBe(1);
  await reload();
  await program.practice.clear();
  await page.waitForSelector(".viral-keyframe :checked");
  await page.waitForSelector('[data-key="voice"] audio');
  // Two pictures are one from the test before, whose reply was lost, and one from here.
  expect(await program.practice.paid()).toMatchObject({ image: 2, speech: 1 });
});

test("a long template becomes a group, which is written and optimised in one go; its product can become a daily task", async () => {
  await press("task", "library");
  await press("use", "cn-chair");
  await press("stage", "product");
  await Promise.all([toasts("改写完成（GPT-6.2 Sol）"), press("adapt")]);
  await says("优化全部待审段（3 段");
  await press("batch");
  await says("各段提示词已就绪");
  // The count runs from the first test on. It fits one payment for each of four presses: adapt and
  // optimize there, adapt and batch here. The batch over three segments thus counts once.
  expect((await program.practice.paid()).prompt).toBe(4);
  for (const part of [1, 2, 3]) {
    const choice = `#viralPage [data-key="group"] .choice:nth-child(${part})`;
    await page.locator(choice).click();
    // Read before the choice has taken effect, the prompt could still be that of the segment
    // before.
    await page.waitForSelector(`${choice}[aria-pressed="true"]`);
    // The lookahead refuses a prompt that mentions the template's own scene or product anywhere,
    // and the rest demands the new product. With the `s` flag the dot also crosses line breaks.
    expect((await values("videoPrompt"))[0]).toMatch(/^(?!.*(?:湖面|靠背)).*保温杯/s);
  }
  await press("daily");
  await page.waitForSelector(".modal input");
  expect(await page.$$eval(".modal input", (all) => all.map(({ value }) => value))).toContain(
    "每日爆款复刻 · 运动与户外",
  );
});
