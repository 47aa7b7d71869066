/*
 * Walks the first road of a new user: signing in by phone, making a canvas, and turning a prompt
 * into a picture. The program is then restarted, and the same picture must be there without being
 * paid for again. `shownPicture` reads it in the same way before and after, so the two results can
 * be compared directly.
 */
import { readdirSync, readFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { newCanvas } from "./support/hands";
import { type Program, startProgram } from "./support/rig";

let program: Program;
beforeAll(async () => {
  program = await startProgram();
});
afterAll(() => program?.dispose());

/** The picture as the user sees it: its title and natural size. */
const shownPicture = async (page: Page) => {
  // A ready node is not enough: the image must have loaded with a real width, and the canvas must
  // know that width, because it is read right below.
  await page.waitForFunction(() => {
    const image = document.querySelector<HTMLImageElement>("[data-node-status='ready'] .node-media img");
    return image?.complete && image.naturalWidth > 0 && window.canvasDemo!.getState().nodes[0].mediaWidth;
  });
  return page.$eval(".node-media img", (image) => [
    (image as HTMLImageElement).alt,
    window.canvasDemo!.getState().nodes[0].mediaWidth,
  ]);
};

test("a prompt becomes a picture that is still there after the program was killed", async () => {
  const page = await program.page();
  await page.click("#workspaceButton");
  await page.type("#loginPhone", "13800000000");
  await page.click("#loginSend");
  // The sign-in code is read from the program's own output. The pattern names the phone number,
  // and the first entry of the match, the whole text, is skipped.
  const [, code] = await program.waitForOutput(/验证码 (\d+)（13800000000）/);
  await page.type("#loginCode", code);
  await page.keyboard.press("Enter");
  await page.waitForFunction(() => document.querySelector("#accountLabel")?.textContent?.startsWith("138"));

  await newCanvas(page);

  await page.evaluate(async () => {
    const canvas = window.canvasDemo!;
    const node = canvas.addNode("image", { prompt: "雨夜的城市，霓虹倒映在积水里" });
    // Awaited inside the page, so the order has run its course before the picture is looked for.
    await canvas.submitGeneration(node!.id);
  });
  const picture = await shownPicture(page);
  expect(picture).toEqual([expect.stringMatching(/\.png$/), 1024]);
  expect(await program.practice.paid()).toEqual({ image: 1 });

  const folder = join(program.userData, "projects");
  // All documents are read together, so the test need not know the file name of the project.
  const documents = readdirSync(folder).map((name) => readFileSync(join(folder, name), "utf8"));
  expect(documents.join()).toContain("雨夜的城市");
  await page.close();
  await program.restart();

  const again = await program.page();
  await again.click("[data-open-workspace]");
  expect(await shownPicture(again)).toEqual(picture);
  // Still one: the picture came from the disk and was not made anew.
  expect(await program.practice.paid()).toEqual({ image: 1 });
});
