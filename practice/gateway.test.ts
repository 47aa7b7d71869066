import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, expect, test } from "vitest";
import { startGateway } from "./server";

type Gateway = Awaited<ReturnType<typeof startGateway>>;

const dir = mkdtempSync(join(tmpdir(), "practice-"));
let gateway: Gateway | undefined;
afterEach(async () => {
  await gateway?.close();
  gateway = undefined;
  rmSync(dir, { recursive: true, force: true });
});

async function start() {
  await gateway?.close();
  gateway = await startGateway({ dir });
  return gateway;
}

async function ask(path: string, { key = "", cookie = "", body = undefined as unknown } = {}) {
  const response = await fetch(`${gateway!.origin}${path}`, {
    method: body === undefined ? "GET" : "POST",
    headers: { cookie, authorization: `Bearer ${key}`, "content-type": "application/json" },
    body: body === undefined ? undefined : JSON.stringify(body),
  });
  const json = (await response.json()) as any;
  return { status: response.status, json, cookie: response.headers.get("set-cookie")?.split(";")[0] ?? "" };
}

async function signIn(phone = "13800000000") {
  await ask("/api/image/auth/sms/send", { body: { phone } });
  const code = gateway!.control.code(phone);
  const { json, cookie } = await ask("/api/image/auth/sms/verify", { body: { phone, code } });
  return { key: json.imageApiKey as string, keyId: json.imageKeyId as string, cookie };
}

const left = async (key: string) => {
  const { quota } = (await ask("/v1/credits", { key })).json;
  return [quota.images.left, quota.videoSeconds.left, quota.tokens.left];
};

test("an image has the asked size and costs its price, once, and a restart forgets nothing", async () => {
  const { origin } = await start();
  const { key, cookie } = await signIn();
  const [images] = await left(key);

  const body = { prompt: "山谷里的白鹤", model: "gpt-image-2.6-sunburst", size: "640x360", n: 2 };
  const { json } = await ask("/v1/images/generations", { key, body });
  const file = await fetch(json.data[1].url);
  expect(await sharp(await file.arrayBuffer()).metadata()).toMatchObject({ width: 640, height: 360 });
  expect(json.mirabo.cost_credits).toBe(2);

  await start();
  expect(gateway!.origin).toBe(origin);
  expect((await left(key))[0]).toBe(images - 2);
  expect((await ask("/api/image/me", { cookie })).json.user.phone).toBe("13800000000");
  expect(gateway!.control.paid()).toEqual({ image: 1 });
});

test("what fails costs nothing, what is lost after the work costs its price", async () => {
  await start();
  const { key } = await signIn();
  const [images] = await left(key);
  const body = { prompt: "海", model: "z-image", size: "64x64" };
  const path = "/v1/images/generations";

  expect((await ask(path, { key, body: { ...body, model: "x" } })).json.error.message).toBe("未知模型「x」");
  gateway!.control.fail({ path, status: 504 });
  expect((await ask(path, { key, body })).status).toBe(504);
  expect((await left(key))[0]).toBe(images);

  gateway!.control.fail({ path, lose: "reply" });
  await expect(ask(path, { key, body })).rejects.toThrow();
  gateway!.control.fail({ path, cut: 10 });
  await expect(ask(path, { key, body })).rejects.toThrow();
  expect((await left(key))[0]).toBe(images - 2);

  gateway!.control.quota({ bucket: "images", left: 0 });
  const empty = await ask(path, { key, body });
  expect([empty.status, empty.json.error.code]).toEqual([402, "insufficient_quota"]);
});

test("a fee is booked once per request and given back once", async () => {
  await start();
  const { key, cookie } = await signIn();
  const [, , tokens] = await left(key);
  const charge = () =>
    ask("/api/image/prompt/charge-quota", { key, cookie, body: { requestId: "r1", reason: "提示词优化" } });
  const { json } = await charge();
  expect((await charge()).json).toEqual(json);
  expect((await left(key))[2]).toBe(tokens - json.units);

  const refund = () =>
    ask("/api/image/prompt/charge-quota/refund", { key, cookie, body: { chargeId: json.chargeId } });
  await refund();
  expect((await refund()).json).toMatchObject({ chargeId: json.chargeId, refundedUnits: json.units });
  expect((await left(key))[2]).toBe(tokens);
});

test("a paid order fills the key's quota once; strangers see neither order nor page", async () => {
  await start();
  const { key, keyId, cookie } = await signIn();
  const [, seconds] = await left(key);
  const body = { planId: "video-300", keyId, bucket: "videoSeconds" };
  const { order } = (await ask("/api/pay/order-quota", { cookie, body })).json;

  const other = await signIn("13900000000");
  expect((await ask(`/api/pay/order/${order.id}`, { cookie: other.cookie })).status).toBe(404);
  expect((await fetch(`${gateway!.origin}/pay/${order.id}`, { method: "POST" })).status).toBe(404);

  await fetch(order.qr, { method: "POST" });
  await fetch(order.qr, { method: "POST" });
  const paid = (await ask(`/api/pay/order/${order.id}`, { cookie })).json.order;
  expect(paid).toMatchObject({ status: "delivered", grantedTo: "quota:videoSeconds", grantedUnits: 300 });
  expect((await left(key))[1]).toBe(seconds + 300);
});
