/*
 * Lets the program work without anyone at its canvas: chat messages arrive through bots, tasks
 * run, and films and pictures are published. One program with its practice services serves all
 * tests, and they build on each other in order. The contact approved on QQ is used again by the
 * next test, the WeChat connection by the film test, and the film's published entry is looked up
 * in the last test. Since messages, payments and button presses add up, most checks compare with a
 * value taken at the start of the test.
 */
import { createHash } from "node:crypto";
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import type { TaskInput } from "../common/records/schedules";
import { signIn } from "./support/account";
import { mediaFile } from "./support/hands";
import { factsOf } from "./support/recreation";
import { type Program, startProgram } from "./support/rig";
import { leave, signInAt } from "./support/web.fixture";

let program: Program;
let page: Page;

/**
 * A locator waits until the element is visible, enabled and at rest, so callers need no wait of
 * their own before a press.
 */
const press = (selector: string) => page.locator(selector).click();
const shows = (selector: string, text: string) =>
  expect.poll(() => page.$eval(selector, (one) => one.textContent)).toContain(text);
const sha256 = (file: string) => createHash("sha256").update(readFileSync(file)).digest("hex");
/**
 * The tests take the first entry as the latest run.
 */
const runs = () => page.evaluate(async () => (await window.kelvoDesktop!.schedules.runs({})).data!);
const published = () =>
  page.evaluate(async () => (await window.kelvoDesktop!.knowledge.list({ category: "published" })).filtered);

async function openTab(name: string) {
  await press("[data-route='schedules']");
  await press(`#scheduleTabs [data-tab='${name}']`);
}

/**
 * Waits for at least `count` new messages but returns all that came since `before`. A surplus
 * message thus makes the returned list too long for the expected one and fails the test, instead
 * of being cut off.
 */
async function sentSince(before: number, count: number) {
  await expect
    .poll(async () => (await program.practice.botSent()).length)
    .toBeGreaterThanOrEqual(before + count);
  return (await program.practice.botSent()).slice(before);
}

/** Half a day away: the tests start their tasks, no clock does. */
const schedule = {
  mode: "daily",
  time: `${String((new Date().getHours() + 12) % 24).padStart(2, "0")}:00`,
} as const;

/**
 * `input` is spread last, so a test could bring its own schedule. The outcome is read from `runs`
 * or from the messages sent.
 */
const runTask = (input: TaskInput) =>
  page.evaluate(
    async (input) => {
      const { schedules } = window.kelvoDesktop!;
      await schedules.runNow({ id: (await schedules.create(input)).data!.id });
    },
    { schedule, ...input },
  );

beforeAll(async () => {
  program = await startProgram({ KELVO_BROWSER_HOME: "about:blank", KELVO_PUBLISH_CONFIRM_MS: "20000" });
  page = await program.page();
  await signIn(program, page);
});
afterAll(() => leave(program));

test("a wish from WeChat is paid once and arrives once, also when it comes again after a kill", async () => {
  const { practice } = program;
  await openTab("channels");
  await press("[data-bot='scan']");
  await page.waitForSelector(".bot-qr");
  await practice.botScan();
  await shows("[data-part='weixin-head']", "在线");
  await press("[data-bot='remote']");
  await page.waitForSelector("[data-bot='remote'][aria-checked='true']");
  // Leaves a mark on the page if an agent event reaches it; the check further down wants none, so
  // the bot's work must stay out of the open window.
  await page.evaluate(() => {
    window.kelvoDesktop!.mirabo.onAgentEvent(() => document.body.setAttribute("data-heard", ""));
  });

  const wish = { channel: "weixin", id: "7400000000000000001", text: "画一只猫" } as const;
  // Has no id and asks for something else, so its answer shows that the messages before it have
  // been dealt with.
  const later = { channel: "weixin", text: "/知识库" } as const;
  // The wish is said twice under one id. Three messages are due in all: words and picture for the
  // wish, and one reply to `later`.
  for (const message of [wish, wish, later]) await practice.botSay(message);
  const sent = await sentSince(0, 3);
  const [picture] = readdirSync(join(program.userData, "media")).filter((name) => name.endsWith(".png"));
  // The digest shows that the very file from the media folder was sent, not merely some image.
  expect(sent).toMatchObject([
    { text: expect.stringContaining("做好了") },
    { file: { kind: "image", sha256: sha256(join(program.userData, "media", picture)) } },
    { text: expect.stringContaining("创作知识库") },
  ]);
  expect(await page.$("[data-heard]")).toBeNull();
  expect(await page.evaluate(() => window.replica!.state.projects.map(({ name }) => name))).toContain(
    "微信对话",
  );

  await page.close();
  await program.restart();
  page = await program.page();
  // The wish comes once more with its old id after the restart. Only `later` may be answered, and
  // the count of paid images stays at 1.
  for (const message of [wish, later]) await practice.botSay(message);
  expect(await sentSince(0, 1)).toMatchObject([{ text: expect.stringContaining("创作知识库") }]);
  expect(await practice.paid()).toMatchObject({ image: 1 });
});

test("a stranger on QQ starts nothing until approved; the bot outlasts a dropped connection and brings notices", async () => {
  const { practice } = program;
  // Taken before the stranger writes, so that a reply or a payment for the unapproved message
  // would show.
  const [before, paid] = [(await practice.botSent()).length, await practice.paid()];
  await openTab("channels");
  await page.type("[name='appId']", "1024");
  // The line break is typed as Enter, which sends the form.
  await page.type("[name='secret']", "practice\n");
  await shows("[data-part='qqbot-head']", "在线");
  await practice.botSay({ channel: "qqbot", from: "bert", text: "画一只狗" });
  await shows("[data-part='pending']", "画一只狗");
  // The message waits for approval by now, and the whole account of payments must be unchanged.
  expect(await practice.paid()).toEqual(paid);
  await press("[data-bot='approve']");
  await shows("[data-part='qqbot-people']", "c2c:bert");

  await practice.botDrop();
  // Said after the connection was dropped; the id comes back as `context` of the reply and so ties
  // the two together.
  await practice.botSay({ channel: "qqbot", from: "bert", text: "你好吗？", id: "while-away" });
  // Counted from `before`, so an answer to the message that had been held back would appear here
  // as one too many.
  expect(await sentSince(before, 1)).toMatchObject([{ to: "c2c:bert", context: "while-away" }]);

  // One of the two receivers exists, the other does not, which tests both outcomes in a single
  // run.
  await runTask({
    name: "问候",
    prompt: "你好吗？",
    canvasMode: "none",
    notify: { channels: ["qq", "weixin:nobody"] },
  });
  expect(await sentSince(before + 1, 1)).toMatchObject([
    { to: "c2c:bert", text: expect.stringContaining("[Kelvo Design 定时任务] 问候\n") },
  ]);
  // A notice that cannot be delivered is listed in the run but does not make it fail.
  await expect
    .poll(async () => (await runs())[0])
    .toMatchObject({ status: "succeeded", undelivered: [expect.stringContaining("nobody")] });
  expect((await practice.paid()).image).toBe(paid.image);
});

test("a chat message leaves no task behind that may spend more than the message", async () => {
  const { practice } = program;
  // A scripted answer that calls the tool for making tasks; `args` is spread last and can add a
  // mode or an interval.
  const make = (args: object) => ({
    content: JSON.stringify({ tool: "schedule_create", args: { name: "猫", prompt: "画一只猫", ...args } }),
  });
  // Sets the limit, lets the bot answer with the tool call, and returns how many tasks of that
  // name exist afterwards. The count runs over all calls, so the expected 0, 0, 1 mean that only
  // the third call made one.
  const wish = async (maxCredits: number, args: object) => {
    const before = (await practice.botSent()).length;
    await page.evaluate(
      (maxCredits) => window.kelvoDesktop!.channels.updateRemote({ enabled: true, maxCredits }),
      maxCredits,
    );
    // The answers must be laid out before the message is said, since the message uses them up:
    // first the tool call, then the closing words.
    await practice.answer([make(args), { content: JSON.stringify({ reply: "听到了" }) }]);
    await practice.botSay({ channel: "qqbot", from: "bert", text: "一直画猫" });
    // The reply comes after the tool call, so the list of tasks is read when the attempt is over.
    expect(await sentSince(before, 1)).toMatchObject([{ text: expect.stringContaining("听到了") }]);
    const { data } = await page.evaluate(() => window.kelvoDesktop!.schedules.list());
    return data!.tasks.filter(({ name }) => name === "猫").length;
  };
  expect(await wish(0, {})).toBe(0);
  // The same limit as in the next call, but repeated every minute: the repetition alone is what
  // rules this task out.
  expect(await wish(10, { mode: "interval", interval_minutes: 1 })).toBe(0);
  expect(await wish(10, {})).toBe(1);
});

test("a film of four shots is made in order, keeps its voices, becomes a draft, and WeChat says so", async () => {
  const { practice } = program;
  const before = (await practice.botSent()).length;
  await signInAt(page, "douyin");
  await page.evaluate(() => window.kelvoBrowserPane!.close());
  await openTab("tasks");
  // Name, prompt, limit and schedule are filled in from here; publishing and the notice are chosen
  // by hand in the form below.
  await page.evaluate((schedule) => {
    const pipeline = { videoResolution: "480P" };
    const prompt = "做一条四个镜头的短片，每个 4 秒，讲早餐";
    window.kelvoSchedulesPage!.openTaskModal({
      isTemplate: true,
      name: "早餐",
      prompt,
      maxCredits: 500,
      pipeline,
      schedule,
    });
  }, schedule);
  for (const box of ["autoRenderVideo", "publishEnabled"]) await press(`[name='${box}']`);
  await press("[name='platform'][value='douyin']");
  await shows("[data-login-state='douyin']", "已登录");
  await page.select("[name='submitMode']", "draft");
  await page.type("[name='titleTemplate']", "今天的{{taskName}}");
  await press("label:has([name='chat'][value='weixin:'])");
  await press(".schedule-editor [type='submit']");
  await shows("[data-task]", "早餐");
  await press("[data-task] [data-schedule='run']");

  const [notice] = await sentSince(before, 1);
  // The flag `s` lets the dots run across line breaks, so heading, remark on the voice and
  // publishing result must come in this order.
  expect(notice.text).toMatch(/定时任务\] 早餐\n.*沿用了第一段的音色.*抖音：已存草稿/s);
  // One video for each of the four shots, and a single transcription for the whole film.
  expect(await practice.paid()).toMatchObject({ video: 4, transcription: 1 });
  // The first shot is made without a sound to follow; the three after it are each given at least
  // one.
  expect((await practice.films()).map(({ audios }) => audios > 0)).toEqual([false, true, true, true]);
  const { tasks } = JSON.parse(readFileSync(join(program.userData, "practice/state.json"), "utf8"));
  const spans = Object.values<{ createdAt: number; finishedAt: number }>(tasks).sort(
    (a, b) => a.createdAt - b.createdAt,
  );
  // Counts for each start how many films were being made at that moment, itself included. With
  // spans 0 to 5, 6 to 10 and 7 to 12 the result is 1, 1, 2. Looking at starts is enough, because
  // the number can only rise when a film begins.
  const atOnce = spans.map(
    ({ createdAt: time }) => spans.filter((one) => one.createdAt <= time && time < one.finishedAt).length,
  );
  // The second shot has to wait for the first to be finished; later ones may overlap, two at a
  // time.
  expect(spans[1].createdAt).toBeGreaterThan(spans[0].finishedAt);
  expect(Math.max(...atOnce)).toBeLessThanOrEqual(2);

  const entries = await published();
  expect(entries).toMatchObject([{ platform: "douyin", workspace: (await runs())[0].workspace }]);
  const film = mediaFile(program, entries[0].mediaUrl);
  // Four shots of 4 seconds make 16; with 0 digits the length may differ by less than half a
  // second.
  expect(factsOf(film).seconds).toBeCloseTo(16, 0);
  // The title shows that the placeholder was replaced by the task's name, and the digest that the
  // site got the same film as the knowledge base.
  expect(await practice.posts()).toMatchObject([
    { mode: "draft", title: "今天的早餐", files: [{ sha256: sha256(film) }] },
  ]);
});

test("a post that the site does not confirm is pressed once, fails the run and is not noted", async () => {
  const { practice } = program;
  const [presses, entries] = [await practice.presses(), await published()];
  // Set before the run, so that the site is already silent when the post is pressed.
  await practice.creatorFault({ platform: "douyin", fault: "silent" });
  const autoPublish = { enabled: true, platforms: ["douyin"], submitMode: "direct" as const };
  // Two retries are allowed, yet the button may be pressed only once: the post might have gone
  // through unconfirmed, and a second press could publish it twice.
  await runTask({ name: "晚安", prompt: "画一只猫", retryCount: 2, autoPublish });
  await expect.poll(async () => (await runs())[0]).toMatchObject({ taskName: "晚安", status: "failed" });
  expect(await practice.presses()).toBe(presses + 1);
  expect(await published()).toEqual(entries);
});

test("the knowledge base is read, searched and edited on its tab", async () => {
  await openTab("knowledge");
  await shows(".knowledge-list", "今天的早餐");
  await press("[data-edit='']");
  // Markup in the title must stay text. The check on the entry reads `textContent`, where the tags
  // would be missing had they been parsed.
  await page.type(".knowledge-editor [name='title']", "<b>口头禅</b>");
  await press(".knowledge-editor [type='submit']");
  // The editor has to be gone before the search field behind it is used.
  await page.waitForSelector(".knowledge-editor", { hidden: true });
  await page.type("#scheduleKnowledge [type='search']", "口头禅");
  // The search has to narrow the list to the new entry, as the steps below take the first match.
  await page.waitForFunction(() => document.querySelectorAll(".knowledge-entry").length === 1);
  await press(".knowledge-entry [data-edit]");
  await page.type(".knowledge-editor [name='content']", "慢慢来");
  await press(".knowledge-editor [type='submit']");
  await shows(".knowledge-entry", "<b>口头禅</b>慢慢来");
  const saved = await page.evaluate(() => window.kelvoDesktop!.knowledge.search({ query: "口头禅" }));
  expect(saved.data).toMatchObject([{ fromWeb: false }]);
  await press(".knowledge-entry [data-delete]");
  await press("[data-confirm]");
  // The search words are still in the field, so the empty result concerns this entry and not the
  // whole base.
  await shows(".knowledge-list", "没有找到条目");
});
