/*
 * Tests how pictures are bought, saved and recovered, and how submissions are spaced. A test
 * starts the services over a small gateway, lets its answer function play the paid endpoint and
 * the download links, and then checks the outcome against the requests that were posted. Variables
 * captured by that function, such as a status or a clock, are changed between steps to move the
 * other side on. The count of posts matters most, since a second post would mean paying twice.
 */
import { readdirSync, readFileSync } from "node:fs";
import { expect, test } from "vitest";
import { settings } from "../settings";
import type { Received } from "./gateway.fixture";
import { failure, startGeneration } from "./generation.fixture";
import { configuredGenerationPacing, createBatchIntervalWaiter } from "./pacing";

const IMAGES = "/v1/images/generations";
const HOUR = 3600_000;
const inline = (text: string) => ({ b64_json: Buffer.from(text).toString("base64") });
/**
 * A paid reply with its bill: the 3 and the 97 come back as the result's credits and budget.
 */
const made = (...data: object[]) => ({ body: { data, mirabo: { cost_credits: 3, key_budget: 97 } } });

/** What the other side answers when its clock shows this. */
const at = (time: number, reply: object) => ({ ...reply, headers: { date: new Date(time).toUTCString() } });

/** Answers by key: a status, or a picture for "ok". */
const byKey =
  (answers: Record<string, number | "ok">) =>
  ({ key }: Received) =>
    answers[key] === "ok" ? made(inline(key)) : { status: answers[key] as number, body: {} };

// Shows the limits applied on the way out: the prompt is trimmed, n goes from 7 down to 4, and 20
// references are cut to 16. The empty entry between the two pictures has neither data nor a link,
// so it is skipped and two files remain.
test("a picture is submitted once and lands in the media folder with its bill", async () => {
  const { generateImage, posts } = await startGeneration(() =>
    made({ ...inline("one"), revised_prompt: "better" }, {}, inline("two")),
  );
  const refImages = Array.from({ length: 20 }, (_, index) => `https://x.test/${index}.png`);
  const result = await generateImage({ prompt: " 一只猫 ", n: 7, background: "transparent", refImages });
  expect(posts().map(({ path, body }) => ({ path, body }))).toEqual([
    {
      path: IMAGES,
      body: {
        prompt: "一只猫",
        model: "gpt-image-2.6-sunburst",
        size: "1024x1024",
        quality: "medium",
        n: 4,
        background: "transparent",
        ref_images: refImages.slice(0, 16),
      },
    },
  ]);
  expect(result).toMatchObject({ revisedPrompt: "better", credits: 3, budget: 97, layerCount: null });
  expect(result.files.map(({ filePath }) => readFileSync(filePath, "utf8"))).toEqual(["one", "two"]);
});

// Without a source image the request fails while its body is being built, so nothing is posted.
// With two images only the first is sent, as the source and not as a reference. A background of
// "auto" is left out, and a missing n becomes 1. The zIndex of 0 has to survive, which a plain
// truth test on the entry would break.
test("layers come from one source image and keep their place", async () => {
  const { generateImage, posts, gateway } = await startGeneration(({ path }) =>
    path === "/layer.png"
      ? { body: "pixels" }
      : made({ url: `${gateway.url}/layer.png`, name: "背景", z_index: 0, bounding_box: [0, 0, 9, 9] }),
  );
  const request = { prompt: "拆开", layerDecomposition: true, background: "auto" };
  expect(await failure(generateImage(request))).toMatchObject({ code: "BAD_REQUEST" });
  expect(posts()).toHaveLength(0);
  const result = await generateImage({ ...request, refImages: ["https://x.test/a", "https://x.test/b"] });
  expect(posts()[0].body).toMatchObject({ layer_decomposition: true, image: "https://x.test/a", n: 1 });
  expect(posts()[0].body).not.toHaveProperty("ref_images");
  expect(posts()[0].body).not.toHaveProperty("background");
  expect(result.files).toMatchObject([{ layerName: "背景", zIndex: 0, boundingBox: [0, 0, 9, 9] }]);
  expect(result.layerCount).toBe(1);
});

test("paid images that could not be saved are fetched again, never paid again", async () => {
  // Two clocks: "now" is the date the gateway sends and "ours" is this computer's. The gateway's
  // starts at an hour because a date of zero would count as unknown.
  let [link, now, ours] = [403, HOUR, 0];
  const { generateImage, recoverImageDownload, posts, gateway, media } = await startGeneration(
    ({ path }) =>
      at(
        now,
        path === IMAGES
          ? made(...(link === 404 ? [] : [inline("one")]), { url: `${gateway.url}/two` })
          : { status: link, body: "two" },
      ),
    ["k1", "k2"],
    { now: () => ours },
  );
  const lost = await failure(generateImage({ prompt: "猫" }));
  expect(lost).toMatchObject({
    message: "图片已生成，但未能保存到本地",
    code: "IMAGE_RESULT_SAVE_FAILED",
    status: 0,
    noRetrySameRequest: true,
    recoveryId: expect.any(String),
  });
  // A 500 never counts as a link that has gone, so the purchase stays recoverable under the same
  // id.
  link = 500;
  const still = await failure(recoverImageDownload(lost.recoveryId));
  expect(still).toMatchObject({ code: "IMAGE_RESULT_SAVE_FAILED", recoveryId: lost.recoveryId });
  link = 200;
  expect((await recoverImageDownload(` ${lost.recoveryId} `)).files).toHaveLength(2);
  expect(posts()).toHaveLength(1);
  // The inline picture is written at each try: one file from the purchase, one from the failed
  // recovery and two from the good one make 4.
  expect(readdirSync(media.mediaDir())).toHaveLength(4);
  // Bought without a ticket, so the purchase was forgotten as soon as its files were saved.
  expect(await failure(recoverImageDownload(lost.recoveryId))).toMatchObject({
    message: "该次生图结果缓存已过期，请重新生成",
  });

  link = 404;
  const { recoveryId } = await failure(generateImage({ prompt: "猫" }));
  // Somebody has set our clock right.
  ours += 8 * HOUR;
  // Our clock makes the link eight hours old, but the gateway's dates for the reply and for the
  // 404 are the same, so its age is zero and it may still come to life.
  expect(await failure(recoverImageDownload(recoveryId))).toMatchObject({ recoveryId });
  // Now the gateway's own dates lie two hours apart, more than the one hour a link is given, so
  // the 404 is final.
  now += 2 * HOUR;
  const gone = { code: "RECOVERY_EXPIRED", status: 404, message: "原结果链接已失效，请重新生成" };
  expect(await failure(recoverImageDownload(recoveryId))).toMatchObject(gone);
  // The purchase was dropped with the error before, so this one no longer carries the 404 of a
  // download.
  expect(await failure(recoverImageDownload(recoveryId))).toMatchObject({ status: 0 });
});

test("a ticket buys once, and answers for its purchase until that has landed", async () => {
  let status = 400;
  const { generateImage, recoverImageDownload, imagesLanded, posts, media } = await startGeneration(() =>
    status === 200 ? made(inline("one")) : { status, body: {} },
  );
  const request = { prompt: "猫", ticket: "t1" };
  await failure(generateImage(request));
  // The refusal is kept under the ticket, so a buyer who was away learns the real reason and not
  // that the purchase has expired.
  expect(await failure(recoverImageDownload("t1"))).toMatchObject({ status: 400 });

  status = 200;
  // The first call registers its purchase before it waits for anything, so the other two find it
  // running and share its result.
  const [first, ...others] = await Promise.all([
    generateImage(request),
    generateImage(request),
    recoverImageDownload("t1"),
  ]);
  expect([...others, await generateImage(request)]).toEqual([first, first, first]);
  // Two posts are the refused one and the paid one; the three calls together and the one after
  // them added a single post and a single file.
  expect([posts().length, readdirSync(media.mediaDir()).length]).toEqual([2, 1]);
  // Only now is the ticket forgotten. The old refusal was cleared when the second purchase began,
  // so it does not come back either.
  imagesLanded("t1");
  expect(await failure(recoverImageDownload("t1"))).toMatchObject({ code: "RECOVERY_EXPIRED" });
});

// A login page or an error object in place of a picture must not be saved as one. An opening angle
// bracket alone proves nothing: an SVG starts with it, and so may raw data.
test.each([
  ["\ufeff\n<!DOCTYPE html><title>登录</title>", false],
  ['{ "error": "blocked" }', false],
  ['<svg xmlns="http://www.w3.org/2000/svg"/>', true],
  ["<a\0\u0001 raw sound", true],
])("a link that answers %j is a result: %s", async (body, isResult) => {
  const { generateImage, gateway } = await startGeneration(({ path }) =>
    path === IMAGES ? made({ url: `${gateway.url}/x` }) : { body },
  );
  const outcome = await generateImage({ prompt: "猫" }).catch((error) => error);
  // A rejected download leaves the purchase recoverable, because the picture behind the link is
  // already paid for.
  expect(outcome).toMatchObject(isResult ? { files: [{}] } : { recoveryId: expect.any(String) });
});

test("a link can also expire where nobody tells the date", async () => {
  let now = 0;
  const { generateImage, recoverImageDownload, gateway } = await startGeneration(
    ({ path }, response) => {
      // With no date from the gateway, the age of a link falls back to our own clock, counted from
      // when the paid answer was noted.
      response.sendDate = false;
      return path === IMAGES ? made({ url: `${gateway.url}/gone` }) : { status: 404, body: "" };
    },
    ["k1"],
    { now: () => now },
  );
  const { recoveryId } = await failure(generateImage({ prompt: "猫" }));
  expect(await failure(recoverImageDownload(recoveryId))).toMatchObject({ recoveryId });
  now += 2 * HOUR;
  expect(await failure(recoverImageDownload(recoveryId))).toMatchObject({ code: "RECOVERY_EXPIRED" });
});

test("a picture whose link has gone does not take the others with it", async () => {
  let now = HOUR;
  const { generateImage, recoverImageDownload, gateway } = await startGeneration(({ path }) =>
    at(
      now,
      path === IMAGES
        ? made({ url: `${gateway.url}/gone` }, { url: `${gateway.url}/kept` })
        : { status: path === "/gone" ? 404 : 200, body: "pixels" },
    ),
  );
  // The purchase itself tolerates no missing picture: the first link's 404 fails the whole save,
  // and the id keeps both entries for later.
  const { recoveryId } = await failure(generateImage({ prompt: "猫" }));
  // It may still be on its way to the storage.
  expect(await failure(recoverImageDownload(recoveryId))).toMatchObject({ recoveryId });
  now += 2 * HOUR;
  // The link is now two hours old, so its 404 is passed over and the other picture is saved alone.
  expect((await recoverImageDownload(recoveryId)).files).toHaveLength(1);
});

test("neither a large order nor a clock that jumps ends a recovery", async () => {
  let now = 0;
  const { generateImage, recoverImageDownload, gateway, ...rest } = await startGeneration(({ path }) =>
    path === IMAGES ? made({ url: `${gateway.url}/x` }) : { status: 400 },
  );
  const ids: string[] = [];
  // Each link answers 400, which is not among the statuses of a link that has gone, so none of
  // these 26 purchases may be dropped for it.
  for (let index = 0; index < 26; index += 1) {
    ids.push((await failure(generateImage({ prompt: "猫" }))).recoveryId);
  }
  const codeOf = async (id: string) => (await failure(recoverImageDownload(id))).code;
  expect(await codeOf(ids[0])).toBe("IMAGE_RESULT_SAVE_FAILED");
  now = Date.now() + 31 * 24 * HOUR;
  // The failed recovery above noted the first purchase anew. Pruning with a date 31 days ahead
  // drops the second one, yet the third can still be recovered.
  rest.prunePendingImageDownloads(now);
  expect(await codeOf(ids[1])).toBe("RECOVERY_EXPIRED");
  expect(await codeOf(ids[2])).toBe("IMAGE_RESULT_SAVE_FAILED");
});

// Each row gives the reply for each key, the expected error and the keys asked, in order. In the
// first row the 429 of "a" is kept and the later 401s do not replace it. A 400 or a 402 does not
// belong to the key, so "b" is never asked although it would have served.
test.each([
  ["the rate limit stands", { a: 429, b: 401, c: 401 }, { status: 429 }, "abc"],
  ["the first refusal stands", { a: 401, b: 403 }, { status: 401 }, "ab"],
  ["the next key serves", { a: 429, b: "ok" }, undefined, "ab"],
  ["a wrong request is nobody else's business", { a: 400, b: "ok" }, { status: 400 }, "a"],
  ["an empty account is empty for all its keys", { a: 402, b: "ok" }, { status: 402 }, "a"],
  ["no key at all", {}, { code: "RATE_LIMITED" }, ""],
] as const)("keys: %s", async (_, answers, expected, asked) => {
  const { generateImage, posts } = await startGeneration(byKey(answers), Object.keys(answers));
  const outcome = generateImage({ prompt: "猫" });
  if (expected) expect(await failure(outcome)).toMatchObject(expected);
  else await outcome;
  expect(
    posts()
      .map(({ key }) => key)
      .join(""),
  ).toBe(asked);
});

// There are two keys in each case, so a second post would show that the request was wrongly passed
// on.
test.each([
  ["a gateway's time-out may be paid", { status: 504 }, {}, "TIMEOUT"],
  ["so may its other one", { status: 408 }, {}, "TIMEOUT"],
  ["a proxy's failure may be paid", { status: 502 }, {}, "http_502"],
  ["a page of its network may be paid", { status: 500, body: "<html>" }, {}, "http_500"],
  ["a status that no gateway has may be paid", { status: 524, body: { error: {} } }, {}, "http_524"],
  ["the gateway's own refusal is not", { status: 503, body: { error: { code: "busy" } } }, {}, "busy"],
  ["a reply that breaks off may be paid", "break", {}, "NETWORK"],
  ["a reply that stalls may be paid", "stall", { timeout: 500 }, "TIMEOUT"],
  ["a reply that never begins may be paid", "silence", { timeout: 1000 }, "TIMEOUT"],
  ["a lost connection may be paid", "lose", {}, "NETWORK"],
  ["an answer without pictures may be paid", { body: "<html>" }, {}, "EMPTY_RESULT"],
] as const)("sent once: %s", async (_, reply, request, code) => {
  const { generateImage, posts } = await startGeneration(
    (_request, response) => {
      if (typeof reply === "object") return reply;
      if (reply === "lose") return void response.destroy();
      if (reply === "silence") return undefined;
      // Announces 100 bytes and sends one. "break" then cuts the connection, while "stall" leaves
      // it open until the request's deadline ends it.
      response.writeHead(200, { "content-length": 100 });
      response.write("{", () => reply === "break" && response.destroy());
      return undefined;
    },
    ["k1", "k2"],
  );
  const error = await failure(generateImage({ prompt: "猫", ...request }));
  expect(error.code).toBe(code);
  await expect.poll(posts).toHaveLength(1);
  // The page tries again by itself, but never what may be paid.
  const mayBePaid = code !== "busy";
  // The flag and the hint go together: of these rows only the 503, which carries the gateway's own
  // error code, may be sent again.
  expect([Boolean(error.noRetrySameRequest), error.hint.includes("可能已经生成并计费")]).toEqual([
    mayBePaid,
    mayBePaid,
  ]);
});

test("a busy key is passed over, and every slot is given back", async () => {
  const limits = { settings: { ...settings, keyConcurrency: 1, slotWaitTimeout: 30 } };
  const { generateImage, config, posts } = await startGeneration(() => made(inline("x")), ["a", "b"], limits);
  // The test holds the single slot of both keys, so each wait ends after its time limit and the
  // first of these errors is thrown.
  const [releaseA, releaseB] = await Promise.all([config.acquireSlot("a"), config.acquireSlot("b")]);
  expect(await failure(generateImage({ prompt: "猫" }))).toMatchObject({ code: "SLOT_TIMEOUT" });
  releaseB();
  await generateImage({ prompt: "猫" });
  // Key "a" is still held, so this goes to "b" again, which works only if the purchase before has
  // given back its slot.
  await generateImage({ prompt: "猫" });
  expect(posts().map(({ key }) => key)).toEqual(["b", "b"]);
  releaseA();
});

test("a stopped request leaves the queue without being sent", async () => {
  const { generateImage, posts } = await startGeneration(() => made(inline("x")));
  // The signal is aborted before the call, and the fixture's pace does not look at it, so the
  // purchase has to check it by itself before it posts.
  const error = await failure(generateImage({ prompt: "猫", signal: AbortSignal.abort() }));
  expect(error).toMatchObject({ message: "已停止生成", code: "CANCELLED" });
  expect(posts()).toHaveLength(0);
});

// A 401 would normally let the next key try, and "k1" would have served. The scope's credential
// replaces the list of keys and makes its first failure final.
test("an outside agent's job uses its own account's key alone", async () => {
  const { generateImage, posts, defaultBaseUrl } = await startGeneration(byKey({ theirs: 401, k1: "ok" }));
  const scope = {
    assertCurrent() {},
    verify: async () => true,
    credential: async () => ({ baseUrl: defaultBaseUrl, key: "theirs" }),
  };
  expect(await failure(generateImage({ prompt: "猫" }, scope))).toMatchObject({ status: 401 });
  expect(posts().map(({ key }) => key)).toEqual(["theirs"]);
});

test("requests leave in batches, whoever gave up before", async () => {
  let now = 0;
  const config = { intervalMs: 4000, batchSize: 2 };
  // Waiting moves the clock forward at once, so the test takes no real time.
  const wait = async (ms: number) => void (now += ms);
  const pace = createBatchIntervalWaiter(() => config, { now: () => now, wait });
  const left: number[] = [];
  const send = (signal?: AbortSignal) => pace(signal).then(() => left.push(now));
  const stopped = send(AbortSignal.abort()).catch((error) => error.code);
  await Promise.all([send(), send(), send(), send(), send()]);
  expect(await stopped).toBe("CANCELLED");
  // The stopped request came first but takes no place in a batch: two leave at 0, two at 4000 and
  // the fifth at 8000.
  expect(left).toEqual([0, 0, 4000, 4000, 8000]);
  // The clock goes from 8000 to 18,000, more than one interval, so a fresh batch of two leaves
  // without waiting.
  now += 10_000;
  await Promise.all([send(), send()]);
  expect(left.slice(5)).toEqual([18_000, 18_000]);
  // The batch at 18,000 is full, yet two more leave at the same moment: the settings are read
  // again for later requests, not fixed when the waiter is made.
  config.intervalMs = 0;
  await Promise.all([send(), send()]);
  expect(left.slice(7)).toEqual([18_000, 18_000]);
});

// Each row is an environment with the interval and batch size it gives. A batch size of 2.7 is cut
// to 2, an interval of 0 is allowed, and an interval of -1 or a batch size of 0 falls back to the
// defaults of 4000 and 2.
test.each([
  [{}, 4000, 2],
  [{ KELVO_GENERATION_INTERVAL_MS: "", KELVO_IMAGE_INTERVAL_MS: "0" }, 4000, 2],
  [{ KELVO_IMAGE_INTERVAL_MS: "0", KELVO_GENERATION_BATCH_SIZE: "2.7" }, 0, 2],
  [{ KELVO_GENERATION_INTERVAL_MS: "-1", KELVO_GENERATION_BATCH_SIZE: "0" }, 4000, 2],
  [{ KELVO_GENERATION_INTERVAL_MS: "100", KELVO_GENERATION_BATCH_SIZE: "5" }, 100, 5],
])("pacing from %o", (env, intervalMs, batchSize) => {
  expect(configuredGenerationPacing(env)).toEqual({ intervalMs, batchSize });
});
