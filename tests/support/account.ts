import type { Page } from "puppeteer-core";
import type { Program } from "./rig";

/** Signs a phone number in behind the page's dialog, and gives the account its key. */
export async function signIn(program: Pick<Program, "practice">, page: Page, phone = "13800000000") {
  await page.evaluate((phone) => window.kelvoDesktop!.account.sendSms({ phone }), phone);
  const code = (await program.practice.code(phone))!;
  await page.evaluate((request) => window.kelvoDesktop!.account.verifySms(request), { phone, code });
  await page.evaluate(() => window.kelvoDesktop!.points.ensureKey());
  await page.evaluate(() => window.replica!.refreshAccountSession!());
}
