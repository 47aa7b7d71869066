import { mkdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, afterEach, beforeAll, expect, test } from "vitest";
import { signIn } from "./account";
import { startLastingGateway } from "./lasting-gateway";
import { type Program, startProgram } from "./rig";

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
  const orange = { width: 900, height: 1200, channels: 3, background: "#e08030" } as const;
  await sharp({ create: orange }).png().toFile(sourceFile());
});
afterEach(() => gateway?.practice.clear());
afterAll(async () => {
  await program?.dispose();
  gateway?.stop();
});

const nodes = () => page.evaluate(() => window.canvasDemo!.getState().nodes);
const paid = async () => (await gateway.practice.paid()).image ?? 0;
const shows = (text: string) =>
  page.waitForFunction(
    (text) => document.querySelector("#chatMessages")?.textContent?.includes(text),
    {},
    text,
  );
const say = (text: string) => page.evaluate((text) => void window.replica!.sendChatMessage!(text), text);

async function openWithPicture(project: string) {
  await page.evaluate(
    (project, src) => {
      window.replica!.registerProject(project);
      window.replica!.openWorkspace(project);
      window.canvasDemo!.addNode("image", { title: "猫", src, status: "ready" });
    },
    project,
    SOURCE,
  );
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
}

async function approve() {
  await page.waitForSelector("#toolConfirmApprove:not([disabled])");
  const text = await page.$eval(".modal", (element) => element.textContent);
  await page.click("#toolConfirmApprove");
  await page.waitForFunction((text) => document.querySelector(".modal")?.textContent !== text, {}, text);
  return text;
}

test("a picture is cut out and widened, each on a node of its own at the price that was agreed to", async () => {
  const original = readFileSync(sourceFile());
  const before = await paid();
  await openWithPicture("改图");
  await say("把这张图的背景去掉，再出一张 16:9 的扩图");
  for (const edit of ["remove-bg", "outpaint"]) {
    const text = await approve();
    expect(text).toContain(edit);
    expect(text).toContain("约 1 点");
  }
  await shows("做好了");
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
  const file = (src = "") =>
    sharp(join(program.userData, "media", decodeURIComponent(src.split("/").at(-1)!)));
  expect((await file(cutOut.src).stats()).isOpaque).toBe(false);
  expect(await file(wide.src).metadata()).toMatchObject({ width: 1536, height: 864 });
  expect(await paid()).toBe(before + 2);
});
