/*
 * Runs a film's picture and voice helpers on small Chinese prompts and compares what comes out.
 * The first tests ask which pictures a segment is sent with and how its tokens are rewritten to
 * match; the next ask what an edited scene or lead card passes on to the shots, and whom a picture
 * shows. The last ones go in two steps, since roles must be extracted from a prompt before their
 * voices can be bound to it. `FILM`, `row` and `SPOKEN` are shared and never changed, so the tests
 * may run in any order.
 */
import { expect, test } from "vitest";
import type { LongfilmPlanShot, StoryBible } from "./records";
import { resolveLongfilmSegmentRefs, shownOn } from "./segment-pictures";
import {
  longfilmAnchorPrompt,
  longfilmKeyframePrompt,
  longfilmScenePrompt,
  lookOnCard,
  placeOnCard,
} from "./shot-prompts";
import { bindLockedVoicesToPrompt, extractVoiceLockRolesFromPrompt } from "./voice-roles";

const [anchorImage, ...characterImages] = ["角色_林夏", "场景空镜", "产品_白底", "切镜3 实测"].map(
  (name, at) => ({ id: `n${at + 1}`, name, src: name }),
);
const FILM = {
  prompt: "subject_definitions:\n<Subject 1>: 来自 @图1 的林夏\n<Subject 4>: 来自 @图3 的产品",
  anchorImage,
  characterImages,
  anchorId: "A",
  isRef: false,
  stamp: "s",
};
/**
 * The index comes second so that `map(row)` numbers a list of prompts from 0; alone, a row is the
 * film's opening.
 */
const row = (prompt: string, index = 0) => ({
  index,
  start: 0,
  end: 10,
  span: 10,
  seconds: 10,
  prompt,
  line: "",
});

test.each([
  ["the opening shows no product", row("林夏在客厅"), ["林夏", "场景空镜"]],
  [
    "a later one may show its keyframe",
    row("林夏拿起产品", 1),
    ["林夏", "场景空镜", "产品_白底", "切镜3 实测"],
  ],
  ["what is named decides", row("林夏拿起 <Subject 4>", 1), ["林夏", "场景空镜", "产品_白底"]],
  ["hands need neither room nor people", row("手部特写 @图3", 1), ["产品_白底"]],
])("%s", (_, shot, labels) => {
  // Labels are compared in order, and 角色_林夏 is expected without its prefix.
  expect(resolveLongfilmSegmentRefs(shot, FILM).refEntries.map(({ labelName }) => labelName)).toEqual(labels);
});

test("a shot is sent with the rooms in which it plays, and with all where nobody has said", () => {
  const rooms = ["客厅", "厨房"].map((name) => ({ id: name, name, src: name }));
  const shots = ["@图1 阳光照进来", "@<ref:厨房> 水果", "从 @图2 走到 @图1", "全家福"].map(row);
  const film = { prompt: "", characterImages: rooms, isRef: false, stamp: "s", shots };
  const sentWith = (shot: LongfilmPlanShot, more = {}) =>
    resolveLongfilmSegmentRefs(shot, { ...film, ...more }).charRefs.map(({ src }) => src);
  // The third shot names 厨房 first, yet the rooms come in the film's order. 全家福 names none and has
  // no `places`, so it gets both.
  expect(shots.map((shot) => sentWith(shot))).toEqual([
    ["客厅"],
    ["厨房"],
    ["客厅", "厨房"],
    ["客厅", "厨房"],
  ]);
  // An empty `places` says that the shot plays in none of the rooms; a missing one says nothing,
  // and then all are sent.
  const street = { ...row("门前的街"), places: [] };
  expect(sentWith(street)).toEqual([]);
  const onlyRoom = { characterImages: rooms.slice(0, 1), shots: [shots[0], street] };
  expect(onlyRoom.shots.map((shot) => sentWith(shot, onlyRoom))).toEqual([["客厅"], []]);
  // Its own text and `places` give no room, but it shares 家里 with a shot that names 客厅 and gets
  // that room. Nobody else plays in 街上, so that shot gets none.
  const closeUp = { ...street, sceneId: "家里" };
  const atHome = { ...onlyRoom, shots: [{ ...shots[0], sceneId: "家里" }, closeUp] };
  expect([closeUp, { ...street, sceneId: "街上" }].map((shot) => sentWith(shot, atHome))).toEqual([
    ["客厅"],
    [],
  ]);
});

test("a text speaks of the shot's own references, and not of those that were left out", () => {
  const { rewritePromptTokens } = resolveLongfilmSegmentRefs(row("林夏在客厅"), FILM);
  expect(rewritePromptTokens("@图1 在 @<ref:n2>，来自 @图3 的包装，@图9")).toBe(
    "@<ref:A> 在 @<ref:lf-char-s-0-0>，包装，@图9",
  );
});

const bibleIn = (description: string, styleBible = "") => ({
  structure: "",
  styleBible,
  sharedSoundscape: "",
  characters: [],
  scenes: [{ id: "1", name: "旧书店", description }],
});
// The last column is the place that the shots are told, empty for none. Changes of style or camera
// alone tell nothing. A changed 木书架，无人物 is told as 旧书店：铁书架, without the words that keep people
// out, which would empty the shots as well.
test.each([
  ["木书架，暖光，无人物", (card: string) => card, ""],
  ["无任何人物，干净整洁", (card: string) => card, ""],
  ["木书架，没有人。No text.", (card: string) => card, ""],
  ["木书架，靠窗长桌", (card: string) => card.replace("真实实拍质感", "真实实拍质感，俯拍全景"), ""],
  ["木书架，靠窗长桌", (card: string) => card.replace("暖", "冷").replace("真实", "逼真"), ""],
  ["木书架，无人物", (card: string) => card.replace("木书架", "铁书架"), "旧书店：铁书架"],
  ["木书架，无人物", (card: string) => `${card.replace("木书架", "铁书架")}\n俯拍全景`, "旧书店：铁书架"],
  ["木书架", () => "无任何人物的厨房，干净整洁", "厨房，干净整洁"],
  ["木书架", () => "雨后的车站，没有人物。", "雨后的车站"],
])("a scene with %s is told to the shots only when it was changed: %s", (description, change, place) => {
  const bible = bibleIn(description, "暖色胶片");
  const told = placeOnCard(change(longfilmScenePrompt(bible)), bible);
  // A text without this passage counts as no place told.
  expect(/为准：(.*?)。后面/.exec(told)?.[1] ?? "").toBe(place);
});

test.each([
  ["双手自然下垂，正面看镜头", ""],
  ["纯白背景", ""],
  ["全身黑色皮衣，双手戴手套", "，全身黑色皮衣，双手戴手套"],
  ["背面印着白鹤的外套", "，背面印着白鹤的外套"],
])("of the lead's card the shots are told the looks, not the pose: %s", (added, told) => {
  const lead = { name: "林夏", appearance: "短发，灰色风衣", voiceDesc: "", sampleLine: "" };
  // The idea above and the reference text below the blank line must not be taken for looks. Single
  // words can't decide: 双手自然下垂 is dropped, while 双手戴手套 stays.
  expect(lookOnCard(`创意\n林夏：短发，灰色风衣，${added}\n\nCharacter reference: …`, lead, "创意")).toBe(
    `短发，灰色风衣${told}`,
  );
});

test("what is added at the end of the lead's card is told to the shots, too", () => {
  const lead = { name: "林夏", appearance: "短发，白裙。", voiceDesc: "", sampleLine: "" };
  const card = longfilmAnchorPrompt("林夏在海边\n林夏：短发，白裙。");
  // An untouched card gives back the appearance with its full stop. Added looks are joined by a
  // comma in place of that stop, and a pose is dropped along with it.
  const told = (added: string) => lookOnCard(card + added, lead, "林夏在海边");
  expect(["", " 穿红色旗袍", "\n看镜头"].map(told)).toEqual([
    "短发，白裙。",
    "短发，白裙，穿红色旗袍",
    "短发，白裙",
  ]);
});

test("a lead whose name tells more is known by the name alone", () => {
  const lead = { name: "林夏（女主，25岁）", appearance: "短发", voiceDesc: "", sampleLine: "" };
  expect(["林夏：长发", "林夏（女主，25岁）：长发"].map((card) => lookOnCard(card, lead, ""))).toEqual([
    "长发",
    "长发",
  ]);
});

test.each([[true], [undefined]])(
  "a film that its director calls drawn (%s) is not ordered as a photograph",
  (isDrawn) => {
    const bible = { ...bibleIn("", "3D动画，圆润造型，真实的光影与材质"), isDrawn } as StoryBible;
    const texts = [longfilmScenePrompt(bible), longfilmKeyframePrompt(row("走"), bible)];
    // The style speaks of 3D动画 in both cases, so the flag alone decides. Its 真实的光影 does not
    // contain 真实实拍 and can't upset the check.
    expect(texts.map((text) => text.includes("真实实拍"))).toEqual([!isDrawn, !isDrawn]);
  },
);

// A name in the title wins over the director's, so 小美.png told as 小刚 still shows 小美; a title such
// as 小美的房间 shows nobody. 小赵 is found as the listed 外卖员小赵, and several people come in the order of
// the list.
test.each([
  ["小美", undefined, ["小美"]],
  ["小美.png", undefined, ["小美"]],
  ["角色_小美 定妆", undefined, ["小美"]],
  ["小美的房间", undefined, []],
  ["IMG_2034.jpg", undefined, []],
  ["IMG_2034.jpg", "小美（女主）", ["小美"]],
  ["IMG_2034.jpg", "人物：小刚", ["小刚"]],
  ["IMG_2034.jpg", "小赵", ["外卖员小赵"]],
  ["小美.png", "小刚", ["小美"]],
  ["小美.png", "主角", ["小美"]],
  ["合影.jpg", "小刚和小美", ["小美", "小刚"], "unknown"],
  ["保温杯.png", "thing", [], "product"],
  ["操场.jpg", "place", [], "scene"],
  ["产品_白底", undefined, [], "product"],
  ["产品_白底", "产品", [], "product"],
])("the picture %s, of which the director says %s, shows %o", (title, told, people, role?: string) => {
  const materials: Record<string, string> = told ? { p: told } : {};
  // `toEqual` treats an undefined `role` like a missing one, so rows without a role also pass
  // where the key is absent.
  expect(shownOn({ id: "p", title, src: "p" }, ["小美", "小刚", "外卖员小赵"], materials)).toEqual({
    people,
    role,
  });
});

const SPOKEN = `subject_definitions:
<Subject 1>: 来自 @<ref:p> 的 Protagonist, tall；
<Subject 2>: 阿远，戴眼镜
<Subject 3>: 来自 @图3 的场景空镜

retention_analysis:
<Audio 2>：旧的

detailed_description: [Shot 1] <Subject 2> 看着女主，在 <Subject 3> 里 <d>你来了</d> [Shot 2] 阿远说“我来了” 阿远又说“坐吧” [Shot 3] “谁啊”`;

test("the one named last speaks, and gets the voice on their line once", () => {
  const roles = extractVoiceLockRolesFromPrompt(SPOKEN, [{ id: "p", title: "@图2_角色_女主白底" }]);
  // In the first shot 阿远 is named first, but 女主 is the last person before the line, and the place
  // after her is no speaker. 阿远 has two lines and is known by the first; a line with nobody before
  // it gets a numbered role.
  expect(roles.map(({ name, lineHint }) => `${name} ${lineHint}`)).toEqual([
    "女主 你来了",
    "阿远 我来了",
    "角色3 谁啊",
  ]);
  const voices = roles.map((role, at) => ({ ...role, audioId: `v${at}` }));
  const bound = bindLockedVoicesToPrompt(SPOKEN, voices, 7500);
  // `<Audio 2>` is already there, so new entries go on from 3. 角色3 has no definition and gets no
  // entry, which the blank line right after 阿远 shows.
  expect(bound).toMatch(
    /tall; locked voice reference: @<ref:v0>\n.*眼镜; locked voice reference: @<ref:v1>\n[\s\S]*旧的\n<Audio 3>（女主.*\n<Audio 4>（阿远.*\n\ndetailed/,
  );
  // Without older entries the numbers begin at 1.
  const brief = SPOKEN.replace(/(?<=retention_analysis:)\n.*/, " 无");
  expect(bindLockedVoicesToPrompt(brief, voices, 7500)).toMatch(
    /analysis: 无\n<Audio 1>（女主.*\n<Audio 2>（阿远/,
  );
  // Binding a bound text again must add nothing, and under a limit of 300 the text comes back as
  // it was, not half bound.
  expect([
    bindLockedVoicesToPrompt(bound, voices, 7500),
    bindLockedVoicesToPrompt(SPOKEN, voices, 300),
  ]).toEqual([bound, SPOKEN]);
});

/** A segment with these people, and who gets the voices that it lends, with their lines. */
function voicesOf(people: string[], told: string) {
  const defined = people.map((name, at) => `<Subject ${at + 1}>：${name}，来自店里`).join("\n");
  const prompt = `subject_definitions:\n${defined}\n\ndetailed_description: [Shot 1] ${told}`;
  const roles = extractVoiceLockRolesFromPrompt(prompt, []);
  const voices = roles.map((role, at) => ({ ...role, audioId: `v${at}` }));
  const bound = bindLockedVoicesToPrompt(prompt, voices, 7500);
  // Reads back which voice stands on which definition. One digit is enough for fewer than eleven
  // voices.
  const lines = [...bound.matchAll(/<Subject \d+>：([^，]+)，.*@<ref:v(\d)>/g)];
  return lines.map(([, name, at]) => `${name} ${roles[Number(at)].lineHint}`).sort();
}

test.each([
  ["老板娘", "老板"],
  ["老板", "老板娘"],
  ["小美", "小美妈妈"],
  ["阿珍", "老周"],
  ["产品经理小林", "小林"],
  ["场景设计师阿杰", "老周"],
])("%s and %s keep their own voices", (one, other) => {
  const told = `${one}推门进来说：“今天谁来收账？” ${other}抬头回答说：“我来收，你歇着。”`;
  const own = [`${one} 今天谁来收账？`, `${other} 我来收，你歇着。`].sort();
  expect(voicesOf([one, other], told)).toEqual(own);
  // The order of the definitions must not matter where one name holds the other, as 老板娘 holds 老板.
  expect(voicesOf([other, one], told)).toEqual(own);
});

test("a voice stays off the line of somebody whose name holds its speaker's, or who is told by them", () => {
  const bind = (definitions: string) =>
    bindLockedVoicesToPrompt(`subject_definitions:\n${definitions}`, [{ audioId: "v", name: "老板" }], 7500);
  expect(bind("<Subject 1>：老板娘，红裙")).not.toContain("v>");
  // The first definition mentions 老板 only as a relation. As `.` stops at a line's end, the voice
  // must stand on the last line.
  expect(bind("<Subject 1>：老板娘，老板的妻子\n<Subject 2>：老板，灰西装")).toMatch(/灰西装.*v>$/);
});

// 老人说 returns after a time mark and is still one speaker, known by 来了. A time mark alone names
// nobody, and 女孩看着老人说 only ends like 老人说, so it is another speaker.
test.each([
  ["[Shot 1] 老人说「来了」 女孩问：「去哪」 [Shot 2] At 00:08.000, 老人说：「坐吧」", ["来了", "去哪"]],
  ["[Shot 1] At 00:08.000, 「来了」 「坐吧」", ["来了", "坐吧"]],
  ["[Shot 1] 老人说「来了」 [Shot 2] 女孩看着老人说「坐吧」", ["来了", "坐吧"]],
])("where nobody is defined, the same words before a line are the same speaker's: %s", (prompt, hints) => {
  expect(extractVoiceLockRolesFromPrompt(prompt, []).map(({ lineHint }) => lineHint)).toEqual(hints);
});

test("a definition without a colon names its person, and a picture's file name nobody", () => {
  const prompt = `subject_definitions:
<Subject 1> 来自 @<ref:a> 的短发女人，提供长相，不提供背景
<Subject 2> 来自 @<ref:b> 的店员，提供长相

detailed_description: [Shot 1] <Subject 1> 说：「一杯热的」 [Shot 2] <Subject 2> 说：「马上来」`;
  const nodes = [
    { id: "a", title: "image-17.png" },
    { id: "b", title: "林夏.png" },
  ];
  // image-17 names nobody, so 短发女人 is taken from the definition; 林夏.png does name somebody and
  // wins over 店员.
  expect(extractVoiceLockRolesFromPrompt(prompt, nodes).map(({ name }) => name)).toEqual([
    "短发女人",
    "林夏",
  ]);
});
