// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { key, openPage, press } from "../../../tests/support/page";
import { data, delivered, desktop, order, overview, refusal, text, toast } from "./account.fixture";
import { deliveredQuotaText } from "./payment";

// buy() switches to fake timers, and left on they would stall the page of the next test.
afterEach(() => void vi.useRealTimers());

// Each row changes one field of a delivered order, and only the unchanged one may give a text.
// Granting 50 where 100 were sold must give nothing, not "50 张".
test.each([
  ["all fields agree", {}, "图片额度 100 张"],
  ["less was granted than sold", { grantedUnits: 50 }, ""],
  ["another quota was filled", { grantedTo: "quota:tokens" }, ""],
  ["the account's old balance was filled", { billingMode: "points" }, ""],
  ["it is another order", { id: "o2" }, ""],
  ["it is only paid", { status: "paid" }, ""],
])("a credit is proved only when %s", (_, change, told) => {
  expect(deliveredQuotaText(order({ ...delivered, ...change }), order())).toBe(told);
});

const status = () => text("#payStatus");
const code = () => document.querySelector("#payCode img, #payCode a");
/**
 * The name carries markup and the word 积分; buy() checks that the shop does not show that word.
 */
const plan = {
  id: "p1",
  name: "图片积分 <b>包</b>",
  price: 9.9,
  available: true,
  reason: "",
  packQuota: { images: 100 },
};

/**
 * Buys the first plan in a shop whose second plan is disabled. The timers become fake only after
 * the page has opened. Advancing by 0 ms then lets the order and its QR code settle without
 * reaching the first query, which is due after 3000 ms.
 */
async function buy(points: Record<string, unknown>) {
  const plans = async () => data({ ready: true, plans: [plan, { ...plan, id: "p2", available: false }] });
  const qr = async () => data({ dataUrl: "data:image/png;base64,AA==" });
  const replica = await openPage({ desktop: desktop({ points: { plans, qr, ...points } }) });
  vi.useFakeTimers();
  await replica.openPointsShop();
  expect(document.querySelectorAll(".plan:disabled").length).toBe(1);
  expect(text(".plan")).not.toContain("积分");
  press(".plan");
  await vi.advanceTimersByTimeAsync(0);
  return replica;
}

test("an order is followed until its quota has arrived, and a paid one never asks for money again", async () => {
  const ask = vi.fn(async (): Promise<any> => data(order()));
  // The payment address is no http(s) one, so the dialog must show the image and no link.
  const createOrder = vi.fn(async () => data(order({ url: "javascript:alert(1)" })));
  await buy({ createOrder, order: ask });
  expect(createOrder).toHaveBeenCalledWith({ planId: "p1", bucket: "images", keyId: "" });
  expect(status()).toBe("正在等待支付宝确认… · ¥9.9 · 图片额度 100 张 · 图片体验包");
  expect([code()!.tagName, document.querySelector("#payCode a")]).toEqual(["IMG", null]);

  // One polling step: the answer is queued for the next query, then the clock moves by exactly one
  // interval.
  const next = async (answer: unknown) => {
    ask.mockResolvedValueOnce(answer);
    await vi.advanceTimersByTimeAsync(3000);
    return [status(), code()];
  };
  expect(await next(data(order({ paid: true })))).toEqual(["已付款，额度到账处理中（订单号 o1）", null]);
  // An unpaid answer after a paid one is stale; neither the text nor the code may go back.
  expect(await next(data(order()))).toEqual(["已付款，额度到账处理中（订单号 o1）", null]);
  expect(await next(refusal("断开"))).toEqual(["已付款，额度到账处理中，稍后自动重查（订单号 o1）。", null]);
  expect(await next(data(order(delivered)))).toEqual(["已补充图片额度 100 张（订单号 o1）", null]);
  expect(toast()).toBe("额度已补充");
  const asked = ask.mock.calls.length;
  // Three more intervals pass without a query, so delivery has ended the polling.
  await vi.advanceTimersByTimeAsync(9000);
  expect(ask).toHaveBeenCalledTimes(asked);
});

test("a closed payment asks no more, and one that nobody pays is given up with its number", async () => {
  const ask = vi.fn(async () => data(order()));
  const points = { createOrder: async () => data(order()), order: ask, overview: async () => overview(null) };
  await buy(points);
  await vi.advanceTimersByTimeAsync(3000);
  key("Escape");
  // Time for ten queries, yet the count stays at the one made before the dialog was closed.
  await vi.advanceTimersByTimeAsync(30_000);
  expect(ask).toHaveBeenCalledTimes(1);

  await buy(points);
  // Giving up needs more than 480,000 ms. The tick at exactly that time still asks, and the one at
  // 483,000 ms ends it.
  await vi.advanceTimersByTimeAsync(484_000);
  expect(status()).toBe("查询超时，请保留订单号 o1 核对支付状态。");
});

test("an order for something else than was chosen is refused", async () => {
  // Images were chosen but the order says tokens, so it is refused before any code can be paid.
  await buy({ createOrder: async () => data(order({ bucket: "tokens" })) });
  expect([status(), code()]).toEqual(["下单失败，服务端未确认所选额度套餐。", null]);
});
