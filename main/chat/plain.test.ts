/*
 * Plays chats against a scripted gateway and checks the answer, the error or the requests that
 * went out. `asks` takes a queue of replies for each key and returns the outcome beside a list of
 * "key model" pairs, so a test can tell which error won and which keys were left alone. Cases that
 * take a `streamed` flag run once plainly and once as an event stream, as both ways must treat
 * keys, models and tool calls alike. The other tests call `startChat` directly with a single
 * reply.
 */
import { expect, test } from "vitest";
import { failure } from "../gateway/generation.fixture";
import { delta, startChat, streaming, whole } from "./chat.fixture";

const refused = (status: number, code = "", message = "") => ({
  status,
  body: { error: { code, message } },
});
/**
 * It is the code, not the status 400, that leads to another model: a bare 400 ends the chat, as a
 * later test shows.
 */
const unknown = refused(400, "model_not_found", "unknown model");
/**
 * The spaces around both texts are there to be trimmed, and "m-2" differs from the models asked
 * for, so a test can see whose name the result carries.
 */
const good = whole(
  { content: " 好 ", reasoning_text: " 想 " },
  { model: "m-2", mirabo: { cost_credits: 1 } },
);

/** Both ways of asking meet the same keys and models. */
const asks = async (streamed: boolean, replies: Record<string, object[]>) => {
  const rig = await startChat(
    async ({ key }, response) => {
      // Each request uses up one reply of its key, so an empty queue stands for a key that must
      // not be asked.
      const reply: any = replies[key].shift();
      // A refusal has a status and goes back as it is in both modes; a good reply is rewritten as
      // events when streamed.
      if (!streamed || reply.status) return reply;
      response.writeHead(200, { "content-type": "text/event-stream" });
      // The whole message comes as one delta, without the reply's `model`, so a streamed result
      // can name just the model that was asked for.
      response.end(`data: ${JSON.stringify({ choices: [{ delta: reply.body.choices[0].message }] })}\n\n`);
      return undefined;
    },
    { keys: Object.keys(replies) },
  );
  const ask = streamed ? rig.chatStream : rig.chat;
  // An error becomes the result, which lets one assertion read `status` or `code` however the chat
  // ended.
  const result = await ask({ message: "a", model: "gemini-4-hydrogen" }).catch((error) => error);
  return { result, sent: rig.chats().map(({ key, body }) => `${key} ${body.model}`) };
};

test.each([
  ["length", true],
  ["stop", undefined],
])("an answer that ends by %s was cut off: %s", async (finish_reason, cutOff) => {
  const choices = [{ message: { content: "从前" }, finish_reason }];
  const { chat } = await startChat(() => ({ body: { choices } }));
  expect((await chat({ message: "a" })).cutOff).toBe(cutOff);
});

// The 429 comes from the middle key, so neither the first nor the last error wins by its place;
// all three keys are tried first.
test.each([false, true])("a busy key tells more than a dead one, streamed: %s", async (streamed) => {
  const { result, sent } = await asks(streamed, {
    k1: [refused(401)],
    k2: [refused(429)],
    k3: [refused(403)],
  });
  expect(result.status).toBe(429);
  expect(sent).toHaveLength(3);
});

test.each([false, true])(
  "an unknown model is replaced once, for all keys, streamed: %s",
  async (streamed) => {
    // k1 refuses the model, is asked again with the replacement and turns out busy; k2 then starts
    // with the replacement and does not try the first model again. k3 has no reply left to give,
    // as k2 has answered.
    const { result, sent } = await asks(streamed, { k1: [unknown, refused(429)], k2: [good], k3: [] });
    expect(sent).toEqual(["k1 gemini-4-hydrogen", "k1 kimi-k3.1-pro", "k2 kimi-k3.1-pro"]);
    expect(result).toMatchObject({
      model: streamed ? "kimi-k3.1-pro" : "m-2",
      requestedModel: "gemini-4-hydrogen",
      modelFallback: true,
      notice: "上游暂不识别 gemini-4-hydrogen，已自动改用 kimi-k3.1-pro",
    });
    // When the replacement is unknown too, the chat ends after two requests, and k2 is not asked
    // although it would answer.
    const twice = await asks(streamed, { k1: [unknown, unknown], k2: [good] });
    expect([twice.result.code, twice.sent.length]).toEqual(["model_not_found", 2]);
  },
);

test.each([false, true])("what another key would meet too ends the chat, streamed: %s", async (streamed) => {
  for (const reply of [refused(400), refused(402), refused(500)]) {
    const { result, sent } = await asks(streamed, { k1: [reply], k2: [good] });
    expect([result.status, sent.length]).toEqual([reply.status, 1]);
  }
});

test("a whole answer is trimmed and tells its price", async () => {
  const { chat } = await startChat(() => good);
  expect(await chat({ message: "a", skillId: "poster" })).toMatchObject({
    content: "好",
    reasoning: "想",
    model: "m-2",
    skillName: "poster",
    credits: 1,
    budget: null,
  });
});

/**
 * Behind the call under test stand one without a name and one that is a mere string; neither may
 * show up in the answer or break it.
 */
const call = (fields: object) => whole({ content: "", tool_calls: [fields, { arguments: "{}" }, "x"] });
// Arguments that are valid JSON but no object, such as [1], become {}. A text wins over calls here
// because the request does not set `takesCalls`. EMPTY_RESULT means that nothing came at all,
// EMPTY_CONTENT that there was reasoning or an unfinished <think> but no answer.
test.each([
  [call({ function: { name: "draw", arguments: ' {"n":1} ' } }), '{"tool":"draw","args":{"n":1}}'],
  [call({ tool: " draw ", parameters: { n: 1 } }), '{"tool":"draw","args":{"n":1}}'],
  [call({ name: "draw", function: { arguments: "[1]" } }), '{"tool":"draw","args":{}}'],
  [whole({ content: "好", tool_calls: [{ name: "draw" }] }), "好"],
  [whole({ content: [{ type: "text", text: "好" }] }), "好"],
  [call({}), "EMPTY_RESULT"],
  [whole({ reasoning: "想" }), "EMPTY_CONTENT"],
  [whole({ content: '<think>{"a":1}？</think>\n好' }), "好"],
  [whole({ content: "<think>想到一半" }), "EMPTY_CONTENT"],
  [whole({ content: "等待首字超过 60s" }), "等待首字超过 60s"],
  [{ body: "" }, "EMPTY_RESULT"],
  [{ body: "<html>" }, "EMPTY_RESULT"],
])("%j reads as %s", async (reply, expected) => {
  const { chat } = await startChat(() => reply);
  const result: any = await chat({ message: "a" }).catch((error) => error);
  expect(result.code ?? result.content).toBe(expected);
});

test.each([false, true])(
  "calls that come beside a text reach whoever carries them out, streamed: %s",
  async (streamed) => {
    // Both calls carry index 0 and differ just by id, so joining streamed pieces by index alone
    // would melt them into one.
    const call = (id: string) => ({ index: 0, id, function: { name: id, arguments: "{}" } });
    const message = { content: "我先看看。", tool_calls: [call("look"), call("draw")] };
    const rig = await startChat(streamed ? streaming(delta(message)) : () => whole(message));
    const ask = streamed ? rig.chatStream : rig.chat;
    const { content } = await ask({ message: "a", takesCalls: true });
    expect(JSON.parse(content)).toEqual({
      tools: [
        { tool: "look", args: {} },
        { tool: "draw", args: {} },
      ],
      thought: "我先看看。",
    });
    // The same reply without `takesCalls` yields the text alone, and the calls are dropped.
    expect((await ask({ message: "a" })).content).toBe("我先看看。");
  },
);

// The same words pass as an ordinary answer in the table above; the `textPhase` makes them an
// error.
test("the storyboard step knows an upstream that waited too long by its words", async () => {
  const { chat } = await startChat(() => whole({ content: "等待首字超过 60s" }));
  const error = await failure(chat({ message: "a", textPhase: "duanju-storyboard" }));
  expect(error).toMatchObject({ code: "TIMEOUT", message: "上游等待首字超时" });
});

test("nobody chats without signing in, and former accounts' keys plan nothing", async () => {
  const login = Object.assign(new Error("请先登录"), { code: "LOGIN_REQUIRED" });
  const { chat, chatStream, planChat, core, chats } = await startChat(() => good, {
    gateway: {
      // The stored state still names bob while the sign-in check fails, so `chat` and `chatStream`
      // must go by the check. `planChat` answers all the same.
      account: () => ({
        requireSignedIn: () => Promise.reject(login),
        _readState: () => ({ user: { username: "bob" } }),
      }),
    },
  });
  expect(await failure(chat({ message: "a" }))).toBe(login);
  expect(await failure(chatStream({ message: "a" }))).toBe(login);
  expect(await planChat({ message: "a" })).toEqual({ content: "好", model: "m-2", credits: 1 });
  // The keys now belong to anna while the account is bob's, which is enough for `planChat` to
  // refuse.
  core.config.writeConfig({ accountKeyOwner: "anna", apiKeys: ["k1"] });
  expect(await failure(planChat({ message: "a" }))).toMatchObject({ code: "ACCOUNT_QUOTA_REQUIRED" });
  // The one request is that of the first `planChat`; the refused calls ended before they reached
  // the gateway.
  expect(chats()).toHaveLength(1);
  expect(await failure(planChat({ message: " " }))).toMatchObject({ code: "BAD_REQUEST" });
});
