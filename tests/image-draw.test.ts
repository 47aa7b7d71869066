/*
 * Uses the canvas's picture tools by mouse and keyboard, then checks the nodes, the pixels of the
 * written files and the payments. Node 0 is a plain blue picture that most tests work on, and
 * nodes, tool drafts and payment counts carry over from test to test. The gateway is started apart
 * from the program, so it keeps its count while the last test kills and restarts the program.
 * Places on a picture are given as fractions, for drawing and for reading colours alike.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { mediaFile, openProject } from "./support/hands";
import { startLastingGateway } from "./support/lasting-gateway";
import { type Program, startProgram } from "./support/rig";

let gateway: Awaited<ReturnType<typeof startLastingGateway>>;
let program: Program;
let page: Page;

const BLUE = { r: 40, g: 80, b: 200 };
const PROJECT = "画";

beforeAll(async () => {
  // The gateway comes first, because the program is started with its environment.
  gateway = await startLastingGateway();
  program = await startProgram(gateway.env);
  page = await program.page();
  await signIn(gateway, page);
  mkdirSync(join(program.userData, "media"), { recursive: true });
  const picture = sharp({ create: { width: 1200, height: 800, channels: 3, background: BLUE } });
  await picture.png().toFile(join(program.userData, "media/blue.png"));
  await openProject(page, PROJECT);
  await page.evaluate(() => {
    window.canvasDemo!.addNode("image", { title: "蓝", src: "kelvo-media://media/blue.png" });
  });
  // The tools need the size of the picture, so the tests wait until the page has measured it.
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes[0]?.mediaWidth);
  await page.evaluate(() => window.canvasDemo!.loadCatalog(true));
});
afterAll(async () => {
  // The program goes before the gateway it talks to. The question marks keep a failed start from
  // hiding its error behind a second one here.
  await program?.dispose();
  gateway?.stop();
});

/**
 * The state is copied out of the page, so each call gives a snapshot and the tests must ask again
 * to see a change.
 */
const nodes = (): Promise<any[]> => page.evaluate(() => window.canvasDemo!.getState().nodes);
const paid = async (kind: string) => (await gateway.practice.paid())[kind] ?? 0;

/**
 * The place is an index for at(), so 0 is the blue picture and -1 the node added last.
 */
async function openTool(id: string, place = 0) {
  await page.evaluate((at) => {
    const { getState, select } = window.canvasDemo!;
    select([getState().nodes.at(at)!.id]);
  }, place);
  // A tool that is missing from the bar itself is reached by opening the menu of further tools
  // first.
  if (!(await page.$(`.image-tool-bar [data-image-tool="${id}"]`))) {
    await page.locator("[data-toolbar-more]").click();
  }
  await page.locator(`[data-image-tool="${id}"]`).click();
  await page.waitForSelector(`[data-tool="${id}"]`);
}

async function draw(surface: string, from: [number, number], to: [number, number]) {
  // Fractions become screen points: on a surface 500 wide, 0.2 lies 100 to the right of its left
  // edge.
  const { x, y, width, height } = (await (await page.$(surface))!.boundingBox())!;
  await page.mouse.move(x + from[0] * width, y + from[1] * height);
  await page.mouse.down();
  // The steps send moves in between, so the surface sees a drag and not one jump.
  await page.mouse.move(x + to[0] * width, y + to[1] * height, { steps: 6 });
  await page.mouse.up();
}

/** The colour at a place of a picture, in fractions of it. */
async function colourAt(src: string, x: number, y: number) {
  const file = sharp(mediaFile(program, src));
  const { width, height } = await file.metadata();
  // On the 1200 by 800 picture, 0.2 and 0.5 give the pixel at 240, 400. Fractions must stay below
  // 1, where the pixel would lie outside.
  const place = { left: Math.round(x * width), top: Math.round(y * height), width: 1, height: 1 };
  // Dropping alpha leaves three bytes for the pixel, also when the file has four channels.
  const [r, g, b] = await file.extract(place).removeAlpha().raw().toBuffer();
  return { r, g, b };
}

test("a box that is drawn over a picture stands in the same place on its copy", async () => {
  await openTool("annotate");
  await page.click('[data-annotate-tool="rectangle"]');
  await draw("[data-annotate-surface]", [0.2, 0.3], [0.7, 0.8]);
  await page.locator("[data-tool-send]").click();
  await expect.poll(async () => (await nodes()).length).toBe(2);
  const [source, copy] = await nodes();
  expect(copy).toMatchObject({ title: "蓝 标注", derivedFrom: source.id, derivedKind: "annotate" });
  // The box runs from 0.2 to 0.7 across and 0.3 to 0.8 down, so this point is on its left edge;
  // the next one is inside, where the blue must still show.
  expect(await colourAt(copy.src, 0.2, 0.5)).toEqual({ r: 255, g: 59, b: 48 });
  expect(await colourAt(copy.src, 0.45, 0.5)).toEqual(BLUE);
  // The mark belongs to the copy alone, and the source file keeps its colour.
  expect(await colourAt(source.src, 0.2, 0.5)).toEqual(BLUE);
});

test("what is painted over is white in the mask that goes with the picture", async () => {
  await openTool("erase");
  await draw("[data-erase-surface]", [0.4, 0.5], [0.6, 0.5]);
  await page.locator("[data-tool-send]").click();
  // It is found by its kind and not by its position, since the nodes of earlier tests are on the
  // canvas too.
  const erased = async () => (await nodes()).find(({ derivedKind }) => derivedKind === "erase");
  await expect.poll(async () => (await erased())?.status).toBe("ready");
  const [picture, mask] = (await erased()).references;
  expect(picture.src).toBe("kelvo-media://media/blue.png");
  // The stroke runs from 0.4 to 0.6 at half height, so the centre lies on it and the corner tested
  // next does not.
  expect(await colourAt(mask.src, 0.5, 0.5)).toEqual({ r: 255, g: 255, b: 255 });
  expect(await colourAt(mask.src, 0.05, 0.05)).toEqual({ r: 0, g: 0, b: 0 });
  expect(await paid("image")).toBe(1);
});

test("keys that follow a press in the panel mean what is painted there, never the picture behind it", async () => {
  const before = (await nodes()).length;
  const strokes = async () => (await nodes())[0].toolDraft.erase.strokes.length;
  const pressHeld = async (key: "z" | "Backspace") => {
    await page.keyboard.down("Control");
    await page.keyboard.press(key);
    await page.keyboard.up("Control");
  };
  await openTool("erase");
  // The draft stays with the node, so strokes of the test before must go first or the counts would
  // be off.
  await page.click("[data-erase-clear]");
  // Two strokes are drawn, so one undo must leave one, and the step back then leaves none.
  for (const y of [0.3, 0.7]) await draw("[data-erase-surface]", [0.4, y], [0.6, y]);
  await pressHeld("z");
  expect(await strokes()).toBe(1);
  // The button rests now, and a button at rest has no keyboard.
  await page.click("[data-erase-back]");
  await page.keyboard.press("Backspace");
  await pressHeld("Backspace");
  // Had a Backspace reached the canvas, the selected picture would be gone and the node count
  // smaller.
  expect([await strokes(), (await nodes()).length]).toEqual([0, before]);
  await page.keyboard.press("Escape");
});

test("nothing can be read under a mosaic, also where the picture is clear", async () => {
  // A hundred black bars, 4 wide and 12 apart, fill the 1200 pixels; the gaps between them stay
  // transparent.
  const bars = Array.from({ length: 100 }, (_, at) => `<path d="M${at * 12} 0v800h4v-800z"/>`).join("");
  const letters = Buffer.from(
    `<svg xmlns="http://www.w3.org/2000/svg" width="1200" height="800">${bars}</svg>`,
  );
  await sharp(letters).png().toFile(join(program.userData, "media/letters.png"));
  await page.evaluate(() => {
    window.canvasDemo!.addNode("image", { title: "字", src: "kelvo-media://media/letters.png" });
  });
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.at(-1)?.mediaWidth);
  await openTool("annotate", -1);
  await page.click('[data-annotate-tool="mosaic"]');
  await draw("[data-annotate-surface]", [0.3, 0.5], [0.7, 0.5]);
  await page.locator("[data-tool-send]").click();
  await page.waitForFunction(() => window.canvasDemo!.getState().nodes.at(-1)?.title === "字 标注");
  // The stroke goes from 360 to 840 at a height of 400, so this strip lies well inside it.
  const covered = { left: 500, top: 395, width: 200, height: 10 };
  const copy = sharp(mediaFile(program, (await nodes()).at(-1).src)).extract(covered);
  // Sharp takes its statistics from the input and not from pending steps, so the cut-out is
  // written to a buffer first.
  const [level, , , alpha] = (await sharp(await copy.toBuffer()).stats()).channels;
  // Full opacity everywhere shows that the transparent gaps were covered too, and not just the
  // bars.
  expect(alpha.min).toBe(255);
  expect(level.max - level.min).toBeLessThan(100);
});

test("layers that were looked for land on their picture, whatever is open by then", async () => {
  await openTool("layer-decompose");
  await page.locator("[data-layer-scan]").click();
  // The panel is closed while the search is under way, so its result has to land in the draft of
  // the picture.
  await page.keyboard.press("Escape");
  const found = async () => (await nodes())[0].toolDraft["layer-decompose"].candidates.length;
  await expect.poll(found).toBeGreaterThan(0);
  await openTool("layer-decompose");
  expect(await page.$$eval("[data-layer-pick]", (all) => all.length)).toBe(await found());
  // Opening the tool again shows the stored candidates and does not pay for another search.
  expect(await paid("chat")).toBe(1);
  await page.keyboard.press("Escape");
});

test("a photo comes to life although the program was killed meanwhile, and is paid for once", async () => {
  await gateway.practice.hold(true);
  await openTool("live");
  await page.locator("[data-tool-send]").click();
  await expect.poll(() => paid("video")).toBe(1);
  // The task's id is the link to the film already ordered, so it must be on the node before the
  // state is saved and the program killed.
  await expect.poll(async () => (await nodes()).at(-1).remoteTaskId).toBeTruthy();
  await page.evaluate(() => window.canvasDemo!.flushSave("manual"));
  await program.kill();
  // The film is released after the kill, so the restarted program is the one that has to collect
  // it.
  await gateway.practice.hold(false);
  await program.restart();
  page = await program.page();
  await page.evaluate((project) => window.replica!.openWorkspace(project), PROJECT);
  const live = async () => (await nodes())[0]?.live?.outputs.length;
  await expect.poll(live, { interval: 500 }).toBe(1);
  // The film has a node of its own, which stays hidden because the photo carries the result in its
  // live outputs.
  expect((await nodes()).at(-1)).toMatchObject({ type: "video", hidden: true });
  expect(await paid("video")).toBe(1);
});
