/*
 * Checks the viral modules from loose input to finished template or prompt, along with the prompt
 * compiler they rely on. The chat is replaced by functions with canned answers, which also count
 * the calls and show what was sent. The store works on real files in fresh temporary folders, and
 * one case reads the library that comes with the program. Many expected values follow from
 * rounding and timing rules, so a change to those rules shows up here as different numbers.
 */
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { describe, expect, it, vi } from "vitest";
import { compileH3Prompt } from "../../common/planning/workshop/product-prompt";
import { promptFormatIssue } from "../../common/prompts/prompt-format";
import type { AdaptRequest } from "../../common/records/viral";
import { HOOK_LABELS, VIDEO_TYPE_LABELS } from "../../common/records/viral-names";
import { adaptPromptWithAi } from "./adapt";
import { buildTemplateFromDeconstruct } from "./build";
import { enrichTemplateWithAi } from "./enrich";
import { createCustomStore, loadBuiltinLibrary } from "./store";
import { normalizeShots } from "./template";

/**
 * Gives the same answer at each call, so a repeated request fails the same way; the mock records
 * the request it was given.
 */
const answering = (content: string) => vi.fn(async (_: any) => ({ content, model: "m" }));

it("lays shots one after another, and drops those that show and say nothing", () => {
  // The cursor runs 0 to 3 for "a", skips the 7, and moves on to 5 for the shot that has only a
  // duration. "b" then takes 5 to 8, since null is no start, and "c" has an end before its start
  // and gets 3 s from 10.
  const shots = [
    { visual: "a" },
    7,
    { durationSec: 2 },
    { visual: "b", startSec: null },
    { spoken: "c", startSec: 10, endSec: 9 },
  ];
  expect(
    normalizeShots(shots).map(({ index, startSec, endSec }) => [index, startSec, endSec].join()),
  ).toEqual(["1,0,3", "4,5,8", "5,10,13"]);
});

it("comes with templates of every form, which the filters can name", () => {
  const { items } = loadBuiltinLibrary(join(import.meta.dirname, "../../assets/viral-prompts/library.json"));
  // Comparing sets works both ways: no template may have an unknown form, and no form may be
  // without a template.
  expect(new Set(items.map(({ videoType }) => videoType))).toEqual(new Set(VIDEO_TYPE_LABELS.keys()));
  // Collecting the offenders and expecting none prints the faulty templates on failure. Each needs
  // a known hook and a last shot that ends exactly at its duration.
  expect(
    items.filter(
      ({ hook, shots, durationSec }) => !HOOK_LABELS.has(hook) || shots.at(-1)?.endSec !== durationSec,
    ),
  ).toEqual([]);
});

describe("the private store", () => {
  // The folder exists but the file does not, so the first save also covers the case of a store
  // with nothing in it.
  const fresh = () => join(mkdtempSync(join(tmpdir(), "kelvo-viral-")), "custom.json");

  it("puts what is saved again first, and remembers when it was made", () => {
    const store = createCustomStore(fresh());
    store.save({ id: "a", createdAt: 5 });
    store.save({ id: "b" });
    // The second save of "a" brings a later creation time, yet the stored 5 must win. Its title
    // also shows that a line break inside becomes a single space.
    store.save({ id: "a", createdAt: 9, title: " 新\n名 " });
    expect(store.load()).toMatchObject([
      { id: "a", createdAt: 5, title: "新 名", categoryLabel: "居家用品" },
      { id: "b" },
    ]);
    // The id is trimmed before it is looked up, and removing it a second time reports false
    // without throwing.
    expect([store.remove(" b "), store.remove("b")].map(({ deleted }) => deleted)).toEqual([true, false]);
    expect(() => store.remove(" ")).toThrow("缺少模板 ID");
  });

  // One content is cut off and the other is valid JSON but no list; both must survive unchanged
  // under the other name, since the save writes a new file.
  it.each(['[{"id":"torn', '{"id":"a"}'])("keeps %s aside before it writes", (content) => {
    const file = fresh();
    writeFileSync(file, content);
    createCustomStore(file).save({ id: "new" });
    expect(readFileSync(file.replace(".json", ".damaged.json"), "utf8")).toBe(content);
  });

  it("saves nothing while it cannot read", () => {
    const file = fresh();
    // A folder in the file's place makes reading fail with something other than ENOENT. The
    // pattern asks for "read" in the message, which shows that the save stopped before it tried to
    // write.
    mkdirSync(file);
    expect(() => createCustomStore(file).save({})).toThrow(/EISDIR.*read/);
  });
});

describe("a template out of a film", () => {
  // In turn: no cuts, so even beats; cuts too close to the ends, which count as none; a film too
  // short for beats; and cuts out of order with one that is no number.
  it.each([
    [15, [], "0 3.8 7.5 11.3"],
    [30, [0.1, 29.9], "0 4.5 9 13.5 18 22.5 27"],
    [6, [], "0"],
    [9, [7, "x", 2], "0 2 7"],
  ])("of %d s with the cuts %j has shots from %s", (duration, cuts, starts) => {
    const { shots } = buildTemplateFromDeconstruct({ splitResult: { cuts }, transcriptResult: { duration } });
    expect(shots.map(({ startSec }) => startSec).join(" ")).toBe(starts);
  });

  // 20 s without cuts gives a step of 4 and cuts at 4, 8, 12 and 16, hence five beats. All must
  // use the first visual and frame, though the lists hold just one entry.
  it("of one take shows in all its beats what was seen in it", () => {
    const cast = { analysis: { shotVisuals: ["她举着杯子说话"] } };
    const splitResult = { durationSec: 20, cuts: [], cast, frames: [{ mediaUrl: "one.jpg" }] };
    const { shots } = buildTemplateFromDeconstruct({ splitResult });
    expect(shots.map(({ visual, frameMediaUrl }) => `${visual} ${frameMediaUrl}`)).toEqual(
      Array(5).fill("她举着杯子说话 one.jpg"),
    );
  });

  it("takes lines and measured shots by their time, and the cast by number", () => {
    const measured = (index: number, start: number, end: number, labelZh: string) => ({
      index,
      start,
      end,
      labelZh,
      camera: { primitiveZh: "右摇" },
    });
    // The cut at 4 makes two shots. "Hi" has its middle at 3.97 and "bye" lies 0.4 s past the end,
    // so both go to the second, and the first falls back on the cast's dialogue. The engine's
    // three shots are matched by overlap: its second and third, not its first and second. Roles
    // and scenes are listed for shot 1 alone, so shot 2 gets the plain sentence.
    const template = buildTemplateFromDeconstruct({
      title: "中文标题",
      splitResult: {
        durationSec: 8,
        cuts: [4],
        cast: {
          roles: [{ name: "甲", frames: [1] }],
          scenes: [{ name: "店", frames: [1] }],
          analysis: { shotDialogues: ["甲：嗨"] },
        },
      },
      transcriptResult: {
        text: "Hi",
        segments: [
          { start: 3.9, end: 4.04, text: "Hi" },
          { start: 8.4, text: "bye" },
        ],
      },
      reverseResult: {
        shots: [measured(1, 0, 0.5, "闪"), measured(2, 0.5, 4, "实拍"), measured(3, 4, 8, "动画")],
      },
    });
    expect(template).toMatchObject({
      market: "us",
      lang: "en",
      videoType: "real-review",
      painPoint: "甲：嗨",
    });
    expect(template.shots).toMatchObject([
      {
        spoken: "甲：嗨",
        productionType: "实拍",
        camera: "右摇",
        visual: "场景：店；人物：甲，展示主体动作与产品细节",
      },
      { spoken: "Hi bye", productionType: "动画", sceneType: "结尾转化", visual: "第 2 镜画面展示" },
    ]);
  });

  // The first answer is wrapped in prose and a code fence and has no pain point, so the hook
  // stands in; its blank style leaves the old one. The second has a category in the wrong case,
  // the third no JSON at all.
  it.each([
    [
      '好```json\n{"category":"kitchenware","hook":"comparison","style":""}```',
      {
        categoryLabel: "厨房用品",
        hooks: ["comparison"],
        painPoint: "comparison",
        style: "高转化短视频带货节奏",
      },
    ],
    ['{"category":"Kitchenware"}', { category: "home-supplies" }],
    ["不知道", { hook: "pain-point" }],
  ])("is named by the answer %j", async (answer, fields) => {
    // An empty request is enough to build from, so the values expected above that the answer did
    // not supply are defaults.
    const built = buildTemplateFromDeconstruct({});
    expect(await enrichTemplateWithAi(built, answering(answer), () => {})).toMatchObject({
      id: built.id,
      ...fields,
    });
  });
});

describe("an adaptation", () => {
  // The base request names the product and has one picture, so each case states only what it
  // changes.
  const request = (more: Partial<AdaptRequest>) =>
    ({ productName: "杯", productImages: ["a"], durationSec: 12, ...more }) as AdaptRequest;
  const readImage = async (address: string) =>
    address === "gone" ? null : `data:image/png;base64,${address}`;
  // The shots add up to 8 s but the request asks for 12. Fitted by a factor of 1.5 they last 4.5
  // and 7.5 s, which is why the second is expected at 00:04.500.
  const SHOTS = '{"shots":[{"visual":"拿起","durationSec":3},{"visual":"放下","durationSec":5}]}';

  // An unknown id falls back to the first allowed model, which is sent the picture; the listed
  // text model is kept and sent none.
  it.each([
    ["other", "gpt-6.2-sol", 1],
    ["deepseek-v4.1-flash-1017", "deepseek-v4.1-flash-1017", 0],
  ])("with the model %s asks %s, with %d pictures", async (modelId, model, pictures) => {
    const chat = answering(SHOTS);
    const { h3VideoPrompt } = await adaptPromptWithAi(request({ modelId }), { chat, readImage });
    expect([chat.mock.calls[0][0].model, chat.mock.calls[0][0].attachments.length]).toEqual([
      model,
      pictures,
    ]);
    expect(h3VideoPrompt).toContain("[Shot 2] At 00:04.500,");
    expect(promptFormatIssue(h3VideoPrompt, [{ token: "@图1" }])).toBe("");
  });

  it("of several videos is one script, asked for once, with each part as long as its video", async () => {
    const said = (spoken: string) => ({ shots: [{ visual: "杯", spoken }], keyframePrompt: spoken });
    const chat = answering(JSON.stringify({ segments: [said("一"), said("二")] }));
    // The old spoken line and the extra direction differ per part, so the pattern below can tell
    // whether each stands with its own video and in the right order.
    const old = (spoken: string) => ({
      shots: [{ visual: "椅", spoken }] as any,
      extraDirection: `拍${spoken}`,
    });
    const adapted = await adaptPromptWithAi(
      request({ template: old("旧一"), following: [{ ...old("旧二"), durationSec: 7 }] }),
      { chat, readImage },
    );
    // One entry in the expected list also means one call. The 7 seconds and the direction of the
    // second video must follow the first video's old line.
    expect(chat.mock.calls).toMatchObject([
      [{ message: expect.stringMatching(/旧一.*\n.*7 秒）：拍旧二\n.*旧二/) }],
    ]);
    // Each part has a single shot, which is stretched to that part's own length: 12 s and 7 s.
    expect(adapted).toMatchObject({
      shots: [{ spoken: "一", endSec: 12 }],
      following: [{ shots: [{ spoken: "二", endSec: 7 }], keyframePrompt: "二" }],
    });
  });

  // In turn: single quotes, a trailing comma and a speaker record; other field names with a unit
  // in the duration; and an answer that breaks off before its last value, which needs the second
  // one.
  it.each([
    ["usual slips", [`好的：{'shots': [{'visual': '杯', 'spoken': {'speaker': '甲', 'text': '一'}},]}`]],
    ["other names", ['{"shots":[{"description":"杯","line":{"甲":"一"},"duration":"3 秒"}]}']],
    ["an answer cut off", [SHOTS.slice(0, -5), '{"shots":[{"visual":"杯","spoken":"一"}]}']],
  ])("survives %s", async (_, answers) => {
    const chat = vi.fn(async () => ({ content: answers.shift() ?? "", model: "m" }));
    const { shots } = await adaptPromptWithAi(request({}), { chat, readImage });
    // The list of answers must end up empty: that proves the cut-off answer led to another call,
    // while the other two were used at the first.
    expect([shots.map(({ spoken }) => spoken), answers]).toEqual([["一"], []]);
  });

  // An unusable answer is asked for twice, with one part or several. A picture that cannot be read
  // and a product the model cannot know are found before the chat, so they make no call.
  it.each<[Partial<AdaptRequest>, string, number]>([
    [{}, "ADAPT_UNUSABLE", 2],
    [{ following: [{ shots: [], durationSec: 7, extraDirection: "" }] }, "ADAPT_UNUSABLE", 2],
    [{ productImages: ["gone"] }, "NO_IMAGE", 0],
    [{ productName: "", modelId: "deepseek-v4.1-flash-1017" }, "NO_PRODUCT", 0],
  ])("of %j fails with %s after %d paid calls", async (more, code, calls) => {
    const chat = answering('{"title":"只有标题"}');
    await expect(adaptPromptWithAi(request(more), { chat, readImage })).rejects.toMatchObject({ code });
    expect(chat).toHaveBeenCalledTimes(calls);
  });
});

// The product picture is Subject 1, the character 2 and the film 3, so the film's number depends
// on the pictures before it. Double quotes inside a spoken line become single ones, as the line is
// itself quoted. With 20 seconds asked for, the second shot starts at 7.5 and not at 10, so the
// given length is not taken as it stands.
it("compiles a loose request: the film after the pictures, a voice for the speaker, no upright words for a wide film", () => {
  const shots = [
    { visual: "电影感的条幅旁", spoken: '说"好"' },
    { visual: "<Subject 1> 反光", spoken: "走" },
  ];
  const text = compileH3Prompt({
    shots,
    seconds: 20,
    ratio: "16:9",
    bgm: "na",
    refImages: ["a", { kind: "character", name: "甲" }],
    hasRefVideo: true,
    refAudios: ["v"],
  });
  expect(text).toContain(
    "[Shot 1] <Subject 2> 自然入画，清晰展示 <Subject 1>，动作与运镜节奏跟随 <Subject 3>。 的旁。",
  );
  expect(text).toContain("<Subject 2>沿用 <Audio 1> 音色以自然口语节奏说：“说'好'”。");
  expect(text).toMatch(/\[Shot 2\] At 00:07\.500, <Subject 1> 反光。 随人物[^背]*“走”（结尾保留/);
  expect(text).not.toContain("竖屏");
  expect(text.endsWith("non_diegetic_music:\nN/A")).toBe(true);
  // Even an empty request must compile to a prompt that passes the format check.
  expect(promptFormatIssue(compileH3Prompt({}))).toBe("");
});

// A label before a colon is a speaker only if it is known: the presenter maps to the picture's
// subject, the narrator becomes an off-screen voice, and 同事 counts because it is among the
// speakers. 价格 and 之前 are not, so they stay part of what is said. A line can change speakers
// midway, and the words for no dialogue must not be spoken.
it.each([
  ["主播：姐妹们看过来", "<Subject 1>以自然口语节奏说：“姐妹们看过来”"],
  ["旁白：三年后", "画外音以自然口语节奏念：“三年后”，画面里的人不开口"],
  ["价格：九十九", "<Subject 1>以自然口语节奏说：“价格：九十九”"],
  ["之前：暗沉！\n之后：发光！", "<Subject 1>以自然口语节奏说：“之前：暗沉！ 之后：发光！”"],
  [
    "同事：行，我也买一个。主播：这还差不多。",
    "同事以自然口语节奏说：“行，我也买一个。”；<Subject 1>以自然口语节奏说：“这还差不多。”",
  ],
  ["无台词", "人物表情与手部操作保持自然呼吸感"],
])("in a product's film %j is said by whom it belongs to", (spoken, said) => {
  // The character is the only picture, so it is Subject 1 here, unlike in the case above where a
  // product comes first.
  const refImages = [{ kind: "character" as const, name: "小美" }];
  expect(compileH3Prompt({ shots: [{ visual: "杯子", spoken }], refImages, speakers: ["同事"] })).toContain(
    said,
  );
});
