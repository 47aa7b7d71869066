/*
 * Drives the canvas through a browser page while a gateway, started apart from the program, counts
 * the pictures that were paid for. The tests ask for an edit or a film in the conversation, agree
 * to its price, and then read the canvas nodes, the files on disk and the gateway's records.
 * Gateway, program and page are shared, so a count is compared with one taken at the start of the
 * same test, and each test opens a project of its own. The last two tests kill and restart the
 * program and put a new page in the shared variable, which the helpers read at each call.
 */
import { spawnSync } from "node:child_process";
import { mkdirSync, readFileSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { decide, hears, mediaFile, openProject, say } from "./support/hands";
import { startLastingGateway } from "./support/lasting-gateway";
import { type Program, startProgram } from "./support/rig";

/**
 * It outlives the program: the count has to go on while the program is killed and started again.
 */
let gateway: Awaited<ReturnType<typeof startLastingGateway>>;
let program: Program;
let page: Page;

const SOURCE = "kelvo-media://media/cat.png";
const sourceFile = () => join(program.userData, "media/cat.png");

beforeAll(async () => {
  gateway = await startLastingGateway();
  program = await startProgram(gateway.env);
  page = await program.page();
  await signIn(gateway, page);
  mkdirSync(join(program.userData, "media"), { recursive: true });
  // 900 by 1200 is 3:4, which the live photo test expects in its film order, and 900 again as the
  // width of the photo.
  const orange = { width: 900, height: 1200, channels: 3, background: "#e08030" } as const;
  await sharp({ create: orange }).png().toFile(sourceFile());
});
// A delay or refusal left by a test that broke off would otherwise hit the next one.
afterEach(() => gateway?.practice.clear());
afterAll(async () => {
  await program?.dispose();
  gateway?.stop();
});

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
const paid = async () => (await gateway.practice.paid()).image ?? 0;

async function openWithPicture(project: string) {
  await openProject(page, project);
  await page.evaluate((src) => {
    window.canvasDemo!.addNode("image", { title: "猫", src, status: "ready" });
  }, SOURCE);
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
}

test("a picture is cut out and widened, each on a node of its own at the price that was agreed to", async () => {
  const original = readFileSync(sourceFile());
  const before = await paid();
  await openWithPicture("改图");
  await say(page, "把这张图的背景去掉，再出一张 16:9 的扩图");
  for (const edit of ["去背景", "扩图"]) {
    const text = await decide(page);
    expect(text).toContain(`处理${edit}素材猫`);
    expect(text).toContain("约 1 点");
  }
  await hears(page, "做好了");
  const [source, cutOut, wide] = await nodes();
  expect(source).toMatchObject({ title: "猫", src: SOURCE });
  expect(readFileSync(sourceFile())).toEqual(original);
  const made = {
    status: "ready",
    credits: 1,
    derivedFrom: source.id,
    src: expect.stringMatching(/^kelvo-media:/),
  };
  expect([cutOut, wide]).toMatchObject([
    { ...made, title: "猫 · 去背景" },
    { ...made, title: "猫 · 扩图" },
  ]);
  const file = (src = "") => sharp(mediaFile(program, src));
  // The source has three channels and no alpha, so transparency can only come from the edit.
  expect((await file(cutOut.src).stats()).isOpaque).toBe(false);
  // 1536 to 864 is 16:9, though the source is upright.
  expect(await file(wide.src).metadata()).toMatchObject({ width: 1536, height: 864 });
  expect(await paid()).toBe(before + 2);
});

const call = (tool: string, args: object) => JSON.stringify({ tool, args });
/**
 * Returns once the price is decided, not once the picture is there, so a test can step in between.
 */
const erase = async (prompt = "左边的树") => {
  const [{ id }] = await nodes();
  await say(page, call("image_ai_tool", { tool: "erase", node_id: id, prompt }));
  return decide(page);
};
const result = async () => (await nodes())[1];
/** The conversation says that it is at work a little before the order leaves. */
async function isOrdered() {
  await hears(page, "正在执行「AI 消除」");
  // Holds only where a delay was armed beforehand; the order is then at the gateway and not yet
  // answered.
  await expect.poll(() => gateway.practice.delayed()).toBe(1);
}

test("a refused edit says so on its node and in the conversation, and costs nothing", async () => {
  const before = await paid();
  await openWithPicture("拒绝");
  const message = "画面不符合规范";
  await gateway.practice.fail({ path: "/v1/images", status: 400, code: "content_policy", message });
  await erase();
  await hears(page, message);
  expect(await result()).toMatchObject({ status: "error", error: expect.stringContaining(message) });
  expect(await paid()).toBe(before);
});

test("an edit whose run is stopped is paid once, and lands on its node", async () => {
  const before = await paid();
  await openWithPicture("停下");
  await gateway.practice.fail({ path: "/v1/images", delay: 120_000 });
  await erase();
  await isOrdered();
  await page.evaluate(() => window.kelvoDesktop!.mirabo.cancelAgent({}));
  await hears(page, "已按你的要求停止");
  // Stopping ends the run, not the order: the node stays at work, and clear() then lets the held
  // answer through.
  expect(await result()).toMatchObject({ status: "generating" });
  await gateway.practice.clear();
  await expect.poll(result).toMatchObject({ status: "ready", title: "猫 · AI 消除" });
  expect(await nodes()).toHaveLength(2);
  expect(await paid()).toBe(before + 1);
});

test("a reload does not part an edit from its node", async () => {
  const before = await paid();
  await openWithPicture("重载");
  await gateway.practice.fail({ path: "/v1/images", delay: 120_000 });
  await erase();
  await isOrdered();
  await page.reload();
  await page.waitForFunction(() => window.canvasDemo?.getState().nodes.length === 2);
  // A wrong failure might show only some time after the load, so a check at once could pass too
  // early.
  await new Promise((resolve) => setTimeout(resolve, 1000));
  // Whoever reads here that it failed would buy it again.
  expect(await result()).toMatchObject({ status: "generating" });
  await gateway.practice.clear();
  await expect.poll(result).toMatchObject({ status: "ready", error: "" });
  expect(await nodes()).toHaveLength(2);
  expect(await paid()).toBe(before + 1);
});

test("a picture comes to life, as a film on the canvas and as a photo for the phone", async () => {
  await openWithPicture("实况");
  const [{ id }] = await nodes();
  await say(
    page,
    call("image_live_photo", { node_id: id, motion: "breeze", resolution: "1080P", target: "both" }),
  );
  // The price is read from the question, as in "约 2 点" giving 2, and must equal the credits on the
  // node.
  const [, price] = (await decide(page)).match(/约 ([\d.]+) 点/)!;
  await expect.poll(result).toMatchObject({
    type: "video",
    status: "ready",
    credits: Number(price),
    derivedFrom: id,
    live: { outputs: [{ target: "google" }, { target: "apple" }, { target: "apple", paired: true }] },
  });
  expect(await gateway.practice.lastFilm()).toMatch(/^h3-frames .* 1080P · 3:4 · 6 秒$/i);
  const [{ filePath, bytes }] = (await result()).live!.outputs!;
  const { xmp, width, format } = await sharp(filePath).metadata();
  expect([format, width]).toEqual(["jpeg", 900]);
  // The photo's XMP gives the film's length in bytes. With 500 bytes in all and a length of 300,
  // the film would start at byte 200.
  const length = Number(String(xmp).match(/Item:Length="(\d+)"/)![1]);
  // What hangs behind the picture is a film of its own.
  const film = readFileSync(filePath).subarray(bytes - length);
  // An MP4 starts with a four-byte size, then the box type.
  expect(film.subarray(4, 8).toString()).toBe("ftyp");
  const ask = ["-v", "error", "-show_entries", "format=duration", "-of", "csv=p=0", "-i", "pipe:0"];
  const { stdout } = spawnSync("ffprobe", ask, { input: film, encoding: "utf8" });
  expect(Number(stdout)).toBeCloseTo(3, 1);
});

test("an edit that a power cut ends is not sent again, and its node says what may have happened", async () => {
  const before = await paid();
  await openWithPicture("断电");
  await gateway.practice.fail({ path: "/v1/images", delay: 120_000 });
  await erase();
  await isOrdered();
  await page.close();
  await program.kill();
  await program.restart();
  page = await program.page();
  await page.evaluate(() => window.replica!.openWorkspace("断电"));
  await expect.poll(result).toMatchObject({
    status: "error",
    error: expect.stringContaining("可能已经生成并计费"),
  });
  await expect.poll(paid).toBe(before + 1);
  // Time for a repeated order to reach the gateway; the count alone would be right until then.
  await new Promise((resolve) => setTimeout(resolve, 5000));
  expect(await paid()).toBe(before + 1);
});

test("an edit whose download a power cut ends lands on its node after the next start", async () => {
  const before = await paid();
  await openWithPicture("下载中断电");
  await gateway.practice.fail({ path: "/files/", delay: 120_000 });
  await erase();
  // The kill waits until the picture's address is in the file, so that the cut falls into the
  // download and not before the answer.
  await expect
    .poll(() => readFile(join(program.userData, "pending-images.json"), "utf8"))
    .toContain("/files/");
  await page.close();
  await program.kill();
  // Cleared only once the program is dead: earlier, the old run could finish the download by
  // itself.
  await gateway.practice.clear();
  await program.restart();
  page = await program.page();
  await page.evaluate(() => window.replica!.openWorkspace("下载中断电"));
  await expect.poll(result).toMatchObject({ status: "ready", title: expect.stringContaining("AI 消除") });
  expect(await paid()).toBe(before + 1);
});
