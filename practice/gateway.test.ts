/*
 * Drives a real gateway over HTTP and checks what requests answer and what they cost. Each test
 * starts a gateway on a shared temporary directory and signs in to get a key; where the price
 * matters, it reads the quotas before and after. Faults, held tasks and emptied quotas are set
 * through `gateway.control`, not over HTTP. A second `start` within a test is a restart on the
 * same data. The film and speech tests also need ffmpeg and ffprobe on the machine.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import sharp from "sharp";
import { afterEach, expect, test } from "vitest";
import { startGateway } from "./server";

// Films take their time on a busy machine.

type Gateway = Awaited<ReturnType<typeof startGateway>>;

const dir = mkdtempSync(join(tmpdir(), "practice-"));
/**
 * The helpers below read this variable, so `start` has to come before them in a test.
 */
let gateway: Gateway | undefined;
// The gateway is closed before its directory goes. The next test finds nothing of this one, so the
// same phone number can be used again.
afterEach(async () => {
  await gateway?.close();
  gateway = undefined;
  rmSync(dir, { recursive: true, force: true });
});

async function start() {
  // Two gateways must not share the directory, so an open one is closed first. In the middle of a
  // test this makes the call a restart.
  await gateway?.close();
  gateway = await startGateway({ dir });
  return gateway;
}

/**
 * No body means GET, a body means POST, so a POST without fields has to pass an empty record. The
 * cookie comes back as its bare name and value, ready to be sent again. A reply that is lost or
 * breaks off makes this reject, because the JSON cannot be read to its end.
 */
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
  // The code is read from the gateway's control instead of a phone, and only after the request
  // that creates it.
  const code = gateway!.control.code(phone);
  const { json, cookie } = await ask("/api/image/auth/sms/verify", { body: { phone, code } });
  return { key: json.imageApiKey as string, keyId: json.imageKeyId as string, cookie };
}

/**
 * Callers pick from this array by position: images, then video seconds, then tokens.
 */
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
  // The restarted gateway has to take the same port again, or links and addresses given out
  // earlier would lead nowhere.
  expect(gateway!.origin).toBe(origin);
  expect((await left(key))[0]).toBe(images - 2);
  expect((await ask("/api/image/me", { cookie })).json.user.phone).toBe("13800000000");
  // One request made two images: the quota fell by 2, while the count of paid work is 1 and
  // outlasts the restart.
  expect(gateway!.control.paid()).toEqual({ image: 1 });
});

test("a picture comes apart into the named layers, each paid as an image", async () => {
  await start();
  const { key } = await signIn();
  const path = "/v1/images/generations";
  const drawn = await ask(path, { key, body: { prompt: "小船", model: "z-image", size: "320x200" } });
  // Read after the drawing was paid, so the difference of 2 at the end is the two layers alone.
  const [images] = await left(key);
  const prompt = "1. 帆船：<bbox>400 300 600 700</bbox>\n2. 背景：<bbox>0 0 999 999</bbox>";
  const image = drawn.json.data[0].url;
  const body = { prompt, image, layer_decomposition: true, model: "doubao-seedream-5-5-261028" };
  const { data } = (await ask(path, { key, body })).json;
  // The first layer named in the prompt gets the highest `z_index`, the last one gets 1.
  expect(data.map((layer: any) => [layer.name, layer.z_index])).toEqual([
    ["帆船", 2],
    ["背景", 1],
  ]);
  const boat = sharp(await (await fetch(data[0].url)).arrayBuffer());
  expect(await boat.metadata()).toMatchObject({ width: 320, height: 200, hasAlpha: true });
  // Channel 3 is alpha. The boat's box spans about 0.2 of the width and 0.4 of the height, some 8
  // % of the picture. Opaque only there, the layer has a mean near 20 of 255; a layer opaque all
  // over would have 255.
  expect((await boat.stats()).channels[3].mean).toBeLessThan(40);
  expect((await left(key))[0]).toBe(images - 2);
});

test("what fails costs nothing, what is lost after the work costs its price", async () => {
  await start();
  const { key } = await signIn();
  const [images] = await left(key);
  const body = { prompt: "海", model: "z-image", size: "64x64" };
  const path = "/v1/images/generations";

  expect((await ask(path, { key, body: { ...body, model: "x" } })).json.error.message).toBe("未知模型「x」");
  // Without `times` a fault serves one matching request and is gone, so the later requests are not
  // touched by it.
  gateway!.control.fail({ path, status: 504 });
  expect((await ask(path, { key, body })).status).toBe(504);
  expect((await left(key))[0]).toBe(images);

  gateway!.control.fail({ path, lose: "reply" });
  // Both requests fail for the caller, the first with no reply at all, the second with JSON that
  // ends after 10 bytes. The work was done each time, so two images are paid.
  await expect(ask(path, { key, body })).rejects.toThrow();
  gateway!.control.fail({ path, cut: 10 });
  await expect(ask(path, { key, body })).rejects.toThrow();
  expect((await left(key))[0]).toBe(images - 2);

  const spare = gateway!.control.addKey({ phone: "13800000000", left: 1 });
  // With `times: 0` the fault stays until it is cleared. It is bound to one key, so the spare key
  // of the same account still gets its image.
  gateway!.control.fail({ path: "/v1/", key, status: 401, times: 0 });
  expect((await ask(path, { key, body })).status).toBe(401);
  expect((await ask(path, { key: spare, body })).status).toBe(200);
  // The standing 401 would otherwise answer the next request before the quota is looked at.
  gateway!.control.clear();

  gateway!.control.quota({ bucket: "images", left: 0 });
  const empty = await ask(path, { key, body });
  expect([empty.status, empty.json.error.code]).toEqual([402, "insufficient_quota"]);
});

test("a fee is booked once per request and given back once", async () => {
  await start();
  const { key, cookie } = await signIn();
  const [, , tokens] = await left(key);
  // The same `requestId` goes out each time, so a repeated call must return the first booking and
  // not make a second.
  const charge = () =>
    ask("/api/image/prompt/charge-quota", { key, cookie, body: { requestId: "r1", reason: "提示词优化" } });
  const { json } = await charge();
  expect((await charge()).json).toEqual(json);
  expect((await left(key))[2]).toBe(tokens - json.units);

  const refund = () =>
    ask("/api/image/prompt/charge-quota/refund", { key, cookie, body: { chargeId: json.chargeId } });
  await refund();
  expect((await refund()).json).toMatchObject({ chargeId: json.chargeId, refundedUnits: json.units });
  // Two refunds bring the tokens back to where they began, not above it.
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
  // The order's id alone does not open its payment page; the address in `order.qr` does.
  expect((await fetch(`${gateway!.origin}/pay/${order.id}`, { method: "POST" })).status).toBe(404);

  await fetch(order.qr, { method: "POST" });
  // Paying a second time must not deliver again: the quota rises by 300, not 600.
  await fetch(order.qr, { method: "POST" });
  const paid = (await ask(`/api/pay/order/${order.id}`, { cookie })).json.order;
  expect(paid).toMatchObject({ status: "delivered", grantedTo: "quota:videoSeconds", grantedUnits: 300 });
  expect((await left(key))[1]).toBe(seconds + 300);
});

/**
 * Polls until the task has settled either way and returns the last answer. A failed task is
 * returned too, so callers check `state` themselves.
 */
async function finished(id: string, key: string) {
  let task: any;
  await expect
    .poll(async () => (task = (await ask(`/v1/tasks/${id}`, { key })).json).state)
    .toMatch(/succeeded|failed/);
  return task;
}

/**
 * The words in quotation marks are what the film's sound says; a test below transcribes them
 * again. 480P at 1:1 gives a picture of 480 by 480.
 */
const film = {
  prompt: "海上日落，船长说：“我们明天一早就出发。”",
  model: "h3-value-flex",
  seconds: 4,
  resolution: "480P",
  ratio: "1:1",
};

test("a film that was under way is finished after a restart, paid once, and belongs to its account", async () => {
  await start();
  const { key } = await signIn();
  const [, seconds] = await left(key);
  // Set before the film is ordered, so that it is surely still running when the restart comes. The
  // hold is not lifted by hand: the restarted gateway finishes the film without it.
  gateway!.control.hold(true);
  const { json } = await ask("/v1/videos/generations", { key, body: film });
  await expect.poll(async () => (await ask(`/v1/tasks/${json.id}`, { key })).json.state).toBe("running");

  await start();
  const task = await finished(json.id, key);
  expect(task).toMatchObject({ state: "succeeded", cost: json.mirabo.reserved_credits });
  writeFileSync(join(dir, "film.mp4"), Buffer.from(await (await fetch(task.output.video_url)).arrayBuffer()));
  const probe = ["-v", "error", "-show_entries", "stream=codec_type,width,height,duration", "-of", "json"];
  const { streams } = JSON.parse(
    execFileSync("ffprobe", [...probe, join(dir, "film.mp4")], { encoding: "utf8" }),
  );
  expect(streams).toContainEqual(expect.objectContaining({ width: 480, height: 480, duration: "4.000000" }));
  // The sound is taken out of the film and encoded anew as MP3, so the words have to be recognised
  // from the sound itself and not from the bytes of a known file.
  const sound = execFileSync("ffmpeg", ["-v", "error", "-i", join(dir, "film.mp4"), "-vn", "-f", "mp3", "-"]);
  const recording = { model: "qwen-audio-3.0-asr-flash", audio_base64: sound.toString("base64") };
  const heard = (await ask("/v1/audio/transcriptions", { key, body: recording })).json;
  expect(heard.text).toBe("我们明天一早就出发。");

  expect((await left(key))[1]).toBe(seconds - 4);
  const stranger = await signIn("13900000000");
  expect((await ask(`/v1/tasks/${json.id}`, { key: stranger.key })).status).toBe(404);
});

test("a failed task costs nothing unless its result can be fetched again", async () => {
  await start();
  const { key } = await signIn();
  const [, seconds] = await left(key);
  const submit = async () => (await ask("/v1/videos/generations", { key, body: film })).json.id;
  // The empty body turns this into a POST.
  const recover = async (id: string) => ask(`/v1/tasks/${id}/recover`, { key, body: {} });

  gateway!.control.failTask({ message: "上游拒绝了这段描述" });
  const lost = await submit();
  expect((await finished(lost, key)).error.message).toBe("上游拒绝了这段描述");
  expect((await recover(lost)).json.error.code).toBe("not_recoverable");
  expect((await left(key))[1]).toBe(seconds);

  gateway!.control.failTask({ recoverable: true });
  const stored = await submit();
  expect((await finished(stored, key)).state).toBe("failed");
  expect((await recover(stored)).json).toMatchObject({ state: "succeeded", output: { duration_sec: 4 } });
  // The lost film cost nothing and the recovered one its 4 seconds, so the sum for both is 4.
  expect((await left(key))[1]).toBe(seconds - 4);

  gateway!.control.reuseTask();
  // The gateway answers a new order with the id of the earlier task, and nothing more is charged.
  expect(await submit()).toBe(stored);
  expect((await left(key))[1]).toBe(seconds - 4);
});

test("speech lasts as long as its text and is understood again, re-encoded and cut", async () => {
  await start();
  const { key } = await signIn();
  const say = async (text: string) => {
    const body = { model: "qwen-audio-3.1-tts-next", input: { text_prompt: text, format: "mp3" } };
    const { json } = await ask("/v1/audio/speech", { key, body });
    const { output } = await finished(json.id, key);
    return {
      seconds: output.duration_sec,
      audio: Buffer.from(await (await fetch(output.audio_url)).arrayBuffer()),
    };
  };
  const short = await say("你好，欢迎光临。");
  const long = await say("大家好，今天给大家介绍一款新的咖啡机。它小巧安静，三十秒就能出一杯浓缩咖啡。");
  // The long text has 38 characters with punctuation, the short one 8, which is 4.75 times as
  // many. The factor 3 leaves room for speech that is not strictly proportional.
  expect(long.seconds).toBeGreaterThan(short.seconds * 3);

  writeFileSync(join(dir, "long.mp3"), long.audio);
  // Drops the first 0.9 seconds and re-encodes the rest at another rate, in mono and at a low bit
  // rate. The greeting at the start falls into the dropped part, so the text expected below begins
  // after it.
  const cut = ["-ss", "0.9", "-ar", "16000", "-ac", "1", "-b:a", "32k", "-f", "mp3", "-"];
  const piece = execFileSync("ffmpeg", ["-v", "error", "-i", join(dir, "long.mp3"), ...cut]);
  const hear = async (audio: Buffer) => {
    const body = { model: "qwen-audio-3.0-asr-flash", audio_base64: audio.toString("base64") };
    return (await ask("/v1/audio/transcriptions", { key, body })).json;
  };
  expect((await hear(short.audio)).text).toBe("你好，欢迎光临。");
  const heard = await hear(piece);
  expect(heard.text).toBe("今天给大家介绍一款新的咖啡机。它小巧安静，三十秒就能出一杯浓缩咖啡。");
  expect(heard.words.at(-1).end).toBeLessThan(heard.duration_ms);
});

test("a link gives a film, a note its pictures, each for one unit of text", async () => {
  await start();
  const { key } = await signIn();
  const [, , texts] = await left(key);
  const extract = async (url: string) => (await ask("/v1/extract/video", { key, body: { url } })).json;
  const film = await extract("https://v.douyin.com/a/");
  expect((await fetch(film.video_url)).headers.get("content-type")).toBe("video/mp4");
  expect((await extract("https://www.xiaohongshu.com/explore/1")).images).toHaveLength(3);
  expect((await extract("nothing")).error.code).toBe("invalid_url");
  // Three links were sent, but the invalid one is free.
  expect((await left(key))[2]).toBe(texts - 2);
});
