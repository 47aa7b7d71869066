/*
 * Drives one signed-in page of the running program and reads back which nodes and edges its canvas
 * ends up with. The tests share that page and run in order: the last one reopens the project that
 * the second has filled. A round opens a project, sends words with `say`, and waits in `count`
 * until the nodes have settled, because later steps pick nodes by position. `restart` reloads in
 * between, so that the links after it rest on what was saved.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { ElementHandle, Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { decide, mediaFile, openProject, say } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
const folder = mkdtempSync(join(tmpdir(), "it-"));
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page);
});
afterAll(async () => {
  await program?.dispose();
  rmSync(folder, { recursive: true, force: true });
});

const canvas = () => page.evaluate(() => window.canvasDemo!.getState());
/**
 * Waits for exactly this many nodes, each of them ready. The amount is passed as an argument
 * because the function runs in the page, where the test's variables do not exist.
 */
const count = (amount: number) =>
  page.waitForFunction(
    (amount) => {
      const { nodes } = window.canvasDemo!.getState();
      return nodes.length === amount && nodes.every(({ status }) => status === "ready");
    },
    {},
    amount,
  );

/** With the mouse, as somebody tidies the canvas. */
async function moveAside(id: string) {
  const card = (await page.waitForSelector(`[data-node-id="${id}"]`))!;
  const { x, y, width, height } = (await card.boundingBox())!;
  await page.mouse.move(x + width / 2, y + height / 2);
  await page.mouse.down();
  await page.mouse.move(x + width / 2, y + height / 2 + 150, { steps: 5 });
  await page.mouse.up();
}

async function restart(project: string) {
  // The order matters: a chat still at work could change the canvas after the save, and a reload
  // before the flush could lose what was not yet written.
  await page.waitForFunction(() => !window.replica!.isChatBusy());
  await page.evaluate(() => window.canvasDemo!.flushSave("test"));
  await page.reload();
  await openProject(page, project);
}

test("what is to change is the picture that was made last, wherever it lies, also after a restart", async () => {
  await openProject(page, "改图");
  // `entries` counts from 0, so one node is awaited after the first wish and two after the second,
  // which fixes the cat as node 0.
  for (const [at, wish] of ["画一只猫", "画一座雪山"].entries()) {
    await say(page, wish);
    await decide(page);
    await count(at + 1);
  }
  await restart("改图");
  await count(2);
  // Moving the older picture shows that neither place nor last touch decides: the next edge must
  // still start at node 1.
  await moveAside((await canvas()).nodes[0]!.id);
  await say(page, "把背景换成海边");
  await decide(page);
  await count(3);
  const first = await canvas();
  // What is selected is pointed at.
  await page.evaluate((id) => window.canvasDemo!.select([id]), first.nodes[0]!.id);
  await say(page, "把这张改成黑白");
  await decide(page);
  await count(4);
  // It still is when its new version has come, of which the next words speak.
  await say(page, "把这张改成水彩");
  await decide(page);
  await count(5);
  const { nodes, edges } = await canvas();
  // The first two nodes came from words alone and have no incoming edge. The last edge starts at 3
  // and not at 0, although the test selected only node 0.
  expect(edges.map(({ from, to }) => [from, to])).toEqual([
    [nodes[1]!.id, nodes[2]!.id],
    [nodes[0]!.id, nodes[3]!.id],
    [nodes[3]!.id, nodes[4]!.id],
  ]);
});

test("a white logo that was sent once lies on the canvas once, as it is, and can be seen", async () => {
  const logo = join(folder, "标志.png");
  const noise = { type: "gaussian", mean: 240, sigma: 8 } as const;
  // Noise around 240 is almost white; `composite` centres this opaque patch on the transparent
  // ground.
  const inner = await sharp({ create: { width: 900, height: 500, channels: 3, background: "#fff", noise } })
    .png()
    .toBuffer();
  await sharp({
    create: { width: 3000, height: 1200, channels: 4, background: { r: 0, g: 0, b: 0, alpha: 0 } },
  })
    .composite([{ input: inner }])
    .png()
    .toFile(logo);
  await openProject(page, "标志");
  await ((await page.$("#chatFileInput")) as ElementHandle<HTMLInputElement>).uploadFile(logo);
  await page.waitForFunction(() => window.replica!.state.chatMentions.length === 1);
  const id = await page.evaluate(() => window.replica!.state.chatMentions[0]!.id);
  const edit = (args: object) => JSON.stringify({ tool: "image_local_edit", args: { node_id: id, ...args } });
  await say(page, edit({ action: "crop", ratio: "2:1" }));
  await count(2);
  const [seen] = (await program.practice.lastChat())!.turns.flatMap(({ images }) => images);
  const { channels } = await sharp(Buffer.from(seen!.split(",")[1]!, "base64")).stats();
  // On a white ground the minimum would stay near 240, so something much darker must be in the
  // picture that the chat got.
  expect(channels[0]!.min).toBeLessThan(150);
  await restart("标志");
  await say(page, edit({ action: "rotate" }));
  await count(3);
  const { nodes } = await canvas();
  expect(nodes.map(({ title }) => title).filter((title) => title === "标志.png")).toHaveLength(1);
  const sizes = await Promise.all(
    nodes.slice(0, 2).map(({ src }) => sharp(mediaFile(program, src)).metadata()),
  );
  // A 2:1 crop of 3000 by 1200 keeps the height and takes 2 × 1200 = 2400 as width.
  expect(sizes.map(({ width, height, hasAlpha }) => [width, height, hasAlpha])).toEqual([
    [3000, 1200, true],
    [2400, 1200, true],
  ]);
});

test("a picture of one canvas that is cited on the home page is followed on the new one", async () => {
  await openProject(page, "标志");
  // The upload, its crop and its rotation, left by the test before.
  await count(3);
  await page.evaluate(() => {
    const { id, src, title } = window.canvasDemo!.getState().nodes[0]!;
    window.replica!.navigate("home");
    window.replica!.addChatMention({ id, src, title, kind: "image" }, "home");
  });
  await page.type("#homePrompt", "把背景换成海边");
  await page.keyboard.press("Enter");
  await decide(page);
  await count(2);
  const { nodes, edges } = await canvas();
  expect(nodes[0]!.title).toBe("标志.png");
  expect(edges.map(({ from, to }) => [from, to])).toEqual([[nodes[0]!.id, nodes[1]!.id]]);
});
