/*
 * Drives callModel through retries, switches of model, shortened conversations and waiting, with
 * scripted answers in place of a gateway. The chat that runWith builds takes the next entry of the
 * requested model and records the request, so tests can compare which models were asked and in
 * what order. Fake timers carry ask through the pauses. Scripts and strikes outlive one ask, so a
 * second ask on the same run shows what the first left behind.
 */
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { MiraboError } from "../../gateway/errors";
import { partialReply } from "../protocol";
import { callModel } from "./model-call";
import { isContextOverflowError, isModelUnavailableError } from "./model-errors";
import type { AgentRunInput, AgentSettings, Message } from "./state";
import { testRun } from "./state.fixture";

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Said = string | Error | { content: string; cancelled: true };

/** Models by their names, each with what it says, one request after another. */
function runWith(
  models: Record<string, Said[]>,
  input: Partial<AgentRunInput> = {},
  settings?: Partial<AgentSettings>,
) {
  const requests: any[] = [];
  async function chat(request: any, onDelta?: (piece: string, whole: string) => void) {
    requests.push(request);
    // This empties the caller's own array, so runs that need the same script must get fresh
    // copies.
    const said = models[request.model]?.shift();
    if (said === undefined) throw new Error(`nothing for ${request.model}`);
    if (said instanceof Error) throw said;
    const result = { reasoning: "", model: request.model, notice: "", credits: 1 };
    if (typeof said === "object") return { ...result, ...said };
    // No timer runs between the characters, so the fake clock stands still while an answer is
    // written.
    for (let end = 1; end <= said.length; end += 1) onDelta?.(said[end - 1]!, said.slice(0, end));
    return { ...result, content: said };
  }
  const mirabo = { chat, chatStream: chat } as any;
  const run = testRun({ services: { mirabo, protocol: { partialReply } as any }, input, settings });
  run.model.preferred = input.model ?? "gpt-6.2-sol";
  async function ask(stream = true) {
    const answer = callModel(run, { system: "你是助手", id: "msg-1", stream });
    // Attached before the timers run, otherwise a rejection during them would count as unhandled;
    // errors come back as values.
    const settled = answer.catch((error) => error);
    await vi.runAllTimersAsync();
    return settled;
  }
  return { run, ask, requests, asked: () => requests.map(({ model }) => model) };
}

const failure = (code: string, more: object = {}) => new MiraboError("失败", { code, ...more });
const PAGE =
  "# AI provider temporarily unavailable\nUpstreamResponseCode: 502\nRequest ID: r1\nDo not resend the same request";

// Silence is thrown as EMPTY_RESULT and tried again. Its three requests are one attempt and two
// retries, so these cases rely on a modelRetries of 2 in the test run.
test.each<[string, Said[], string[]]>([
  ["a hiccup is tried again on the user's model", [failure("NETWORK"), "好"], ["gpt-6.2-sol", "gpt-6.2-sol"]],
  [
    "boilerplate is no answer",
    ["Something went wrong. Please try again.", "好"],
    ["gpt-6.2-sol", "gpt-6.2-sol"],
  ],
  ["an unknown model is left at once", [failure("X", { status: 404 })], ["gpt-6.2-sol", "kimi-k3.1-pro"]],
  ["a provider's error page is not paid for twice", [PAGE], ["gpt-6.2-sol", "kimi-k3.1-pro"]],
  [
    "a model that stays silent is left in the end",
    ["", "", ""],
    ["gpt-6.2-sol", "gpt-6.2-sol", "gpt-6.2-sol", "kimi-k3.1-pro"],
  ],
])("%s", async (_, said, models) => {
  const { ask, asked, run } = runWith({ "gpt-6.2-sol": said, "kimi-k3.1-pro": ["好"] });
  expect(await ask()).toMatchObject({ content: "好" });
  expect(asked()).toEqual(models);
  expect(run.model.actual).toBe(models.at(-1));
  expect(run.model.notice).toBe(
    models.includes("kimi-k3.1-pro") ? "GPT-6.2 Sol 暂时没有响应，这一步由 Kimi K3.1 Pro 代答" : "",
  );
});

test.each([
  ["AUTH", { status: 401 }],
  ["INSUFFICIENT_CREDITS", { status: 402 }],
  ["ACCOUNT_QUOTA_REQUIRED", { status: 503 }],
])("no other model is asked after %s", async (code, more) => {
  const error = failure(code, more);
  const { ask, asked } = runWith({ "gpt-6.2-sol": [error] });
  // The very same error object must come out, neither retried nor handed to another model.
  expect(await ask()).toBe(error);
  expect(asked()).toHaveLength(1);
});

test("with nobody at the window a busy gateway is waited for, until the run is stopped", async () => {
  // Twelve refusals per model last four rounds, because a round spends three on each model before
  // callOnce gives up. The preferred model's thirteenth entry then answers in the fifth.
  const busy = () => Array.from({ length: 12 }, () => failure("RATE_LIMITED", { status: 429 }));
  const models = () => ({
    "gpt-6.2-sol": [...busy(), "好"],
    "kimi-k3.1-pro": busy(),
    "deepseek-v4.1-flash-1017": busy(),
  });
  expect(await runWith(models()).ask()).toMatchObject({ code: "RATE_LIMITED" });
  expect(await runWith(models(), { unattended: true }).ask()).toMatchObject({ content: "好" });

  const stop = new AbortController();
  const stopped = runWith(models(), { unattended: true, signal: stop.signal });
  setTimeout(() => stop.abort(), 10_000);
  expect(await stopped.ask()).toMatchObject({ cancelled: true });
  // Three models with three attempts each; the ask after the abort throws before it reaches chat.
  expect(stopped.requests).toHaveLength(9);
});

test("a model that was only busy stays the one that is asked first", async () => {
  const busy = (times: number) =>
    Array.from({ length: times }, () => failure("RATE_LIMITED", { status: 429 }));
  // Round one spends three refusals on each model, and the pause after it clears the strikes. In
  // round two the preferred model fails three more times, which is one strike, and the substitute
  // answers. Had the first strike been kept, there would be two and the second ask would begin
  // with the substitute.
  const { ask, asked } = runWith(
    {
      "gpt-6.2-sol": [...busy(6), "好"],
      "kimi-k3.1-pro": [...busy(3), "好"],
      "deepseek-v4.1-flash-1017": busy(3),
    },
    { unattended: true },
  );
  for (const _ of [1, 2]) expect(await ask()).toMatchObject({ content: "好" });
  expect(asked().at(-1)).toBe("gpt-6.2-sol");
});

test("a quota that could not be read is read again", async () => {
  const unread = Object.assign(failure("ACCOUNT_QUOTA_REQUIRED", { status: 503 }), {
    retryableQuotaRead: true,
  });
  const { ask } = runWith({ "gpt-6.2-sol": [unread, "好"] });
  expect(await ask()).toMatchObject({ content: "好" });
});

test("without a stream a model may be silent for its whole time only twice", async () => {
  const slow = () => failure("TIMEOUT");
  // The first time-out raises slowWaits to 1 and is retried; the second raises it to 2 and ends
  // the attempts, although modelRetries would allow a third.
  const { ask, asked, run } = runWith({ "gpt-6.2-sol": [slow(), slow()], "kimi-k3.1-pro": ["好"] });
  await ask(false);
  expect(asked()).toEqual(["gpt-6.2-sol", "gpt-6.2-sol", "kimi-k3.1-pro"]);
  expect(run.events[0]).toMatchObject({ type: "agent:retry", attempt: 1, max: 1 });
});

test("a model that keeps failing is asked second, until its substitute fails too", async () => {
  const { ask, asked, run, requests } = runWith({
    "gpt-6.2-sol": ["好"],
    "kimi-k3.1-pro": ["好", failure("BAD")],
  });
  // Two strikes reach MOST_STRIKES, so the substitute with none goes first. Once both have two,
  // the preferred model is first again.
  run.model.strikes = { "gpt-6.2-sol": 2 };
  await ask();
  expect(asked()).toEqual(["kimi-k3.1-pro"]);
  requests.length = 0;
  run.model.strikes = { "gpt-6.2-sol": 2, "kimi-k3.1-pro": 2 };
  await ask();
  expect(asked()).toEqual(["gpt-6.2-sol"]);
  expect(run.model.strikes).toEqual({ "kimi-k3.1-pro": 2 });
});

test("a conversation that is too long is shortened for the same model, and never sent twice alike", async () => {
  const tooLong = () => failure("CONTEXT_LENGTH_EXCEEDED", { status: 400 });
  const long = runWith({ "gpt-6.2-sol": [tooLong(), "好"] });
  const talk = Array.from({ length: 12 }, (_, index): Message[] => [
    { role: "user", content: `第 ${index} 个问题` },
    { role: "assistant", content: "答".repeat(2000) },
  ]);
  long.run.conversation = [...talk.flat(), { role: "user", content: "画一只猫" }];
  expect(await long.ask()).toMatchObject({ content: "好" });
  // After the refusal callOnce lowers contextChars to 80 percent of what was sent and squeezes
  // until the conversation is smaller.
  const [first, second] = long.requests.map(({ rawMessages }) => JSON.stringify(rawMessages).length);
  expect(second).toBeLessThan(first! / 2);
  expect(long.asked()).toEqual(["gpt-6.2-sol", "gpt-6.2-sol"]);

  const short = runWith({ "gpt-6.2-sol": [tooLong(), "好"] });
  // No squeeze makes this conversation smaller, so callOnce runs out of them and throws the
  // gateway's error.
  expect(await short.ask()).toMatchObject({ code: "CONTEXT_LENGTH_EXCEEDED" });
  expect(short.requests).toHaveLength(1);
});

test("half an answer is never acted on when the user stops", async () => {
  const stop = new AbortController();
  const half = { content: '{"tool":"generate_video","args":{}}', cancelled: true as const };
  const { ask, requests } = runWith({ "gpt-6.2-sol": [half, "好"] }, { signal: stop.signal });
  // The content looks like a complete call, so it is dropped, while its credit still counts.
  expect(await ask()).toEqual({ content: "", credits: 1, cancelled: true });
  stop.abort();
  expect(await ask()).toMatchObject({ cancelled: true });
  expect(requests).toHaveLength(1);
});

test("the user sees the reply of an envelope while it is written, a few times a second, and nothing of a failed try", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { ask, run } = runWith({ "gpt-6.2-sol": ["<noop>", '{"reply":"画好"}'] });
  await ask();
  const texts = run.events.flatMap((event) => (event.type === "agent:delta" ? [event.text] : []));
  // The first character shows at once and the rest is flushed by endWriting. The boilerplate then
  // fails, so the next attempt's clear sends the empty text. The envelope's opening brace holds no
  // reply yet; its reply comes with the final flush.
  expect(texts).toEqual(["<", "<noop>", "", "画好"]);
});

// The oversizedPrompt mark turns the same 400 from a case for another model into one for a shorter
// conversation. Words about context length count without a status, but not beside a 500.
test.each([
  [{ status: 400, message: "model not found" }, true, false],
  [{ status: 400, message: "model not found", oversizedPrompt: true }, false, true],
  [{ status: 500, message: "context length exceeded" }, false, false],
  [{ message: "context length exceeded" }, false, true],
  [{ status: 413 }, false, true],
  [{ code: "UPSTREAM_SOFT_ERROR", status: 502 }, true, false],
])("%o: another model %s, a shorter conversation %s", (error, unavailable, overflow) => {
  expect([isModelUnavailableError(error), isContextOverflowError(error)]).toEqual([unavailable, overflow]);
});

test("models that are stable only by themselves think as they like", async () => {
  const { ask, requests } = runWith({ "gemini-4-hydrogen": ["好"] }, { model: "gemini-4-hydrogen" });
  await ask();
  // The name begins with gemini, so effortFor overrides whatever level the run or a flow asks for.
  expect(requests[0].reasoningEffort).toBe("auto");
});
