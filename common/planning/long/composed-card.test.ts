/*
 * Composes cards, edits their text as a user would, and checks what retold makes of them. Each
 * test sets three texts against each other: the card composed earlier, its edited copy, and the
 * one composed now. Tag numbers follow the order of the names given, so a changed order shows
 * whether a tag still follows its picture or voice.
 */
import { expect, test } from "vitest";
import { turnsOf } from "../../prompts/turns";
import { retold } from "./composed-card";
import { compileLongfilmH3Prompt } from "./segment-prompt";

const NAMES = ["老周", "阿梅"];
const ROW = { rawPrompt: "老周推开木门", looks: "老周：白发。", line: "老周：外面下雨了。\n阿梅：快进来。" };

/** What the program says of a segment with these people's pictures and voices. */
function composed(people: string[], voices = people, line = ROW.line) {
  // The id hangs on the name alone, so retold can find a person's picture again under another
  // number.
  const images = people.map((name) => ({ id: `photo-${name}`, role: "character", name }));
  const audios = voices.map((name) => ({ id: `voice-${name}`, speaker: name }));
  const storyBible = { styleBible: "胶片质感", characters: NAMES.map((name) => ({ name })) };
  const shot = { ...ROW, line, characters: people };
  return compileLongfilmH3Prompt({ shot, turns: turnsOf(line, NAMES), storyBible, refs: { images, audios } });
}
const sceneOf = (card: string) => card.slice(card.indexOf("detailed_description:"));
/**
 * Edits apply in order, each to the result of the one before; a string replaces just its first
 * match.
 */
const change = (card: string, changes: [string | RegExp, string][]) =>
  changes.reduce((text, [from, to]) => text.replace(from, to), card);

test("what was changed on a card stays where it stands, also when somebody joins, whose picture and voice it is told then", () => {
  const [before, now] = [composed(["老周"], ["老周", "阿梅"]), composed(["阿梅", "老周"])];
  const changes: [string | RegExp, string][] = [
    ["胶片质感", "水彩"],
    ["推开木门", "推开木门，@图1 很旧"],
    ["」。阿梅", "」。停顿两秒。阿梅"],
    ["清晰自然地说", "压低声音说"],
    ["N/A", "钢琴"],
  ];
  const card = retold(change(before, changes), before, now, NAMES);
  // The same edits made on the new card give the expected prompt: they must survive while numbers
  // and people come from now.
  expect(card).toEqual({ written: now, prompt: change(now, changes) });
});

test.each([
  [
    "a tag in a sentence of the user's follows its picture",
    [["老周推开", "<Subject 1> 对 <Audio 2> 笑了，老周推开"]],
    ["阿梅", "老周"],
    /<Subject 2> 对 <Audio 1> 笑了/,
  ],
  ["an emptied line is not said", [["快进来。", ""]], ["老周"], /^(?!.*阿梅).*外面下雨了/s],
  [
    "an answer is sent as it was typed",
    [["。最后", "。老周笑着说：「来了。」最后"]],
    ["老周"],
    /。老周笑着说：「来了。」最后/,
  ],
] as [string, [string, string][], string[], RegExp][])("%s", (_, changes, people, sent) => {
  const before = composed(["老周"], ["老周", "阿梅"]);
  // With the answer in the composed line too, retold finds a cue with the same words, and still
  // must not add a voice to one typed by hand.
  const line = changes.some(([, to]) => to.includes("来了")) ? `${ROW.line}\n老周：来了。` : ROW.line;
  // Two people reverse the voices, so 阿梅 goes from Audio 2 to Audio 1; one person leaves only the
  // voice of 老周.
  const now = composed(people, ["阿梅", "老周"].slice(people.length === 1 ? 1 : 0), line);
  expect(sceneOf(retold(change(before, changes), before, now, NAMES).prompt)).toMatch(sent);
});

test.each([
  [
    "is still defined",
    "外婆，花白头发，深蓝色碎花棉布上衣，戴老花镜，声音沙哑温和，说话慢。",
    /^<Subject 3>：外婆/m,
    "<Subject 3> 抬头",
  ],
  ["is whom a picture shows by now", "阿梅，长辫子。", /^<Subject 2>：阿梅，长辫子/m, "<Subject 2> 抬头"],
  ["and only speaks is not", "笑着说「终于找到了。」", /^(?!.*终于找到了)/s, "<Subject 2> 抬头"],
])("whoever was told in words alone %s when somebody joins", (_, words, head, scene) => {
  const before = composed(["老周"]);
  // Subject 2 is free while only 老周 has a picture. Once the picture of 阿梅 takes it, 外婆 moves to 2
  // + 0 + 1 = 3, in her definition and in the scene alike.
  const card = change(before, [
    ["<Audio 1>：", `<Subject 2>：${words}\n<Audio 1>：`],
    ["老周推开", "<Subject 2> 抬头看着门，老周推开"],
  ]);
  const { prompt } = retold(card, before, composed(NAMES), NAMES);
  expect(prompt.slice(0, prompt.indexOf("summary:"))).toMatch(head);
  expect(sceneOf(prompt)).toContain(scene);
});

test("whose picture was taken out of their definition is nobody else when somebody joins", () => {
  const before = composed(["老周"]);
  const card = before.replace("@<ref:photo-老周>", "");
  expect(retold(card, before, composed(NAMES), NAMES).prompt).toBe(composed(NAMES));
});

test("two people who are exchanged in all of a card do not keep each other's face and voice", () => {
  const before = composed(NAMES);
  // One pass with a callback, since two replacements in a row would give both people the same
  // name. The ids in the refs are percent-encoded and stay, so each picture now stands beside the
  // wrong name.
  const card = before.replace(/老周|阿梅/g, (name) => NAMES[1 - NAMES.indexOf(name)]);
  const { prompt } = retold(card, before, before, NAMES);
  expect(prompt).toContain("@<ref:photo-%E8%80%81%E5%91%A8> 的主体形象参考（老周）");
  expect(sceneOf(prompt)).toContain("阿梅推开木门");
});

test("what was deleted or typed among the definitions stays so until somebody joins", () => {
  const before = composed(["老周"]);
  const deleted = before.replace(/^<Audio 1>.*\n/m, "");
  expect(retold(deleted, before, before, NAMES).prompt).toBe(deleted);
  const typed = before.replace("画面干净无字幕", "画面干净无字幕，偏冷");
  expect(retold(typed, before, before, NAMES).prompt).toBe(typed);
  // A new picture makes retold take the definitions from the new card: the deleted voice returns,
  // and the typed words move into the scene, where they may stand only once.
  const [joined, again] = [typed, deleted].map((card) => retold(card, before, composed(NAMES), NAMES).prompt);
  expect(joined).toMatch(/^(?!.*偏冷.*偏冷).*（阿梅）.*偏冷/s);
  expect(again).toContain("<Audio 1>：来自");
});
