/*
 * Checks the overview, usage and ordering of the points service against a local test site, with a
 * small configuration object in place of a real one. `start` signs in, if a phone is given, and
 * sets replies that reveal who asked: the wallet differs by account, and the credits name the key
 * that was sent. Tests replace routes to make the site fail or answer oddly, and hold a route to
 * change the account in the middle of a call.
 */
import { expect, test } from "vitest";
import type { QuotaBucket } from "../../common/channels/account";
import type { MiraboConfig } from "../gateway/types";
import { type AccountSite, ANNA, BERT, startAccountSite, startAuth } from "./account-site.fixture";
import { createPointsService } from "./points-service";

const CREDITS = "GET /v1/credits";
const WALLET = "GET /api/image/wallet";
const PLANS = "GET /api/pay/plans";
const ORDER = "POST /api/pay/order-quota";
const USAGE = "GET /api/image/usage";
const cell = { left: 1, total: 2 };
const quota = { images: cell, videoSeconds: cell, tokens: cell };

async function start({ apiKey = "sk-a", phone = ANNA } = {}) {
  const site = await startAccountSite();
  // `readConfig` returns this same object each time, so `useKey` changes the key for a service
  // that is already running.
  const current = { apiKey, baseUrl: `${site.url}/v1` } as MiraboConfig;
  const config = {
    readConfig: () => current,
    writeConfig: () => ({}) as never,
    envKeySet: () => new Set(""),
  };
  const auth = startAuth(site);
  if (phone) await auth.verifySms(phone, "1234");
  const points = createPointsService({ auth, config, defaultBaseUrl: `${site.url}/v1` });
  site.routes[WALLET] = (request) => ({ json: { plan: request.phone === ANNA ? "pro" : "free" } });
  // The id repeats the authorization header, so an expected `id of Bearer sk-a` proves which key
  // was used.
  site.routes[CREDITS] = ({ headers }) => ({ json: { keyId: `id of ${headers.authorization}`, quota } });
  return { site, auth, points, useKey: (key: string) => (current.apiKey = key) };
}

test("the account and its key are read apart", async () => {
  const whole = await start();
  expect(await whole.points.overview()).toEqual({
    keyId: "id of Bearer sk-a",
    account: { plan: "pro", error: null },
    keyBudget: { scopes: null, quota, error: null },
  });
  const signedOut = await start({ phone: "" });
  expect(await signedOut.points.overview()).toMatchObject({
    account: { plan: null, error: { code: "LOGIN_REQUIRED", status: 401 } },
    keyBudget: { quota, error: null },
  });
  // The missing login is noticed before a request is made, while the key's quota, which needs no
  // session, is still read.
  expect(signedOut.site.count(WALLET)).toBe(0);
  const keyless = await start({ apiKey: "" });
  expect(await keyless.points.overview()).toMatchObject({
    keyId: "",
    account: { plan: "pro" },
    keyBudget: { quota: null, error: { code: "NO_KEY", message: "还没有配置 API Key" } },
  });
  whole.site.goOffline();
  expect(await whole.points.overview()).toMatchObject({
    account: { error: { code: "NETWORK" } },
    keyBudget: { quota: null, error: { code: "NETWORK" } },
  });
});

test("an overview that began for one account never shows its figures to the next", async () => {
  const { site, auth, points, useKey } = await start();
  const wait = site.hold(WALLET);
  const overview = points.overview();
  await wait.reached;
  await auth.verifySms(BERT, "1234");
  useKey("sk-b");
  wait.release();
  // The wallet was asked for ANNA, whose plan is `pro`. Both the plan and the key id in the result
  // are BERT's, so the overview must have been read again after the switch.
  expect(await overview).toMatchObject({ keyId: "id of Bearer sk-b", account: { plan: "free" } });
});

test("usage is that of the local key, else of the whole account", async () => {
  const { site, points, useKey } = await start();
  // The first two models are one kind once trimmed, with 1 credit and 2 calls in total; the third
  // has no kind and its 9 credits are not counted. Likewise the second day is dropped for want of
  // a date.
  const models = [{ kind: "image", credits: 1, calls: "2" }, { kind: " image " }, { credits: 9 }];
  const days = [{ date: "2026-03-01", quotaUsed: { images: 2 } }, { credits: 1 }];
  // `null` is read as 0 and `"x"` as null, and a field that is absent, such as `refunded`, is null
  // too.
  const windows = { today: { credits: null, calls: "x", images: 3 } };
  site.routes[USAGE] = ({ query }) => ({ json: { keyId: query.get("keyId"), models, days, windows } });
  expect(await points.usage()).toMatchObject({
    keyId: "id of Bearer sk-a",
    scoped: true,
    today: { credits: 0, calls: null, refunded: null, images: 3 },
    week: null,
    days: [{ date: "2026-03-01", credits: 0, quotaUsed: { images: 2 }, refundedQuota: null }],
    byKind: { image: { credits: 1, calls: 2, images: 0, seconds: 0 } },
    detailSince: null,
  });
  useKey("sk-b");
  expect(await points.usage()).toMatchObject({ keyId: "id of Bearer sk-b" });
  useKey("sk-c");
  // With the credits failing, the id of `sk-c` cannot be found, so usage is asked without one and
  // comes back unscoped. The earlier ids must not be used for the new key.
  site.routes[CREDITS] = () => ({ status: 500 });
  expect(await points.usage()).toMatchObject({ keyId: "", scoped: false });
  site.routes[USAGE] = () => ({ text: "<html>" });
  expect(await points.usage()).toBeNull();
});

const plan = { id: "p1", price: "9.9", packQuota: { images: 100, videoSeconds: 0, tokens: 0 } };
/**
 * The slash in the id tests the encoding, and the outside address in `qr` tests that callers get
 * the site's own path instead.
 */
const order = { id: "o/1", bucket: "images", packQuota: plan.packQuota, qr: "https://pay.example/1" };

/**
 * Two further plans grant nothing and must be left out of the list: `old` has no quota, and that
 * of `empty` is 0.
 */
function sell(site: AccountSite, changes: { plan?: object; site?: object; order?: object } = {}) {
  const plans = [
    { ...plan, ...changes.plan },
    { id: "old", price: 1 },
    { id: "empty", packQuota: { images: 0 } },
  ];
  site.routes[PLANS] = () => ({ json: { ready: true, plans, ...changes.site } });
  site.routes[ORDER] = () => ({ json: { order: { ...order, ...changes.order } } });
}

test("an order credits the local key and shows its QR code", async () => {
  const { site, points } = await start();
  sell(site);
  expect((await points.plans()).plans).toMatchObject([{ id: "p1", price: 9.9, available: true }]);
  const made = await points.createOrder(" p1 ", "", "images");
  expect(made).toMatchObject({
    id: "o/1",
    paid: false,
    qr: "/api/pay/qr/o%2F1",
    qrPath: "/api/pay/qr/o%2F1",
  });
  // The plan id arrives trimmed, and the empty key id has been replaced with that of the local
  // key. An id that is given, as in the next call, is sent as it is.
  expect(site.seen.at(-1)?.body).toEqual({ planId: "p1", keyId: "id of Bearer sk-a", bucket: "images" });
  await points.createOrder("p1", "k9", "images");
  expect(site.seen.at(-1)?.body.keyId).toBe("k9");

  site.routes["GET /api/pay/order/o%2F1"] = () => ({ json: { order: { ...order, status: "delivered" } } });
  expect(await points.order("o/1")).toMatchObject({ status: "delivered" });
  site.routes["GET /api/pay/qr/o%2F1"] = () => ({ text: "png" });
  // `png` is three bytes long, and `cG5n` is its base64 form.
  expect(await points.qrImage("o/1")).toEqual({ dataUrl: "data:image/png;base64,cG5n", bytes: 3 });
  await expect(points.qrImage("gone")).rejects.toThrow("二维码获取失败（HTTP 404）");
  await expect(points.order(" ")).rejects.toMatchObject({ code: "BAD_ORDER" });
});

// Each case breaks one condition for buying: the plan's availability, its quota for the bucket,
// which is 0 for tokens, and the site's readiness. The refusal comes before any order is sent.
test.each([
  ["sold out", { plan: { available: false } }, "images"],
  ["for another bucket", {}, "tokens"],
  ["of a site without payment", { site: { ready: false } }, "images"],
] as const)("no order is made for a plan %s", async (_, changes, bucket) => {
  const { site, points } = await start();
  sell(site, changes);
  await expect(points.createOrder("p1", "", bucket)).rejects.toThrow("该额度套餐暂不可购买，请刷新后重试");
  expect(site.count(ORDER)).toBe(0);
});

test("what the site does not confirm is no order", async () => {
  const { site, auth, points } = await start();
  await expect(points.createOrder("", "", "images")).rejects.toMatchObject({ code: "BAD_PLAN" });
  await expect(points.createOrder("p1", "", "gold" as QuotaBucket)).rejects.toThrow(
    "请选择图片、视频或文本额度",
  );
  // The site answers with an order, but for tokens instead of images, so it does not confirm what
  // was chosen.
  sell(site, { order: { bucket: "tokens" } });
  await expect(points.createOrder("p1", "", "images")).rejects.toThrow(
    "服务端未确认所选额度套餐，请刷新订单",
  );
  // The path ends in `-quota`, so a 404 is explained as a service that is not open yet rather than
  // by its number.
  site.routes[ORDER] = () => ({ status: 404, json: {} });
  await expect(points.createOrder("p1", "", "images")).rejects.toThrow(
    "服务端尚未开放此额度服务，请稍后重试",
  );
  site.routes[PLANS] = () => ({ status: 400, json: { error: { odd: 1 } } });
  await expect(points.createOrder("p1", "", "images")).rejects.toThrow("请求失败（HTTP 400）");

  sell(site);
  // Orders were already sent above, so the count is compared with this figure and not with 0.
  const orders = site.count(ORDER);
  const wait = site.hold(PLANS);
  const ordering = points.createOrder("p1", "", "images");
  await wait.reached;
  // The switch falls between reading the plans and placing the order. Without a check there, the
  // order would be made with BERT's session although ANNA began it.
  await auth.verifySms(BERT, "1234");
  wait.release();
  await expect(ordering).rejects.toThrow("账号已切换");
  expect(site.count(ORDER)).toBe(orders);
});
