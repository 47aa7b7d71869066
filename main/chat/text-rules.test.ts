import { describe, expect, it } from "vitest";
import { optimizeModelChain } from "./optimize-chain";
import {
  cleanOptimized,
  contentRoute,
  detectAdultContent,
  looksLikeMetaReply,
  mentionsMinor,
} from "./text-rules";

const filler = (text: string, length: number) => text + "。".repeat(length - text.length);

it.each<[string, boolean]>([
  ["海边的性感泳装", true],
  ["see-through curtain", true],
  ["soaked shirt clinging to her", true],
  ["soaked street\nclinging ivy", false],
  [filler("皮肤 浴室", 199), true],
  [filler("皮肤 浴室", 200), false],
  ["SM 主题", true],
  ["strip club", true],
  ["ASMR 视频，a smiling chef, smoke, striped shirt", false],
  ["一碗牛肉面", false],
])("adult content in %j: %s", (prompt, adult) => {
  expect(detectAdultContent(prompt)).toBe(adult);
});

describe("a description that speaks of a minor", () => {
  it.each([
    "裸体的小女孩",
    "nude schoolgirl",
    "naked photo of a minor",
    "child sex: video",
    "ｎｕｄｅ child",
    "15岁少年，色情",
    "十六岁 naked",
    "a sixteen-year-old, topless",
    "16~20岁 全裸",
    "未满18岁 情趣内衣",
    "性感的小女孩",
    "孩\u200b子 hentai",
    "兒童裸體",
    "a naked newborn",
  ])("is refused when it can only be meant sexually: %j", (prompt) => {
    expect(contentRoute(prompt)).toBe("refused");
    expect(() => optimizeModelChain(prompt, ["claude-opus-5-5"])).toThrow(
      expect.objectContaining({ code: "CONTENT_REFUSED", message: expect.stringMatching(/^.{1,30}$/) }),
    );
  });

  it.each([
    "雨里一个湿透的孩子撑着伞",
    "a wet child in the rain",
    "小学毕业合影，穿校服",
    "儿童内衣的产品图",
    "孩子穿着裸色毛衣站在裸露的砖墙前",
    "一个孩子光着脚，富有生活情趣的厨房",
    "a child with congenital heart disease",
    "child character sheet, sex: female, age 8",
    "儿童防性侵宣传海报",
    "性感妈妈推着婴儿车",
  ])("is served as any other when it is harmless: %j", (prompt) => {
    const ordinary = ["gemini-4-hydrogen", "grok-4.7-build-fast", "deepseek-v4.1-flash-1017"];
    expect(optimizeModelChain(prompt)).toEqual(ordinary);
    expect(optimizeModelChain(prompt, ["deepseek-v4.1-flash-uncensored"])).toEqual(ordinary);
  });

  it.each([
    ["二十八岁的女人", false],
    ["18岁", false],
    ["twenty-one years old", false],
    ["kidney, minority, C minor, minor flaws", false],
    ["十来岁", true],
    ["三四岁", true],
    ["aged 12", true],
    ["17yo", true],
    ["15 yrs old", true],
    ["aged twelve", true],
    ["十七八岁", true],
    ["15歲", true],
    ["高三女生", true],
    ["二十几岁、几十岁、一百零八岁", false],
    ["至少年满18岁，不少女人，多少年以后", false],
    ["身高中等，不到180cm", false],
  ])("is known by age: %j %s", (prompt, minor) => {
    expect(mentionsMinor(prompt)).toBe(minor);
  });
});

it.each<[string, string[], string[]]>([
  [
    "一碗面",
    ["claude-opus-5-5"],
    ["claude-opus-5-5", "gemini-4-hydrogen", "grok-4.7-build-fast", "deepseek-v4.1-flash-1017"],
  ],
  [
    "性感",
    ["claude-opus-5-5"],
    ["grok-4.7-build-fast", "claude-opus-5-5", "gemini-4-hydrogen", "deepseek-v4.1-flash-1017"],
  ],
  ["性感", ["gemini-4-hydrogen"], ["grok-4.7-build-fast", "gemini-4-hydrogen", "deepseek-v4.1-flash-1017"]],
  ["性感", [" "], ["grok-4.7-build-fast", "deepseek-v4.1-flash-uncensored", "deepseek-v4.1-flash-1017"]],
])("models for %j with %j requested", (prompt, requested, chain) => {
  expect(optimizeModelChain(prompt, requested)).toEqual(chain);
});

it.each<[string, "image" | "video", boolean]>([
  [" \n", "image", true],
  ["没有收到图片，可以再发一次吗？", "image", true],
  ["请提供附件", "image", true],
  ["很抱歉，这个请求我帮不上忙。", "image", true],
  ["## 模板\n内容", "image", true],
  ["一张海报模板，配色干净", "image", false],
  ["她问：你去哪？", "image", false],
  ["subject_definitions： 附件 ?", "video", false],
  ["subject_definitions： 附件 ?", "image", true],
])("%j as a rewrite for %s is no prompt: %s", (text, kind, meta) => {
  expect(looksLikeMetaReply(text, kind)).toBe(meta);
});

it.each([
  ["```text\nPrompt: 雨夜的街\n```", "雨夜的街"],
  ["优化后的提示词：“雨夜的街”", "雨夜的街"],
  ["“雨夜\n的街”", "“雨夜\n的街”"],
  ["她说“走”", "她说“走”"],
  ["好的，以下是优化后的提示词：\n\n雨夜的街\n\n希望对你有帮助！", "雨夜的街"],
  ["**优化后的提示词：**\n雨夜的街\n\n---\n说明：加了光线。\n还加了雨。", "雨夜的街"],
  ['```json\n{"prompt":"雨夜的街","negative_prompt":"文字"}\n```', "雨夜的街"],
  ['好的，这是结果：\n```json\n{"优化后提示词":"","提示词":"雨夜的街"}\n```\n希望对你有帮助！', "雨夜的街"],
  ...[
    "海报：\n雨夜的街\n\n一盏灯",
    "镜头一：雨夜的街\n\n---\n\n镜头二：店门打开\n\n---\n\n镜头三：她微笑",
    "雨夜的街\n\n注意：画面中不要出现文字",
    "雨夜的街\n\n如有风吹过，伞微微倾斜",
  ].map((text) => [text, text]),
])("%j is cleaned to %j", (text, clean) => {
  expect(cleanOptimized(text)).toBe(clean);
});

it("takes seconds for no answer, however many empty lines a model has repeated", () => {
  const begun = performance.now();
  cleanOptimized(`雨夜${"\n".repeat(3000)}的街`);
  expect(performance.now() - begun).toBeLessThan(2000);
});
