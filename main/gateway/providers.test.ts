/*
 * Covers video tasks that name a provider, from the request body through submission and polling to
 * the stored gateway settings. Most cases start a generation setup whose gateway answers are
 * scripted, then look at the posts received, the ledger and the error thrown. The settings case
 * instead works on a real file in a temporary folder and reopens it with different secret boxes,
 * which shows what is on disk rather than in the cache.
 */
import { mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createSecretStore } from "../base/secret-store";
import { testBox } from "./gateway.fixture";
import { failure, startGeneration } from "./generation.fixture";
import { createProviderSettings } from "./provider-settings";
import { toServerBody } from "./providers";

test("a request that names a provider runs over the gateway, once, and is followed by its own kind of key", async () => {
  const { submitVideo, providers, posts, ledger, config } = await startGeneration(({ method }) =>
    method === "POST"
      ? { body: { id: "7/a", mirabo: { reserved_credits: 4 } } }
      : { body: { state: "Succeeded", output: { video_url: "https://x.test/v", duration_sec: 5 }, cost: 4 } },
  );
  // The vendor given here does not survive: the task comes back under the gateway prefix.
  // Resolution and ratio are left out, so the expected body shows their defaults.
  const request = { prompt: "猫", vendor: "old", model: "m", seconds: 5, refVideos: ["https://x.test/a"] };
  expect(await submitVideo(request)).toMatchObject({
    taskId: "gateway|7/a",
    state: "queued",
    model: "m",
    reserved: 4,
  });
  expect(posts().map(({ path, key, body }) => ({ path, key, body }))).toEqual([
    {
      path: "/v1/videos/generations",
      key: "k1",
      body: {
        model: "m",
        prompt: "猫",
        seconds: 5,
        resolution: "768P",
        ratio: "9:16",
        ref_videos: ["https://x.test/a"],
      },
    },
  ]);
  expect(ledger).toMatchObject([{ taskKey: "gateway|7/a", vendor: "gateway", seconds: 5 }]);
  // The task stays bound to the key that submitted it, so later polling can use the same one.
  expect(config.boundTaskKey("gateway|7/a")).toBe("k1");
  const { baseUrl } = config.readConfig();
  // The provider calls add "/v1" to the path themselves, so the suffix is taken off the address
  // first.
  expect(await providers.query("gateway|7/a", { baseUrl: baseUrl.replace("/v1", ""), token: "k1" })).toEqual({
    state: "succeeded",
    urls: ["https://x.test/v"],
    durationSec: 5,
    credits: 4,
  });
});

test("the client's words become the server's", () => {
  // Twelve images exceed both limits: a motion request takes the first, an ordinary one the first
  // nine.
  const many = Array.from({ length: 12 }, (_, index) => `r${index}`);
  expect(
    toServerBody({ kind: "motion", orientation: "landscape", refImages: many, refVideos: [{ src: "v" }] }),
  ).toEqual({
    ref_image: "r0",
    ref_video: "v",
    resolution: "landscape",
    seconds: 6,
  });
  // The seed "0" must arrive as the number 0, not be dropped as if none had been given.
  const body = toServerBody({
    prompt: "p",
    apiModel: "m",
    resolutionTier: "1080p",
    refImages: many,
    seed: "0",
  });
  expect(body).toMatchObject({
    model: "m",
    seconds: 5,
    resolution: "1080P",
    ref_images: many.slice(0, 9),
    seed: 0,
  });
});

// Each row holds the status, the gateway's body and the expected error fields. An expected message
// may be a pattern or a plain part of the text. The empty 502 body parses to null, hence the
// upstream text "null".
test.each([
  [
    402,
    { error: { message: "积分不足" } },
    { message: "视频额度结算未获批准", code: "INSUFFICIENT_CREDITS" },
  ],
  [402, { error: { message: "额度不足" } }, { message: "额度不足" }],
  [400, { error: { message: "bad key sk-Ab3dE5gH7iJ9kL1mN3" } }, { message: /^bad key \[REDACTED\]$/ }],
  [429, {}, { message: "网关返回 HTTP 429", code: "RATE_LIMITED" }],
  [500, "boom", { message: "boom", code: "HTTP_500", upstream: "boom", noRetrySameRequest: true }],
  [502, "", { message: "网关返回 HTTP 502", upstream: "null" }],
  [
    400,
    { error: { msg: "video_spec_not_offered r-1", code: "spec" } },
    { message: /^上游没有这一档/, code: "spec" },
  ],
  [200, { task_id: "x" }, { code: "GATEWAY_BAD_RESPONSE", noRetrySameRequest: true }],
])("a provider submission answered %i %o", async (status, body, expected: Record<string, unknown>) => {
  // With two keys at hand, a single post proves that a refusal such as 429 is not retried with the
  // second key.
  const { submitVideo, posts, ledger } = await startGeneration(() => ({ status, body }), ["k1", "k2"]);
  const error = await failure(submitVideo({ prompt: "猫", vendor: "old" }));
  const { message, ...rest } = expected;
  expect(error).toMatchObject(rest);
  if (message) expect(error.message).toMatch(message as string);
  // No ledger entry is made even when the outcome is uncertain, as with the 500 or the 200 that
  // lacks an id.
  expect([posts().length, ledger.length]).toEqual([1, 0]);
});

test("a failed or a retired task says so instead of running for ever", async () => {
  const { providers, gateway } = await startGeneration(() => ({
    body: { state: "failed", error: { message: "规格组合不在平台价目表" } },
  }));
  // An empty token must leave the authorization header out altogether, not send an empty bearer.
  const at = { baseUrl: gateway.url, token: "" };
  expect((await providers.query("gateway|1", at)).error?.message).toMatch(/^上游没有这一档/);
  expect(gateway.received[0].headers).not.toHaveProperty("authorization");
  // The prefix is checked before any request, so a retired vendor is refused even though a working
  // gateway is passed in.
  expect(await failure(providers.query("acme|1", at))).toMatchObject({
    code: "DIRECT_CHANNEL_RETIRED",
    message: expect.stringContaining("（acme）"),
  });
  expect(await failure(providers.query("1", at))).toMatchObject({ code: "BAD_TASK_KEY" });
  expect(await failure(providers.query("gateway|1"))).toMatchObject({ code: "GATEWAY_OFF" });
  expect(await failure(providers.submit({ prompt: "猫" }))).toMatchObject({ code: "GATEWAY_REQUIRED" });
});

test("the settings file keeps what is not ours, and its token sealed", () => {
  const userData = mkdtempSync(join(tmpdir(), "kelvo-providers-"));
  const file = join(userData, "video-providers.json");
  const stored = () => JSON.parse(readFileSync(file, "utf8"));
  const open = (box = testBox) => createProviderSettings({ userData, secrets: createSecretStore(box) });
  writeFileSync(file, '{"gateway":{"key":"sk-1234567890","baseUrl":"http://g.test/"},"acme":{"secret":1}}');

  // The token has 13 characters, one above the limit for full masking, so the hint shows its first
  // six and last four.
  const settings = open();
  expect(settings.publicProviders().gateway).toEqual({
    baseUrl: "http://g.test",
    hasKey: true,
    keyHint: "sk-123…7890",
  });
  expect(settings.migrateProviders()).toMatchObject({ migrated: true, changed: 1 });
  expect(settings.migrateProviders()).toMatchObject({ migrated: false, changed: 0 });
  expect(stored().gateway.key).toMatch(/^enc:v1:/);

  // A box that cannot decrypt stands for a file sealed on another machine: the token reads as
  // empty while the address remains usable.
  const elsewhere = open({ ...testBox, decrypt: () => expect.fail("sealed elsewhere") });
  expect(elsewhere.gatewayConfig()).toEqual({ baseUrl: "http://g.test", token: "" });
  // A key that is not a string means "keep the stored one". The sealed value is written back
  // without being opened, so the right box can still read it afterwards.
  elsewhere.writeProviders({ baseUrl: " http://h.test/ ", key: 5 });
  expect(stored().acme).toEqual({ secret: 1 });
  expect(open().gatewayConfig()).toEqual({ baseUrl: "http://h.test", token: "sk-1234567890" });
  expect(open().writeProviders({ key: "short" }).gateway.keyHint).toBe("shor…");
});
