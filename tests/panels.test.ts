/*
 * Drives the plugin panels by hand and through the agent against one running program, checking the
 * cards that land on the canvas, the orders sent and the pictures paid for. Tests usually open a
 * project with a source picture, set up a panel, hold back or refuse the service's answer, and
 * then poll until the cards settle. Program, page and plugin folder are shared, and the order of
 * tests matters: the first runs signed out and signs in at its end, and the last looks for values
 * that earlier panels have stored. Paid counts run on from test to test, so they are compared with
 * a count taken beforehand.
 */
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join, resolve } from "node:path";
import type { Frame, Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { overlaps } from "../pages/canvas/core/boxes";
import type { CanvasNode } from "../pages/canvas/core/types";
import { signIn } from "./support/account";
import { loseProgram, reloadLosable } from "./support/connection";
import { decide, hears, mediaFile, openProject, say } from "./support/hands";
import { frameIn, generate, openPanel, pressIn, projectWithPicture, topLightOf } from "./support/panels";
import { type Program, startProgram } from "./support/rig";

const pluginDir = mkdtempSync(join(tmpdir(), "kelvo-plugins-"));
let program: Program;
let page: Page;

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
/**
 * The source is told from the results by its title alone, so a result with that title would go
 * uncounted.
 */
const cards = async () => (await nodes()).filter(({ type, title }) => type === "image" && title !== "源图");
/**
 * Both nodes of an overlapping pair are returned. They are compared by identity, so they must come
 * from one and the same reading of the canvas.
 */
const covering = (all: CanvasNode[]) => all.filter((a) => all.some((b) => a !== b && overlaps(a, b)));
/**
 * Sorted, so that expectations hold whichever picture is done first: error, generating, ready.
 */
const statuses = async () => (await cards()).map(({ status }) => status).sort();
const paid = async () => (await program.practice.paid()).image ?? 0;
/** A toast is soon gone: the wait for it begins before what brings it. */
const toasts = (text: string) => page.waitForSelector(`.toast ::-p-text(${text})`);
/** Until the faults are cleared. */
const keepWaiting = (path: string) => program.practice.fail({ path, times: 0, delay: 600_000 });
const storyOf = (frame: Frame) => frame.$eval("textarea", ({ value }) => value);
/**
 * Only plain values pass into the frame, so the name and text are sent over and the File and
 * DataTransfer are built there.
 */
const drop = (frame: Frame, name: string, text: string) =>
  frame.evaluate(
    (name, text) => {
      const dataTransfer = new DataTransfer();
      dataTransfer.items.add(new File([text], name));
      document.body.dispatchEvent(new DragEvent("drop", { dataTransfer, bubbles: true, cancelable: true }));
    },
    name,
    text,
  );

async function control(key: "z") {
  await page.keyboard.down("Control");
  await page.keyboard.press(key);
  await page.keyboard.up("Control");
}

/**
 * Expects a run under way with one card. The focus goes to the canvas first, so that the keys
 * reach it and not a text field.
 */
async function undo() {
  await page.focus("#canvasViewport");
  await control("z");
  // What is paid for needs a card to arrive on.
  expect(await statuses()).toEqual(["generating"]);
}

/**
 * The manifest is written as raw text, so that it can be broken JSON: "{}" can be parsed, "{"
 * cannot.
 */
function addPlugin(id: string, manifest: string) {
  mkdirSync(join(pluginDir, id));
  writeFileSync(join(pluginDir, id, "manifest.json"), manifest);
  const page = '<!doctype html><script src="/__hub-sdk__"></script><button data-run-action>go</button>';
  writeFileSync(join(pluginDir, id, "index.html"), page);
}

// The folder is filled before the program starts with it. Nobody is signed in here, because the
// first test needs it so.
beforeAll(async () => {
  cpSync(resolve(process.env.KELVO_DIST ?? "dist", "plugins"), pluginDir, { recursive: true });
  addPlugin("nosy", "{}");
  addPlugin("broken", "{");
  program = await startProgram(
    { KELVO_PLUGIN_DIR: pluginDir, KELVO_PANEL_OPEN_MS: "90000" },
    { canvasCalls: true },
  );
  page = await program.page();
});
// A test that fails while an answer is held back would otherwise leave the next one waiting as
// well.
afterEach(() => program.practice.clear());
afterAll(async () => {
  await program?.dispose();
  rmSync(pluginDir, { recursive: true });
});

test("without a sign-in the panel says why, and keeps what was set", async () => {
  await projectWithPicture(page, "未登录");
  const frame = await openPanel(page, "r-avurirurad");
  await pressIn(frame, "末班车");
  await Promise.all([toasts("分镜失败："), generate(frame)]);
  await expect.poll(async () => (await cards())[0]?.error).toMatch(/^分镜失败：.*(登录|Key|密钥)/);
  expect(await storyOf(frame)).toContain("末班车");
  // Nor does what is written go with the panel, which whatever else is opened may close.
  await page.click("#pluginPaneExit");
  const again = await openPanel(page, "r-avurirurad");
  await expect.poll(() => storyOf(again)).toContain("末班车");
  // The tests below rely on this sign-in, which is left until the signed-out case has been
  // checked.
  await signIn(program, page);
});

test("three cameras, one refused: two pictures are paid for, and cameras and history outlive a restart", async () => {
  const source = await projectWithPicture(page, "多角度");
  const before = await paid();
  let frame = await openPanel(page, "multi-shot");
  await pressIn(frame, "左侧视角");
  await pressIn(frame, "背影");
  await pressIn(frame, "自定义");
  await frame.waitForSelector("textarea");
  await frame.type("textarea", "一扇大门");
  // The refusal hits the order whose prompt contains the custom camera's text, and the other two
  // go through.
  await program.practice.fail({
    path: "/v1/images",
    containing: "一扇大门",
    status: 400,
    message: "这个画不了",
  });
  // The source lies selected beneath the pane.
  await page.focus("#pluginPaneExit");
  // The key must not reach the canvas while the pane has the focus. The count of four nodes below
  // shows that the source is still there.
  await page.keyboard.press("Delete");
  await generate(frame);
  await expect.poll(statuses).toEqual(["error", "ready", "ready"]);

  expect((await paid()) - before).toBe(2);
  // The array match also checks the length, so the refused order may not be among these two.
  const orders = await program.practice.lastPictures();
  expect(orders).toMatchObject(
    [0, 1].map(() => ({ size: "1536x1024", model: "gpt-image-2.6-flare", references: 1 })),
  );
  expect(orders.filter(({ prompt }) => /左.*90/.test(prompt))).toHaveLength(1);
  const failed = (await cards()).find(({ status }) => status === "error")!;
  expect(failed.error).toMatch(/^多角度生成失败：.*这个画不了/);
  // The failed card is the one left with a placeholder mark; the two finished pictures have lost
  // theirs.
  expect((await cards()).filter((card) => card.placeholderFor)).toEqual([failed]);
  const all = await nodes();
  // Four nodes are the source and three cards, none covering another. The single y below means
  // that the cards stand in one row.
  expect([all.length, covering(all)]).toEqual([4, []]);
  expect(new Set((await cards()).map(({ y }) => y)).size).toBe(1);

  await frame.waitForSelector('[alt="tracking-multiview-result"]');
  // The history entry must be there before the program quits, since it is looked for again after
  // the restart.
  await frame.waitForSelector(".rail .remove");
  await page.click("#pluginPaneExit");
  await page.evaluate(() => window.canvasDemo!.fit());
  const card = await page.waitForSelector(`[data-node-id="${failed.id}"]`);
  expect(await card!.evaluate(({ textContent }) => textContent)).not.toMatch(/重试/);

  await program.quit();
  await program.restart();
  // The old page and frame ended with the program, so both variables are set anew. The source is
  // selected again before the panel opens.
  page = await program.page();
  await openProject(page, "多角度");
  await expect.poll(statuses).toHaveLength(3);
  await page.evaluate((id) => window.canvasDemo!.select([id]), source);
  frame = await openPanel(page, "multi-shot");
  await pressIn(frame, "相机3");
  await expect.poll(() => storyOf(frame)).toBe("一扇大门");
  await frame.locator('.rail [aria-label^="task-"]').click();
  await frame.waitForSelector('.is-loaded > [alt="tracking-multiview-result"]');
});

test("a storyboard is made of a connected text and a dropped script, cut, exported and enlarged", async () => {
  const source = await projectWithPicture(page, "分镜");
  const write = (tool: string, args: object) => program.canvas(tool, args, { workspace: "分镜" });
  const text = await write("canvas_write_node", { kind: "text", title: "梗概", content: "小猫出门远行" });
  // The text is joined to the source and not to the panel: the panel finds the story through the
  // selected picture.
  expect(
    await write("canvas_graph_op", { action: "connect", from_id: text.node_id, to_id: source }),
  ).toMatchObject({ ok: true });
  await page.evaluate((id) => {
    window.canvasDemo!.fit();
    window.canvasDemo!.select([id]);
  }, source);
  const before = await paid();
  const frame = await openPanel(page, "r-avurirurad");
  await expect.poll(() => storyOf(frame)).toBe("小猫出门远行");
  await Promise.all([toasts("读取《坏的.docx》失败："), drop(frame, "坏的.docx", "no zip")]);
  await drop(frame, "结局.txt", "它在海边看日出");
  // The exact text shows two things: the unreadable file added nothing, and the dropped script
  // follows the connected text after a blank line.
  await expect.poll(() => storyOf(frame)).toBe("小猫出门远行\n\n它在海边看日出");
  await generate(frame);
  await frame.waitForSelector('.is-loaded > [alt="分镜结果 9"]');
  expect((await program.practice.lastPictures()).at(-1)).toMatchObject({
    size: "1536x1024",
    prompt: expect.stringMatching(/3 行 × 3 列.*16:9.*海边看日出/s),
  });
  await expect.poll(statuses).toEqual(["ready"]);
  // The nine cells are cut from one picture, so the whole board costs one.
  expect((await paid()) - before).toBe(1);

  // The card of a run that is under way is not for the export to take.
  await keepWaiting("/v1/images");
  // The click is raised inside the page, so the button need not be visible or free of what lies
  // over it.
  await frame.$eval(".cell:nth-child(5) .hd", (button) => (button as HTMLElement).click());
  await expect.poll(statuses).toHaveLength(2);
  await frame.locator('[aria-label="整图"]').click();
  await pressIn(frame, "导出");
  await pressIn(frame, "导出多张子图");
  // Ten ready cards are the board and its nine cells; the one still generating is the enlargement.
  // Once it lands there are eleven.
  await expect.poll(statuses).toEqual(["generating", ...Array(10).fill("ready")]);
  await program.practice.clear();
  await expect.poll(statuses).toEqual(Array(11).fill("ready"));
  const frames = (await cards()).filter(({ title }) => title?.startsWith("storyboard-"));
  // One block in reading order, as on the board.
  const [first, , third, , , , seventh] = frames;
  // The distinct positions, in the order the cells have them: a 3 by 3 block gives three for each
  // side.
  const lines = (side: "x" | "y") => [...new Set(frames.map((one) => one[side]))];
  expect(frames.map(({ x, y }) => [x, y])).toEqual(lines("y").flatMap((y) => lines("x").map((x) => [x, y])));
  // A single row or column would also pass the comparison above. The third cell lying further
  // right and the seventh further down rule that out.
  expect([third.x > first.x, seventh.y > first.y]).toEqual([true, true]);
  expect(covering(await nodes())).toEqual([]);
  // The middle cell. A third of 1536 by 1024 is 512 by about 341, so the cut is some 12 pixels
  // smaller each way.
  expect(await sharp(mediaFile(program, frames[4].src)).metadata()).toMatchObject({
    width: 500,
    height: 329,
  });
  await frame.waitForSelector('[aria-label="高清 5"] img');
  expect((await program.practice.lastPictures()).at(-1)).toMatchObject({ size: "2048x1152", references: 1 });

  // The picker stands above the pane until the user goes on there, and what is picked joins the references.
  async function openPicker() {
    await frame.locator('[aria-label="add image"]').click();
    await pressIn(frame, "从画布选择");
    await page.waitForSelector(".is-hub-picker");
  }
  await openPicker();
  await frame.click("textarea");
  await page.waitForSelector(".is-hub-picker", { hidden: true });
  await openPicker();
  await page.locator(`[data-pick="${frames[0].id}"]`).click();
  await page.locator("[data-pick-done]").click();
  await expect.poll(async () => (await frame.$$(".references .tile")).length).toBe(2);

  // The rewrite takes the place of what was written meanwhile, and can be taken back.
  const story = await storyOf(frame);
  // Holding back the model's answer leaves time to type while the rewrite is under way.
  await keepWaiting("/v1/chat");
  await pressIn(frame, "优化");
  await frame.waitForSelector('[aria-busy="true"]');
  await frame.type("textarea", "完");
  await program.practice.clear();
  await frame.waitForSelector('[aria-busy="false"]');
  await expect.poll(() => storyOf(frame)).not.toContain("完");
  // Two parts mean that the old story occurs exactly once in the rewrite.
  expect((await storyOf(frame)).split(story)).toHaveLength(2);
  await control("z");
  // The typed character stands wherever the caret was, so it is taken out before the comparison.
  // The undo must bring back the story together with that character, not the story alone.
  await expect.poll(async () => (await storyOf(frame)).replace("完", "")).toBe(story);
  expect(await storyOf(frame)).toContain("完");

  // A long script can be edited, and a count that was typed holds for the order that is pressed next.
  await drop(frame, "剧本.txt", `第一场 夜 码头${"他走了很久。".repeat(1300)}`);
  await expect.poll(() => storyOf(frame)).toContain("第一场 夜 码头");
  await frame.$eval("textarea", (field) => {
    const night = field.value.indexOf("夜 码头");
    field.focus();
    // Selects the one character 夜, so that the typed x replaces it and the rest of the long text
    // stays.
    field.setSelectionRange(night, night + 1);
  });
  await page.keyboard.type("x");
  await expect.poll(() => storyOf(frame)).toContain("第一场 x 码头");
  await pressIn(frame, "3x3");
  await frame.locator(".layout-picker input").fill("2");
  // Nothing leaves the number field before this press, so the typed 2 must already count: the
  // order asks for 3 rows by 2 columns, not 3 by 3.
  await generate(frame);
  await expect
    .poll(async () => (await program.practice.lastPictures()).at(-1)?.prompt)
    .toMatch(/3 行 × 2 列.*第一场 x 码头/s);
});

test("a panel works on when its page has lost the program while a picture is made", async () => {
  const orders = () => readFileSync(join(program.userData, "paid-pictures.json"), "utf8");
  // Waits until the named order is on record, so that the connection breaks while its picture is
  // being held back. The faults are cleared only after the break, so the picture is finished with
  // the page cut off.
  async function loseProgramDuring(order: string) {
    await expect.poll(orders).toContain(order);
    // Its answer comes after the one that told the panel of its run.
    await page.evaluate(() => window.kelvoDesktop!.plugins.list());
    await loseProgram(page);
    await program.practice.clear();
  }
  await reloadLosable(page);
  await projectWithPicture(page, "断线");
  const frame = await openPanel(page, "r-avurirurad");
  await frame.type("textarea", "末班车");
  await keepWaiting("/v1/images");
  await generate(frame);
  await loseProgramDuring("多宫格分镜");
  await frame.waitForSelector('.is-loaded > [alt="分镜结果 9"]');

  await keepWaiting("/v1/images");
  await frame.$eval(".cell:nth-child(5) .hd", (button) => (button as HTMLElement).click());
  await loseProgramDuring("高清放大");
  await frame.waitForSelector('[aria-label="高清 5"] img');
  // The board and the enlargement each have one card, so the lost connection led to no second one.
  await expect.poll(statuses).toEqual(["ready", "ready"]);
});

test("a double click on a panel's button is one order, and so is a held Enter", async () => {
  await projectWithPicture(page, "双击");
  const before = await paid();
  const frame = await openPanel(page, "multi-shot");
  await frame.locator("[data-run-action]:enabled").click({ count: 2 });
  await expect.poll(statuses).toEqual(["ready"]);
  expect(await paid()).toBe(before + 1);

  await frame.focus("[data-run-action]");
  // Without a key up in between, the second and third presses count as repeats of a held key, as
  // when a user keeps Enter down.
  for (let press = 0; press < 3; press += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await expect.poll(statuses).toEqual(["ready", "ready"]);
  expect(await paid()).toBe(before + 2);
});

test("relit pictures land in the project where they were ordered", async () => {
  await projectWithPicture(page, "打光");
  await page.evaluate(() => window.replica!.setTheme("dark"));
  const before = await paid();
  const frame = await openPanel(page, "relight");
  const { centre, radius, handle } = await topLightOf(frame);
  await page.mouse.move(handle.x, handle.y);
  await page.mouse.down();
  // Drags the light out past the rim, level with the centre. That is the 90° across and 0° up
  // which the prompt must name at the end.
  await page.mouse.move(centre.x + radius * 1.2, centre.y, { steps: 4 });
  await page.mouse.up();
  await frame.locator('[aria-label="生成数量(1-4)"]').click();
  await frame.locator(".menu > :nth-child(2)").click();
  // Both pictures are held back until the other project is open, so they finish while their own is
  // closed.
  await keepWaiting("/v1/images");
  await Promise.all([toasts("Relight 已提交 2 个任务"), generate(frame)]);
  await openProject(page, "别处");
  await page.waitForSelector("#pluginPane[hidden]");
  await program.practice.clear();
  await expect.poll(paid).toBe(before + 2);
  // An empty list means that no paid picture is still waiting to be delivered. The project now
  // open must have received none of them.
  await expect.poll(() => readFileSync(join(program.userData, "paid-pictures.json"), "utf8")).toBe("[]");
  expect(await nodes()).toEqual([]);

  await openProject(page, "打光");
  await expect.poll(statuses).toEqual(["ready", "ready"]);
  expect((await cards()).filter((card) => card.placeholderFor)).toEqual([]);
  // Opening the project again shows the two pictures without ordering them a second time.
  expect(await paid()).toBe(before + 2);
  const { prompt } = (await program.practice.lastPictures()).at(-1)!;
  expect(prompt).toContain("第 1 盏：聚光灯、颜色 #ffdf99、水平方位 90°、俯仰 0°、强度 5.0/10");
});

// The label also names the project, so the reload case must reopen it under exactly the same
// words.
test.each([
  ["the page is reloaded", () => page.reload().then(() => openProject(page, "the page is reloaded"))],
  ["an undo is pressed", () => page.click("#pluginPaneExit").then(undo)],
])("a picture lands although %s while it is made", async (name, meanwhile) => {
  await projectWithPicture(page, name);
  const before = await paid();
  await keepWaiting("/v1/images");
  const frame = await openPanel(page, "multi-shot");
  await Promise.all([toasts("多角度任务已提交"), generate(frame)]);
  // The generating card is saved before the interruption, as a reload would otherwise depend on
  // whether the save had already run.
  await page.evaluate(() => window.canvasDemo!.flushSave());
  await meanwhile();
  await program.practice.clear();
  await expect.poll(statuses).toEqual(["ready"]);
  expect(await paid()).toBe(before + 1);
});

test.each([
  ["itself", "用多角度面板生成一张图片"],
  ["through the panel's agent", "用多角度面板生成一张图片，交给面板助手"],
])("the agent generates %s, and only after a yes", async (how, wish) => {
  await projectWithPicture(page, how);
  const before = await paid();
  await say(page, wish);
  // Reading has asked nothing.
  expect(await decide(page, "Reject")).toMatch(/消耗点数.*angle\.generate/s);
  await hears(page, "没有做，也没有扣费");
  // After the refusal there is neither a card nor a charge, so the second round starts from the
  // same count.
  expect([await cards(), await paid()]).toEqual([[], before]);

  // What is said while a run still ends is not sent.
  await page.waitForFunction(() => !window.replica!.isChatBusy!());
  await say(page, wish);
  await decide(page);
  await hears(page, "图片会陆续出现在画布上");
  await expect.poll(statuses).toEqual(["ready"]);
  expect(await paid()).toBe(before + 1);
  expect(JSON.stringify(await program.practice.lastChat())).toMatch(/<editor_state instance=.*hasImage/);
});

test("a plugin reaches no channel, no file outside the media and no values of another plugin", async () => {
  await openProject(page, "好奇");
  const { data } = await page.evaluate(() => window.kelvoDesktop!.plugins.list());
  expect(data.filter(({ ok }) => !ok).map(({ id }) => id)).toEqual(["broken"]);
  await page.evaluate(() => window.kelvoClosePluginWorkbench!());
  await say(page, '{"tool":"open_plugin_panel","args":{"id":"nosy"}}');
  const frame = await frameIn(page);
  const secret = join(program.userData, "hub-state.json");
  // Makes sure that the file exists and holds another panel's values. Without them, the null and
  // the refusals below would prove little.
  expect(readFileSync(secret, "utf8")).toContain("multiShot:history");

  const tried = await frame.evaluate(async (secret) => {
    const { hub, __kelvoHub: bridge } = window;
    const socket = (host: string) =>
      new Promise((opened, failed) => {
        Object.assign(new WebSocket(`ws://${host}/__host/socket`), { onopen: opened, onerror: failed });
      });
    // Swaps the plugin's own part of the host name and keeps the rest, port included: "main" leads
    // to the main page's host.
    const elsewhere = (name: string) => location.host.replace("nosy.kelvo-plugin", name);
    const attempts = {
      // The one attempt that must succeed. It shows that the plugin's bridge works, so the others
      // do not fail for want of it.
      ownValues: async () => (await hub!.config.set("a", 1)) && hub!.config.get("a"),
      otherValues: () =>
        bridge!.call("config.get", { key: "multiShot:history", id: "multi-shot", pluginId: "multi-shot" }),
      holder: async () => parent.kelvoDesktop!.plugins.list(),
      ownSocket: () => socket(location.host),
      mainSocket: () => socket(elsewhere("main")),
      channel: () => bridge!.call("kelvo:plugin:list"),
      path: () => hub!.files.uploadToCdn({ source: secret }),
      fileAddress: () => hub!.files.extractDocument(`file://${secret}`, "a.json"),
      aboveMedia: () => hub!.files.uploadToCdn({ source: "kelvo-media://media/..%2Fhub-state.json" }),
      aboveData: () => hub!.files.writeToPluginDir({ path: "../../../x", source: new Blob(["x"]) }),
      otherFolder: () =>
        fetch(`http://${elsewhere("relight.kelvo-plugin")}/manifest.json`, { credentials: "include" }),
      // A fetch that is answered with an error status does not reject, so this one is judged by
      // its number.
      escape: async () => (await fetch("/..%2Frelight/manifest.json")).status,
      points: () => hub!.dag.submit({ inputs: { prompt: "猫" } }),
    };
    // Every attempt has its own catch, so one refusal does not hide the outcome of the others.
    const outcomes = Object.entries(attempts).map(async ([name, run]) => [
      name,
      await run().catch(() => "refused"),
    ]);
    return Object.fromEntries(await Promise.all(outcomes));
  }, secret);
  const { ownValues, otherValues, escape: status, ...others } = tried;
  // Asking for another plugin's value is not refused but gives null, whatever ids are sent along.
  expect([ownValues, otherValues, status]).toEqual([1, null, 403]);
  // Compares names with outcomes, so a failure shows which attempt got through.
  expect(Object.entries(others).filter(([, outcome]) => outcome !== "refused")).toEqual([]);
});
