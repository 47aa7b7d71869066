/*
 * Runs the optimiser against a scripted gateway and a fake account, and checks what is charged,
 * refunded, sent and announced. startOptimizer builds both and hands back the account's entries,
 * the events as strings and the calls that were made. Many tests script the gateway with an array
 * that loses one reply per call, so the order of replies is the order of calls. The tests cover
 * the normal run, corrections, fallbacks, refunds and the wording of the instruction.
 */
import { dirname } from "node:path";
import { expect, test } from "vitest";
import type { OptimizeRequest } from "../../common/chat";
import { MiraboAuthError } from "../account/errors";
import type { Answer, Received } from "../gateway/gateway.fixture";
import { failure } from "../gateway/generation.fixture";
import { delta, startChat, streaming, whole } from "./chat.fixture";

const PICTURE = "data:image/jpeg;base64,/9j/AA==";
/**
 * A question in place of a prompt, which the optimiser has to recognise as a meta reply.
 */
const META = "没有收到图片，可以再发一次吗？";

interface Site {
  /**
   * With 0 units the account gives no charge id, and there is nothing to refund.
   */
  units?: number;
  /** The site does not confirm the refund. */
  pending?: boolean;
  /**
   * Two rigs given the same folder share what the first one left on disk, which the test of a kill
   * relies on.
   */
  userData?: string;
}

/** The optimiser with an account that writes down what it pays and gets back. */
async function startOptimizer(answer: Answer, { units = 1, pending = false, ...more }: Site = {}) {
  // Tests compare the whole array, so the order of charges and refunds is checked as well as their
  // number.
  const books: string[] = [];
  const rig = await startChat(answer, {
    settings: { optimizeEfforts: { "gemini-4-hydrogen": "high" }, debugStream: false, debugReasoning: false },
    account: {
      async chargePromptQuota(id, reason, key) {
        // The id is random, so its length is written down instead: 36 characters for a UUID.
        books.push(`charge ${reason} ${key} ${id.length}`);
        const chargeId = units > 0 ? "c1" : undefined;
        return { source: "quota", paid: true, bucket: "tokens", units, chargeId };
      },
      async refundPromptQuota(chargeId, key) {
        books.push(`refund ${chargeId} ${key}`);
        // Thrown after the entry is written, so an unconfirmed refund still shows up as attempted.
        if (pending) throw new MiraboAuthError("未确认", { code: "QUOTA_RECEIPT" });
        return { source: "quota", chargeId, refundedUnits: units };
      },
    },
    ...more,
  });
  const events: string[] = [];
  const optimize = (request: Partial<OptimizeRequest> = {}) =>
    rig.optimizePrompt(
      { prompt: "雨夜的小店", ...request },
      {
        emit({ type, ...event }) {
          // The type comes first, then the values in the order of their keys: "start
          // gemini-4-hydrogen 0 3 false" holds model, index, total and vision.
          events.push([type, ...Object.values(event)].join(" "));
          // Thrown on every event, so each test that goes through optimize also shows that a
          // failing listener does not stop the rewrite.
          throw new Error("a page that fails");
        },
      },
    );
  return { ...rig, optimize, books, events };
}

const layout = (...names: string[]) => names.map((name) => `${name}: 雨夜`).join("\n");
/**
 * The three fields that a video prompt has when no reference is cited.
 */
const TEXT_ONLY = layout("integrated_multimodal_description", "overall_soundscape", "non_diegetic_music");

const CHARGE = "charge 提示词优化（图片） k1 36";
/**
 * The second message is the user's. Its content is a plain string, or a list with the instruction
 * first when pictures go along.
 */
const textOf = ({ body }: Received) => {
  const { content } = body.messages[1];
  return typeof content === "string" ? content : content[0].text;
};

test("one fee, one streamed rewrite, and all news in order", async () => {
  // The last chunk has no choices and carries the cost alone, so credits must be read even from a
  // chunk without text.
  const { optimize, books, events, chats } = await startOptimizer(
    streaming(
      delta({ thinking: "先看光线" }),
      delta({ content: "提示词：雨夜里" }),
      delta({ content: "亮着灯的小店" }),
      { choices: [], mirabo: { cost_credits: 0.2 } },
    ),
  );
  expect(await optimize()).toEqual({
    prompt: "雨夜里亮着灯的小店",
    kind: "image",
    model: "gemini-4-hydrogen",
    requestedModel: "gemini-4-hydrogen",
    modelFallback: false,
    degraded: [],
    adultContentDetected: false,
    quotaCharge: { bucket: "tokens", units: 1, chargeId: "c1" },
    upstreamCredits: 0.2,
  });
  expect(books).toEqual([CHARGE]);
  // Deltas are passed on raw, with the leading "提示词：" that the finished prompt no longer has.
  expect(events).toEqual([
    "start gemini-4-hydrogen 0 3 false",
    "reasoning gemini-4-hydrogen 先看光线",
    "delta gemini-4-hydrogen 提示词：雨夜里",
    "delta gemini-4-hydrogen 亮着灯的小店",
  ]);
  const [call] = chats();
  expect(call.headers["x-kelvo-optimize-charge"]).toBe("c1");
  expect(call.body).toMatchObject({ stream: true, max_tokens: 6000, reasoning_effort: "high" });
  // Without references, realism or a video, the instruction is just the description and the
  // closing paragraph.
  expect(textOf(call)).toMatch(/^用户描述：\n雨夜的小店\n\n[^\n]*没有参考素材[^\n]*$/);
});

test("a question in place of a prompt is answered once, and both calls are counted", async () => {
  const answers = [META, "雨夜里亮着灯的小店"];
  const { optimize, events, chats } = await startOptimizer(() =>
    whole({ content: answers.shift() }, { mirabo: { cost_credits: 0.1 } }),
  );
  // The correction goes to the same model, so this is no fallback, and the two calls at 0.1 add up
  // to 0.2.
  expect(await optimize()).toMatchObject({ modelFallback: false, upstreamCredits: 0.2 });
  expect(events.at(-1)).toBe("reset gemini-4-hydrogen");
  // The first call has a system and a user message. The second adds one user message, because a
  // meta reply is not sent back to the model.
  expect(chats().map(({ body }) => body.messages.length)).toEqual([2, 3]);
});

test("models that cannot see read what another saw, which is asked once; the others see for themselves", async () => {
  // The small vision model describes the picture, models whose name starts with grok deliver, and
  // the rest answer 429, which leads to the next model.
  const { optimize, events, chats } = await startOptimizer(({ body }) => {
    if (body.model === "qwen3.8-omni-flash") return whole({ content: `红色\n雨伞${"伞".repeat(500)}` });
    return body.model.startsWith("grok") ? whole({ content: "打着 @图1 的伞" }) : { status: 429, body: "" };
  });
  // An image task takes no audio and no reference without a label, so 图1 alone is left of the
  // three.
  const references = [
    { label: "图1", kind: "image", src: PICTURE },
    { label: "音1", kind: "audio", src: "x" },
    { label: "", kind: "image", src: PICTURE },
  ] as OptimizeRequest["references"];
  // Both requested models are text-only and come before the usual ones, so the chain starts with
  // two models that need notes.
  const chain = ["deepseek-v4.1-flash-uncensored", "deepseek-v4.1-flash-1017"];
  const message = "请求过于频繁或并发出片任务已满";
  expect(await optimize({ chain, references })).toMatchObject({
    model: "grok-4.7-build-fast",
    requestedModel: chain[0],
    modelFallback: true,
    degraded: [...chain, "gemini-4-hydrogen"].map((model) => ({ model, message, status: 429 })),
  });
  expect(events.filter((event) => event.startsWith("start"))).toEqual([
    `start ${chain[0]} 0 4 false`,
    `start ${chain[1]} 1 4 false`,
    "start gemini-4-hydrogen 2 4 true",
    "start grok-4.7-build-fast 3 4 true",
  ]);
  expect(events).toContain(`fallback ${chain[1]} gemini-4-hydrogen ${message}`);

  // The five calls are one look at the picture, two text-only models, gemini and grok. A second
  // look would make six.
  const [looked, first, second, third] = chats();
  expect(chats()).toHaveLength(5);
  expect(looked.body.max_tokens).toBe(600);
  // "红色 雨伞" has 5 characters with the space that replaces the line break, so 415 more fill the
  // limit of 420.
  const note = `\n- @图1：红色 雨伞${"伞".repeat(415)}\n`;
  expect([first, second].map((call) => textOf(call).includes(note))).toEqual([true, true]);
  expect(textOf(third)).toMatch(/^\[参考素材已经附在这条消息里.*\]\n- @图1 = 参考图\n\n/);
  expect(textOf(third)).toMatch(/素材编号：@图1，/);
  // The text part before the picture is what ties it to its label.
  expect(third.body.messages[1].content.slice(1)).toEqual([
    { type: "text", text: "@图1（原图）：" },
    { type: "image_url", image_url: { url: PICTURE } },
  ]);
});

test("a model is told which pictures it does not see, and is not to describe them", async () => {
  const { optimize, chats } = await startOptimizer(() => whole({ content: "一张照片" }));
  // No file stands behind this address, so the picture cannot be read.
  const gone = "kelvo-media://media/gone.png";
  const references = [PICTURE, gone, PICTURE, PICTURE, PICTURE].map((src, at) => ({
    label: `图${at + 1}`,
    kind: "image" as const,
    src,
  }));
  await optimize({ references });
  // 图3 to 图5 are all readable and within the limit of four, so the header has nothing to report.
  await optimize({ references: references.slice(2) });
  // The manifest comes first in the instruction, and its header ends at the first closing bracket.
  const [some, all] = chats().map((call) => textOf(call).split("]")[0]);
  // 图2 is unreadable, and 图5 is the fifth reference where four are allowed; an unreadable one does
  // not make room for another.
  expect(some).toMatch(/其中 @图2、@图5 没有附在这里/);
  expect(all).not.toContain("没有附在这里");
});

const refuse = (status: number) => () => ({ status, body: "" });
// The columns are the case, the gateway's answer, the account, the expected error, the account's
// entries and the number of calls. A 500 goes through all three models, while a 401 ends after
// one, as another model would use the same key. A meta reply takes six calls: three models, each
// asked twice.
test.each<[string, Answer, Site, object, string[], number]>([
  ["every model fails", refuse(500), {}, { status: 500 }, [CHARGE, "refund c1 k1"], 3],
  ["the key is refused", refuse(401), {}, { status: 401 }, [CHARGE, "refund c1 k1"], 1],
  ["it cost nothing", refuse(401), { units: 0 }, { status: 401 }, [CHARGE], 1],
  [
    "nobody writes a prompt",
    () => whole({ content: META }),
    {},
    {
      code: "META_REPLY",
      message: "优化模型这次没按提示词格式改写",
    },
    [CHARGE, "refund c1 k1"],
    6,
  ],
  [
    "the refund is not confirmed",
    refuse(401),
    { pending: true },
    { code: "QUOTA_REFUND_PENDING", message: "API Key 无效或已吊销。额度退款待核对，单号 c1" },
    [CHARGE, "refund c1 k1"],
    1,
  ],
])("the fee comes back when %s", async (_, answer, site, expected, entries, calls) => {
  const { optimize, books, chats } = await startOptimizer(answer, site);
  const error = await failure(optimize());
  // The message of an Error is not enumerable, so a spread alone would lose it.
  expect({ ...error, message: error.message }).toMatchObject(expected);
  expect([books, chats().length]).toEqual([entries, calls]);
});

// Tests the edge of the length limit: 7500 characters pass and 7501 do not.
test("a segment's prompt comes whole, or is not paid for", async () => {
  const segment = { kind: "video", workflow: "video-replica", videoModelId: "video-fast" } as const;
  const text = (length: number) => TEXT_ONLY.padEnd(length, "长");
  // The first model is one character over, the second is cut off by its token limit, and the third
  // fits exactly. None of these is a layout fault, so each model is asked once.
  const replies = [
    whole({ content: text(7501) }),
    { body: { choices: [{ message: { content: text(3000) }, finish_reason: "length" }] } },
    whole({ content: text(7500) }),
  ];
  // When the scripted replies are used up, every later answer is one character too long.
  const { optimize, books, chats } = await startOptimizer(
    () => replies.shift() ?? whole({ content: text(7501) }),
  );
  const { prompt, degraded } = await optimize(segment);
  expect(prompt).toHaveLength(7500);
  expect(degraded.map(({ message }) => message)).toEqual([
    "优化后的提示词有 7501 字，超过视频模型的上限 7500 字",
    "模型没有写完提示词",
  ]);
  expect(textOf(chats()[0])).toContain("全文不超过 7500 个字符");

  expect(await failure(optimize(segment))).toMatchObject({ code: "PROMPT_TOO_LONG" });
  // The second run adds an equal charge and then its refund; the first run's fee stays paid.
  expect(books.slice(1)).toEqual([books[0], "refund c1 k1"]);
  // An image has no limit of its own, so the same 7501 characters are cut to 6900 instead of
  // refused.
  expect((await optimize().catch(() => undefined))?.prompt).toHaveLength(6900);
});

/**
 * The order matters here: it is the one a prompt with references must keep.
 */
const FIELDS = [
  "subject_definitions",
  "summary",
  "retention_analysis",
  "detailed_description",
  "overall_soundscape",
  "non_diegetic_music",
];
const WHOLE = layout(...FIELDS);
/**
 * A text that has to be rearranged comes out with blank lines between its fields, whereas one
 * already in order keeps its single breaks.
 */
const SORTED = WHOLE.replaceAll("\n", "\n\n");
const INCOMPLETE = layout(...FIELDS.filter((name) => name !== "retention_analysis"));
const LACKS = "提示词缺少本段 H3 所需的完整字段，或字段顺序有误。";
/**
 * The workflow turns on the layout check, and the reference makes it ask for six fields instead of
 * three.
 */
const replica: Partial<OptimizeRequest> = {
  kind: "video",
  workflow: "video-replica",
  references: [{ label: "图1", kind: "image", src: PICTURE }],
};

// The columns are the case, the replies in order, the expected prompt and the messages of the
// models given up. One bad reply is corrected by the same model and leaves no message; two in a
// row move on to the next model and leave one.
test.each<[string, string[], string, string[]]>([
  ["whole", [WHOLE], WHOLE, []],
  ["in another order", [layout(...FIELDS.toReversed())], SORTED, []],
  ["in another dress", [`## ${WHOLE.replace(/^(\w+):/gm, "**$1**:")}`], SORTED, []],
  ["as JSON", [JSON.stringify(Object.fromEntries(FIELDS.map((name) => [name, "雨夜"])))], SORTED, []],
  ["without a field, then whole", [INCOMPLETE, WHOLE], WHOLE, []],
  ["without a field twice, then whole by the next model", [INCOMPLETE, INCOMPLETE, WHOLE], WHOLE, [LACKS]],
  [
    "with somebody else's picture",
    [`${WHOLE}@图9`, `${WHOLE}@图9`, WHOLE],
    WHOLE,
    ["提示词引用了未选择的素材 @图9。"],
  ],
])("a segment's prompt is written %s", async (_, replies, prompt, degraded) => {
  const { optimize, books } = await startOptimizer(() => whole({ content: replies.shift() }));
  const result = await optimize(replica);
  // The replies are compared too: an empty array shows that each scripted one was asked for.
  expect([result.prompt, result.degraded.map(({ message }) => message), replies]).toEqual([
    prompt,
    degraded,
    [],
  ]);
  expect(books).toHaveLength(1);
});

// The first request is an ordinary video without a layout check, the second a segment with one,
// and both must give the same text.
test.each([{}, { workflow: "video-replica" }] as Partial<OptimizeRequest>[])(
  "a video's fields that come as JSON keep their names: %j",
  async (request) => {
    const fields = {
      integrated_multimodal_description: "雨夜",
      overall_soundscape: "雨声。",
      non_diegetic_music: "N/A",
    };
    // The fields lie one level down, under a prompt key, and have to be unpacked from there.
    const { optimize, chats } = await startOptimizer(() =>
      whole({ content: JSON.stringify({ prompt: fields }) }),
    );
    const { prompt } = await optimize({ kind: "video", ...request });
    expect(prompt).toBe(
      Object.entries(fields)
        .map((field) => field.join(": "))
        .join("\n\n"),
    );
    // One call means that the converted text needed no correction.
    expect(chats()).toHaveLength(1);
  },
);

test("a prompt that no model gets whole costs nothing, nor does what was looked at for it", async () => {
  // Every call gets this answer, the look at the picture included, which takes it as an ordinary
  // note.
  const { optimize, books, chats } = await startOptimizer(() => whole({ content: INCOMPLETE }));
  // A text-only model in front makes the optimiser take notes before the first rewrite.
  const chain = ["deepseek-v4.1-flash-1017"];
  const error = await failure(optimize({ ...replica, chain }));
  expect([error.message, error.hint]).toEqual([LACKS, "优化费已退回，原稿已保留，可重新优化"]);
  expect(books.slice(1)).toEqual(["refund c1 k1"]);
  // All calls carry the same charge id, so the look at the picture falls under the one fee.
  expect(new Set(chats().map(({ headers }) => headers["x-kelvo-optimize-charge"]))).toEqual(new Set(["c1"]));
  expect(chats()[0].body.model).toBe("qwen3.8-omni-flash");
  // Call 0 is the look, call 1 the first try and call 2 its correction, whose last message names
  // what was wrong.
  expect(chats()[2].body.messages.at(-1).content).toContain(LACKS);
});

test("a quit gives back the fee of what is not written yet, and of nothing else", async () => {
  let asked = () => {};
  const waiting = new Promise<void>((resolve) => (asked = resolve));
  // The second reply signals that the model was asked and gives no answer, which leaves that run
  // unfinished.
  const replies = [() => whole({ content: "雨夜" }), () => void asked()];
  const { optimize, books, refundUnfinished } = await startOptimizer(() => replies.shift()?.() ?? undefined);
  await optimize();
  await refundUnfinished();
  // The first run has delivered, so its fee is settled and a quit returns nothing.
  expect(books).toEqual([CHARGE]);
  optimize().catch(() => undefined);
  // Once the gateway is asked, the fee has been charged and noted. Without this wait the refund
  // could come before the charge.
  await waiting;
  await refundUnfinished();
  expect(books).toEqual([CHARGE, CHARGE, "refund c1 k1"]);
});

test("a kill gives back the fee of what was not written yet at the next start, once", async () => {
  let asked = () => {};
  const waiting = new Promise<void>((resolve) => (asked = resolve));
  const { optimize, core } = await startOptimizer(() => void asked());
  optimize().catch(() => undefined);
  await waiting;
  // The media folder lies directly in the user data folder, so its parent is what the next start
  // needs.
  const userData = dirname(core.media.mediaDir());
  // The first restart gives the fee back; the second finds nothing left, so no fee is returned
  // twice.
  for (const expected of [["refund c1 k1"], []]) {
    const { books, refundLeft } = await startOptimizer(refuse(500), { userData });
    await refundLeft();
    expect(books).toEqual(expected);
  }
});

// Both are refused before the quota check and the charge. Asking for a certain model does not
// change the second result, since the refusal depends on the prompt.
test.each<[string, Partial<OptimizeRequest>]>([
  ["BAD_REQUEST", { prompt: "  " }],
  ["CONTENT_REFUSED", { prompt: "裸体的小女孩", chain: ["grok-4.7-build-fast"] }],
])("nothing is charged or sent for what is refused as %s", async (code, request) => {
  const { optimize, books, chats } = await startOptimizer(refuse(500));
  expect(await failure(optimize(request))).toMatchObject({ code });
  expect([books, chats()]).toEqual([[], []]);
});

// Each row pairs a request with patterns for its instruction. Patterns with a negative lookahead
// check that something is absent: the s flag lets them search across line breaks. Spoken language
// is ignored outside a segment, and realism is ignored for a video.
test.each<[Partial<OptimizeRequest>, RegExp[]]>([
  [{ seconds: "abc" }, [/Target duration: 4 seconds\. Aspect ratio: 16:9\.\n\nUser idea:\n雨夜/]],
  [{ seconds: 7.5, ratio: " 1:1 " }, [/Target duration: 7\.5 seconds\. Aspect ratio: 1:1\./]],
  [{ seconds: 45, spokenLanguage: "en" }, [/: 30 seconds/, /^(?!.*口播语言)/s]],
  [
    { workflow: "video-replica", spokenLanguage: "pt_BR", voiceDescription: " 低沉 " },
    [/本段口播语言：Brazilian Portuguese。/, /同组音色描述：低沉。/],
  ],
  [
    { references: [{ label: "音1", kind: "audio", src: "x" }] },
    [/^\[本次请求.*\n- @音1 = 参考音频\n/, /：@音1，/],
  ],
  [{ realism: { name: "雨夜", items: ["噪点"] } }, [/^(?!.*写实场景锚点)/s]],
])("a video is told %j", async (request, patterns) => {
  const { optimize, chats } = await startOptimizer(() => whole({ content: TEXT_ONLY }));
  expect(await optimize({ kind: "video", ...request })).toMatchObject({ prompt: TEXT_ONLY, kind: "video" });
  for (const pattern of patterns) expect(textOf(chats()[0])).toMatch(pattern);
  // A video gets twice the tokens of an image.
  expect(chats()[0].body.max_tokens).toBe(12_000);
});

test("a photograph gets the anchors of its scene", async () => {
  const { optimize, chats } = await startOptimizer(() => whole({ content: "雨夜" }));
  // The blank item is skipped and does not use up one of the four places, so 水渍 still gets in and
  // 第五个 does not.
  await optimize({ realism: { name: "夜街", items: ["噪点", " ", "拖影", "碎发", "水渍", "第五个"] } });
  expect(textOf(chats()[0])).toMatch(
    /^\[写实场景锚点\]\n.*\n1\. 噪点\n2\. 拖影\n3\. 碎发\n4\. 水渍\n推断场景：夜街。\n/,
  );
});
