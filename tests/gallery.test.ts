/*
 * Follows people through the character library: from a picture on a canvas or from files into it,
 * and from it onto canvases. The tests share the signed-in page and the library, so the first
 * removes the person it made. A plain colour serves as the face, which lets a single pixel tell
 * whether the person really reached the new picture as its reference.
 */
import { mkdirSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { expect, test } from "vitest";
import { mediaFile, openProject } from "./support/hands";
import { page, program } from "./support/signed-in";

const canvas = () => page.evaluate(() => window.canvasDemo!.getState());
const press = (selector: string) => page.locator(selector).click();
/**
 * Matches the attribute and not visibility, so the wait can end on an element that is hidden.
 */
const closed = () => page.waitForSelector("#modalRoot[hidden]");

test("a picture of the canvas becomes a person, and the person the reference of a new picture", async () => {
  const src = "kelvo-media://media/face.png";
  mkdirSync(join(program.userData, "media"), { recursive: true });
  // Magenta, to be found again in the corner of the generated picture at the end of this test.
  const face = { width: 900, height: 1200, channels: 3, background: "#ff00ff" } as const;
  await sharp({ create: face }).png().toFile(mediaFile(program, src));
  await openProject(page, "定妆");
  const id = await page.evaluate(
    (src) => window.canvasDemo!.addNode("image", { title: "女主", src })!.id,
    src,
  );
  await page.locator(`[data-node-id="${id}"] img`).click({ button: "right" });
  await press("[data-context-action='import-character']");
  const name = await page.waitForSelector(".newcomers input");
  expect(await name!.evaluate((input) => input.value)).toBe("女主");
  // Three clicks select the whole name, so typing replaces it and does not add to it.
  await name!.click({ count: 3 });
  await page.keyboard.type("小美");
  await page.keyboard.press("Enter");
  await closed();

  await openProject(page, "新戏");
  await press("[data-route='characters']");
  // The source is 900 wide, so 360 means that the library shows a smaller copy and that it has
  // loaded.
  const shown = () => document.querySelector<HTMLImageElement>("[title='小美'] img")?.naturalWidth === 360;
  await page.waitForFunction(shown);
  await press("[title='小美']");
  await press("[data-place]");
  await page.waitForSelector("#canvasPage [data-node-id] img");
  // What a canvas has taken stays there.
  await press("[data-route='characters']");
  await press("[title='小美']");
  await press("[data-delete]");
  await press("[data-confirm]");
  // The deletion must be finished before the canvas is opened again, or it would prove nothing
  // about what stays there.
  await page.waitForSelector("#characterEmpty:not([hidden])");
  await openProject(page, "新戏");

  const [person] = (await canvas()).nodes;
  expect(person).toMatchObject({ title: "小美", status: "ready" });
  const handle = await page.waitForSelector(`[data-node-id="${person.id}"] .node-handle`);
  const { x, y } = (await handle!.boundingBox())!;
  // Presses 5 pixels inside the handle and lets go over the canvas. The steps send several moves,
  // as a real drag does, and the release opens the menu of node types.
  await page.mouse.move(x + 5, y + 5);
  await page.mouse.down();
  await page.mouse.move(x + 160, y + 60, { steps: 5 });
  await page.mouse.up();
  await press("#addNodeMenu [data-node-type='image']");
  const made = await page.evaluate(async () => {
    // The person is node 0, so the picture just added through the menu is node 1.
    const fresh = () => window.canvasDemo!.getState().nodes[1];
    const input = document.querySelector<HTMLElement>("#generationOverlay [contenteditable]");
    input?.focus();
    // Enters the words as editing of the focused field, so the editor gets its input events, which
    // setting the text directly would not send.
    document.execCommand("insertText", false, "她在雨中散步");
    await window.canvasDemo!.submitGeneration(fresh().id);
    return fresh();
  });
  expect(made).toMatchObject({ status: "ready", prompt: expect.stringContaining("她在雨中散步") });
  // The practice gateway shows what it was given in the corner of its picture.
  const corner = { left: 90, top: 90, width: 1, height: 1 };
  // One raw pixel, whose first three bytes are red, green and blue.
  const [red, green, blue] = await sharp(mediaFile(program, made.src)).extract(corner).raw().toBuffer();
  // High red and blue with low green is the magenta of the face. The limits leave room for small
  // changes of colour on the way.
  expect([red > 200, green < 50, blue > 200]).toEqual([true, true, true]);
});

test("somebody who comes with the program is put on a canvas, and cannot be changed", async () => {
  await openProject(page, "预置");
  await press("[data-route='characters']");
  await press("[title='长发女生']");
  // The button to delete is missing altogether for such a person, not just disabled.
  expect(await page.$("[data-delete]")).toBeNull();
  await press("[data-place]");
  await page.waitForSelector("#canvasPage [data-node-id] img");
  const [person] = (await canvas()).nodes;
  expect(person).toMatchObject({ title: "长发女生", status: "ready" });
  expect((await sharp(mediaFile(program, person.src)).metadata()).width).toBeGreaterThan(300);
});

test("people come from files; who is refused stays in the dialog, and adult ones are covered", async () => {
  const files = await Promise.all(
    ["林晚", "内衣模特"].map(async (name, index) => {
      const file = join(program.userData, `${name}.png`);
      // The widths 300 and 301 keep the two files from being the same picture.
      await sharp({ create: { width: 300 + index, height: 400, channels: 3, background: "teal" } }).toFile(
        file,
      );
      return file;
    }),
  );
  await press("[data-route='characters']");
  const input = await page.$("input#characterFiles");
  await input!.uploadFile(...files);
  const first = await page.waitForSelector(".newcomers input");
  await first!.click({ count: 3 });
  // Gives the first person a name that has to be refused, while the second keeps an accepted one.
  await page.keyboard.type("性感小女孩");
  await press(".modal [type='submit']");
  await page.waitForSelector("[data-problem]:not([hidden])");
  // Only the refused row is left; the other person has already been taken in.
  expect(await page.$$eval(".newcomers input", (rows) => rows.map((row) => row.value))).toEqual([
    "性感小女孩",
  ]);
  await (await page.$(".newcomers input"))!.click({ count: 3 });
  await page.keyboard.type("林晚");
  await press(".modal [type='submit']");
  await closed();

  await page.waitForSelector("[title='林晚']");
  // Gives the titles of the people who have a cover somewhere inside their card.
  const covered = () =>
    page.$$eval(".person:has(.is-covered)", (people) => people.map((one) => (one as HTMLElement).title));
  expect(await covered()).toEqual(["内衣模特"]);
  // The same people are asked for again: after unlocking, nobody is covered.
  await page.evaluate(() => window.replica!.setNsfwUnlocked(true));
  expect(await covered()).toEqual([]);
  await page.type("#characterSearch", "林");
  expect(await page.$$eval(".person", (people) => people.length)).toBe(1);
});
