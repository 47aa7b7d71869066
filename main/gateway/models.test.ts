/*
 * Checks how a raw model list becomes a catalogue and how long that catalogue is reused. The
 * pricing and prompt cases call toCatalogue directly with fetch time 0. The cache case runs a core
 * against a local gateway, moves a fake clock by hand and reads the keys the gateway received to
 * tell a fetch from a cached answer.
 */
import { expect, test } from "vitest";
import { createTestCore, startGateway } from "./gateway.fixture";
import { toCatalogue } from "./models";

const video = (id: string, pricing?: object | null, more = {}) => ({ id, type: "video", pricing, ...more });

test.each([
  [
    { seconds_range: [4, 30], credits_max: 36, floor: 1 },
    { seconds_range: [4, 15], credits_max: 18, floor: 1 },
  ],
  [undefined, { seconds_range: [4, 15] }],
  [null, { seconds_range: [4, 15] }],
  [
    { seconds_range: [0, 10], credits_max: 12 },
    { seconds_range: [4, 10], credits_max: 12 },
  ],
  [{ seconds_range: [1, 2, 3] }, { seconds_range: [4, 15] }],
])("a short-film model priced %j is listed with %j", (given, listed) => {
  // The padded id still matches because it is trimmed for the lookup; the second id is not in the
  // bounded set, so its pricing passes through.
  const catalogue = toCatalogue({ data: [video(" h3-value-flex ", given), video("h3-value", given)] }, 0);
  expect(catalogue.video.map(({ pricing }) => pricing)).toEqual([listed, given]);
  expect(catalogue.models.map(({ pricing }) => pricing)).toEqual([given, given]);
});

test("a model that takes no prompt is listed nowhere but among all", () => {
  const { models, video: videos } = toCatalogue([video("motion", {}, { accepts_prompt: false })], 0);
  expect([models.length, videos.length]).toEqual([1, 0]);
});

test("the list is kept for a while, until the keys change", async () => {
  let now = 0;
  const { url, received } = await startGateway(() => ({ body: [] }));
  const { models, config } = createTestCore(url, { now: () => now });
  config.writeConfig({ apiKeys: ["a"] });
  await models.listModels();
  now = 299_000;
  await models.listModels();
  expect(received).toHaveLength(1);
  config.writeConfig({ apiKeys: ["b"] });
  await models.listModels();
  // The second fetch was stamped 299000, so its age is now exactly 300000, which already counts as
  // stale.
  now += 300_000;
  const kept = await models.listModels();
  expect(received.map(({ key }) => key)).toEqual(["a", "b", "b"]);

  const theirs = {
    assertCurrent: () => undefined,
    verify: async () => undefined,
    credential: async () => ({ key: "c", baseUrl: `${url}/v1` }),
  };
  // A scoped call neither reads nor fills the cache, so the earlier object survives it.
  expect(await models.listModels(false, theirs)).not.toBe(kept);
  expect(received.at(-1)?.key).toBe("c");
  expect(await models.listModels()).toBe(kept);
});
