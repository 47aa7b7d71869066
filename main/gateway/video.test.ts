/*
 * Drives submissions, checks and quotes of videos against a gateway fixture and looks at what was
 * posted, with which key, and what reached the ledger. `start` answers the model list itself and
 * leaves other requests to the test's own answer, so a test only says what a submission gets back.
 * Two tests call the model lookup directly and need no gateway. Several refusals are checked
 * together with an empty list of posts, because a request that was sent might be charged.
 */
import { expect, test } from "vitest";
import { settings } from "../settings";
import type { Received } from "./gateway.fixture";
import { failure, startGeneration } from "./generation.fixture";
import { resolveVideoModelId, secondsRange } from "./video-models";

const VIDEOS = "/v1/videos/generations";
/**
 * The three values under `mirabo` come back from a submission as `reserved`, `budget` and
 * `quoteReason`.
 */
const SUBMITTED = {
  id: "t1",
  state: "queued",
  mirabo: { reserved_credits: 3, key_budget: 97, quote_reason: "768P × 5s" },
};

/**
 * The one model with a full price, which the quotes below are worked out from.
 */
const flex = {
  id: "h3-value-flex",
  type: "video",
  pricing: { seconds_range: [4, 15], credits_per_second: { "480P": 0.3, "768P": 0.5 }, credits_max: 18 },
};
/**
 * Empty pricing and no pricing at all are both present, so the defaults have to hold for either.
 */
const models = [flex, { id: "h3-value", type: "video", pricing: {} }, { id: "h3-frames", type: "video" }];

/** A gateway with these models that takes every submission, unless told otherwise. */
const start = (
  answer: (request: Received) => object = () => ({ body: SUBMITTED }),
  keys = ["k1"],
  listed: object[] | null = models,
  options = {},
) =>
  startGeneration(
    (request) =>
      request.path === "/v1/models" ? (listed ? { body: listed } : { status: 500 }) : answer(request),
    keys,
    options,
  );

/**
 * The text is the picture's content: equal texts make equal pictures, and the size in bytes is
 * that of the text, 4 for "four" and 3 for "two".
 */
const image = (text: string) => `data:image/png;base64,${Buffer.from(text).toString("base64")}`;
const clip = "data:video/mp4;base64,AAAA";
const CAT = { prompt: "猫", model: "video-fast" };

// `apiModel` is tried before `model`. "gone" is neither listed nor an alias, so the lookup goes on
// to `video-fast`. A string is the expected id, a pattern the expected error.
test.each([
  [{ model: "video-fast" }, "h3-value-flex"],
  [{ model: "h3-video" }, "h3-value"],
  [{ apiModel: "h3-value", model: "video-fast" }, "h3-value"],
  [{ apiModel: "gone", model: "video-fast" }, "h3-value-flex"],
  [{ model: "video-turbo" }, /「video-turbo」/],
  [{}, /「未指定」/],
])("the gateway's id of %o is %s", (request, expected) => {
  // Kept as a function, since `toThrow` has to make the call itself to catch the error.
  const resolve = () => resolveVideoModelId(request, models);
  if (typeof expected === "string") expect(resolve()).toBe(expected);
  else expect(resolve).toThrow(expected);
});

test("without a model list only known names are translated", () => {
  // Without a list "foo" cannot be checked and passes as it is, but a name with a known alias wins
  // over it even when it comes second.
  const ids = [{}, { model: "foo" }, { apiModel: "foo", model: "video-fast" }].map((one) =>
    resolveVideoModelId(one),
  );
  expect(ids).toEqual(["h3-value-flex", "foo", "h3-value-flex"]);
  const long = { type: "video", pricing: { seconds_range: [4, 30] as [number, number] } };
  // The list allows 30 seconds for both models; only `h3-frames` belongs to those held to 15.
  expect(secondsRange({ ...long, id: "h3-frames" })).toEqual([4, 15]);
  expect(secondsRange({ ...long, id: "h3-value" })).toEqual([4, 30]);
  expect(secondsRange(undefined)).toEqual([4, 15]);
});

test("a video is submitted once and reported before anybody can lose it", async () => {
  const { submitVideo, posts, ledger, config } = await start();
  const client = { nodeId: "n1", projectName: "片" };
  // One request for many rules: the blanks around the prompt go, 40 seconds become 15, the style
  // becomes a number, the repeated picture is dropped and the second video is beyond the limit of
  // one. The empty seed and the empty slots must leave no key.
  const submission = await submitVideo({
    prompt: " 海边 ",
    model: "video-fast",
    seconds: 40,
    duration: true,
    resolution: "768p竖",
    ratio: "9:16",
    stylePreset: "2",
    seed: "",
    refImages: [image("a"), image("a"), "https://x.test/b.png"],
    refVideos: [clip, "https://x.test/second.mp4"],
    refSlots: [],
    client,
  });
  // Comparing the whole list also shows that there was a single post and that `client` stays out
  // of the body.
  expect(posts().map(({ path, body }) => ({ path, body }))).toEqual([
    {
      path: VIDEOS,
      body: {
        prompt: "海边",
        model: "h3-value-flex",
        seconds: 15,
        ratio: "9:16",
        resolution: "768P",
        duration: 15,
        style_preset: 2,
        ref_images: [image("a"), "https://x.test/b.png"],
        ref_videos: [clip],
      },
    },
  ]);
  const task = { model: "h3-value-flex", seconds: 15 };
  expect(submission).toEqual({
    taskId: "t1",
    state: "queued",
    ...task,
    reserved: 3,
    budget: 97,
    quoteReason: "768P × 5s",
  });
  // The ledger gets the `client` that the gateway never saw, and the clamped seconds instead of
  // the 40 asked for.
  expect(ledger).toEqual([{ kind: "video", taskKey: "t1", vendor: "gateway", ...task, client }]);
  expect(config.boundTaskKey("t1")).toBe("k1");
});

test("who asked for a video pays for it, whoever signs in before it is sent", async () => {
  const { submitVideo, posts, config } = await startGeneration(({ path }) => {
    if (path !== "/v1/models") return { body: SUBMITTED };
    // The account changes while the model list is being answered, which is after `submitVideo`
    // took its keys and before it posts.
    config.writeConfig({ apiKeys: ["bea's"], accountKeyOwner: "bea" });
    return { body: models };
  });
  await submitVideo(CAT);
  expect(posts().map(({ key }) => key)).toEqual(["k1"]);
});

test("a reviewed prompt keeps every picture at its number", async () => {
  const { submitVideo, posts } = await start();
  // `h3-frames` takes 2 pictures, so the equal pair just fits and a third is one too many.
  const request = { prompt: "@图1 和 @图2", apiModel: "h3-frames", reviewedPrompt: true };
  await submitVideo({ ...request, refImages: [image("a"), image("a")] });
  expect(posts()[0].body.ref_images).toEqual([image("a"), image("a")]);
  const refused = async (refImages: string[]) =>
    (await failure(submitVideo({ ...request, refImages }))).message;
  expect(await refused([image("a"), "gone.png"])).toBe("无法读取参考图 2，请重新选择");
  expect(await refused([image("a"), image("b"), image("c")])).toContain("最多支持 2 张参考图");
  // Without the review the third picture is cut off instead. The refused requests left no post, so
  // the count below is two posts of two pictures each.
  await submitVideo({ ...request, reviewedPrompt: false, refImages: [image("a"), image("b"), image("c")] });
  expect(posts().map(({ body }) => body.ref_images.length)).toEqual([2, 2]);
});

test("what is too large is refused before anything is sent", async () => {
  // Room for 3 bytes in an inline picture and 500 in the whole body.
  const limits = { ...settings, videoReferenceImageMaxBytes: 3, videoRequestMaxBytes: 500 };
  const { submitVideo, posts } = await start(undefined, ["k1"], models, { settings: limits });
  const refuse = async (changes: object) => (await failure(submitVideo({ ...CAT, ...changes }))).code;
  expect(await refuse({ refImages: [image("four")] })).toBe("REF_IMAGE_TOO_LARGE");
  // The audio has 473 characters, 23 of head and 450 of data. It passes 500 only together with the
  // rest of the body, so this shows that both parts are added up.
  expect(await refuse({ refAudios: [`data:audio/mpeg;base64,${"A".repeat(450)}`] })).toBe(
    "VIDEO_REQUEST_TOO_LARGE",
  );
  // The address has 165 characters but 465 bytes, as 音 takes three in UTF-8. A count by characters
  // would let this request through.
  expect(await refuse({ refAudios: [`https://x.test/${"音".repeat(150)}`] })).toBe("VIDEO_REQUEST_TOO_LARGE");
  expect(posts()).toHaveLength(0);
  // "two" lies exactly on the limit and the web address counts as nothing; a refusal would reject
  // here and fail the test.
  await submitVideo({ ...CAT, refImages: [image("two"), "https://x.test/large.png"] });
});

// The keys are tried in the order of the answers: 429 and 403 lead on to the next key, 400 and 504
// end the attempt. When both keys fail, the 429 is reported and not the later 401. The last column
// lists the keys that were used.
test.each([
  ["the rate limit stands", { a: 429, b: 401 }, { status: 429 }, "ab"],
  ["the next key serves", { a: 403, b: 200 }, undefined, "ab"],
  ["a wrong request is nobody else's business", { a: 400, b: 200 }, { status: 400 }, "a"],
  ["a gateway time-out may be paid", { a: 504, b: 200 }, { status: 504 }, "a"],
] as const)("keys: %s", async (_, answers: Record<string, number>, expected, asked) => {
  const { submitVideo, posts, ledger } = await start(
    ({ key }) => ({ status: answers[key], body: answers[key] === 200 ? SUBMITTED : {} }),
    Object.keys(answers),
  );
  const outcome = submitVideo(CAT);
  if (expected) expect(await failure(outcome)).toMatchObject(expected);
  else await outcome;
  expect(
    posts()
      .map(({ key }) => key)
      .join(""),
  ).toBe(asked);
  expect(ledger).toHaveLength(expected ? 0 : 1);
});

test.each([["<html>proxy</html>"], [{ state: "queued" }], [""]])(
  "success without a task is a failure: %o",
  async (body) => {
    // The second key must stay unused: the gateway reported success, so a task may exist, and
    // another post could be paid for again.
    const { submitVideo, posts, ledger } = await start(() => ({ body }), ["k1", "k2"]);
    expect(await failure(submitVideo(CAT))).toMatchObject({
      message: "网关没有返回任务 ID",
      code: "GATEWAY_BAD_RESPONSE",
      noRetrySameRequest: true,
    });
    expect(posts()).toHaveLength(1);
    expect(ledger).toEqual([]);
  },
);

test("a failing listener does not turn an accepted task into a failure", async () => {
  const { submitVideo, hooks } = await start();
  hooks.setGenerationHooks({
    onSubmitted() {
      // The status is 403 on purpose, since a 403 from the gateway leads on to the next key. If
      // this error reached that loop, an accepted task would count as a refusal.
      throw Object.assign(new Error("disk full"), { status: 403 });
    },
  });
  expect((await submitVideo(CAT)).taskId).toBe("t1");
});

/**
 * Complete without a prompt; the repeated picture shows that both slots are kept.
 */
const TRANSFER = {
  apiModel: "minimax_h3_zm_titim",
  refImages: [image("a"), image("a")],
  refVideos: [clip],
};

test("a character transfer carries its guidance, its slots and one video", async () => {
  const { submitVideo, posts } = await start();
  // The length arrives as text, 横 asks for 16:9, and the `vendor` must not lead a transfer away
  // from the gateway.
  await submitVideo({
    ...TRANSFER,
    prompt: "换成黑衣男主",
    seconds: "12",
    resolution: "768p横",
    vendor: "old",
  });
  await submitVideo({ ...TRANSFER, prompt: "" });
  const [first, second] = posts().map(({ body }) => body);
  expect(first).toEqual({
    model: "minimax_h3_zm_titim",
    prompt: expect.stringMatching(/^换成黑衣男主\n\n按上面的要求/),
    seconds: 12,
    resolution: "768P",
    ratio: "16:9",
    ref_images: TRANSFER.refImages,
    ref_videos: [clip],
    video_subject_to_replace: "person",
  });
  // What a transfer takes when neither length nor format is given.
  expect(second).toMatchObject({ seconds: 10, ratio: "9:16" });
  expect(second).not.toHaveProperty("prompt");
});

test("what a film lacks is known before it is sent, or its price is asked", async () => {
  const { checkVideo, posts } = await start();
  await expect(checkVideo({ ...CAT, model: "nobody's" })).rejects.toThrow("不支持的视频模型");
  await expect(checkVideo({ ...TRANSFER, refVideos: [] })).rejects.toThrow("角色迁移需要 1 段参考视频");
  // Both requests pass the check, and still nothing has been posted.
  expect([await checkVideo(CAT), await checkVideo(TRANSFER), posts()]).toEqual([undefined, undefined, []]);
});

// Each change breaks one rule of a request that is complete otherwise. The QuickTime video and the
// BMP picture are refused only once the media are resolved, the others before that.
test.each([
  [{ ratio: "1:1" }, "角色迁移支持 768p 竖屏或横屏"],
  [{ resolution: "1080P" }, "角色迁移支持 768p 竖屏或横屏"],
  [{ refImages: [] }, "角色迁移需要 1–9 张参考图"],
  [{ refVideos: [clip, clip] }, "角色迁移需要 1 段参考视频"],
  [{ refAudios: ["x"] }, "角色迁移会保留参考视频原声，请移除单独的参考音频"],
  [{ refVideos: ["data:video/quicktime;base64,AAAA"] }, "请添加 MP4 或 WebM 参考视频"],
  [{ refImages: [image("a"), "data:image/bmp;base64,AAAA"] }, "参考图 2 请使用 JPG、PNG 或 WebP"],
  [{ seconds: 12.5 }, "角色迁移时长须为 5–25 秒的整数"],
])("a character transfer with %o is refused", async (changes, message) => {
  const { submitVideo, posts } = await start();
  expect(await failure(submitVideo({ ...TRANSFER, ...changes }))).toMatchObject({
    message,
    code: "BAD_REQUEST",
  });
  expect(posts()).toHaveLength(0);
});

// 4 seconds at 0.3 make 1.2 and are quoted as 2, so parts are rounded up. 1080P has no price of
// its own and gives 3, which is 6 × 0.5. 60 seconds end at 18, the value of `credits_max`. The
// last two models are not listed under these names, so their credits stay unknown.
test.each([
  [{ model: "h3-value-flex", resolution: "480P", seconds: 4 }, [4, 15], 2],
  [{ model: "h3-value-flex", resolution: "1080P", seconds: 6 }, [4, 15], 3],
  [{ model: "h3-value-flex", seconds: 60 }, [4, 15], 18],
  [{ model: "minimax_h3_zm_titim" }, [5, 25], null],
  [{ model: "video-fast" }, [4, 15], null],
])("a quote for %o", async (request, range, credits) => {
  const { quoteVideo } = await start();
  expect(await quoteVideo(request)).toEqual({ secondsRange: range, credits });
});

test("the user's own quote does without a model list, an outside agent's does not", async () => {
  // The `null` makes the model list fail with status 500.
  const { quoteVideo, submitVideo, defaultBaseUrl, posts, ledger } = await start(undefined, ["k1"], null);
  const scope = {
    assertCurrent() {},
    verify: async () => true,
    credential: async () => ({ baseUrl: defaultBaseUrl, key: "theirs" }),
  };
  expect((await quoteVideo({ model: "h3-value" })).credits).toBeNull();
  expect(await failure(quoteVideo({ model: "h3-value" }, scope))).toMatchObject({ status: 500 });
  expect(await failure(submitVideo({ prompt: "猫", vendor: "x" }, scope))).toMatchObject({
    code: "MCP_BILLING_UNVERIFIED",
  });
  // A transfer needs no model list, so it goes through with the agent's key although the list
  // fails. Nothing enters the ledger for it.
  await submitVideo(TRANSFER, scope);
  expect(posts().map(({ key }) => key)).toEqual(["theirs"]);
  expect(ledger).toEqual([]);
});
