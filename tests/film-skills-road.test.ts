/*
 * Loads four skills one after another in a single chat and checks that each has put a certain file
 * into the bound folder. The folder's name has a space, so paths with spaces are covered as well.
 */
import { existsSync } from "node:fs";
import { join } from "node:path";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { say } from "./support/hands";
import { startProgram } from "./support/rig";

test("asked for by their ids, the skills that make films from code begin their projects in the bound folder", async () => {
  const program = await startProgram();
  onTestFinished(() => program.dispose());
  const page = await program.page();
  await signIn(program, page);
  const bound = await openBoundCanvas(program, page, "水彩 片场");
  const firstFiles = {
    "watercolor-ink-animation": "out/sheet.jpg",
    "editable-product-motion-films": "film/out/still-2s.png",
    "app-ui-flow-motion": "film/assets/motion-core.js",
    "wedding-couple-video-maker": "story-card.html",
  };
  for (const [at, [id, file]] of Object.entries(firstFiles).entries()) {
    await say(page, `加载技能 ${id}`);
    // `at` counts the skills done before, each with at least one subtask. For the third skill it
    // is 2, so a third subtask must appear before the idle check means anything.
    await page.waitForFunction((count) => document.querySelectorAll(".chat-subtask").length > count, {}, at);
    await page.waitForFunction(() => !window.replica!.isChatBusy!());
    expect([id, existsSync(join(bound, file))]).toEqual([id, true]);
  }
  // Opens the sheet as a picture, since a file that merely exists could be empty.
  expect(await sharp(join(bound, "out/sheet.jpg")).metadata()).toMatchObject({ width: 1920, height: 720 });
});
