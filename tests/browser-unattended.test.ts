/*
 * Works a small page with and without the guard for runs that nobody watches, and reads the page's
 * title to learn which buttons were pressed. The guard is handed to each action as its last
 * argument, so the same click can be tried both ways. Sessions are closed before their folder is
 * removed.
 */
import { mkdtempSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, expect, test } from "vitest";
import { createSessions } from "../host/sessions";
import { refuseSubmitting } from "../main/browser/vision/agreement";
import { carryOut } from "../main/browser/vision/fast-path";
import { removeFolder } from "./support/folders";

const dir = mkdtempSync(join(tmpdir(), "kelvo-unattended-"));
const sessions = createSessions({ dir, browser: process.env.KELVO_BROWSER, browserSetting: "" });
afterAll(async () => {
  await sessions.closeAll();
  removeFolder(dir);
});

/** Its buttons write down that they were pressed. */
const SHOP = `<form onsubmit="document.title += '评论'; return false"><input name="words"><button>发表评论</button></form>
  <button onclick="document.title += '排序'">最新发布</button>
  <div role="button" onclick="document.title += '付款'"><i>去</i><b>支付 ¥99</b></div>`;

test("with nobody there a page is worked, but nothing in it is published or paid, by no key either", async () => {
  const page = await sessions.space("one").open({ width: 640, height: 480 }, {});
  await page.evaluate(`document.body.innerHTML = ${JSON.stringify(SHOP)}`);
  const alone = refuseSubmitting(page);
  const pay = { kind: "click", label: "去支付 ¥99" } as const;
  const comment = { kind: "type", text: "好看", submit: true } as const;
  await expect(carryOut(page, pay, alone)).rejects.toThrow("没有人在场");
  // Only the sending is refused: the words are in the field afterwards, as the check of its value
  // shows.
  await expect(carryOut(page, comment, alone)).rejects.toThrow("没有人在场");
  await carryOut(page, { kind: "click", label: "最新发布" }, alone);
  // The exact title also proves that neither refused action had pressed its button.
  await expect.poll(() => page.evaluate("document.title")).toBe("排序");
  expect(await page.evaluate("document.querySelector('input').value")).toBe("好看");

  // Without the guard the very same click pays, so the refusal above did not come from a button
  // that could not be found.
  await carryOut(page, pay);
  await expect.poll(() => page.evaluate("document.title")).toBe("排序付款");
});
