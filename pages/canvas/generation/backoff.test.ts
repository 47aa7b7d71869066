/*
 * Checks the retry rules for pictures, the recognition of a busy gateway, the wording of errors,
 * the two pools and the blending of a panorama's edges. Time is never really waited for in the
 * retry tests: they pass their own `waitSlice`, which records the pauses or refuses them. The
 * concurrency tests look at the order and number of starts instead of at durations.
 */
import { expect, test } from "vitest";
import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";
import { friendlyMessage } from "../../friendly-message";
import { runWithImageBackoff } from "./backoff";
import { blendSeam } from "./panorama";
import { createGenerationPool, runConcurrentPool } from "./pool";

const network = { code: "NETWORK", message: "无法连接" };
const busy = (message = "请 3 s 后重试") => ({ status: 429, message });

// Each row holds a name, the failures in the order they are thrown, the pauses expected between
// attempts, and the outcome. A time named by the gateway gets half a second on top, so 3 s becomes
// 3500; without one it is 6000. Passing failures double from 1500, and a busy answer in between
// does not move that series on.
test.each<[string, any[], number[], unknown]>([
  ["a busy gateway is waited for as long as it asks", [busy(), busy("retry after: 1.5")], [3500, 2000], "ok"],
  ["three passing failures", [network, network, network], [1500, 3000, 6000], "ok"],
  [
    "the fourth counts",
    [network, network, network, { ...network, hint: "4" }],
    [1500, 3000, 6000],
    { hint: "4" },
  ],
  [
    "the two are counted apart",
    [network, busy(), network, busy(""), network],
    [1500, 3500, 3000, 6000, 6000],
    "ok",
  ],
  ["a refusal is final", [{ status: 413 }], [], { status: 413 }],
  ["the gateway gave up", [{ status: 408, code: "TIMEOUT" }], [1500], "ok"],
  ["what may be paid is not repeated", [{ ...network, noRetrySameRequest: true }], [], network],
  ["nothing known about it", [new Error("?")], [], { message: "?" }],
])("image attempts: %s", async (_, failures, pauses, outcome) => {
  const waited: number[] = [];
  const run = runWithImageBackoff(
    async () => {
      // Every attempt uses up one failure, and the first attempt after the last of them succeeds.
      if (failures.length > 0) throw failures.shift();
      return "ok";
    },
    { waitSlice: async (ms) => waited.push(ms) > 0 },
  );
  if (outcome === "ok") expect(await run).toBe("ok");
  else await expect(run).rejects.toMatchObject(outcome as object);
  expect(waited).toEqual(pauses);
});

test("a cancelled run sends nothing more", async () => {
  let sent = 0;
  const attempt = async () => {
    sent += 1;
    throw network;
  };
  // The first call sends once and stops because its pause is refused; the second is cancelled
  // before its first attempt. That makes one request in all.
  expect(await runWithImageBackoff(attempt, { waitSlice: async () => false })).toBeUndefined();
  expect(await runWithImageBackoff(attempt, { isCancelled: () => true })).toBeUndefined();
  expect(sent).toBe(1);
});

test("a busy gateway is known by its words where the code was lost on the way", () => {
  const busyWords = [
    "同时最多 3 个出片任务",
    "rate_limit_exceeded",
    "并发队列排太久，这次没等到槽位",
    "HTTP 429",
    "http_429",
  ];
  // Filtering for the wrong ones lets a failing test show the very messages that were misjudged.
  expect(busyWords.filter((message) => !isVideoRateLimitError({ message }))).toEqual([]);
  // The port and the request id both contain the digits 429 inside a longer number, which must not
  // be taken for the status.
  const others = [
    "提示词不合规",
    "无法连接 http://127.0.0.1:44291/v1",
    "上游错误（request id: 20261226142935）",
  ];
  expect(others.filter((message) => isVideoRateLimitError({ message }))).toEqual([]);
  // The gateway took the order, whatever its answer says.
  expect(isVideoRateLimitError({ upstream: "HTTP 429", noRetrySameRequest: true })).toBe(false);
  // Ninety seconds are cut to thirty although the caller passes no maximum.
  expect(rateLimitRetryDelayMs({ message: "请 90 s 后重试" })).toBe(30_000);
});

test.each([
  [{ message: "Error invoking remote method 'x': MiraboError: 太长", hint: "缩短" }, "太长（缩短）"],
  [{ message: "TypeError: 太长，请缩短", hint: "缩短" }, "太长，请缩短"],
  [undefined, "调用失败"],
])("%o is told as %s", (error, text) => expect(friendlyMessage(error)).toBe(text));

test("the pool lets in what the keys carry, and speech over its own keys besides", async () => {
  const pool = createGenerationPool();
  pool.setLimits(2, 0);
  const started: string[] = [];
  const enter = (name: string, isMoss = false) => {
    const { place, slot } = pool.enter(isMoss);
    void slot.then(() => started.push(name));
    return { place, slot };
  };
  // Place 0 means let in at once; with two slots the third and fourth stand first and second in
  // the queue.
  const places = ["a", "b", "c", "d"].map((name) => enter(name));
  expect(places.map(({ place }) => place)).toEqual([0, 0, 1, 2]);
  enter("speech", true);
  const release = await places[0].slot;
  expect(started).toEqual(["a", "b", "speech"]);
  // Released twice on purpose: the second call must not free another slot, or "d" would have
  // started along with "c".
  release();
  release();
  await places[2].slot;
  expect(started).toEqual(["a", "b", "speech", "c"]);
  // A raised limit has to let "d" in by itself, for nobody releases a slot here.
  pool.setLimits(3, 0);
  await places[3].slot;
});

test("a batch is worked through by so many at once, each item once", async () => {
  let atOnce = 0;
  let most = 0;
  const done: number[] = [];
  const worker = async (item: number) => {
    most = Math.max(most, ++atOnce);
    // Gives way once, so that workers can overlap; without it the count would never rise above
    // one.
    await Promise.resolve();
    atOnce -= 1;
    done.push(item);
  };
  await runConcurrentPool([1, 2, 3, 4, 5], 2, worker, 0);
  // A missing list is worked through as an empty one and adds nothing to `done`.
  await runConcurrentPool(undefined, 2, worker);
  expect([most, done]).toEqual([2, [1, 2, 3, 4, 5]]);
});

test("the edges of a panorama meet, its middle stays", () => {
  const width = 100;
  // Pixels 0 to 49 are 0 and 50 to 99 are 200, so the edges start 200 apart. The blend must halve
  // that and leave pixels 20 and 70 alone.
  const data = new Uint8ClampedArray(width * 4).map((_, index) => (index < width * 2 ? 0 : 200));
  const jump = () => Math.abs(data[0] - data[(width - 1) * 4]);
  blendSeam({ data, width, height: 1 });
  expect(jump()).toBe(100);
  expect([data[20 * 4], data[70 * 4]]).toEqual([0, 200]);
});
