/*
 * Checks which failures of a model call are worth another try, how the retry loop paces itself and
 * when it gives up, and how an upstream's error page is told from an answer. The loop runs against
 * a call that always fails and a wait that only notes its length, so no test really pauses. Error
 * pages are judged by their text alone, whole or as a beginning still streaming in.
 */
import { expect, test } from "vitest";
import { couldBeUpstreamSoftErrorPrefix, detectUpstreamSoftError } from "../gateway/upstream-soft-error";
import { growBudget, isFirstTokenTimeoutMessage, isTransientModelError, withModelRetry } from "./model-retry";

// A final code or `noRetrySameRequest` is looked at before the status and the message, so AUTH
// stays final even with a 503. Codes are compared in upper case.
test.each([
  [{ status: 503 }, true],
  [{ status: 429 }, true],
  [{ status: 404, message: "no such thing" }, false],
  [{ message: "fetch failed" }, true],
  [{ message: "等待首字超过 135s，请重试" }, true],
  [{ code: "download_failed" }, true],
  [{ code: "cancelled", message: "超时" }, false],
  [{ code: "TIMEOUT", noRetrySameRequest: true }, false],
  [{ code: "AUTH", status: 503 }, false],
  [undefined, false],
])("worth another try: %o → %s", (error, expected) => {
  expect(isTransientModelError(error)).toBe(expected);
});

test("a first-token time-out fills its whole message", () => {
  expect(isFirstTokenTimeoutMessage("等待首字超过 135s")).toBe(true);
  expect(isFirstTokenTimeoutMessage("上游调用失败：等待首包超过 60 秒。")).toBe(true);
  // Further words after the time make it ordinary text, though the looser message patterns may
  // still find it transient.
  expect(isFirstTokenTimeoutMessage("等待首字超过 135s 请稍后")).toBe(false);
});

async function run(error: object, options = {}) {
  const waits: number[] = [];
  const budgets: unknown[] = [];
  const call = async ({ budget }: { budget?: number }) => {
    budgets.push(budget);
    throw error;
  };
  const wait = async (ms: number) => void waits.push(ms);
  // `toBe` demands the very object that was thrown, neither wrapped nor copied.
  await expect(withModelRetry(call, { wait, ...options })).rejects.toBe(error);
  return { calls: budgets.length, waits, budgets };
}

test("retries pause longer each time, give more room, and stop at the limit", async () => {
  // Each budget is 1.6 times the one before: 4000, 6400, 10240. The third failure throws before
  // any wait, hence two waits for three calls.
  expect(await run({ code: "EMPTY_RESULT" }, { baseBudget: 4000 })).toEqual({
    calls: 3,
    waits: [400, 800],
    budgets: [4000, 6400, 10240],
  });
  // The fourth pause would be 4800 and is capped at 4000.
  expect((await run({ code: "NETWORK" }, { attempts: 5 })).waits).toEqual([1200, 2400, 3600, 4000]);
  // Zero counts as not given and falls back to three tries, while a negative number is raised to
  // one.
  expect((await run({ status: 500 }, { attempts: 0 })).calls).toBe(3);
  expect((await run({ status: 500 }, { attempts: -2 })).calls).toBe(1);
  // 3200 is lifted to the minimum of 6000, 80000 is cut to the maximum, and zero means no limit to
  // grow.
  expect([growBudget(2000), growBudget(50000), growBudget(0)]).toEqual([6000, 65536, undefined]);
});

test("a veto ends the loop, a failing listener does not, and a final failure asks neither", async () => {
  const asked: number[] = [];
  // `push` answers the new length, so the first question gets a yes and the second a no.
  const shouldRetry = ({ attempt }: { attempt: number }) => asked.push(attempt) < 2;
  const onRetry = () => {
    throw new Error("listener");
  };
  expect((await run({ status: 502 }, { shouldRetry, onRetry })).calls).toBe(2);
  expect((await run({ code: "AUTH" }, { shouldRetry })).calls).toBe(1);
  // AUTH added nothing: a final failure is thrown before `shouldRetry` is asked.
  expect(asked).toEqual([1, 2]);
});

test("an upstream's error page is told from an answer", () => {
  const header = "### AI provider temporarily unavailable";
  expect(
    detectUpstreamSoftError(`${header}\nUpstreamResponseCode: 503\nModel: m-1 \nprompt is too long`),
  ).toMatchObject({
    status: 503,
    upstreamStatus: 503,
    model: "m-1",
    oversizedPrompt: true,
    noRetrySameRequest: true,
  });
  // With no response code given the status falls back to 502, and the request id ends at the
  // space.
  expect(detectUpstreamSoftError(`${header}\nRequest ID: r-9 x\nRef: 1`)).toMatchObject({
    status: 502,
    requestId: "r-9",
    message: "上游通道返回 502 异常（r-9），当前模型暂时不可用或上下文过大",
  });
  expect(detectUpstreamSoftError("This is a test endpoint. To acknowledge, reply.")).toBeDefined();
  // The header alone is not enough, nor is a page quoted inside JSON.
  for (const answer of [header, `{"a":"${header}\\nUpstreamResponseCode: 503"}`, `${header}\nRef: 1`, ""]) {
    expect(detectUpstreamSoftError(answer)).toBeUndefined();
  }
  // The same page followed by 4000 more characters counts as an answer.
  expect(detectUpstreamSoftError(`${header}\nUpstreamResponseCode: 503${" x".repeat(2000)}`)).toBeUndefined();

  const held = ["Serv", " ## AI pro", "Upstream provider says"].map(couldBeUpstreamSoftErrorPrefix);
  expect(held).toEqual([true, true, true]);
  expect(["Server rooms", ""].map(couldBeUpstreamSoftErrorPrefix)).toEqual([false, false]);
});
