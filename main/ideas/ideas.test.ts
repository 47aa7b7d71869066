/*
 * Checks idea cards, their decks and the example clips against the real validators and gates, so
 * that an edit to one side which the other refuses shows up here. The refusal tests start from an
 * example that passes, change a little and look for an excerpt of the reason. Later tests hand
 * scripted chat functions to the writing code, to watch retries, timeouts and the choice of model
 * without asking a real one.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { asksForCards } from "../../common/film-sentences";
import { GROWTH_SKILL_TRACKS, SKILL_ROLES } from "../../common/skill-groups";
import { preflightVideoPrompt } from "../agent/generation/prompt-guard";
import { createBlessingIdeaDeck } from "./blessing/deck";
import { blessingVideoToolError } from "./blessing/gate";
import { libraryCards } from "./blessing/library";
import { EXAMPLES as BLESSINGS } from "./blessing/prompt";
import { validateCard as checkBlessing } from "./blessing/writing";
import { formatWords, readGrowthFormat } from "./growth/format";
import { EXAMPLES as GROWTHS } from "./growth/prompt";
import { trackOf } from "./growth/tracks";
import { validateCard as checkGrowth } from "./growth/writing";
import { ideaChat } from "./hosting";
import { BANNED_RE } from "./measures";
import { textFields, writeIdeas } from "./writer";

const ROLES = Object.values(SKILL_ROLES);
const NOTHING = { recent: [], props: [], places: [], accepted: [] };
/**
 * What is known is spread last, so a case can replace the role or the number of segments too; the
 * seed still follows the role argument.
 */
const blessing = (card: object, role = "观音", known = {}) =>
  checkBlessing({ ...card }, { ...NOTHING, role, segments: 1, seed: libraryCards(role)[0], ...known });
const growth = (card: object, trackKey: string) =>
  checkGrowth({ ...card }, { ...NOTHING, seed: { trackKey, subject: "别的", hook: "别的" } });
/**
 * Takes the first text block of the skill's SKILL.md, up to the next backtick. A skill without
 * such a block throws here.
 */
const examplePrompt = (id: string) =>
  readFileSync(join(import.meta.dirname, "../../skills", id, "SKILL.md"), "utf8").match(
    /```text\n([^`]*)/,
  )![1];

test("the library holds 84 different cards a role, in all styles and without a banned word", () => {
  const cards = ROLES.flatMap((role) => libraryCards(role, 3));
  // The 252 are 84 for each of three roles, counted together, so a title shared between two roles
  // fails too.
  for (const field of ["id", "title", "hook"] as const)
    expect(new Set(cards.map((card) => card[field])).size).toBe(252);
  for (const role of ROLES) expect(new Set(libraryCards(role).map(({ styleKey }) => styleKey)).size).toBe(5);
  expect(cards.filter(({ scriptGuide, ...card }) => BANNED_RE.test(JSON.stringify(card)))).toEqual([]);
});

test("a round of the library shows each card once, and a new round all of them again", () => {
  const deck = createBlessingIdeaDeck();
  // At four cards a draw, 21 draws use up the 84, and the 22nd has to come back empty.
  const draws = Array.from({ length: 22 }, () => deck.draw({ role: "佛", seconds: 30 }));
  expect(new Set(draws.flat().map(({ id }) => id)).size).toBe(84);
  expect([new Set(draws[0].map(({ styleKey }) => styleKey)).size, draws[21]]).toEqual([4, []]);
  deck.reset("佛");
  expect(deck.stats("佛").remaining).toBe(84);
});

test("the cards that a writer is shown as examples would pass", () => {
  for (const [role, card] of Object.entries(BLESSINGS))
    expect(blessing(card, role)).toMatchObject({ title: card.title });
  for (const [track, card] of Object.entries(GROWTHS))
    expect(growth(card, track)).toMatchObject({ title: card.title });
});

const CARD = BLESSINGS.观音;
test("what happens in a blessing's segments does not run together", () => {
  const segments = [CARD, BLESSINGS.佛].flatMap((card) => card.segments);
  const { development } = blessing({ ...CARD, segments }, "观音", { segments: 2 }) as { development: string };
  expect(development).toContain("先给自己盛了一勺粥 光斑从佛像膝前");
});

/**
 * Swaps the second line of the first segment in a copy, which leaves the shared example whole for
 * the other cases.
 */
const withLine = (line: string) => ({
  segments: [{ ...CARD.segments[0], lines: CARD.segments[0].lines.with(1, line) }],
});
// Each row holds an excerpt of the reason, the change to the card and the change to what is known.
// A number as hook counts as a missing field, and 辛苦了 has three characters where at least eight
// are wanted. In the last row the titles differ, so it is likeness that refuses the card.
test.each([
  ["缺少字段 hook", { hook: 7 }, {}],
  ["segments 应为 2 项", {}, { segments: 2 }],
  ["应在 8–20", withLine("辛苦了"), {}],
  ["禁用词", withLine("转发这条视频就能消灾改运"), {}],
  ["没有在正文里出现", { tags: { ...CARD.tags, prop: "雨伞" } }, {}],
  ["造像没有出镜", {}, { role: "财神" }],
  ["近期用过", {}, { props: ["保温桶"] }],
  ["与近期创意雷同", { title: "给总把热饭留给别人的护工大姐" }, { recent: [CARD] }],
])("a blessing card is refused: %s", (reason, change, known) =>
  expect(blessing({ ...CARD, ...change }, "观音", known)).toContain(reason),
);

test.each([
  ["童声", { voiceTimbre: "6 岁童声，奶声奶气的" }, "cute"],
  ["时长", { light: "前 3 秒是早上八点的东窗斜光" }, "cute"],
  ["透明", {}, "tips"],
])("a growth card is refused: %s", (reason, change, track) =>
  expect(growth({ ...GROWTHS.cute, ...change }, track)).toContain(reason),
);

/**
 * Each passage in straight or curly quotes becomes a spoken line, so quoting anything else in an
 * example prompt would add a line.
 */
function exampleClip(id: string) {
  const prompt = examplePrompt(id);
  const dialogue_lines = [...prompt.matchAll(/["“]([^"”]+)["”]/g)].map(([, line]) => line);
  return { prompt, dialogue_lines, seconds: 15, ratio: "9:16", segment_group: "祝福", segment_index: 1 };
}

test.each(Object.keys({ ...SKILL_ROLES, ...GROWTH_SKILL_TRACKS }))("the example clip of %s passes", (id) => {
  const clip = exampleClip(id);
  const refs = [{ id: "frame", title: "@图1_首帧", type: "image" }];
  expect(
    preflightVideoPrompt({ ...clip, refs, title: "短片", dialogueLines: clip.dialogue_lines }).errors,
  ).toEqual([]);
  if (id in SKILL_ROLES)
    expect(blessingVideoToolError("generate_video", clip, { role: SKILL_ROLES[id], seconds: 30 })).toBe("");
});

const CLIP = exampleClip("guanyin-songyuan");
// A 30-second film is two clips of 15, hence the refusal of a single long clip and of index 3.
// Without its first entry the list of lines no longer agrees with the prompt, and the same node
// named twice does not make two clips.
test.each([
  ["generate_video", { seconds: 30 }, "2 个独立的 15 秒"],
  ["generate_video", { segment_index: 3 }, "1 至 2"],
  ["generate_video", { dialogue_lines: CLIP.dialogue_lines.slice(1) }, "有 2 条台词"],
  ["generate_video", { prompt: CLIP.prompt.replace("00:08.800", "00:12.000") }, "分别写入三个"],
  ["video_stitch_clips", { node_ids: ["a", "a"] }, "2 个不同的"],
])("the gate refuses %s with %j", (tool, change, reason) => {
  expect(blessingVideoToolError(tool, { ...CLIP, ...change }, { role: "观音", seconds: 30 })).toContain(
    reason,
  );
});

test("other cards are asked for in the words of their options, and in no others", () => {
  const asking = [
    "换一批创意",
    "能换一批创意吗？",
    "换个创意看看",
    "要不换个创意吧",
    "不喜欢，重新抽卡",
    "换一套",
    "换一套创意重出 @图1",
  ];
  // These use much the same words, but some refuse the change and some want another thing changed:
  // 换一套 alone asks for cards, 换一套衣服 for clothes.
  const others = [
    "给宝宝换一套衣服",
    "换一个背景",
    "不换一套创意了",
    "别再重新抽卡",
    "微调一下，或者换个创意",
    "不需要换一套创意，直接出片",
    "标题换个创意一点的",
    "结尾换一个创意文案",
    "确认 @图1 满意，不用再抽一套",
  ];
  expect([...asking, ...others].filter(asksForCards)).toEqual(asking);
});

// What the message says beats the wishes, and these beat the defaults of the track. The last two
// rows turn a format into words and read it back: 竖屏 in the message replaces the ratio, while
// length and voice come through.
test.each([
  ["做一条", "", [30, "9:16", "narration"]],
  ["做一条", "15秒，横屏", [15, "16:9", "silent"]],
  ["30 秒竖屏，要旁白", "15秒，横屏，纯音乐", [30, "9:16", "narration"]],
  ["改成竖屏", formatWords(readGrowthFormat("15 秒横屏", trackOf("cute"))), [15, "9:16", "narration"]],
  ["改成竖屏", formatWords(readGrowthFormat("横屏，纯音乐", trackOf("cute"))), [15, "9:16", "silent"]],
])("the format of '%s' with the task's wishes '%s'", (message, wishes, format) => {
  const { seconds, ratio, voiceMode } = readGrowthFormat(message, trackOf("inspire"), wishes);
  expect([seconds, ratio, voiceMode]).toEqual(format);
});

// The empty list inside the thoughts must not be taken for the answer, nor the nested tags for a
// card. The second answer has no cards key, a trailing comma and a title wrapped in an object.
test.each([
  [
    "that breaks off",
    '<think>{"cards":[]}</think>{"cards":[{"title":"一"},{"title":"二","tags":{"a":1}},{"title":"三',
  ],
  [
    "under another name, with a line as an object",
    '```json\n{"ideas":[{"title":{"text":"一"}},{"title":"二"},]}\n```',
  ],
])("of an answer %s the whole cards count, and only the missing are asked for again", async (_, reply) => {
  const asked: number[][] = [];
  const replies = [reply, '{"title":"四"}'];
  const writing = {
    name: "创意",
    about: {},
    seedCount: 3,
    prompt: (pending: number[]) => ({ system: "", user: String(asked.push(pending)), maxTokens: 1 }),
    validate: (raw: object) => textFields({ ...raw }, ["title"]),
  };
  const chat = async () => ({ text: replies.shift()!, model: "" });
  const cards = await writeIdeas(writing, { chat, attempts: 2, timeoutMs: 1000 });
  expect([cards, asked]).toEqual([
    [{ title: "一" }, { title: "二" }, { title: "四" }],
    [[0, 1, 2], [2]],
  ]);
});

test("a writer that does not answer in time is told so, and the library stands in", async () => {
  const signals: AbortSignal[] = [];
  const deck = createBlessingIdeaDeck({ syncTimeoutMs: 5 });
  // This chat never settles, so it takes the timeout of 5 ms to end the wait.
  const cards = await deck.drawFresh(
    { role: "佛", seconds: 15 },
    { chat: (_system, _user, { abandoned }) => new Promise(() => signals.push(abandoned!)) },
  );
  expect(cards.map(({ source }) => source)).toEqual(Array(4).fill(undefined));
  expect(signals.map(({ aborted }) => aborted)).toEqual([true, true]);
});

// An empty answer from the first model leads to the run's own, at one credit each. If the wait is
// given up during the first call, the second is not made, but the first credit still counts.
test.each([
  ["someone waits", false, ["cheap", "own"], 2],
  ["nobody waits any more", true, ["cheap"], 1],
])("after an empty answer the next model is asked or not: %s", async (_, givesUp, models, credits) => {
  const waiting = new AbortController();
  const asked: string[] = [];
  async function chat({ model }: { model: string }) {
    asked.push(model);
    if (givesUp) waiting.abort();
    return { content: model === "own" ? "{}" : "", credits: 1 };
  }
  const run: any = {
    model: { active: "own" },
    settings: {},
    input: {},
    state: { modelCredits: 0 },
    services: { mirabo: { chat } },
  };
  await ideaChat(run, "cheap")("", "", { abandoned: waiting.signal });
  expect([asked, run.state.modelCredits]).toEqual([models, credits]);
});
