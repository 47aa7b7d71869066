/*
 * Pins down which codes the preflight check of video prompts gives, and that the advice and sample
 * prompts shown to the model pass that same check. Most cases are rows of a table that go through
 * one helper and compare the full sequence of codes. The rest cover the rewritten picture labels,
 * the wording of a refusal, the roles read from titles and the prompts in the skill files on disk.
 */
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { createToolRegistry } from "../../tools";
import { type GuardRequest, preflightVideoPrompt } from ".";
import { classifyRefRole } from "./reading";

/**
 * The space in the id is deliberate: it has to come out as %20 in the reference token, which a
 * later test checks.
 */
const character = { id: "a b", title: "角色锚点｜林夏", type: "image" };
const scene = { id: "s", title: "场景锚点｜街口", type: "image" };
const product = { id: "p", title: "产品图", type: "image" };
const voice = { id: "v", title: "旁白", type: "audio" };
/**
 * The title holds both a keyframe mark and a person's name. The mark has to win, or using the
 * picture as a place would be refused as a person.
 */
const plate = { id: "k", title: "Clip03_KF1 林夏", type: "image" };
/**
 * Many rows are cut from this text, so its shape matters. The second line is the action, slice(9)
 * removes the "[Action] " in front of it, and slice(0, -6) removes the four spoken characters with
 * their two quotation marks. A different line here means new offsets there.
 */
const SPOKEN = '[Subject 1] 林夏\n[Action] <Subject 1> speaks in Chinese: "你来了啊"';

/**
 * Errors come before warnings, in the order the check reports them, and an empty string means that
 * neither was found. An expected "R05 R06" therefore also fixes the order.
 */
const check = (prompt: string, more: GuardRequest = {}) => {
  const { errors, warnings } = preflightVideoPrompt({ prompt, ...more });
  return [...errors, ...warnings].map(({ code }) => code).join(" ");
};

// Each row gives a name, the prompt, the rest of the request and the expected codes. Many rows
// come in pairs around a limit: 29 characters in 5 seconds are 5.8 a second and pass, 30 are 6 and
// give D03. Others put a quote on a sign or a cake beside one that is spoken, since only the
// latter needs a speaker and a language. A row expecting nothing guards against a rule that
// catches too much.
test.each<[string, string, GuardRequest, string]>([
  ["blank", " \n ", {}, "R00"],
  ["as long as it may be", "a".repeat(7400), {}, ""],
  ["too long, and the rest is still checked", `${"a".repeat(7400)}@图1`, {}, "R09 R01"],
  ["a label without its picture", "@图1 走来，@图3 看着", { refs: [character, scene] }, "R01 R02"],
  ["no slot zero", "@图0", { refs: [character] }, "R01 R02"],
  ["leading zeros", "@图 01 走来", { refs: [character] }, ""],
  ["sounds take no slot", "@图2 走来", { refs: [character, voice] }, "R01 R02"],
  ["a token of a node that is none of the call's", "@<ref:v> 响起", { refs: [voice] }, "R01"],
  ["pictures that nobody names", "走来", { refs: [character] }, ""],
  ["members of a subject, which only the canvas can count", "@图4", { refs: [{ type: "subject" }] }, ""],
  ["a person as the place", "[Scene] @图1", { refs: [character] }, "R03"],
  ["a keyframe as the place", "[Scene] @图1", { refs: [plate] }, ""],
  ["a place as the speaker", "[Subject 1] @<ref:s>", { refs: [scene] }, "R03"],
  ["a definition at odds with its picture", "<Subject 1>: Character from @图1", { refs: [scene] }, "R03"],
  ["one without a colon", "subject_definitions:\n<Subject 1> Character from @图1", { refs: [scene] }, "R03"],
  ["what a subject does", "detailed_description:\n<Subject 1> is a character at @图1", { refs: [scene] }, ""],
  [
    "the speaker of an optimised prompt",
    `subject_definitions: <Subject 1> 来自 @图1 的林夏，提供长相\ndetailed_description:\n${SPOKEN.split("\n")[1]}`,
    { refs: [character] },
    "",
  ],
  [
    "what a definition denies",
    "<Subject 1>: Scene plate from @图1, does not include any character.",
    { refs: [scene] },
    "",
  ],
  ["a line as it should be", SPOKEN, { dialogueLines: ["林夏：你来了啊！"], seconds: 4 }, ""],
  ["a line before the first field", `${SPOKEN.split("\n")[1].slice(9)}\n[Audio] 雨声`, {}, "R06"],
  ["a line among the sounds", "[Audio] 她说「你来了啊」", {}, "R04 R05 R06"],
  ["words on a cup", "杯身印着「晨光咖啡」", {}, ""],
  ["a sign", "她走过霓虹招牌“老王面馆”", {}, ""],
  ["words on a cake", "蛋糕上写着“生日快乐”", {}, ""],
  ["a name", "航拍“天空之镜”", {}, ""],
  ["a sign in an English prompt", 'A neon sign reading "老王面馆" glows', {}, ""],
  ["a sign beside a line", `${SPOKEN}，身后的招牌写着“老王面馆”`, { dialogueLines: ["你来了啊"] }, ""],
  [
    "a sign that says what somebody says",
    `招牌写着“你来了啊”。\n${SPOKEN}`,
    { dialogueLines: ["你来了啊"] },
    "",
  ],
  ["a sign before a line", `她走过招牌“老王面馆”，说：“你来了啊”`, {}, "R05 R06"],
  ["a line below a sign", "她站在招牌下说：“欢迎光临”", {}, "R05 R06"],
  ["a line without a speaker", "她说：“你来了啊。”", {}, "R05 R06"],
  ["a thing beside somebody who speaks", "奶奶对着镜头说话，桌上摆着“五粮液”", {}, ""],
  [
    "a line of the clip, whatever leads to it",
    "林夏：「你来了啊」",
    { dialogueLines: ["你来了啊！"] },
    "R05 R06",
  ],
  ["a second line of the same sentence", "她喊道：“快走！”又喊：“别回头！”", {}, "R05 R05 R06 R06"],
  ["nobody's line", 'speaks in Chinese: "你来了啊"', {}, "R06"],
  ["a language named too far away", `${SPOKEN.slice(0, -6)}${"，".repeat(249)}"你来了啊"`, {}, "R05"],
  ["a line in Japanese", SPOKEN.replace("in Chinese", "softly in Japanese"), {}, ""],
  ["a line in Cantonese", SPOKEN.replace("speaks in Chinese", "笑着用粤语对他说"), {}, ""],
  [
    "a line after one in Japanese",
    `${SPOKEN.replace("Chinese", "Japanese")}, then says: "进来吧"`,
    {},
    "R05",
  ],
  [
    "somebody in Japanese clothes",
    SPOKEN.replace("in Chinese", "to us in a Japanese school uniform"),
    {},
    "R05",
  ],
  ["a song in Cantonese", SPOKEN.replace("speaks in Chinese", "用粤语老歌配乐，说"), {}, "R05"],
  ["a teacher of Japanese", SPOKEN.replace("speaks in Chinese", "日语老师说"), {}, "R05"],
  ["subtitles called by denying them", "no subtitles, free of captions, no subtitles", {}, "R07 R07"],
  ["text on the screen", "no onscreen text", {}, "R07"],
  ["crumbs", "饼干酥脆不掉渣", {}, "R07"],
  ["crumbs that somebody only speaks of", SPOKEN.replace("你来了啊", "一点都不掉渣"), {}, ""],
  ["speech without words", "She whispers.", {}, "R08"],
  ["silence", "She whispers nothing.", {}, ""],
  ["a line that is missing and one that nobody wrote", SPOKEN, { dialogueLines: ["再见"] }, "D01 D02"],
  ["lines of the storyboard", SPOKEN, { dialogueLines: ["再见"], inferredDialogue: true }, "D01"],
  ["as fast as anybody speaks", SPOKEN.replace("你来了啊", "字".repeat(29)), { seconds: 5 }, ""],
  ["faster", SPOKEN.replace("你来了啊", "字".repeat(30)), { seconds: 5 }, "D03"],
  ["twice", `${SPOKEN} "你来了啊！"`, {}, "D04"],
])("%s", (_, prompt, more, codes) => {
  // The comparison is exact, so a code given twice must be expected twice, as in "R07 R07"; one
  // finding too many fails like one too few.
  expect(check(prompt, more)).toBe(codes);
});

test("a prompt goes on naming its pictures, and all errors come at once with the slots as they are", () => {
  const refs = [character, scene, product];
  const { prompt, errorText } = preflightVideoPrompt({
    prompt: "@图1 和 @图03 在 @图12",
    refs,
    title: "Clip01",
  });
  expect(prompt).toBe("@<ref:a%20b> 和 @<ref:p> 在 @图12");
  // The whole text is compared, so any change of wording or line order in the refusal has to be
  // made here too.
  expect(errorText).toBe(
    [
      "视频提示词未通过校验（已拦截，未建节点）：Clip01",
      "1. [R01] 正文写了 @图12，但本段只传了 3 张参考图",
      "   → 实际槽位：@图1=角色锚点｜林夏；@图2=场景锚点｜街口；@图3=产品图",
      "本段参考图实际槽位：@图1=角色锚点｜林夏；@图2=场景锚点｜街口；@图3=产品图",
    ].join("\n"),
  );
});

// The example of a speaker definition is read out of the texts themselves: the tool's catalogue
// entry and two refusals. Rewording any of them into a form that the check rejects fails here.
test.each([
  ["the tool", createToolRegistry().catalogText({ include: ["generate_video"] })],
  ["the first refusal", preflightVideoPrompt({ prompt: "她说：“你来了啊”" }).errorText],
  ["the second", preflightVideoPrompt({ prompt: '<Subject 1> speaks in Chinese: "你来了啊"' }).errorText],
])("who writes down a speaker as %s tells it is not refused for that", (_, told) => {
  // The match runs from "<Subject N>: " up to the closing 」, and replace changes only the first N,
  // the one in the label. A text without such an example leaves undefined, which would end up as a
  // word in the prompt below.
  const speaker = /<Subject N>: [^」]+/.exec(told)?.[0].replace("N", "1");
  expect(check(`${speaker}\n<Subject 1> speaks in Chinese: "你来了啊"`)).toBe("");
});

// A keyframe mark outranks the other words of a title: 段2 关键帧 场景锚点 names a scene and still counts
// as unknown. A bare name such as 林夏 is unknown too, as nothing in it tells a person from a place.
test.each([
  ["雨夜 空镜", "scene"],
  ["Product Shot 3", "product"],
  ["定妆照 林夏", "character"],
  ["段2 关键帧 场景锚点", "unknown"],
  ["KF-02 产品图", "unknown"],
  ["林夏", "unknown"],
])("a picture titled %s shows: %s", (title, role) => {
  expect(classifyRefRole({ title })).toBe(role);
});

test.each(["changjing-daihuo", "three-shot-film", "reference-video-recreation-workflow"])(
  "the prompt that %s teaches is not refused",
  (id) => {
    // The path climbs four directories from this test to reach the skills folder, so moving either
    // one breaks the read.
    const skill = readFileSync(join(import.meta.dirname, "../../../../skills", id, "SKILL.md"), "utf8");
    // Takes the first block fenced as text. A skill without one makes the match null, and the
    // destructuring throws instead of letting the test pass on nothing.
    const [, prompt] = /```text\n([\s\S]+?)```/.exec(skill)!;
    const refs = ["主画面", "商品"].map((title) => ({ id: title, title, type: "image", status: "ready" }));
    // Makes sure that the block holds a spoken line; otherwise a prompt without dialogue could
    // pass the check below without trying the speech rules.
    expect(prompt).toContain("speaks in Chinese");
    // Only errors have to be absent. Warnings aren't compared, so a taught prompt may still give
    // some.
    expect(preflightVideoPrompt({ prompt, refs, seconds: 5 })).toMatchObject({ errors: [] });
  },
);
