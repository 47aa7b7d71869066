/*
 * Asks for a skill by its id in a signed-in chat, then looks on disk, in the folder bound to the
 * canvas, for the picture it paints.
 */
import { join } from "node:path";
import sharp from "sharp";
import { expect, onTestFinished, test } from "vitest";
import { signIn } from "./support/account";
import { openBoundCanvas } from "./support/bound-canvas";
import { say } from "./support/hands";
import { startProgram } from "./support/rig";

test("asked for by its id, the watercolor skill makes a project in the bound folder and paints a sheet", async () => {
  const program = await startProgram();
  onTestFinished(() => program.dispose());
  const page = await program.page();
  await signIn(program, page);
  const bound = await openBoundCanvas(program, page, "水彩 片场");
  await say(page, "加载技能 watercolor-ink-animation");
  // A chat that has not begun is not busy either, so the wait below would pass too early.
  await page.waitForSelector(".chat-subtask");
  await page.waitForFunction(() => !window.replica!.isChatBusy!(), { timeout: 150_000 });
  expect(await sharp(join(bound, "out/sheet.jpg")).metadata()).toMatchObject({ width: 1920, height: 720 });
});
