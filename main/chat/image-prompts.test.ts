/*
 * Tests the text rules on their own and then the two prompt services through startChat, which
 * answers model calls from a scripted list. In the live photo table each reply object answers one
 * call in order, so the number of replies is also the number of calls expected. Costs are checked
 * along the way, because a retry has to be paid for too.
 */
import { expect, test } from "vitest";
import { startChat, whole } from "./chat.fixture";
import { livePromptIssue, reversePromptIssue } from "./image-prompts";
import { addCredits } from "./two-tries";

const live = "镜头缓慢推近，她的发丝被风轻轻吹动，窗帘跟着起伏，其余保持不变。";
/**
 * Pads the text to exactly the given length. The text must not be longer than that, since repeat
 * throws on a negative count.
 */
const long = (length: number, text = live) => text + "静".repeat(length - text.length);

// 19 and 161 characters lie one step outside the allowed 20 to 160. The cases with 镜头一 show that
// it counts as a shot number only before a space or punctuation; in the last of them it is 镜头二
// that gives the text away.
test.each([
  [long(19, "推近"), "too-short"],
  [` ${live}\n`, ""],
  [long(161), "too-long"],
  [live.replace("推近", "停住"), "no-camera"],
  [`${live}从首帧开始`, "jargon"],
  [`镜头一：${live}`, "jargon"],
  ["镜头一直缓缓推近人物面部，发丝随微风轻轻飘动，其余保持不变。", ""],
  ["镜头一边推近一边轻轻横移，发丝随微风飘动，其余保持不变。", ""],
  ["镜头一寸寸推近人物面部，发丝随微风轻轻飘动，其余保持不变。", ""],
  ["镜头一慢慢推近人物面部，镜头二拉远，其余保持不变。", "jargon"],
  [live.replace("，", "，\n"), "multiline"],
])("%j as a live photo's sentence: %s", (text, issue) => {
  expect(livePromptIssue(text)).toBe(issue);
});

const reverse = long(40, "一只橘猫蜷在窗台上");
// Here 29 and 901 lie just outside the limits. A number opens a list only when whitespace follows
// its dot, which is why "2.5 米外" passes.
test.each([
  [reverse.slice(0, 29), "too-short"],
  [long(900), ""],
  [long(901), "too-long"],
  [`${reverse}\n2. 光线`, "list"],
  [`${reverse}\n2.5 米外`, ""],
  [`${reverse}，作为一个AI`, "meta"],
])("%j as a picture's prompt: %s", (text, issue) => {
  expect(reversePromptIssue(text)).toBe(issue);
});

test("credits add up to cents, and nothing is no credits", () => {
  expect([addCredits(0.1, 0.25), addCredits(null, null), addCredits(0, 0)]).toEqual([0.35, null, null]);
});

const image = "data:image/jpeg;base64,/9j/AA==";
/**
 * Each such reply costs 0.1, so credits of 0.2 mean that two calls were added up.
 */
const said = (content: string, finish = "stop") => ({
  body: { choices: [{ message: { content }, finish_reason: finish }], mirabo: { cost_credits: 0.1 } },
});
const broken = { status: 500, body: "" };
const page = "AI provider temporarily unavailable\nUpstreamResponseCode: 503\nRequest ID: r1";
const better = `${live}光影轻轻晃动。`;
const rejected = (message: string) => ({ code: "LIVE_PROMPT_REJECTED", message });

test.each<[string, object[], object]>([
  ["a good sentence", [said(`\`\`\`\n“${live}”\n\`\`\``)], { prompt: live, credits: 0.1 }],
  ["one that was too short at first", [said("推近"), said(better)], { prompt: better, credits: 0.2 }],
  [
    "a cut-off one that is good all the same",
    [said(live, "content_filter"), said("推近")],
    { prompt: live, credits: 0.2 },
  ],
  [
    "the same when the second call fails",
    [said(live, "content_filter"), broken],
    { prompt: live, credits: 0.1 },
  ],
  ["two bad ones", [said("推近"), said("推近", "content_filter")], rejected("模型这次没写出合格的一句话")],
  ["a refusal", [said("", "content_filter"), said("")], rejected("这次改写被模型的内容策略拦下了")],
  ["a failure after a bad one", [said("推近"), broken], { status: 500 }],
  ["an upstream's error page", [said(page)], { code: "UPSTREAM_SOFT_ERROR" }],
])("live photo: %s", async (_, replies, expected) => {
  // A copy, because shift empties it while the length of replies is still needed below.
  const rest = [...replies];
  const { optimizeLivePrompt, chats } = await startChat(() => rest.shift());
  const result = await optimizeLivePrompt({ image, prompt: " 微笑 " }).catch((error) => error);
  // Spreading an Error leaves out its message, which is not enumerable, so it is put back by hand.
  expect({ ...result, message: result.message }).toMatchObject(expected);
  expect(chats()).toHaveLength(replies.length);
  const { messages } = chats().at(-1)!.body;
  // The last request holds the system text, the question and, on a second call, the stricter
  // reminder: two messages after one reply, three after two.
  expect(messages).toHaveLength(1 + replies.length);
  expect(messages[1].content).toEqual([
    { type: "text", text: "用户想要的效果：微笑\n按规则写那一句话。" },
    { type: "image_url", image_url: { url: image } },
  ]);
});

test("only models that can do it look for a picture's prompt", async () => {
  const { reverseImagePrompt, chats } = await startChat(() => whole({ content: reverse }));
  for (const model of ["claude-opus-5-5", "grok-4.7-build-fast"]) await reverseImagePrompt({ image, model });
  // A model outside the allowed list is replaced by the default without an error; a listed one is
  // used as asked.
  expect(chats().map(({ body }) => body.model)).toEqual(["gemini-4-hydrogen", "grok-4.7-build-fast"]);
  await expect(reverseImagePrompt({ image: " " })).rejects.toMatchObject({ code: "BAD_REQUEST" });
  await expect(reverseImagePrompt({ image: "kelvo-media://media/gone.png" })).rejects.toMatchObject({
    code: "BAD_IMAGE",
    message: "读不到这张图",
  });
});
