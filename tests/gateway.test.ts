/*
 * Checks how stored media reach the page over the address that servedAddress builds from a
 * kelvo-media URL and the port of the page. Both tests share one started program and one page. The
 * second test signs in, buys an image and restarts the program, so it puts a new page in the
 * shared variable and reads the port again.
 */
import { mkdirSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { servedAddress } from "../common/addresses";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
});
afterAll(() => program?.dispose());

test("a picture that holds a script is shown, and opened in a tab it runs none", async () => {
  // If the script runs, it leaves the attribute "ran" on the root element, which the test can look
  // for afterwards.
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="20" height="20"><rect width="20" height="20"/>
    <script>document.documentElement.setAttribute("ran", "")</script></svg>`;
  mkdirSync(join(program.userData, "media"), { recursive: true });
  writeFileSync(join(program.userData, "media/mark.svg"), svg);
  const address = servedAddress("kelvo-media://media/mark.svg", new URL(page.url()).port);
  expect(await firstPixel(address)).toEqual([20, 20, 255]);
  const tab = await page.browser().newPage();
  await tab.goto(address);
  // The lookahead stops at the first ">", so it judges the opening svg tag and not the script's
  // own text.
  expect(await tab.content()).toMatch(/^<svg(?![^>]* ran)/);
  await tab.close();
});

const PHONE = "13800000003";

/** The colour of an image's first pixel, as the canvas tools read it. */
const firstPixel = (address: string) =>
  page.evaluate(async (address) => {
    const image = new Image();
    // Without a cross-origin mode the canvas would be tainted by a picture from another origin,
    // and getImageData would throw.
    image.crossOrigin = "use-credentials";
    image.src = address;
    await image.decode();
    const context = document.createElement("canvas").getContext("2d")!;
    context.drawImage(image, 0, 0);
    return [image.width, image.height, context.getImageData(0, 0, 1, 1).data[3]];
  }, address);

test("a signed-in user's image is paid once, kept over a restart and readable by the page", async () => {
  // A refusal is caught and handed back as a value, so the same helper serves the call before the
  // sign-in and the one after it.
  const generate = () =>
    page.evaluate(() =>
      window.kelvoDesktop!.mirabo.image({ prompt: "山间小屋", size: "512x768" }).catch((error) => error),
    );
  expect(await generate()).toMatchObject({ code: "LOGIN_REQUIRED" });
  await page.evaluate((phone) => window.kelvoDesktop!.account.sendSms({ phone }), PHONE);
  const code = (await program.practice.code(PHONE)) ?? "";
  await page.evaluate((request) => window.kelvoDesktop!.account.verifySms(request), { phone: PHONE, code });

  const used = () =>
    page.evaluate(async () => {
      const { images } = (await window.kelvoDesktop!.mirabo.credits()).quota!;
      return images.total - images.left;
    });
  const { files, credits }: any = await generate();
  expect([files.length, credits]).toEqual([1, 1]);

  await program.restart();
  // firstPixel and used both read this variable when they are called, so it must point at the new
  // page first.
  page = await program.page();
  const served = servedAddress(files[0].mediaUrl, new URL(page.url()).port);
  expect(await firstPixel(served)).toEqual([512, 768, 255]);
  expect(await used()).toBe(1);
});
