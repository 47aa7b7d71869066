/*
 * Runs streamed chats against scripted replies and checks what listeners hear, what the call
 * returns and which error ends it. Most tests script the events of a reply through the fixture;
 * some write to the response themselves to control where bytes are split, or to break the
 * connection. Cases about limits use long waits between events, and several tests also check that
 * the caller's abort signal is left without listeners.
 */
import { getEventListeners } from "node:events";
import { expect, test } from "vitest";
import { failure } from "../gateway/generation.fixture";
import { delta, slowly, startChat, stream, streaming, whole } from "./chat.fixture";
import type { ChatCall, TimingRecord } from "./types";

/**
 * An upstream's error text that arrives as ordinary answer content, in a stream that is otherwise
 * good.
 */
const PAGE = "AI provider temporarily unavailable\nUpstreamResponseCode: 503\nRequest ID: r1";
const storyboard = { textPhase: "duanju-storyboard" };

test("an answer comes piece by piece, thoughts apart, and its end is not awaited", async () => {
  const event = `data: ${JSON.stringify(delta({ content: "海边的小屋" }))}\n`;
  const bytes = Buffer.from(event);
  // 海 takes three bytes in UTF-8, and the cut falls after its first, so neither half can be
  // decoded alone.
  const middle = bytes.indexOf("海") + 1;
  const { chatStream, chats, core } = await startChat(async (_, response) => {
    // A comment line, data that is not JSON and an event name must all pass without ending the
    // answer.
    stream(response, ": keep-alive\n\n", delta({ thinking: "想" }), "data: not json\nevent: x\n");
    response.write(bytes.subarray(0, middle));
    // The pause lets the two halves arrive as separate chunks.
    await new Promise((resolve) => setTimeout(resolve, 20));
    response.write(bytes.subarray(middle));
    // The response is never closed here, so the call has to finish at [DONE]. The credits come in
    // an event of their own, without any choices, and with another line ending.
    response.write(`data: ${JSON.stringify({ mirabo: { cost_credits: 0.2 } })}\r\ndata: [DONE]\n\n`);
    return undefined;
  });
  const heard: string[] = [];
  const result = await chatStream(
    { message: "画什么", reasoningEffort: "low" },
    (piece, sofar) => void heard.push(`${piece}|${sofar}`),
    (piece) => {
      heard.push(piece);
      // The error must stay with the listener: the answer still arrives whole below.
      throw new Error("a listener that fails");
    },
  );
  expect(heard).toEqual(["想", "海边的小屋|海边的小屋"]);
  const model = "deepseek-v4.1-flash-1017";
  expect(result).toEqual({
    content: "海边的小屋",
    reasoning: "想",
    model,
    requestedModel: model,
    modelFallback: false,
    notice: "",
    skillName: "",
    credits: 0.2,
    streamed: true,
  });
  expect(chats()).toMatchObject([{ key: "k1", body: { model, stream: true, reasoning_effort: "low" } }]);
  expect(core.config.publicConfig().keyList[0].dead).toBe(false);
});

test("tool calls that come in pieces become one envelope, in the order of their numbers", async () => {
  // The second call's pieces come first and are split in both name and arguments: "draw" and
  // "_image" join to draw_image, and the two halves of the JSON join to one object. The slots are
  // sorted by index, so look ends up first.
  const call = (index: number, name: string, text: string) =>
    delta({ tool_calls: [{ index, function: { name, arguments: text } }] });
  const { chatStream } = await startChat(
    streaming(
      call(1, "draw", '{"prompt"'),
      call(0, "look", "[1]"),
      call(1, "_image", ':"猫"}'),
      "data: [DONE]",
    ),
  );
  const pieces: string[] = [];
  const { content } = await chatStream({ message: "a" }, (piece) => void pieces.push(piece));
  expect(JSON.parse(content)).toEqual({
    tools: [
      { tool: "look", args: {} },
      { tool: "draw_image", args: { prompt: "猫" } },
    ],
  });
  // Tool calls go into the returned content alone; the listener hears of no piece.
  expect(pieces).toEqual([]);
});

const thoughts = (length = 1) => delta({ reasoning_content: "想".repeat(length) });
const answer = delta({ content: "好" });
type Events = Parameters<typeof slowly>[0];

// A number among the events is a wait in seconds. Keep-alives do not renew the first limit: 50 and
// 50 make 100, over its 95. Thoughts do renew it, so waits of 90 pass, but the third thought comes
// 180 seconds after the first and meets the limit on thinking. Within an answer the silence limit
// is 75, which a wait of 76 breaks. The total is never renewed: 60 and 60 make 120, over the 100
// given.
test.each<[string, ChatCall, Events, object]>([
  ["no reply at all", {}, [96, answer], { code: "TIMEOUT", message: "流式响应超过 95 秒无首包返回" }],
  [
    "keep-alives are no first word",
    {},
    [": a\n", 50, ": a\n", 50, answer],
    { code: "TIMEOUT", message: "流式响应超过 95 秒未开始吐字" },
  ],
  [
    "thoughts are, but only for as long as a model may think",
    {},
    [thoughts(), 90, thoughts(), 90, thoughts(), answer],
    { code: "EMPTY_CONTENT", message: "在等待期限内未收到正文，已自动重试" },
  ],
  [
    "silence within an answer",
    {},
    [answer, 76, answer],
    { code: "TIMEOUT", message: "流式响应超过 75 秒无新数据返回" },
  ],
  [
    "the whole takes too long",
    { timeout: 100_000 },
    [answer, 60, answer, 60, answer],
    { code: "TIMEOUT", message: "单步思考与生成总耗时超过 100 秒，流式请求超时" },
  ],
  [
    "a storyboard model that only thinks",
    storyboard,
    [thoughts(), 50, thoughts(), 50, thoughts(), 50, answer],
    { code: "EMPTY_CONTENT" },
  ],
  ["a model may think too much", {}, [thoughts(24_000), answer], { code: "EMPTY_CONTENT" }],
  [
    "only thoughts came",
    {},
    [thoughts(), "data: [DONE]\n", answer],
    { message: "模型只返回了思考，没有正文" },
  ],
  ["nothing came", {}, ["data: [DONE]\n", answer], { code: "EMPTY_RESULT" }],
  [
    "one JSON body in place of a stream",
    {},
    [JSON.stringify(whole({ content: "a" }).body)],
    { code: "EMPTY_RESULT" },
  ],
  [
    "an error after the answer began",
    {},
    [answer, { error: { status: 429, message: "busy" } }, answer],
    { code: "RATE_LIMITED", status: 429 },
  ],
  ["an error without a status", {}, [{ errors: ["上游坏了"] }], { code: "UPSTREAM", message: "上游坏了" }],
  [
    "an upstream that waited too long",
    {},
    [{ error: { message: "等待首字超过 135s" } }],
    { code: "TIMEOUT", upstream: "等待首字超过 135s" },
  ],
  [
    "the same told as an answer, in the storyboard step",
    storyboard,
    [delta({ content: "等待首字超过" }), delta({ content: " 135s" }), answer],
    { code: "TIMEOUT", message: "等待首字超过 135s" },
  ],
])("%s", async (_, request, events, expected) => {
  const caller = new AbortController();
  const { chatStream } = await startChat(() => ({}), slowly(events));
  const error = await failure(chatStream({ message: "a", ...request, signal: caller.signal }));
  // An error's message is not enumerable, so the spread would lose it.
  expect({ ...error, message: error.message }).toMatchObject(expected);
  // Whatever ended the chat, the watch must have let go of the caller's signal.
  expect(getEventListeners(caller.signal, "abort")).toEqual([]);
});

test("a model that goes on talking may take its time", async () => {
  // The whole takes 290 seconds, but no single limit is met: each wait for a first word is under
  // 95, the second thought comes 90 seconds after the first, and the 70 within the answer stay
  // under 75.
  const events = [90, thoughts(), 90, thoughts(), 40, answer, 70, answer];
  const { chatStream } = await startChat(() => ({}), slowly(events));
  expect(await chatStream({ message: "a" })).toMatchObject({ content: "好好", reasoning: "想想" });
});

test("an upstream's error page is never shown, and what only looks like its beginning comes late", async () => {
  const shown = async (...pieces: string[]) => {
    const heard: string[] = [];
    const events = pieces.map((content) => delta({ content }));
    const { chatStream } = await startChat(streaming(...events));
    // A failure becomes a value, so that what was heard before it can be compared along with its
    // code.
    const result = await chatStream({ message: "a" }, (piece) => void heard.push(piece)).catch(
      (error) => error,
    );
    return [heard, result.code ?? result.content];
  };
  // The page is split across pieces and followed by more text, and still nothing of it may be
  // heard.
  expect(await shown(PAGE.slice(0, 20), PAGE.slice(20), "\nmore")).toEqual([[], "UPSTREAM_SOFT_ERROR"]);
  expect(await shown("\n", PAGE)).toEqual([[], "UPSTREAM_SOFT_ERROR"]);
  // The first two pieces could still begin the error page and are held back. The third rules that
  // out, so all three are heard as one piece, and the next one passes at once.
  expect(await shown("AI ", "provider", " 是什么？", "答")).toEqual([
    ["AI provider 是什么？", "答"],
    "AI provider 是什么？答",
  ]);
  // An answer that ends this early must still reach the listener, and just once.
  expect(await shown("ai")).toEqual([["ai"], "ai"]);
});

test("a stop before the answer fails, a stop within keeps what came", async () => {
  const early = new AbortController();
  const { chatStream, chats } = await startChat(({ body }, response) => {
    // No reply is given in this case, so the stop falls in the wait for the head.
    if (body.messages.at(-1).content === "等") early.abort();
    else stream(response, answer);
    return undefined;
  });
  const stopped = new AbortController();
  stopped.abort();
  const cancelled = { code: "CANCELLED", message: "已停止生成" };
  expect(await failure(chatStream({ message: "a", signal: stopped.signal }))).toMatchObject(cancelled);
  // A signal that was aborted beforehand lets no request out.
  expect(chats()).toEqual([]);

  expect(await failure(chatStream({ message: "等", signal: early.signal }))).toMatchObject(cancelled);

  const late = new AbortController();
  // The stop comes from within the listener, after the first piece: the call resolves with what
  // has come and marks it as cancelled.
  const result = await chatStream({ message: "a", signal: late.signal }, () => late.abort());
  expect(result).toMatchObject({ content: "好", cancelled: true });
  expect(getEventListeners(late.signal, "abort")).toEqual([]);
});

test("a connection that breaks in the middle can be tried again", async () => {
  const { chatStream } = await startChat((_, response) => {
    stream(response, answer);
    // The delay lets the first piece arrive, so the break happens while the answer is being read,
    // not while connecting.
    setTimeout(() => response.destroy(), 20);
    return undefined;
  });
  expect(await failure(chatStream({ message: "a" }))).toMatchObject({
    code: "NETWORK",
    message: expect.stringContaining("读取响应失败"),
  });
});

test("the storyboard's probe hears of every request, and of no secret", async () => {
  const { chatStream } = await startChat(
    ({ key }, response) => {
      // The first key is refused, which moves the chat on to the second. The id in this refusal
      // looks like a key and must not reach the records.
      if (key === "k1") return { status: 429, body: { request_id: "sk-secret" } };
      response.setHeader("x-request-id", "req-2");
      // The last event carries no text, just the finish reason that ends a storyboard answer at
      // once.
      stream(response, delta({ reasoning: "想" }), delta({ content: "第一镜" }), delta({}, "length"));
      return undefined;
    },
    { keys: ["k1", "k2"] },
  );
  const records: TimingRecord[] = [];
  const model = "kimi-k3.1-pro";
  const request = {
    message: "a",
    model,
    ...storyboard,
    onTiming: (record: TimingRecord) => void records.push(record),
  };
  // An answer that was cut off is over.
  expect(await chatStream(request)).toMatchObject({ content: "第一镜", cutOff: true });
  // Each key tried has its own request_start, and the refused one ends in an error. The first
  // thought and the first content are recorded once each, with the status of the reply they came
  // in.
  expect(records.map(({ phase, code, httpStatus }) => [phase, code, httpStatus])).toEqual([
    ["request_start", undefined, undefined],
    ["error", "HTTP_429", 429],
    ["request_start", undefined, undefined],
    ["first_reasoning", undefined, 200],
    ["first_content", undefined, 200],
    ["end", "OK", 200],
  ]);
  expect(records[1]).not.toHaveProperty("requestId");
  // The last record sums up the second request: one character of thought, and three of content for
  // 第一镜.
  expect(records.at(-1)).toMatchObject({
    model,
    stream: true,
    reasoningEffort: "auto",
    requestId: "req-2",
    finishReason: "length",
    reasoningChars: 1,
    contentChars: 3,
  });
});
