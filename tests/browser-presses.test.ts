import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, onTestFinished, test } from "vitest";
import { createSessions } from "../host/sessions";
import { createHumanInputDriver } from "../main/browser/page/hands";
import { checkSubmitting, NOBODY_AGREES } from "../main/browser/vision/agreement";
import { carryOut } from "../main/browser/vision/fast-path";
import { removeFolder } from "./support/folders";
import { startWebSite } from "./support/web-site";

const dir = mkdtempSync(join(tmpdir(), "kelvo-presses-"));
const sessions = createSessions({ dir, browser: process.env.KELVO_BROWSER, browserSetting: "" });
afterAll(async () => {
  await sessions.closeAll();
  removeFolder(dir);
});

/** Its buttons write down that they were pressed. */
const SHOP = `<form onsubmit="document.title += '评论'; return false"><input name="words"><button>发表评论</button></form>
  <button onclick="document.title += '排序'">最新发布</button>
  <div role="button" onclick="document.title += '付款'"><i>去</i><b>支付 ¥99</b></div>`;

const pay = { kind: "click", label: "去支付 ¥99" } as const;

async function openShop() {
  const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
  await page.evaluate(`document.body.innerHTML = ${JSON.stringify(SHOP)}`);
  return page;
}

test("with nobody there a page is worked, but nothing in it is published or paid, by no key either", async () => {
  const page = await openShop();
  const alone = checkSubmitting(page, async () => {
    throw new Error(NOBODY_AGREES);
  });
  const comment = { kind: "type", text: "好看", submit: true } as const;
  await expect(carryOut(page, pay, alone)).rejects.toThrow("没有人在场");
  await expect(carryOut(page, comment, alone)).rejects.toThrow("没有人在场");
  await carryOut(page, { kind: "click", label: "最新发布" }, alone);
  await expect.poll(() => page.evaluate("document.title")).toBe("排序");
  expect(await page.evaluate("document.querySelector('input').value")).toBe("好看");

  await carryOut(page, pay);
  await expect.poll(() => page.evaluate("document.title")).toBe("排序付款");
});

test("a yes holds for the button that was shown: one that has changed meanwhile is not pressed", async () => {
  const page = await openShop();
  const asked: string[] = [];
  const agree = (meanwhile: string) =>
    checkSubmitting(page, async ({ button }) => {
      asked.push(button);
      await page.evaluate(meanwhile);
    });
  const dearer = agree("void (document.querySelector('b').textContent = '支付 ¥9900')");
  await expect(carryOut(page, pay, dearer)).rejects.toThrow("网页变了");
  await carryOut(page, { ...pay, label: "去支付 ¥9900" }, agree("1"));
  await expect.poll(() => page.evaluate("document.title")).toBe("付款");
  expect(asked).toEqual(["去支付 ¥99", "去支付 ¥9900"]);
});

test("a pay button in a frame of another site is seen for what it is, under a click and under Enter", async () => {
  const site = await startWebSite();
  onTestFinished(site.close);
  const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
  await page.load(`${site.origin}/second`);
  const cashier = `${site.origin.replace("127.0.0.1", "other.localhost")}/shop`;
  const style = "position:absolute;left:100px;top:100px;border:10px solid;width:400px;height:200px";
  await page.evaluate(`new Promise((loaded) => {
    const frame = Object.assign(document.createElement("iframe"), { src: "${cashier}", onload: loaded });
    frame.style = "${style}";
    document.body.append(frame);
  }).then(() => undefined)`);
  const asked: string[] = [];
  const checkPress = checkSubmitting(page, async ({ button }) => {
    asked.push(button);
    if (asked.length > 1) throw new Error(NOBODY_AGREES);
  });
  const hands = createHumanInputDriver(page, { checkPress });
  const button = { x: 140, y: 128 };
  // The browser leads input into a frame only some time after it has loaded.
  await expect
    .poll(() => page.input({ type: "mouse", action: "move", ...button }).then(() => site.told))
    .toContain("hovers ");
  await hands.click(button);
  await expect.poll(() => site.told).toContain("pressed 立即支付");
  await expect(hands.press("Enter")).rejects.toThrow("没有人在场");
  expect(asked).toEqual(["立即支付", "立即支付"]);
});
