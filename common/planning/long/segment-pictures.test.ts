import { expect, test } from "vitest";
import { resolveLongfilmSegmentRefs } from "./segment-pictures";
import { longfilmShotPrompt, ownWordsOf } from "./shot-prompts";
import { bindLockedVoicesToPrompt, extractVoiceLockRolesFromPrompt, letsSpeak } from "./voice-roles";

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
  expect(resolveLongfilmSegmentRefs(shot, FILM).refEntries.map(({ labelName }) => labelName)).toEqual(labels);
});

test("a text speaks of the shot's own references, and not of those that were left out", () => {
  const { rewritePromptTokens } = resolveLongfilmSegmentRefs(row("林夏在客厅"), FILM);
  expect(rewritePromptTokens("@图1 在 @<ref:n2>，来自 @图3 的包装，@图9")).toBe(
    "@<ref:A> 在 @<ref:lf-char-s-0-0>，包装，@图9",
  );
});

test("a first prompt gives back the words and the line that the user changed in it", () => {
  const prompt = longfilmShotPrompt({ ...row("她推开门。"), line: "你好" }, { hasAnchor: true });
  expect(ownWordsOf(prompt.replace("推开", "关上").replace("你好", "再见"))).toEqual({
    text: "她关上门。",
    line: "再见",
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
  expect(roles.map(({ name, lineHint }) => `${name} ${lineHint}`)).toEqual([
    "女主 你来了",
    "阿远 我来了",
    "角色3 谁啊",
  ]);
  const voices = roles.map((role, at) => ({ ...role, audioId: `v${at}` }));
  const bound = bindLockedVoicesToPrompt(SPOKEN, voices, 7500);
  expect(bound).toMatch(
    /tall; locked voice reference: @<ref:v0>\n.*眼镜; locked voice reference: @<ref:v1>\n[\s\S]*旧的\n<Audio 3>（女主.*\n<Audio 4>（阿远.*\n\ndetailed/,
  );
  const brief = SPOKEN.replace(/(?<=retention_analysis:)\n.*/, " 无");
  expect(bindLockedVoicesToPrompt(brief, voices, 7500)).toMatch(
    /analysis: 无\n<Audio 1>（女主.*\n<Audio 2>（阿远/,
  );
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
  expect(voicesOf([other, one], told)).toEqual(own);
});

test("a voice stays off the line of somebody whose name holds its speaker's, or who is told by them", () => {
  const bind = (definitions: string) =>
    bindLockedVoicesToPrompt(`subject_definitions:\n${definitions}`, [{ audioId: "v", name: "老板" }], 7500);
  expect(bind("<Subject 1>：老板娘，红裙")).not.toContain("v>");
  expect(bind("<Subject 1>：老板娘，老板的妻子\n<Subject 2>：老板，灰西装")).toMatch(/灰西装.*v>$/);
});

test.each([
  ["[Shot 1] 老人说「来了」 老人又说道：「坐吧」 女孩问「去哪」", ["来了", "去哪"]],
  ["[Shot 1] At 00:08.000, 「来了」 「坐吧」", ["来了", "坐吧"]],
])("where nobody is defined, the words before a line tell whose it is: %s", (prompt, hints) => {
  expect(extractVoiceLockRolesFromPrompt(prompt, []).map(({ lineHint }) => lineHint)).toEqual(hints);
});

test.each([
  ["老人笑着说「坐吧」", true],
  ["老人推开门，低声说：「坐吧」", true],
  ["女孩看着老人，说「坐吧」", false],
  ["老人的女儿说「坐吧」", false],
  ["老人坐下。「谁啊」", false],
])("the old man speaks: %s", (prompt, speaks) => expect(letsSpeak(prompt, "老人")).toBe(speaks));

test("a definition without a colon names its person, and a picture's file name nobody", () => {
  const prompt = `subject_definitions:
<Subject 1> 来自 @<ref:a> 的短发女人，提供长相，不提供背景
<Subject 2> 来自 @<ref:b> 的店员，提供长相

detailed_description: [Shot 1] <Subject 1> 说：「一杯热的」 [Shot 2] <Subject 2> 说：「马上来」`;
  const nodes = [
    { id: "a", title: "image-17.png" },
    { id: "b", title: "林夏.png" },
  ];
  expect(extractVoiceLockRolesFromPrompt(prompt, nodes).map(({ name }) => name)).toEqual([
    "短发女人",
    "林夏",
  ]);
});
