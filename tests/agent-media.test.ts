/*
 * Orders pictures, films and speech through the chat of a running program and checks three things:
 * the nodes on the canvas, the project on disk and the gateway's count of what was paid. One
 * gateway, one program and one page serve the tests in turn, so a test that closes the page has to
 * put a new one in the shared variable. The first test counts pictures from zero and so has to
 * come before the others; later ones compare with a count taken at their start. Most tests hold an
 * answer back at the gateway, disturb the program meanwhile, then let the answer through.
 */
import type { Page } from "puppeteer-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { decide, hears, openProject, say } from "./support/hands";
import { startLastingGateway } from "./support/lasting-gateway";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";

let gateway: Awaited<ReturnType<typeof startLastingGateway>>;
let program: Program;
let page: Page;

// The gateway has to run first, because the program is started with the environment it hands out.
beforeAll(async () => {
  gateway = await startLastingGateway();
  program = await startProgram(gateway.env);
  page = await program.page();
  await signIn(gateway, page);
});
// Faults set by one test must not reach the next. The question mark covers a gateway that failed
// to start.
afterEach(() => gateway?.practice.clear());
afterAll(async () => {
  await program?.dispose();
  gateway?.stop();
});

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
/**
 * A kind that nobody has bought yet is missing from the tally and counts as 0.
 */
const paid = async (kind: string) => (await gateway.practice.paid())[kind] ?? 0;
/** What of a project is on disk. */
const saved = (project: string) =>
  page.evaluate(async (projectName) => {
    // Asks for the stored project by name instead of reading the canvas, so it also answers for a
    // project that is not on screen. Without a document it gives an empty list, which lets a poll
    // go on asking.
    const answer: any = await window.kelvoDesktop!.projects.load({ projectName });
    return answer.doc?.doc.nodes.map(({ type, status, src }: any) => [type, status, !!src]) ?? [];
  }, project);
/**
 * What `saved` gives for a finished picture: type, status, and whether there is a source at all,
 * since the address itself is not compared.
 */
const PICTURE = ["image", "ready", true];

/** Orders a picture that is not made before the gateway's faults are cleared; answers when the order is there. */
async function order(project: string) {
  // The delay is set before the words are sent, or the request could slip past it. One delayed
  // request at the end shows that the order has reached the gateway and waits there.
  await openProject(page, project);
  await gateway.practice.fail({ path: "/v1/images", delay: PATIENCE });
  await say(page, "画一只在雨中散步的猫");
  await decide(page);
  await expect.poll(() => gateway.practice.delayed()).toBe(1);
}

test("a picture is bought when the user approves it: once, as they changed it, at the price that was shown", async () => {
  const ask = async (text: string) => {
    await page.waitForSelector("#chatComposer .composer-send[type='submit']", { visible: true });
    // A canvas that has just been opened takes the keyboard once more.
    await page.locator("#chatInput").click();
    await page.keyboard.type(text);
    // A press on the send key that lasts, as it does on a busy machine, would listen for words.
    await page.keyboard.press("Enter");
    await page.waitForSelector("#toolConfirmApprove:not(:disabled)");
  };
  await openProject(page, "雨猫");
  await ask("画一只在雨中散步的猫");
  const dialog = await page.$eval(".modal", (element) => element.textContent);
  // The dialog has to show amount, price and paying account in this order, the account with four
  // stars in its middle.
  expect(dialog).toMatch(/1 张 · 1:1.*预计费用1 张图片额度 · 约 1 点付款当前账号 138\*{4}0000/);
  // Whoever was still typing has approved nothing.
  await page.keyboard.press("Enter");
  expect(await paid("image")).toBe(0);

  // Three clicks select the old prompt, so that the typing replaces it instead of adding to it.
  await page.click("#toolConfirmPrompt", { count: 3 });
  await page.keyboard.type("雨里的橘猫");
  // The second click of the pair must not buy a second picture; the count of 1 at the end of the
  // test covers this too.
  await page.click("#toolConfirmApprove", { count: 2 });
  await hears(page, "做好了");
  expect(await nodes()).toMatchObject([
    { type: "image", status: "ready", credits: 1, prompt: "雨里的橘猫", src: expect.stringMatching(/./) },
  ]);

  await ask("再画一只狗");
  await page.keyboard.press("Escape");
  await hears(page, "未确认");
  // Still the one picture from before: turning the second order down has cost nothing.
  expect(await paid("image")).toBe(1);
});

test("what was paid for lands where it was ordered, though the run was stopped and another project is shown", async () => {
  const before = await paid("image");
  await order("停下");
  await page.evaluate(() => window.kelvoDesktop!.mirabo.cancelAgent({}));
  await hears(page, "已按你的要求停止");
  // The other project is on screen before the gateway lets go, so the picture arrives while its
  // own project is out of sight.
  await openProject(page, "别处");
  await gateway.practice.clear();
  await expect.poll(() => saved("停下")).toEqual([PICTURE]);
  // This reads the project on screen, which must not have received the picture meant for the
  // other.
  expect(await nodes()).toEqual([]);
  expect(await paid("image")).toBe(before + 1);
});

test("what was paid for lands after the page was closed and the program killed", async () => {
  const before = await paid("image");
  await order("断电");
  await page.close();
  await gateway.practice.clear();
  // The message tells that the picture has come back and found no page. Killing the program before
  // it would test a request still under way instead.
  await program.waitForOutput(/图片暂时没能放上画布：画布窗口不可用/);
  await program.kill();
  await program.restart();
  page = await program.page();
  // The project is not opened here; the picture has to reach the disk without that.
  await expect.poll(() => saved("断电")).toEqual([PICTURE]);
  expect(await paid("image")).toBe(before + 1);
});

test("a picture whose answer was lost is not bought again by itself", async () => {
  const before = await paid("image");
  await openProject(page, "丢失");
  // The request is carried out and counted but its answer goes missing, hence one more paid
  // picture below. A second order made by the program itself would show as two.
  await gateway.practice.fail({ path: "/v1/images", lose: "reply" });
  await say(page, "画一只在雨中散步的猫");
  await decide(page);
  await hears(page, "可能已经生成并计费");
  expect(await paid("image")).toBe(before + 1);
});

test("a picture lands in the project that ordered it, though another one has its name by now", async () => {
  await order("旧名");
  await page.evaluate(() => {
    // The name is changed through the dialog, as a user would do it. `requestSubmit` fires the
    // form's submit event, which a plain `submit` would leave out.
    document.querySelector<HTMLElement>("[data-rename-project][aria-label$='旧名']")!.click();
    document.querySelector<HTMLInputElement>(".modal input")!.value = "改了名";
    document.querySelector<HTMLFormElement>(".modal form")!.requestSubmit();
  });
  await page.waitForFunction(() => window.canvasDemo!.getState().projectName === "改了名");
  // The new name has to be saved before a project is opened under the old one.
  await page.evaluate(() => window.canvasDemo!.flushSave("manual"));
  await openProject(page, "旧名");
  // Nobody is at work on this one.
  await say(page, "你好");
  await hears(page, "已回复");
  await gateway.practice.clear();
  await expect.poll(() => saved("改了名")).toEqual([PICTURE]);
  expect(await nodes()).toEqual([]);
});

test("a window that is opened during a run does not take the run's picture from the first", async () => {
  await order("两个窗口");
  const first = page;
  // `nodes` and `saved` read the shared variable, so it is lent to the second window just for
  // opening the project and then given back to the first.
  page = await program.page();
  await openProject(page, "两个窗口");
  const second = page;
  page = first;
  // The browser draws only the page in front.
  await page.bringToFront();
  await gateway.practice.clear();
  await hears(page, "做好了");
  expect(await nodes()).toMatchObject([{ type: "image", status: "ready" }]);
  // Nor does the first have to go on in a copy.
  expect(await saved("两个窗口")).toEqual([PICTURE]);
  await second.close();
});

test("a film is planned, approved at its price, sent and followed to its node", async () => {
  const before = await paid("video");
  await openProject(page, "雨夜片");
  await say(page, "生成一段 4 秒的雨夜街道视频");
  // The price is cut out of the dialog's text: "约 2.5 点" would give "2.5", which as a number must
  // equal the credits noted on the node.
  const [, price] = (await decide(page)).match(/预计费用.*约 ([\d.]+) 点/)!;
  await hears(page, "做好了");
  expect(await nodes()).toMatchObject([
    {
      type: "video",
      status: "ready",
      src: expect.stringMatching(/./),
      durationSec: 4,
      credits: Number(price),
    },
  ]);
  expect(await paid("video")).toBe(before + 1);
});

test("a film that the agent has sent outlives a kill, paid once", async () => {
  const before = await paid("video");
  await openProject(page, "断电片");
  // Held before the order, so that the film cannot be finished before the kill.
  await gateway.practice.hold(true);
  await say(page, "生成一段 4 秒的雨夜街道视频");
  await decide(page);
  // The id of the remote task on the node shows that the film was sent. The kill has to wait for
  // it, as the restarted program is to follow that task and not to send another.
  await expect.poll(nodes).toMatchObject([{ remoteTaskId: expect.stringMatching(/./) }]);
  await page.close();
  await program.kill();
  await program.restart();
  page = await program.page();
  await openProject(page, "断电片");
  await gateway.practice.hold(false);
  await expect.poll(() => saved("断电片")).toEqual([["video", "ready", true]]);
  expect(await paid("video")).toBe(before + 1);
});

test("a speech that is asked for is followed to its node", async () => {
  const before = await paid("speech");
  await openProject(page, "旁白");
  await say(page, "给我配音：雨停了，街灯亮起来");
  await decide(page);
  await expect
    .poll(nodes)
    .toMatchObject([{ type: "audio", status: "ready", src: expect.stringMatching(/./) }]);
  expect(await paid("speech")).toBe(before + 1);
});
