/*
 * Uses the card as a person would, with mouse and keyboard, on a signed-in program. Two helpers
 * carry most steps: one writes and sends a prompt for the newest node and waits until it is ready,
 * the other adds a node behind it. Outcomes are read from the canvas state, the paid counts and
 * the elements on the page. The tests share a page and run in order, and the last two add their
 * nodes to the canvas that the test before them left open.
 */
import type { KeyInput, Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { signIn } from "./support/account";
import { newCanvas, toast } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
  await signIn(program, page);
});
afterAll(() => program?.dispose());

const NEWEST = ".canvas-node:last-child";

/** Writes into the card of the node that was just added, and sends it. */
async function wish(text: string) {
  // Keystrokes go to whatever has the focus, so typing earlier would lose the first characters.
  await page.waitForFunction(() => document.activeElement?.id === "generationPrompt");
  await page.keyboard.type(text);
  // A finger that rests on the key.
  for (let count = 0; count < 4; count += 1) await page.keyboard.down("Enter");
  await page.keyboard.up("Enter");
  await page.waitForSelector(`${NEWEST}[data-node-status="ready"]`);
}

/** Adds a node behind the newest one, by its handle. */
async function goOnWith(type: string) {
  await page.hover(`${NEWEST} .node-heading`);
  await page.click(`${NEWEST} .node-handle`);
  await page.click(`#addNodeMenu [data-node-type="${type}"]`);
}

test("with mouse and keyboard a wish becomes a picture, the picture another one, and that a film", async () => {
  await newCanvas(page);
  await page.click("#addNodeTrigger");
  await page.click('#addNodeMenu [data-node-type="image"]');
  await wish("山里的湖");

  await goOnWith("image");
  const reference = await page.waitForSelector("[data-part='references'] .chip img");
  expect(await reference?.evaluate((image) => (image as HTMLImageElement).src)).toContain("kelvo-media");
  await wish("换成冬天");
  // Two wishes with four Enter presses each have been paid for twice, not eight times.
  expect(await program.practice.paid()).toEqual({ image: 2 });

  await goOnWith("video");
  await page.click("[data-generation-action='params']");
  await page.click("[data-pick-video-tier='480p']");
  // Choosing the tier took the pointer elsewhere; this click puts the focus back into the prompt,
  // which the helper waits for.
  await page.click("#generationPrompt");
  await wish("雪落下来");
  expect(await program.practice.paid()).toEqual({ image: 2, video: 1 });

  const state = await page.evaluate(() => window.canvasDemo!.getState());
  expect(state.nodes.map(({ type, status, prompt }) => [type, status, prompt])).toEqual([
    ["image", "ready", "山里的湖"],
    ["image", "ready", "换成冬天"],
    ["video", "ready", "雪落下来"],
  ]);
  const [lake, winter, film] = state.nodes.map((node) => node.id);
  // Each node is linked to its direct predecessor, so the film has no edge from the first picture.
  expect(state.edges.map(({ from, to }) => [from, to])).toEqual([
    [lake, winter],
    [winter, film],
  ]);
});

test("words that are copied or moved by keyboard take their references along", async () => {
  const chord = async (key: KeyInput) => {
    await page.keyboard.down("Control");
    await page.keyboard.press(key);
    await page.keyboard.up("Control");
  };
  const newest = () => page.evaluate(() => window.canvasDemo!.getState().nodes.at(-1)!);
  // Checks the stored prompt and the chips in the editor together, since either could be right
  // while the other is not. Text that is not empty is expected to hold exactly one chip.
  const editorHolds = (text: string) =>
    expect
      .poll(async () => [
        (await newest()).prompt,
        await page.$$eval("#generationPrompt .prompt-token", (all) => all.length),
      ])
      .toEqual([text, text ? 1 : 0]);
  await newCanvas(page);
  await page.click("#addNodeTrigger");
  await page.click('#addNodeMenu [data-node-type="image"]');
  await wish("山里的湖");
  const { id } = await newest();

  await goOnWith("image");
  await page.waitForFunction(() => document.activeElement?.id === "generationPrompt");
  await page.keyboard.type("@");
  // Enter confirms a mention only once the picker offers one; before that it would go to the
  // editor.
  await page.waitForSelector("#mentionPicker [data-mention-id]");
  await page.keyboard.press("Enter");
  await page.keyboard.type("在雨里");
  const written = `@<ref:${id}> 在雨里`;
  await editorHolds(written);
  await chord("a");
  await chord("x");
  await editorHolds("");
  await chord("v");
  // Pasting leaves one space at the end. The second round of cut and paste below must not add
  // another.
  await editorHolds(`${written} `);
  await chord("a");
  await chord("x");
  await editorHolds("");
  await chord("v");
  await editorHolds(`${written} `);
  // Undo walks back through cut, paste, cut, paste. Two steps return to the first pasted text, the
  // third empties the editor, and the fourth restores the words as typed, without the space at the
  // end.
  for (const _ of ["paste", "cut"]) await chord("z");
  await editorHolds(`${written} `);
  await chord("z");
  await editorHolds("");
  await chord("z");
  await editorHolds(written);
  // What came back is selected again.
  await page.keyboard.press("ArrowRight");
  await wish("，起雾了");

  // The finished picture shows its prompt with the same chips.
  await page.click(`${NEWEST} .node-heading`);
  await page.click("[data-toolbar-more]");
  await page.locator('[data-image-tool="prompt-view"]').click();
  const shown = await page.waitForSelector(".prompt-text");
  // Selects the content of the shown prompt, so the copy is taken from plain page text and not
  // from the editor.
  await shown!.evaluate((text) => getSelection()!.selectAllChildren(text));
  await chord("c");
  // The new canvas does not contain the referenced picture, so pasting has to bring it back as a
  // node of its own.
  await newCanvas(page);
  await page.click("#addNodeTrigger");
  await page.click('#addNodeMenu [data-node-type="image"]');
  await page.waitForFunction(() => document.activeElement?.id === "generationPrompt");
  await chord("v");
  await toast(page, "并把 1 张参考图重新放回画布");
  await page.keyboard.type("。");
  const { nodes } = await page.evaluate(() => window.canvasDemo!.getState());
  const back = nodes.find((node) => node.title === "参考图1")!;
  // The reference must name the restored node and not the id from the old canvas. The space before
  // the full stop comes from the paste.
  expect(nodes.find((node) => node.id !== back.id)?.prompt).toBe(`@<ref:${back.id}> 在雨里，起雾了 。`);
});

test("the card stays under its node while a long wish is written", async () => {
  await page.click("#addNodeTrigger");
  await page.click('#addNodeMenu [data-node-type="image"]');
  await page.waitForFunction(() => document.activeElement?.id === "generationPrompt");
  // Down to where there is room for the card, but for no larger one.
  await page.mouse.move(400, 200);
  await page.mouse.wheel({ deltaY: -60 });
  const topOf = (selector: string) =>
    page.$eval(selector, (element) => Math.round(element.getBoundingClientRect().top));
  const height = () => page.$eval("#generationOverlay", (card) => (card as HTMLElement).offsetHeight);
  // Both values are taken before any text is written, as the baseline for the loop and the growth
  // check.
  const [top, small] = [await topOf(NEWEST), await height()];
  for (let line = 0; line < 8; line += 1) {
    await page.keyboard.type("清晨的湖面上飘着薄雾，一只小船停在岸边，远处的山被初升的太阳染成金色。");
    // Checked after every line, because the card could jump above the top of its node at any
    // height on the way.
    expect(await topOf("#generationOverlay")).toBeGreaterThan(top);
  }
  // Without real growth the position checks would prove nothing.
  expect(await height()).toBeGreaterThan(small + 50);
  await page.keyboard.press("Escape");
});

test("a half-written wish outlives the program", async () => {
  await page.click("#addNodeTrigger");
  await page.click('#addNodeMenu [data-node-type="audio"]');
  await page.waitForFunction(() => document.activeElement?.id === "generationPrompt");
  await page.keyboard.type("大家好，");
  // Enter is never pressed, so the text exists merely as a draft. The flush is called again on
  // each poll until it returns undefined, and the restart waits for that.
  await page.waitForFunction(() => window.canvasDemo!.flushSave("edit") === undefined);
  await program.restart();
  // The old page ended with the previous run of the program.
  page = await program.page();
  await page.locator("[data-open-workspace]").click();
  await page.locator(`${NEWEST} .node-placeholder`).click();
  // The editor is filled some time after the click, so its text is polled.
  await expect.poll(() => page.$eval("#generationPrompt", (editor) => editor.textContent)).toBe("大家好，");
});
