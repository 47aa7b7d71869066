/*
 * Follows a user through sign-in, purchase, spending and sign-out in the program's own pages, then
 * checks that an avatar survives a reload. Both tests share one program and one phone number, and
 * the second can sign in only because the first has signed out. The first reads the login code and
 * the payment address from the program's output, while the second asks the practice side for its
 * code.
 */
import { join } from "node:path";
import type { ElementHandle, Page } from "puppeteer-core";
import sharp from "sharp";
import { afterAll, beforeAll, expect, test } from "vitest";
import { PATIENCE } from "./support/limits";
import { type Program, startProgram } from "./support/rig";

let program: Program;
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
});
afterAll(() => program?.dispose());

const text = (selector: string) => page.$eval(selector, (element) => element.textContent?.trim() ?? "");
/**
 * The inner function runs in the page and cannot see variables of the test, so both strings are
 * passed as arguments. A missing element gives undefined, which simply keeps the wait going.
 */
const shows = (selector: string, wanted: string) =>
  page.waitForFunction(
    (selector, wanted) => document.querySelector(selector)?.textContent?.includes(wanted),
    {},
    selector,
    wanted,
  );
const PHONE = "13700000007";
const firstBalance = ".quota-row strong";

test("sign in, buy quota on the page behind the code, spend some, see it, sign out", async () => {
  await page.click("#workspaceButton");
  await page.type("#loginPhone", PHONE);
  await page.click("#loginSend");
  // The pattern includes the phone number, so a code sent to another number is not picked up. The
  // first item is the whole match and is skipped.
  const [, code] = await program.waitForOutput(new RegExp(`验证码 (\\d+)（${PHONE}）`));
  await page.type("#loginCode", code);
  await page.keyboard.press("Enter");
  await shows("#accountLabel", "137****0007");

  await page.click("#workspaceButton");
  await page.waitForSelector(firstBalance);
  expect(await text(firstBalance)).toBe("300 张");
  await page.click("#pointsBuyButton");
  const [plan] = await Promise.all([page.waitForSelector(".plan"), shows(".plan", "100 张")]);
  await plan!.click();
  await page.waitForSelector("#payImage img");
  const [, address] = await program.waitForOutput(/付款页 (\S+)/);
  const payPage = await page.browser().newPage();
  // This page comes straight from the browser and not from program.page(), so its timeout is set
  // here.
  payPage.setDefaultTimeout(PATIENCE);
  await payPage.goto(address);
  // The wait for the navigation starts before the click, which could otherwise finish loading
  // before anyone listens.
  await Promise.all([payPage.waitForNavigation(), payPage.click("button")]);
  await payPage.close();
  await shows("#payStatus", "已补充图片额度 100 张");
  await page.keyboard.press("Escape");

  // The balance was 300 and the purchase added 100; this one picture brings it to 399, and the
  // statistics to 1.
  await page.evaluate(() => window.kelvoDesktop!.mirabo.image({ prompt: "一枚硬币", size: "256x256" }));
  await page.click("#workspaceButton");
  await shows(firstBalance, "399 张");
  await shows("#ovSpendImages", "1 张");
  await page.click("[data-acct-goto='points']");
  // textContent joins date and amount without a space. The anchors allow a single entry, so one
  // day with one picture is all the chart may hold.
  expect(await text("#ptsChart")).toMatch(/^\d{4}-\d\d-\d\d图片 1 张$/);

  await page.click("#logoutButton");
  await shows("#accountLabel", "登录");
  expect(await page.evaluate(() => window.kelvoDesktop!.account.session())).toMatchObject({
    ok: true,
    data: { user: null },
  });
});

test("a picture of the user stays with the account", async () => {
  await page.click("#workspaceButton");
  await page.type("#loginPhone", PHONE);
  await page.type("#loginCode", await newCode());
  await page.keyboard.press("Enter");
  await shows("#accountLabel", "137****0007");
  await page.click("#workspaceButton");

  const file = join(program.userData, "me.png");
  // The picture is 400 by 300 on purpose: a result of 256 by 256 can then only come from a
  // conversion.
  await sharp({ create: { width: 400, height: 300, channels: 3, background: "#c04" } }).toFile(file);
  const input = (await page.$("#acctAvatarFile")) as ElementHandle<HTMLInputElement>;
  await input.uploadFile(file);
  await page.waitForSelector("#accountAvatar img");
  // The reload discards what the page held in memory, so the avatar has to come from where it was
  // stored.
  await page.reload();
  // The natural size is 0 until an image has loaded, hence the poll.
  const sizes = () =>
    page.$$eval("#accountAvatar img", (images) =>
      images.map(({ naturalWidth, naturalHeight }) => [naturalWidth, naturalHeight]),
    );
  await expect.poll(sizes).toEqual([[256, 256]]);
});

/**
 * Sends the code through the bridge instead of the button, and reads it only after the sending has
 * been answered.
 */
async function newCode(): Promise<string> {
  await page.evaluate((phone) => window.kelvoDesktop!.account.sendSms({ phone }), PHONE);
  return (await program.practice.code(PHONE))!;
}
