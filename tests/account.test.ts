/*
 * Follows two accounts through one running program: signing in by text message, buying images, a
 * restart and a change of account. Requests go through the bridge object in the program's page,
 * while `program.practice` supplies the message codes and makes the payment.
 */
import type { Page } from "puppeteer-core";
import { afterAll, beforeAll, expect, test } from "vitest";
import { type Program, startProgram } from "./support/rig";

let program: Program;
/**
 * Replaced after the restart; `desktop` reads it at each call, so it follows along.
 */
let page: Page;
beforeAll(async () => {
  program = await startProgram();
  page = await program.page();
});
// `program` is still undefined if the start failed.
afterAll(() => program?.dispose());

/**
 * Unwraps the data of a good reply and returns a failed one whole, so a test can check `ok`. The
 * inner function runs in the page and sees no variables from here, hence the array of arguments.
 */
const desktop = (group: "account" | "points", member: string, request?: object): Promise<any> =>
  page.evaluate(
    async ([group, member, request]: any) => {
      const reply = await (window.kelvoDesktop as any)[group][member](request);
      return reply.ok ? reply.data : reply;
    },
    [group, member, request],
  );

/**
 * The message has to be sent first, as the code is then looked up by phone number.
 */
async function signIn(phone: string) {
  await desktop("account", "sendSms", { phone });
  return desktop("account", "verifySms", { phone, code: await program.practice.code(phone) });
}
const imagesLeft = async () => (await desktop("points", "overview")).keyBudget.quota.images.left;

test("bought quota belongs to the account that paid, over a restart and a change of account", async () => {
  const [anna, bert] = ["13800000001", "13900000002"];
  expect(await desktop("account", "verifySms", { phone: anna, code: "0000" })).toMatchObject({ ok: false });
  expect(await signIn(anna)).toMatchObject({ user: { username: anna, phone: "138****0001" }, isNew: true });
  const own = await desktop("points", "ensureKey");
  expect(own).toMatchObject({ account: anna, ownsKey: true });

  // Measured before buying, so the later checks compare with this and need no fixed starting
  // quota.
  const before = await imagesLeft();
  const { plans } = await desktop("points", "plans");
  const plan = plans.find(({ packQuota }: any) => packQuota.images > 0);
  const order = await desktop("points", "createOrder", { planId: plan.id, keyId: "", bucket: "images" });
  expect((await desktop("points", "qr", { orderId: order.id })).dataUrl).toMatch(/^data:image\/png;base64,/);
  await program.practice.pay(order.id);
  const paid = { status: "delivered", grantedTo: "quota:images", grantedUnits: plan.packQuota.images };
  expect(await desktop("points", "order", { orderId: order.id })).toMatchObject(paid);
  expect(await imagesLeft()).toBe(before + plan.packQuota.images);

  await program.restart();
  page = await program.page();
  expect(await desktop("account", "session")).toMatchObject({ user: { username: anna }, offline: false });

  await signIn(bert);
  const other = await desktop("points", "ensureKey");
  expect(other).toMatchObject({ account: bert, ownsKey: true });
  expect(other.keyId).not.toBe(own.keyId);
  // The second account has the first one's starting quota, without the images that were bought.
  expect(await imagesLeft()).toBe(before);

  expect(await desktop("account", "logout")).toEqual({ user: null, credits: null, offline: false });
  await signIn(anna);
  await desktop("points", "ensureKey");
  // Back in the first account, the purchase still counts after the restart and the logout.
  expect(await imagesLeft()).toBe(before + plan.packQuota.images);
});
