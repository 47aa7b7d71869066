/*
 * Drives the running program through its page and checks both what a publish call answers and what
 * the practice side received. One program, one page and one local web site serve the tests in
 * order; media files, canvas and sign-ins are set up once. Counts are taken anew before each test,
 * so that sinceBefore tells only what the current test caused. Faults and model answers are queued
 * before the call or message that meets them, because answers are taken in order. Tabs, profiles
 * and the state of the pane carry over, so a test that changes what a later one needs puts it
 * back.
 */
import { createHash, randomBytes } from "node:crypto";
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, beforeEach, expect, test } from "vitest";
import { PLATFORM_ORDER } from "../common/platforms";
import { signIn } from "./support/account";
import { decide, hears, newCanvas, say, toast } from "./support/hands";
import { type Program, startProgram } from "./support/rig";
import { browserOf, clickWeb, leave, paneShows, signInAt, stateOf } from "./support/web.fixture";
import { DESK_PLACES, startWebSite, type WebSite } from "./support/web-site";

/**
 * Random bytes give each file its own digest, so a post that arrives with the wrong file or a
 * damaged one cannot match. Nothing here is a playable film or a real picture.
 */
const FILES = { "film.mp4": randomBytes(300_000), "a.png": randomBytes(900), "b.png": randomBytes(700) };
type Name = keyof typeof FILES;
const srcOf = (name: string) => `kelvo-media://media/${name}`;
/**
 * Builds the record that a received file must match. The digest is taken from the bytes in memory
 * and not from the copy on disk, so damage anywhere on the way to the site shows. For a.png it
 * asks for 900 bytes and the hash of just those.
 */
const arrived = (name: Name) => ({
  name,
  bytes: FILES[name].length,
  sha256: createHash("sha256").update(FILES[name]).digest("hex"),
});

let program: Program;
let page: Page;
let site: WebSite;
let before = { posts: 0, presses: 0 };

/**
 * Cuts off what was there when the test began: with 2 posts and 3 presses before, and 3 posts and
 * 4 presses now, it answers the third post and 1 press. This holds only while new posts are added
 * at the end of the list.
 */
async function sinceBefore() {
  const [posts, presses] = [await program.practice.posts(), await program.practice.presses()];
  return { posts: posts.slice(before.posts), presses: presses - before.presses };
}

beforeAll(async () => {
  site = await startWebSite();
  program = await startProgram({ KELVO_BROWSER_HOME: "about:blank", KELVO_PUBLISH_CONFIRM_MS: "15000" });
  page = await program.page();
  await signIn(program, page);
  await newCanvas(page);
  // The folder lies in the program's own user data, whose path is known only once the program has
  // started. The files are written before the canvas is told of them, so that each source leads to
  // something.
  mkdirSync(join(program.userData, "media"), { recursive: true });
  for (const [name, bytes] of Object.entries(FILES)) {
    writeFileSync(join(program.userData, "media", name), bytes);
    // Every file gets the same title, and the first test finds these words again in the title, the
    // text and the tags that are written for the film.
    const media = { kind: name.endsWith("mp4") ? "video" : "image", src: srcOf(name), title: "雨后的城市" };
    await page.evaluate((media) => window.kelvoCanvasInsertMedia!(media), media);
  }
  for (const platform of PLATFORM_ORDER) await signInAt(page, platform);
});
beforeEach(async () => {
  await program.practice.clear();
  // Read after the clearing, never before it. Counts from before would be too high for a list that
  // has been emptied, and slice would then hide new posts.
  before = { posts: (await program.practice.posts()).length, presses: await program.practice.presses() };
});
afterAll(async () => {
  await leave(program);
  site.close();
});

test("from the workbench: the copy is written, and two presses publish once", async () => {
  await page.click(".browser-rail [data-subnav='publish']");
  await page.locator("[data-platform='douyin']").click();
  await page.locator(`[data-asset='${srcOf("film.mp4")}']`).click();
  await page.locator("[data-write]").click();
  await toast(page, "已自动生成标题、正文与话题标签");
  await page.click("[data-part='preview']");
  // No Enter follows, so the tag is still loose in its field when the post is sent. It must go out
  // all the same, as the last of the four tags.
  await page.type("[data-part='tag']", "还没回车");
  // Both clicks come at once, before the first can have finished. One press and one post are
  // expected below, so the second click has to be swallowed.
  await page.click("[data-submit]", { count: 2 });
  await toast(page, "已发布到抖音");
  expect(await sinceBefore()).toMatchObject({
    presses: 1,
    posts: [
      {
        platform: "douyin",
        mode: "direct",
        title: "雨后的城市，值得一看",
        aiGenerated: false,
        content: expect.stringMatching(/^这一条记录的是雨后的城市。.*（练习文案）$/),
        tags: ["雨后的城市", "创作日常", "灵感记录", "还没回车"],
        files: [arrived("film.mp4")],
      },
    ],
  });
});

const FILM: Name[] = ["film.mp4"];
const NO_SIGN = "已点击发布，但页面没有确认。请到创作者中心核对，不要直接重发";
/**
 * For use inside an expected object, where a message need only contain these words. Plain strings
 * such as NO_SIGN must match in full.
 */
const text = (part: string) => expect.stringContaining(part);

// Each row gives platform, mode, files, fault, expected presses, expected posts and the part of
// the answer that matters. Presses and posts are counted apart because they can differ: a refused
// draft is 1 press and 0 posts, while a silent page has 1 of each although the answer is not ok.
test.each([
  [
    "xiaohongshu",
    "direct",
    ["a.png", "b.png"],
    undefined,
    1,
    1,
    { ok: true, clickedPublish: true, savedDraft: false },
  ],
  ["shipinhao", "draft", FILM, undefined, 1, 1, { ok: true, clickedPublish: false, savedDraft: true }],
  [
    "kuaishou",
    "preview",
    FILM,
    undefined,
    0,
    0,
    { ok: true, message: text("尚未发布"), filled: { aiGeneratedChecked: true } },
  ],
  ["kuaishou", "direct", FILM, "silent", 1, 1, { ok: false, clickedPublish: true, error: NO_SIGN }],
  [
    "douyin",
    "draft",
    FILM,
    "refuse",
    1,
    0,
    { ok: false, savedDraft: false, error: text("练习站点拒绝了这条作品") },
  ],
  ["xiaohongshu", "direct", FILM, "no-ai-box", 0, 0, { ok: false, aiDisclosure: { checked: false } }],
  ["douyin", "preview", FILM, "no-ai-box", 0, 0, { ok: true, message: text("声明未能勾选") }],
  ["xiaohongshu", "direct", FILM, "captcha", 0, 0, { ok: false, error: text("页面要求人工验证") }],
  ["shipinhao", "direct", FILM, "folded-ai-box", 1, 1, { ok: true, aiDisclosure: { checked: true } }],
  ["shipinhao", "direct", FILM, "upload-fails", 0, 0, { ok: false, error: "上传素材失败：上传失败，请重试" }],
] as const)("%s, %s, %j, fault %s", async (platform, submitMode, files, fault, presses, posts, result) => {
  await program.practice.creatorFault({ platform, fault });
  // The post's own words are no sign of the page.
  const copy = { title: "发布成功的\n一二三四五六七八九十一二三四五六", content: "第一行\n祝你发布成功" };
  // The tags are untidy on purpose. "#雨 夜" has to lose its sign and fall into two tags, and the
  // second "雨" is a duplicate, so "雨" and "夜" are what should arrive.
  const request = {
    ...copy,
    platform,
    submitMode,
    tags: ["#雨 夜", "雨"],
    aiGenerated: true,
    files: files.map(srcOf),
  };
  expect(await browserOf(page).publishPost(request)).toMatchObject(result);
  // Whoever finds the filled form must not send it a second time without knowing.
  const { tabs, activeTabId } = await stateOf(page);
  // The tab that was filled in is the active one after publishing, so its warning is looked up by
  // the active id. Only the silent fault leaves one; in the other rows it must be the empty
  // string.
  const { warning } = tabs.find(({ id }: { id: string }) => id === activeTabId);
  expect(warning).toEqual(fault === "silent" ? text("可能已经发出") : "");
  if (warning) {
    // It covers nothing of the page, whose own button may stand at its end.
    const notice = (await (await page.waitForSelector("#browserFailure", { visible: true }))!.boundingBox())!;
    const shown = (await (await page.$("#browserBody"))!.boundingBox())!;
    expect(shown.y + shown.height).toBeLessThanOrEqual(notice.y);
  }
  // The title has 22 characters once its line break has become a space. A limit of 20 cuts the
  // last two, 16 cuts six, and 30 leaves it whole, so one title tries both the cut and the uncut
  // case.
  const limit = { xiaohongshu: 20, shipinhao: 16, douyin: 30, kuaishou: 30 }[platform];
  const post = {
    platform,
    mode: submitMode,
    content: copy.content,
    tags: ["雨", "夜"],
    aiGenerated: true,
    title: copy.title.replace("\n", " ").slice(0, limit),
    files: files.map(arrived),
  };
  // With 0 posts the filled array is empty, and an empty array matches only an empty one. A post
  // that should not have gone out therefore fails the row as surely as a missing one.
  expect(await sinceBefore()).toMatchObject({ presses, posts: Array(posts).fill(post) });
});

// One title is sent to four platforms and arrives in three shapes. Two keep it, shipinhao gets a
// space for the comma and loses the mark at the end, and on kuaishou, where this fault is set, the
// title field stays empty and the title becomes the first line of the text.
test.each([
  ["xiaohongshu", undefined, "雨后，去山里走走！", "慢慢走"],
  ["douyin", undefined, "雨后，去山里走走！", "慢慢走"],
  ["kuaishou", "asks-again", "", "雨后，去山里走走！\n慢慢走"],
  ["shipinhao", undefined, "雨后 去山里走走", "慢慢走"],
] as const)("a declared film goes out on %s, once", async (platform, fault, title, content) => {
  await program.practice.creatorFault({ platform, fault });
  const tags = ["雨", "山", "路", "茶"];
  const copy = { title: "雨后，去山里走走！", content: "慢慢走", tags, aiGenerated: true };
  const request = { ...copy, platform, submitMode: "direct", files: FILM.map(srcOf) };
  expect(await browserOf(page).publishPost(request)).toMatchObject({
    ok: true,
    aiDisclosure: { checked: true },
  });
  const post = { title, content, tags, aiGenerated: true, files: FILM.map(arrived) };
  expect(await sinceBefore()).toMatchObject({ presses: 1, posts: [post] });
});

// The answer is not ok in any of these rows, yet the last two did put a post out. There the
// message has to say that the work may be out, since a caller who reads only the failure would
// send it twice.
test.each([
  ["douyin", "wants-cover", 1, 0, "请设置封面"],
  ["xiaohongshu", "deaf-list", 0, 0, "页面上的声明没有勾上"],
  ["kuaishou", "user-sends", 1, 1, "作品可能已经发出"],
  ["douyin", "user-hurries", 1, 1, "作品可能已经发出"],
] as const)(
  "%s, %s: what went wrong is told, and whether a post may be out",
  async (platform, fault, presses, posts, why) => {
    await program.practice.creatorFault({ platform, fault });
    const request = {
      platform,
      title: "雨后",
      files: FILM.map(srcOf),
      aiGenerated: true,
      submitMode: "direct",
    };
    expect(await browserOf(page).publishPost(request)).toMatchObject({ ok: false, error: text(why) });
    expect(await sinceBefore()).toMatchObject({ presses, posts: Array(posts).fill({ platform }) });
  },
);

// No submit mode is given, so each form is filled in and left for the user. The ids are kept as
// they come, and only after both calls is each tab asked where it is. Had the second post taken
// over the first one's tab, the first address would name the wrong platform.
test("a post that waits for its user's look is not taken away by the next one", async () => {
  const browser = browserOf(page);
  const shown: [string, string][] = [];
  for (const platform of ["douyin", "xiaohongshu"]) {
    const post = { platform, title: "雨后", files: [srcOf("film.mp4")] };
    expect(await browser.publishPost(post)).toMatchObject({ ok: true });
    shown.push([platform, (await stateOf(page)).activeTabId]);
  }
  for (const [platform, tabId] of shown) {
    expect((await browser.listFileInputs({ tabId })).url).toContain(`creator.${platform}.`);
  }
});

// Three forms are left filled in, then the film goes out on xiaohongshu under another title. Only
// the first form shares both platform and file with it. The second has another file and the third
// another platform, so their warnings stay empty, and the differing title does not save the first
// from its own.
test("a post that is out says so where it still lies filled in, and no other one does", async () => {
  const browser = browserOf(page);
  const filled: string[] = [];
  for (const [platform, file] of [
    ["xiaohongshu", "film.mp4"],
    ["xiaohongshu", "a.png"],
    ["kuaishou", "film.mp4"],
  ]) {
    expect(await browser.publishPost({ platform, title: "山里", files: [srcOf(file)] })).toMatchObject({
      ok: true,
    });
    filled.push((await stateOf(page)).activeTabId);
  }
  const post = { platform: "xiaohongshu", title: "山里的早晨", files: FILM.map(srcOf), submitMode: "direct" };
  expect(await browser.publishPost(post)).toMatchObject({ ok: true });
  const { tabs } = await stateOf(page);
  // The order of the ids is kept, so the warnings stand in the order in which the forms were
  // filled. A tab that had been closed or replaced would make this line throw.
  const warnings = filled.map((id) => tabs.find((tab: { id: string }) => tab.id === id).warning);
  expect(warnings).toEqual([text("已经从另一个标签页发布出去了"), "", ""]);
});

test("neither a sign-in nor a post is opened over what the user is writing", async () => {
  const browser = browserOf(page);
  await browser.open({ url: `${site.origin}/`, newTab: true });
  await paneShows(page, site.origin);
  const { activeTabId: written } = await stateOf(page);
  await clickWeb(page, 100, DESK_PLACES.text);
  await page.keyboard.type("a");
  // The letter has to have reached the page first. Until then the tab holds nothing that the user
  // has written, and the test would prove little.
  await expect.poll(() => site.told).toContain("writes a");
  const post = { platform: "douyin", title: "雨后", files: [srcOf("film.mp4")] };
  for (const open of [
    () => browser.openPlatformLogin({ platform: "douyin" }),
    () => browser.publishPost(post),
  ]) {
    // Each round starts on the written tab again, because the round before it has left another one
    // active.
    await browser.action({ action: "switch-tab", tabId: written });
    expect(await open()).toMatchObject({ ok: true });
    const { tabs, activeTabId } = await stateOf(page);
    expect(activeTabId).not.toBe(written);
    expect(tabs).toContainEqual(expect.objectContaining({ id: written, url: `${site.origin}/` }));
  }
});

test("whoever writes in a web page or on the canvas loses no letter to a task that works on the web", async () => {
  const browser = browserOf(page);
  await browser.open({ url: `${site.origin}/`, newTab: true });
  await paneShows(page, site.origin);
  // The list of tabs is set aside, since the task may open tabs of its own while it works. What
  // remains, such as the active tab, must be the same afterwards, and the tabs are only counted.
  // This name hides the outer one within the test.
  const { tabs: _, ...before } = await stateOf(page);
  const count = async () => (await stateOf(page)).tabs.length;
  const tabCount = await count();
  /** Types for as long as the task works, and answers what was typed. */
  async function typeBeside(arrived = async (_: string) => {}) {
    // Three answers call a tool and the fourth ends the task. They are queued before the task is
    // started, which begins to take them as soon as it runs.
    await program.practice.answer([
      step("browser_open", { url: `${site.origin}/` }),
      step("browser_act", { instruction: "向下滚动" }),
      step("browser_control", { action: "new_tab", url: `${site.origin}/long` }),
      final("看过了"),
    ]);
    await page.evaluate(async () => {
      const { schedules } = window.kelvoDesktop!;
      const task = await schedules.create({ name: "看价格", prompt: "看看价格", canvasMode: "none" });
      await schedules.runNow({ id: task.data!.id });
    });
    const status = () =>
      page.evaluate(async () => (await window.kelvoDesktop!.schedules.runs({})).data![0]!.status);
    let typed = "";
    // The status is asked before each letter, so typing goes on for as long as the task does.
    // Letters run from a to z and start over: with 26 typed, the next is a again. A task that was
    // over at once would leave the answer empty.
    while ((await status()) === "running") {
      const letter = String.fromCharCode(97 + (typed.length % 26));
      await page.keyboard.type(letter, { delay: 50 });
      typed += letter;
      await arrived(typed);
    }
    expect(await status()).toBe("succeeded");
    return typed;
  }
  await clickWeb(page, 100, DESK_PLACES.text);
  // Waiting after each letter for the whole word so far finds a lost or misplaced letter right
  // where it happens, not just at the end.
  await typeBeside((typed) => expect.poll(() => site.told).toContain(`writes ${typed}`));
  expect((await toolResults()).slice(-3)).toMatchObject([
    { ok: true, data: { url: `${site.origin}/` } },
    { ok: true, data: { fastDom: true } },
    { ok: true, data: { activeUrl: `${site.origin}/long` } },
  ]);
  // Its tabs go with it.
  await expect.poll(count).toBe(tabCount);
  expect(await stateOf(page)).toMatchObject(before);

  await page.click("#browserBackToCanvas");
  await page.focus("#chatInput");
  expect(await page.$eval("#chatInput", (field) => (field as HTMLTextAreaElement).value)).toBe("");
  // The same task runs again, this time with the keyboard in the chat field. The field was checked
  // to be empty first, so its value can be compared with exactly what was typed, and the pane must
  // not have opened by itself.
  const words = await typeBeside();
  expect(await page.$eval("#chatInput", (field) => (field as HTMLTextAreaElement).value)).toBe(words);
  expect(await page.evaluate(() => window.kelvoBrowserPane!.isOpen())).toBe(false);
  await page.$eval("#chatInput", (field) => ((field as HTMLTextAreaElement).value = ""));
  // The next test measures the body of the pane without opening it, and an element that is not
  // shown has no box to measure.
  await page.evaluate(() => window.kelvoBrowserPane!.open());
});

test("a model that points at the publish button presses nothing", async () => {
  await program.practice.creatorFault({ platform: "kuaishou", fault: "no-ai-box" });
  const { width, height } = (await (await page.$("#browserBody"))!.boundingBox())!;
  // The model gives places in thousandths of the picture. Pixel 165 in a body 825 wide is 165000 /
  // 825 = 200, so the division by the measured size makes the answer land on the same spot at any
  // window size.
  await program.practice.answer({ content: JSON.stringify({ x: 165_000 / width, y: 468_000 / height }) });
  const request = {
    platform: "ks",
    title: "雨",
    files: [srcOf("film.mp4")],
    aiGenerated: true,
    submitMode: "direct",
  };
  expect(await browserOf(page).publishPost(request)).toMatchObject({ ok: false, error: text("没有勾上") });
  expect(await sinceBefore()).toEqual({ presses: 0, posts: [] });
});

test("a title field that says nothing of itself is found by a model that looks, or the title leads the text", async () => {
  const post = { title: "雨后", content: "正文", files: [srcOf("film.mp4")], submitMode: "draft" };
  for (const platform of ["douyin", "kuaishou"]) {
    await program.practice.creatorFault({ platform, fault: "bare-title" });
  }
  const { width, height } = (await (await page.$("#browserBody"))!.boundingBox())!;
  // One answer is queued for two platforms, and douyin comes first and uses it. For kuaishou there
  // is no place to point at, so its title has to lead the text: "雨后", a line break, then "正文".
  await program.practice.answer({ content: JSON.stringify({ x: 160_000 / width, y: 283_000 / height }) });
  for (const platform of ["douyin", "kuaishou"]) {
    expect(await browserOf(page).publishPost({ ...post, platform })).toMatchObject({ ok: true });
  }
  expect((await sinceBefore()).posts).toMatchObject([
    { title: "雨后", content: "正文" },
    { title: "", content: "雨后\n正文" },
  ]);
});

test("unseen posts go out one after the other, each from its own space, and leave the user's tab alone", async () => {
  const browser = browserOf(page);
  // The new profile becomes the active one, so the sign-in below belongs to it. The post without a
  // profile id goes out from here, the one with "default" from the first profile.
  await browser.createProfile({ name: "小号" });
  await signInAt(page, "kuaishou");
  const { activeTabId, activeUrl } = await stateOf(page);
  const post = { files: [srcOf("film.mp4")], submitMode: "direct", notifyRenderer: false };
  // All three are started at once, and the two good ones must still arrive in the order of the
  // calls. The posts have no content, so their titles are found again in it. The third mixes a
  // picture with a film and is turned down.
  const results = await Promise.all([
    browser.publishPost({ ...post, platform: "快手", title: "主号的", profileId: "default" }),
    browser.publishPost({ ...post, platform: "快手", title: "小号的" }),
    browser.publishPost({
      ...post,
      platform: "抖音",
      title: "没登录",
      profileId: "default",
      files: [srcOf("a.png"), ...post.files],
    }),
  ]);
  expect(results).toMatchObject([{ ok: true }, { ok: true }, { ok: false, error: text("不能混用") }]);
  const { posts } = await sinceBefore();
  expect(posts.map(({ content }) => content)).toEqual(["主号的", "小号的"]);
  expect(posts[0].account).not.toBe(posts[1].account);
  expect(await browser.publishPost({ ...post, platform: "dy", title: "没登录" })).toMatchObject({
    ok: false,
    needLogin: true,
  });
  expect(await stateOf(page)).toMatchObject({ activeProfileName: "小号", activeTabId, activeUrl });
  // Later tests need the sign-ins of the first profile, and the new one is signed in to kuaishou
  // only.
  await browser.switchProfile({ profileId: "default" });
});

test("a canvas film goes into a hidden input in a shadow root, and never into another tab than the named one", async () => {
  const browser = browserOf(page);
  await program.practice.creatorFault({ platform: "shipinhao", fault: "silent" });
  await browser.openPlatformLogin({ platform: "shipinhao" });
  await page.click(".browser-rail [data-subnav='upload']");
  await page.locator(`#browserSubnav .browser-asset:has(small)[data-asset='${srcOf("film.mp4")}']`).click();
  await page.locator("[data-send]").click();
  await toast(page, "已将 1 个素材填入右侧网页");
  // Each row breaks one thing, and its fields are spread last, so the two pictures replace the
  // single film while the other rows keep it. A tab that does not exist has to be an error;
  // falling back to the active tab would fill in the wrong page.
  for (const [request, error] of [
    [{ tabId: "tab-999" }, "找不到标签页 tab-999"],
    [{ selector: "[[" }, "上传控件选择器无效"],
    [{ selector: "#other" }, "未找到匹配选择器 #other"],
    [{ files: [srcOf("a.png"), srcOf("b.png")] }, "仅支持单文件上传"],
  ] as const) {
    expect(await browser.uploadFiles({ files: srcOf("film.mp4"), ...request })).toMatchObject({
      ok: false,
      error: text(error),
    });
  }
});

/**
 * Queued answers carry a tool call as JSON in plain text. Tests further up may use this too, since
 * their bodies run only after the whole module has been read; a table of test.each up there could
 * not.
 */
const step = (tool: string, args: object = {}) => ({ content: JSON.stringify({ tool, args }) });
const final = (reply: string) => ({ content: JSON.stringify({ reply }) });

/** What the model was last shown of its browser tools' results. */
async function toolResults() {
  const { turns } = (await program.practice.lastChat())!;
  const results = turns.filter(({ text }) => text.startsWith("[tool:browser_"));
  return results.map(({ text, images }) => ({ ...JSON.parse(text.slice(text.indexOf("{"))), images }));
}

test("the agent opens a page, works it with and without eyes, and sees its screenshot", async () => {
  await page.evaluate(() => window.kelvoBrowserPane!.open());
  const { width, height } = (await (await page.$("#browserBody"))!.boundingBox())!;
  // The pane was opened just to be measured. It is left again so that the check after the talk
  // shows that the agent brought it back.
  await page.click("#browserBackToCanvas");
  const field = { type: "click", x: 100_000 / width, y: (DESK_PLACES.field * 1000) / height };
  // Any request to the model that is not in this list would take another's answer.
  await program.practice.answer([
    step("browser_open", { url: `${site.origin}/` }),
    step("browser_act", { instruction: "点击「变红」" }),
    step("browser_act", { instruction: "在左上角的框里写一个词" }),
    {
      content: JSON.stringify({
        tip: "填写",
        actions: [field, { type: "type", text: "露营" }, { type: "key", key: "Enter" }],
      }),
    },
    { content: '```json\n{"done":true,"output":"写好了"}\n```' },
    step("browser_import_to_canvas", {
      urls: [`${site.origin}/moved`, `${site.origin}/login`],
      title: "参考",
    }),
    step("browser_screenshot"),
    final("看过了"),
  ]);
  await say(page, "看看这个网页");
  await hears(page, "看过了");
  await expect.poll(() => site.told).toEqual(expect.arrayContaining(["click red", "enter 露营"]));
  expect(await page.evaluate(() => window.kelvoBrowserPane!.isOpen())).toBe(true);

  const results = await toolResults();
  expect(results.map(({ data }) => data)).toMatchObject([
    { title: "书桌", topItems: [{ title: "第二个页面" }] },
    { fastDom: true, output: "已点击「变红」" },
    { fastDom: false, output: "写好了", steps: ["填写"] },
    { imported: [{ title: "参考 1" }], errors: [{ error: "下载到的不是图片或视频" }] },
    { width: Math.round(width), height },
  ]);
  // Compared in full, so the picture has to stand beside the data as an image of its own. The
  // exported chat, checked next, must hold none of its bytes.
  expect(results.at(-1)).toEqual({ ok: true, data: expect.anything(), images: [text("data:image/jpeg")] });
  expect(JSON.stringify(await page.evaluate(() => window.replica!.exportChatHistory!()))).not.toContain(
    "base64",
  );
});

test("the agent publishes only after a yes, and a model that never says done has failed", async () => {
  const film = (await page.evaluate(() => window.canvasDemo!.projectAssets())).find(
    ({ kind }) => kind === "video",
  )!;
  const post = {
    platform: "xiaohongshu",
    node_ids: [film.id],
    title: "雨",
    content: "夜",
    submit_mode: "direct",
  };
  // The four equal replies are all used up by the one page action. They claim success in words but
  // never send the done mark, so the action is reported as unconfirmed and only then does the
  // final answer get its turn.
  await program.practice.answer([
    step("browser_publish_post", post),
    step("browser_act", { instruction: "点击「发布」" }),
    ...Array(4).fill({ content: "好的，已经完成" }),
    final("发完了"),
  ]);
  await say(page, "发出去");
  await page.waitForSelector("#toolConfirmApprove");
  // The question is on the screen and nobody has answered it yet, which is the moment when a press
  // that came too early would show.
  expect((await sinceBefore()).presses).toBe(0);
  await decide(page);
  await hears(page, "发完了");
  expect(await sinceBefore()).toMatchObject({
    presses: 1,
    posts: [{ title: "雨", files: [arrived("film.mp4")] }],
  });
  expect((await program.practice.lastChat())!.text).toContain("仍未确认操作完成");
});

test("what a web page wishes for is paid and published only after a yes, each time, also what the user has named", async () => {
  const press = (name: string) => step("browser_act", { instruction: `点击「${name}」` });
  const pressed = () => site.told.filter((line) => line.startsWith("pressed"));
  const open = step("browser_open", { url: `${site.origin}/shop` });
  await page.evaluate(() => window.kelvoBrowserPane!.open());
  // The second time a model that looks lands on the button, without its name.
  const { width, height } = (await (await page.$("#browserBody"))!.boundingBox())!;
  const click = { type: "click", x: 40_000 / width, y: 20_000 / height };
  // Sorting goes through without a question. The unknown name and the payment are asked about and
  // refused, and then the purchase, pressed by its place, is asked about and allowed. Three
  // questions come up, so decide is called three times, in this order.
  await program.practice.answer([
    open,
    press("排序"),
    press("确认呼叫"),
    press("立即支付"),
    step("browser_act", { instruction: "把它买下来" }),
    { content: JSON.stringify({ tip: "按下", actions: [click] }) },
    { content: '{"done":true,"output":"买好了"}' },
    final("都按了"),
  ]);
  await say(page, "看看这家店");
  // No list knows this name.
  expect(await decide(page, "Reject")).toContain("确认呼叫");
  const question = await decide(page, "Reject");
  expect(question).toContain("立即支付");
  expect(question).toContain(new URL(site.origin).host);
  await decide(page);
  await hears(page, "都按了");
  await expect.poll(pressed).toEqual(["pressed 排序", "pressed 立即支付"]);
  expect((await toolResults()).slice(-2)).toMatchObject([
    { ok: false, error: text("用户没有同意") },
    { ok: true, data: { fastDom: false, output: "买好了" } },
  ]);

  // Its name is harmless, but the model that sees the page says that the press pays.
  const marked = { type: "click", x: 150_000 / width, y: 20_000 / height, submits: "true" };
  await program.practice.answer([
    step("browser_act", { instruction: "按第三个按钮" }),
    { content: JSON.stringify({ tip: "按下", actions: [marked] }) },
    final("没有按"),
  ]);
  await say(page, "按第三个");
  // The same button was pressed by its name without a question before. Here it is the mark on the
  // planned click that brings the question up.
  expect(await decide(page, "Reject")).toContain("排序");
  await hears(page, "没有按");

  // This one pays, and whoever planned it has forgotten to say so.
  await page.evaluate(() => window.kelvoBrowserPane!.open());
  const forgotten = { type: "click", x: 200_000 / width, y: 20_000 / height };
  await program.practice.answer([
    step("browser_act", { instruction: "按第四个按钮" }),
    { content: JSON.stringify({ tip: "按下", actions: [forgotten] }) },
    final("也没有按"),
  ]);
  await say(page, "按第四个");
  expect(await decide(page, "Reject")).toContain("确认呼叫");
  await hears(page, "也没有按");

  // The user has named the button, but that is not a yes. Two presses bring two questions, and as
  // the second is refused, just one more line is added to the list.
  await program.practice.answer([press("发布"), press("发布"), final("发好了")]);
  await say(page, "点击「发布」");
  await decide(page);
  await decide(page, "Reject");
  await hears(page, "发好了");
  await expect.poll(pressed).toEqual(["pressed 排序", "pressed 立即支付", "pressed 发布"]);
});

test("who stops the agent while it fills the form in publishes nothing", async () => {
  const post = { platform: "douyin", files: [srcOf("film.mp4")], title: "雨", submit_mode: "direct" };
  // The text is 1000 short lines, which keeps the filling busy long enough to be stopped in the
  // middle. The status line is awaited before the stop is pressed, so that the stop falls into
  // that step.
  await program.practice.answer([step("browser_publish_post", { ...post, content: "长\n".repeat(1000) })]);
  await say(page, "发到抖音");
  await decide(page);
  await page.waitForFunction(() =>
    document.querySelector("#browserAiStatus:not([hidden])")?.textContent?.includes("抖音：填写文案"),
  );
  await page.click("#chatStopButton");
  await hears(page, "已按你的要求停止");
  // Counting waits until the status is gone. A count taken while the work was still winding down
  // could miss a late press.
  await page.waitForSelector("#browserAiStatus[hidden]");
  expect(await sinceBefore()).toEqual({ presses: 0, posts: [] });
});

test("the agent reads a page, keeps its picture, uploads after a yes, and puts the pane away", async () => {
  // The first address refuses the connection, and the talk has to go on after it. Of the two
  // questions about the page only the one with vision takes an answer from this list; the other is
  // read from the page itself. Only the upload asks the user, so one decision is enough.
  await program.practice.answer([
    step("browser_open", { url: "http://127.0.0.1:2/" }),
    step("browser_control", { action: "new_tab", url: `${site.origin}/` }),
    step("browser_query", { demand: "有哪些链接" }),
    step("browser_query", { demand: "什么颜色", use_vision: true }),
    { content: '{"data":"蓝色"}' },
    step("browser_extract_media"),
    step("browser_screenshot", { save_to_canvas: true, title: "书桌的样子" }),
    step("browser_upload_files", { files: [srcOf("b.png")] }),
    step("browser_control", { action: "close_browser" }),
    final("收好了"),
  ]);
  await say(page, "再看看");
  await decide(page);
  await hears(page, "收好了");
  // Eight tool calls were queued, so the last eight results are those of this talk, in the order
  // of the calls.
  expect((await toolResults()).slice(-8)).toMatchObject([
    { ok: false, error: text("ERR_CONNECTION_REFUSED") },
    { ok: true },
    { data: { extracted: { source: "dom-fast", items: [{ title: "第二个页面" }] } } },
    { data: { fastDom: false, extracted: "蓝色" } },
    { data: { images: [{ width: 160 }] } },
    { node_id: expect.any(String) },
    { data: { inputNames: ["b.png"] } },
    { data: { open: false } },
  ]);
  await expect.poll(() => site.told).toContain("file b.png");
  expect(await page.evaluate(() => window.canvasDemo!.projectAssets())).toContainEqual(
    expect.objectContaining({ title: "书桌的样子" }),
  );
  expect(await page.evaluate(() => window.kelvoBrowserPane!.isOpen())).toBe(false);
});
