/*
 * Tests one optimiser call against a clock moved by hand, so that limits of minutes pass at once.
 * In the scripted events numbers are seconds that go by, and the rest is what the model sends. The
 * later tests cover pricing from the list and a connection that is refused.
 */
import { expect, test } from "vitest";
import { createFriendlyError } from "../gateway/friendly-error";
import { delta, slowly } from "./chat.fixture";
import { createOptimizeCall } from "./optimize-call";

const chat = [
  { id: "m", type: "chat", pricing: { credits_per_million_input: 100, credits_per_million_output: 200 } },
];
const words = delta({ content: "雨夜" });
const body = { model: "m", messages: [], max_tokens: 1 };
const billing = { endpoint: { apiKey: "k", apiKeys: ["k"], baseUrl: "http://x.test/v1" }, chargeId: null };

/** Calls a model whose reply comes at this pace; answers what came of it and how often the wait was told. */
async function call(events: Parameters<typeof slowly>[0]) {
  const { clock, fetch } = slowly(events);
  const { streamOptimize } = createOptimizeCall({
    requests: { resilientFetch: fetch },
    models: { cachedModels: () => undefined, listModels: async () => ({ chat }) as any },
    friendlyError: createFriendlyError("x.test"),
    clock,
  });
  let beats = 0;
  const result: any = await streamOptimize(body, { billing, onWait: () => (beats += 1) }).catch(
    (error) => error,
  );
  // Nothing of a call outlives it.
  const told = beats;
  // Any timer still running would fire during this long stretch and raise the count.
  clock.pass(1_000_000);
  expect(beats).toBe(told);
  // An error shows its message and a success its content, so one table can hold both.
  return [result.message ?? result.content, beats];
}

const tooLate = "请求超时，服务端没有在预期时间内返回";
// With a beat every 4 seconds, 90 seconds give 22 beats and 160 give 40. The total limit falls at
// 180 seconds, together with the 45th beat, which still counts.
test.each<[string, Parameters<typeof slowly>[0], [string, number]]>([
  ["no reply", [91, words], ["模型 90 秒还没开始返回", 22]],
  ["a reply without a byte", ["", 91, words], ["模型 90 秒还没开始返回", 22]],
  ["a comment is a first byte", [80, ": a\n", 80, words], ["雨夜", 40]],
  ["an answer that never ends", [": a\n", 100, words, 81, words], [tooLate, 45]],
])("%s", async (_, events, expected) => {
  expect(await call(events)).toEqual(expected);
});

test("a stream is read to its very end, and what it does not price is priced by the list", async () => {
  // At 100 and 200 credits per million this makes 107,800 + 25,600 = 133,400, or 0.1334 credits,
  // rounded to 0.13.
  const usage = { prompt_tokens: 1078, completion_tokens: 128 };
  // Comes after [DONE] and has no line break at its end; both the words and the usage in it must
  // still be read.
  const last = `data: ${JSON.stringify({ ...words, usage })}`;
  const { clock, fetch } = slowly(["data: [DONE]\n", last]);
  const { streamOptimize } = createOptimizeCall({
    requests: { resilientFetch: fetch },
    models: { cachedModels: () => ({ chat }) as any, listModels: () => expect.fail("the list is there") },
    friendlyError: createFriendlyError("x.test"),
    clock,
  });
  expect(await streamOptimize(body, { billing })).toEqual({ content: "雨夜", credits: 0.13 });
});

test("a refused connection lets the next model try", async () => {
  const { streamOptimize } = createOptimizeCall({
    requests: { resilientFetch: () => Promise.reject(new TypeError("fetch failed")) },
    models: { cachedModels: () => undefined, listModels: () => expect.fail("nothing to price") },
    friendlyError: createFriendlyError("x.test"),
    clock: slowly([]).clock,
  });
  // No limit has struck here, yet the failure is reported as the same timeout.
  await expect(streamOptimize(body, { billing })).rejects.toMatchObject({
    code: "TIMEOUT",
    status: 408,
    message: tooLate,
  });
});
