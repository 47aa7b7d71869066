/*
 * Checks that a generation is paid for once, whatever goes wrong between the page, the program and
 * the gateway. A typical test notes the charges, adds a node, sets a fault on the practice
 * gateway, submits, and then breaks something: the answer, the page, the connection or the whole
 * program. Once the fault is cleared it compares the node's final state and the number of charges.
 * The gateway is started apart from the program, so its counts live through a kill. The variable
 * page is shared and replaced on restart, and the helpers act on whichever page it holds at that
 * moment.
 */
import { readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { basename, join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import type { CanvasNode } from "../pages/canvas/core/types";
import type { RemoteControl } from "../practice/control";
import type { Fault } from "../practice/faults";
import { signIn } from "./support/account";
import { pressButton } from "./support/boxes";
import { loseProgram, reloadLosable } from "./support/connection";
import { startLastingGateway } from "./support/lasting-gateway";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";

let gateway: Awaited<ReturnType<typeof startLastingGateway>>;
let practice: RemoteControl;
let program: Program;
let page: Page;

beforeAll(async () => {
  gateway = await startLastingGateway();
  practice = gateway.practice;
  // Under load a picture takes longer than a quit would wait.
  program = await startProgram({ ...gateway.env, KELVO_QUIT_TIMEOUT_MS: "60000" });
  page = await program.page();
  await signIn({ practice }, page);
  await showCanvas();
});
// Faults that are set to repeat would otherwise reach into the next test, also when a test has
// failed halfway.
afterEach(() => practice.clear());
afterAll(async () => {
  await program?.dispose();
  gateway?.stop();
});

/**
 * A kind that has not been charged yet is absent and counts as 0. Charges add up over the whole
 * run, so the tests compare with a count taken at their start.
 */
const paid = async (kind: string) => (await practice.paid())[kind] ?? 0;
const showCanvas = () =>
  page.evaluate(() => {
    window.replica!.navigate("canvas");
    window.canvasDemo!.setProject("钱");
  });

const add = (type: "image" | "video" | "audio") =>
  page.evaluate((type) => {
    // Films are kept small and short; pictures and sounds take no size here.
    const size = type === "video" ? { videoTier: "480p", videoSeconds: 4 } : {};
    return window.canvasDemo!.addNode(type, { prompt: "湖面起风", ...size })!.id;
  }, type);
/** Presses so often that the later ones meet the first on its way; answers when all have ended. */
const submit = (id: string, times = 1) =>
  page.evaluate(
    async (id, times) => {
      const presses = Array.from({ length: times }, () => window.canvasDemo!.submitGeneration(id));
      await Promise.all(presses);
    },
    id,
    times,
  );
/**
 * Yields undefined while the node is not there, which lets a poll go on during the opening of a
 * project.
 */
const nodeOf = (id: string): Promise<CanvasNode | undefined> =>
  page.evaluate((id) => window.canvasDemo!.getState().nodes.find((node) => node.id === id), id);
const becomes = (id: string, expected: Partial<CanvasNode>) =>
  expect.poll(() => nodeOf(id), { interval: 200 }).toMatchObject(expected);

/** So many requests have reached the gateway, and wait there until its faults are cleared. */
const isHeld = (count = 1) => expect.poll(() => practice.delayed()).toBe(count);

/**
 * The last part of src is the file's name in the media folder. Without a src the path is the
 * folder itself and reading throws.
 */
const bytesOf = ({ src = "" }: CanvasNode) => readFileSync(join(program.userData, "media", basename(src)));
/** The program's record of paid pictures that no saved node shows. */
const unlanded = () => readFile(join(program.userData, "pending-images.json"), "utf8").catch(() => "");

/**
 * Starts the program again and puts the new page into the shared variable, because the old one is
 * gone with its program. The project is then opened from what was saved.
 */
async function killAndReturn() {
  await page.close();
  await program.restart();
  page = await program.page();
  await showCanvas();
}

test("a held Enter key buys one picture", async () => {
  const before = await paid("image");
  const id = await add("image");
  // Twelve presses stand for a key that repeats; they are all made within one call in the page,
  // before the first has ended.
  await submit(id, 12);
  expect(await nodeOf(id)).toMatchObject({ status: "ready", src: expect.stringMatching(/^kelvo-media:/) });
  expect(await paid("image")).toBe(before + 1);
});

/**
 * Text that is cut off has a scrollHeight greater than its clientHeight, and text that is not
 * drawn has a height of 0.
 */
const isReadable = (text: Element) => text.clientHeight > 0 && text.clientHeight === text.scrollHeight;
/**
 * The outcome for an order whose fate is unknown: the card warns that a charge may have been made,
 * and the node is not sent again by itself.
 */
const MAY_BE_PAID = { status: "error", error: expect.stringContaining("可能已经生成并计费") } as const;
const LANDED = { status: "ready", src: expect.stringMatching(/^kelvo-media:/) } as const;
/**
 * Stands for a network that answers a download with its login page and status 200, so the status
 * alone does not reveal the failure. It strikes once; with times set to 0 below, it lasts until
 * the faults are cleared.
 */
const WEB_PAGE = { path: "/files/", status: 200, body: "<html>请先登录网络</html>" };

// A fault strikes once and charges nothing when it answers in the gateway's place, so a second submission shows as a charge.
test.each<[string, "image" | "video" | "audio", Fault, number, Partial<CanvasNode>]>([
  ["its answer breaks off", "image", { path: "/v1/images", cut: 10 }, 1, MAY_BE_PAID],
  ["its answer is lost", "image", { path: "/v1/images", lose: "reply" }, 1, MAY_BE_PAID],
  ["504", "image", { path: "/v1/images", status: 504 }, 0, MAY_BE_PAID],
  ["502", "image", { path: "/v1/images", status: 502 }, 0, MAY_BE_PAID],
  ["a proxy's 524", "image", { path: "/v1/images", status: 524, body: "<html></html>" }, 0, MAY_BE_PAID],
  ["200 without a picture", "image", { path: "/v1/images", status: 200, body: {} }, 0, MAY_BE_PAID],
  ["the gateway's own error", "image", { path: "/v1/images", status: 500 }, 1, LANDED],
  ["a web page for its file", "image", WEB_PAGE, 1, LANDED],
  [
    "web pages only",
    "image",
    { ...WEB_PAGE, times: 0 },
    1,
    { status: "error", recoveryId: expect.stringMatching(/./) },
  ],
  ["504", "video", { path: "/v1/videos", status: 504 }, 0, MAY_BE_PAID],
  ["200 without a task", "audio", { path: "/v1/audio/speech", status: 200, body: {} }, 0, MAY_BE_PAID],
])("%s: %s", async (_, type, fault, charges, shown) => {
  // Adds up all kinds, so a charge of an unexpected kind shows as well.
  const all = async () => Object.values(await practice.paid()).reduce((sum, count) => sum + count, 0);
  const before = await all();
  const id = await add(type);
  // Set after the node exists and before it is submitted, so that the single strike falls on this
  // order.
  await practice.fail(fault);
  await submit(id);
  const node = await nodeOf(id);
  expect(node).toMatchObject(shown);
  expect(await all()).toBe(before + charges);
  // Bytes 1 to 3 of a PNG file are the letters PNG. A web page saved as a picture would have a src
  // too, but would fail here.
  if (node?.src) expect(bytesOf(node).subarray(1, 4).toString()).toBe("PNG");
  // Whoever cannot read the reason on the card pays again.
  else expect(await page.$eval(`[data-node-id="${id}"] .node-error p`, isReadable)).toBe(true);
});

test("a picture that is under way when the page is reloaded lands on its node", async () => {
  const before = await paid("image");
  const id = await add("image");
  // Holds back the file and not the order: the picture is already paid for, but its bytes have not
  // arrived.
  await practice.fail({ path: "/files/", delay: PATIENCE });
  // The reload breaks off this call, and its rejection is expected. Without the catch it would
  // count as an unhandled error and fail the run.
  void submit(id).catch(() => undefined);
  // Reloading earlier could hit the moment before the order was made, which would be a different
  // case.
  await isHeld();
  await page.reload();
  await showCanvas();
  await practice.clear();
  await becomes(id, LANDED);
  expect(await paid("image")).toBe(before + 1);
  // Once the saved node shows the picture, its entry leaves the record, so a later start has
  // nothing to land again.
  await expect.poll(unlanded).not.toContain(id);
});

test("a picture and a film that are under way when the page loses the program land, paid once", async () => {
  const before = [await paid("image"), await paid("video")];
  // The page is loaded anew in a form whose connection can be cut, so the project has to be shown
  // again before nodes are added.
  await reloadLosable(page);
  await showCanvas();
  const [image, video] = [await add("image"), await add("video")];
  await practice.fail({ path: "/v1/images", delay: PATIENCE });
  await practice.fail({ path: "/v1/videos", delay: PATIENCE });
  for (const id of [image, video]) void submit(id).catch(() => undefined);
  await isHeld(2);
  // The connection goes while both orders are still held, so their answers come after the loss and
  // not before it.
  await loseProgram(page);
  await practice.clear();
  await becomes(image, LANDED);
  await becomes(video, LANDED);
  // Each count rises by exactly one: less would mean an order was lost, more that it was sent
  // again.
  expect([await paid("image"), await paid("video")]).toEqual(before.map((count) => count + 1));
});

test("a kill during the download of a paid picture only delays it", async () => {
  const before = await paid("image");
  const id = await add("image");
  await practice.fail({ path: "/files/", delay: PATIENCE });
  void submit(id).catch(() => undefined);
  // The record names the node only once the picture is paid for. Killing before that would leave
  // nothing from which the next start could finish the job.
  await expect.poll(unlanded).toContain(id);
  await page.close();
  await program.kill();
  // Cleared after the kill, so the first program had no chance to complete the download.
  await practice.clear();
  await program.restart();
  page = await program.page();
  await showCanvas();
  await becomes(id, LANDED);
  expect(await paid("image")).toBe(before + 1);
});

test("a paid picture that could not be saved is fetched again, not bought again", async () => {
  const before = await paid("image");
  const id = await add("image");
  // Each attempt to fetch the file fails until the clearing below, so the submission ends with a
  // paid picture that is not saved.
  await practice.fail({ path: "/files/", times: 0, status: 500 });
  await submit(id);
  await practice.clear();
  await killAndReturn();
  // It still moves while the project opens.
  await page.locator(`[data-recover-image-node="${id}"]`).click();
  await becomes(id, { status: "ready", src: expect.stringMatching(/^kelvo-media:/) });
  expect(await paid("image")).toBe(before + 1);
});

test.each(["image", "video"] as const)("a busy gateway is waited for: %s", async (type) => {
  const before = await paid(type);
  const id = await add(type);
  // The path becomes /v1/images or /v1/videos. Two refusals with a stated wait of one second are
  // followed by an attempt that passes, and only that one is charged.
  await practice.fail({ path: `/v1/${type}s`, status: 429, message: "请 1 s 后重试", times: 2 });
  await submit(id);
  expect(await nodeOf(id)).toMatchObject({ status: "ready" });
  expect(await paid(type)).toBe(before + 1);
});

test("with a used-up quota nothing is sent, and the node can be generated once there is some again", async () => {
  const before = await paid("image");
  const id = await add("image");
  await practice.quota({ bucket: "images", left: 0 });
  await submit(id);
  // The count is read before the quota is refilled, so it shows that the refused submission alone
  // cost nothing.
  expect(await paid("image")).toBe(before);
  await practice.quota({ bucket: "images", left: 50 });
  await submit(id);
  expect(await nodeOf(id)).toMatchObject({ status: "ready" });
  expect(await paid("image")).toBe(before + 1);
});

test("a film whose task was known lands after a kill, paid once", async () => {
  const before = await paid("video");
  const id = await add("video");
  // While held, a film's task is accepted but does not finish, which leaves time for the kill.
  await practice.hold(true);
  void submit(id).catch(() => undefined);
  // From here on the node carries the task's id, by which a new program can ask for the film
  // instead of ordering it again.
  await becomes(id, { remoteTaskId: expect.stringMatching(/./) });
  await killAndReturn();
  // Waits until the new program has taken the task up and only then lets it finish, so the landing
  // is the work of the resumed run.
  await becomes(id, { resumed: true });
  await practice.hold(false);
  await becomes(id, { status: "ready", mediaKind: "video" });
  expect(await paid("video")).toBe(before + 1);
});

test("a film whose task was still unknown is never bought twice", async () => {
  const before = await paid("video");
  // Two nodes for two fates: one loses only its page, the other the whole program, before the
  // task's id is known.
  const [reloaded, killed] = [await add("video"), await add("video")];
  await practice.fail({ path: "/v1/videos", delay: PATIENCE });

  // The program lives on and hears of the task.
  void submit(reloaded).catch(() => undefined);
  await isHeld();
  await page.reload();
  await showCanvas();
  await practice.clear();
  await becomes(reloaded, { status: "ready" });

  // Nobody hears of this one: the user decides.
  await practice.fail({ path: "/v1/videos", delay: PATIENCE });
  void submit(killed).catch(() => undefined);
  await isHeld();
  await killAndReturn();
  await becomes(killed, { status: "error", error: expect.stringContaining("先确认一下再点生成") });
  // The gateway still completes the held order of the killed program, so the total reaches two:
  // one for each node.
  await expect.poll(() => paid("video")).toBe(before + 2);
  // A count that has just reached the expected value could still grow. The extra second gives a
  // repeated order time to show itself.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  expect(await paid("video")).toBe(before + 2);
});

test("a program that is asked to end waits for the answers to a film and a picture that it has just sent", async () => {
  const before = [await paid("video"), await paid("image")];
  const [film, picture] = [await add("video"), await add("image")];
  await practice.fail({ path: "/v1/videos", delay: PATIENCE });
  await practice.fail({ path: "/v1/images", delay: PATIENCE });
  for (const id of [film, picture]) void submit(id).catch(() => undefined);
  await isHeld(2);
  // Not awaited yet: the program is waiting for answers that are held until the faults are
  // cleared, so awaiting here would block both sides.
  const quit = program.quit();
  // It asks first should the task come before the wish to quit.
  void pressButton(page, "仍然彻底退出").catch(() => undefined);
  await practice.clear();
  await quit;
  // The program has ended by now; this brings it back to see whether both results were kept.
  await killAndReturn();
  await becomes(film, { status: "ready" });
  await becomes(picture, { status: "ready" });
  expect([await paid("video"), await paid("image")]).toEqual(before.map((count) => count + 1));
});

test("an old task that finishes late does not replace the newer film, and stands beside it", async () => {
  const before = await paid("video");
  const id = await add("video");
  await practice.hold(true);
  void submit(id).catch(() => undefined);
  await becomes(id, { remoteTaskId: expect.stringMatching(/./) });
  // Kept aside, because the second submission gives the node another task.
  const old = (await nodeOf(id))!.remoteTaskId;
  // Until the newer film is there, everybody is told that the old one failed.
  await practice.fail({ path: `/v1/tasks/${old}`, status: 200, body: { state: "failed" }, times: 0 });
  await becomes(id, { status: "error" });
  // A node is busy until its run's end is on the disk.
  await page.waitForFunction((id) => !window.canvasDemo!.debugState().tasks.includes(id), {}, id);
  // Releases both films: the new order can finish normally, while the old task is still reported
  // as failed because of the fault above.
  await practice.hold(false);

  await submit(id);
  const film = await nodeOf(id);
  expect(film).toMatchObject({ status: "ready" });
  await practice.clear();
  // Counts the generations that the program still has open. At 0 the old task has been dealt with
  // too, and the nodes can be compared.
  const jobs = () => page.evaluate(async () => (await window.kelvoDesktop!.generations.list()).jobs.length);
  await expect.poll(jobs, { interval: 500 }).toBe(0);
  // The node must keep the newer film although the old one arrived after it.
  expect((await nodeOf(id))!.src).toBe(film!.src);
  // The late film is appended, so it is the last node. A different id shows that it got a node of
  // its own, and its file must not be empty.
  const [late] = await page.evaluate(() => window.canvasDemo!.getState().nodes.slice(-1));
  expect([late!.type, late!.id === id, bytesOf(late!).length > 0]).toEqual(["video", false, true]);
  // Two charges are right here: the user really ordered twice.
  expect(await paid("video")).toBe(before + 2);
});

// The last one: afterwards the first window goes on in a copy of the project.
test("a film that waits for a busy gateway is not bought by a second window too", async () => {
  const before = await paid("video");
  const id = await add("video");
  // It gives up after 24 times, and the second window may look on for a minute and a half.
  await practice.fail({ path: "/v1/videos", status: 429, message: "请 8 s 后重试", times: 0 });
  // Left running while the second window looks on. At 8 seconds a try, 24 tries last about 192
  // seconds, well over the 90 seconds that the window may take.
  void submit(id).catch(() => undefined);
  await becomes(id, { status: "queued", awaitingTask: false, progress: 1 });
  // The second window reads the project from the disk, so the waiting state has to be saved before
  // it opens.
  await page.evaluate(() => window.canvasDemo!.flushSave("manual"));
  // The helpers act on the shared variable, so the first page is set aside while the second takes
  // its place.
  const first = page;
  page = await program.page();
  await showCanvas();
  // Without a task id the second window cannot tell whether the order went through; it reports the
  // other window instead of sending the order itself.
  await becomes(id, { status: "error", error: expect.stringContaining("另一个窗口") });
  await practice.clear();
  await page.close();
  // Back to the window that has been waiting all along. Its next try passes and makes the single
  // charge.
  page = first;
  await becomes(id, { status: "ready" });
  expect(await paid("video")).toBe(before + 1);
});
