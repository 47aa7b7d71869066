/*
 * Compiles segment prompts from small shots and references, and matches them against patterns,
 * since the fixed wording around the tested part is long. Steps that edit a finished prompt, the
 * bridge to the previous segment and the locked voices, are run twice to show that the second run
 * changes nothing. The rest covers which references are kept, and how a director's answer is
 * parsed and its shots grouped into chains.
 */
import { describe, expect, it } from "vitest";
import { promptFormatIssue } from "../../prompts/prompt-format";
import { buildExecutionSchedule, parseDirectorPlanJson } from "./director-plan";
import { compileLongfilmH3Prompt, type SegmentPromptOptions } from "./segment-prompt";
import { trimRefsToH3Budget } from "./segment-references";
import { injectVoiceLockIntoPrompt } from "./voice-lock";

/**
 * The line break has to come out as a single space, as the patterns below expect.
 */
const shot = { prompt: "她推门\n进来", line: "我回来了" };
/**
 * Two beats need exactly one cut, or the timeline is ignored. The empty second beat falls back on
 * the prompt of the whole shot.
 */
const timeline = { ...shot, beats: [{ prompt: "推门" }, {}], cuts: [{ offset: 4.5 }] };
const lead = { id: "lead", role: "character", label: "阿青" };
/**
 * Pictures are numbered before videos: the last frame becomes Subject 1, the lead 2 and the clip
 * 3. The space in the id shows that markers encode it.
 */
const tail = {
  images: [{ id: "last frame", role: "tail_frame" }, lead],
  videos: [{ id: "clip", role: "tail_clip" }],
};
/**
 * Has all six fields, so compiling it again passes it through instead of wrapping it. The tests of
 * length, bridging and voices build on it.
 */
const written = compileLongfilmH3Prompt({ shot, refs: { images: [lead] } });

describe("a segment's prompt", () => {
  // Some rows differ in one detail only. A Subject 1 whom the text defines moves to 2 behind the
  // lead's picture, but stays where the colon introduces speech. A shot's 师傅 finds the voice of
  // 陈师傅, whereas 小周妈妈 must not borrow that of 小周. In the scene without people the soundscape ends
  // after the ambience, as the default sounds of clothes and breath would need somebody there.
  it.each<[SegmentPromptOptions, RegExp]>([
    [{ shot }, /\[Shot 1\] 她推门 进来 人物清晰.*「我回来了」。 画面干净/],
    [
      { shot: timeline, audioSource: "original" },
      /推门 直接硬切.* \[Shot 2\] At 00:04\.500, 她推门 进来 画面干净/,
    ],
    [{ shot, audioSource: "narration" }, /进来 人物保持自然神态[^「]*$/],
    [
      { shot: { prompt: "<Subject 1>：外婆，花白头发。<Subject 1> 抬头" }, refs: { images: [lead] } },
      /<Subject 2>：外婆，花白头发。<Subject 2> 抬头/,
    ],
    [
      { shot: { prompt: "<Subject 1>：笑着说「来了。」" }, refs: { images: [lead] } },
      /<Subject 1>：笑着说「来了。」/,
    ],
    [{ shot, refs: { audios: [{}] } }, /来自 @音1 的.*（角色1）[\s\S]*人物按 <Audio 1> 的音色/],
    [
      { shot, refs: tail, isContinuation: true },
      /@<ref:last%20frame>[\s\S]*\[连续续写\][\s\S]*紧接 <Subject 3> .*对齐 <Subject 1> .*主体人物保持 <Subject 2> 的/,
    ],
    [
      { shot, refs: { images: [{ id: "k", role: "Keyframe" }], videos: [{ id: "v", role: "ref_clip" }] } },
      /\[Shot 1\] 起幅严格对齐 <Subject 1> .*沿用 <Subject 2> 的/,
    ],
    [
      { shot: { ...shot, line: "旁白：这条街一百年没有变过。" } },
      /画外旁白清晰自然地念出一遍，画面里的人不开口：「这条街一百年没有变过。」/,
    ],
    [
      {
        shot: { ...shot, line: "林夏（旁白）：那年我十八。", characters: ["林夏"] },
        refs: { audios: [{ speaker: "林夏" }] },
      },
      /林夏的画外音按 <Audio 1> 的音色与语气，清晰自然地念出一遍，画面里的人不开口：「那年我十八。」/,
    ],
    [
      { shot: { ...shot, line: "（OS）我不能输。", characters: ["林夏"] } },
      /林夏的画外音清晰自然地念出一遍，画面里的人不开口：「我不能输。」/,
    ],
    [
      {
        shot: { ...shot, characters: ["师傅"] },
        storyBible: { characters: [{ name: "陈师傅" }] },
        refs: { audios: [{ speaker: "陈师傅" }] },
      },
      /人物按 <Audio 1> 的音色/,
    ],
    [
      {
        shot: { ...shot, characters: ["小周妈妈"] },
        storyBible: { characters: [{ name: "小周" }] },
        refs: { audios: [{ speaker: "小周" }] },
      },
      /人物清晰自然地/,
    ],
    [{ shot: { ...shot, line: "画外音：三年后。" } }, /画面里的人不开口：「三年后。」/],
    [
      { shot: { prompt: "雪山日出", characters: [] }, storyBible: { characters: [{ name: "阿青" }] } },
      /声场与上一镜保持一致。\n/,
    ],
    [{ shot: timeline, refs: { images: [lead] } }, /推门\n硬切进入下一镜.*\n\[Shot 2\] .*「我回来了」。\n\n/],
  ])("case %#", (options, expected) => {
    const prompt = compileLongfilmH3Prompt(options);
    expect(prompt).toMatch(expected);
    expect(promptFormatIssue(prompt, options.refs ? [{ label: "音1" }] : [])).toBe("");
  });

  it("drops its retention field when it is too long", () => {
    // The prompt stands once in the result, so each added character lengthens that by one and the
    // whole comes to exactly the given length.
    const padded = (length: number) =>
      compileLongfilmH3Prompt({
        shot: { ...shot, prompt: shot.prompt + "字".repeat(length - written.length) },
        refs: { images: [lead] },
      });
    // The limit itself still fits: 3400 characters keep the field, 3401 lose it.
    expect([3400, 3401].map((length) => padded(length).includes("retention_analysis"))).toEqual([
      true,
      false,
    ]);
  });

  // Here the lead already is Subject 1 in the finished text, so the frame and the clip are added
  // behind it as 2 and 3, unlike in a fresh compile. Without references the bridge speaks of the
  // previous segment in general words.
  it.each([
    [
      tail,
      /<Subject 2>：来自 @<ref:last%20frame>.*\n<Subject 3>：.*\n\nsummary[\s\S]*\n\[Shot 1\] 紧接 <Subject 3> /,
    ],
    [{}, /\n\[Shot 1\] 紧接上一段结尾/],
  ])("written in fields, is bridged once, in its timeline (%#)", (refs, expected) => {
    const continued = (prompt: string) =>
      compileLongfilmH3Prompt({ shot: { prompt }, refs, isContinuation: true });
    // The music field is taken out so that the compiler has to put it back; the comparison below
    // then also proves that it is not added twice.
    const once = continued(written.replace("\n\nnon_diegetic_music: N/A", ""));
    expect(once).toMatch(expected);
    expect(promptFormatIssue(once, [{}])).toBe("");
    expect(continued(once)).toBe(once);
  });

  it("without definitions, names what it continues by itself, once", () => {
    // The flag is needed because this text lacks the fields by which a finished prompt is
    // recognised; without it, the text would be wrapped as a plain one.
    const continued = (prompt: string) =>
      compileLongfilmH3Prompt({ shot: { prompt }, refs: tail, isContinuation: true, rawStructured: true });
    const once = continued("integrated_multimodal_description: 小巷。[Shot 1] 老人站起来。");
    expect(once).toMatch(/\[Shot 1\] 紧接 @<ref:[^>]+> 结尾瞬间.*对齐 @<ref:last%20frame> /);
    expect(continued(once)).toBe(once);
  });
});

it("keeps voices, then the video, then the most needed pictures", () => {
  const many = (count: number, role = "") =>
    Array.from({ length: count }, (_, at) => ({ id: `${role}${at}`, role }));
  const kept = trimRefsToH3Budget({
    audios: many(4),
    videos: many(2),
    images: [...many(9, "scene"), ...many(1, "keyframe")],
  });
  expect([kept.audios.length, kept.videos.length]).toEqual([3, 1]);
  // Eight pictures stay. The keyframe survives although it comes last, at the cost of scene7 and
  // scene8, and the order given is kept.
  expect(kept.images.map(({ id }) => id).slice(5)).toEqual(["scene5", "scene6", "keyframe0"]);
});

describe("locked voices", () => {
  // The second voice has its id on its node and no name, so it gets a default one. The third has
  // no id and must leave no trace.
  const voices = [{ audioId: "v1", speakerName: "阿青" }, { node: { id: "v2" } }, { label: "没有样本" }];

  // The last row removes the retention field first, to show that it is created anew in front of
  // the description.
  it.each([
    ["她推门进来", /^音色参考 @<ref:v1>（阿青：.*；音色参考 @<ref:v2>（角色：.*。\n她推门进来$/],
    [
      written,
      /不提供动作。；对白音色参考 <Audio 1>\n<Audio 1>：.*\n<Audio 2>：.*（角色2）.*\n\nsummary[\s\S]*（角色2对白）.*\n\ndetailed/,
    ],
    [
      written.replace(/retention_analysis:[\s\S]*?\n\n/, ""),
      /。\n\nretention_analysis:\n<Audio 1>.*音色与语速.*\n<Audio 2>.*音色、共鸣.*\n\ndetailed_description/,
    ],
  ])("are written once, case %#", (prompt, expected) => {
    const locked = injectVoiceLockIntoPrompt(prompt, voices);
    expect(locked).toEqual({ changed: true, prompt: expect.stringMatching(expected) });
    expect(injectVoiceLockIntoPrompt(locked.prompt, voices).changed).toBe(false);
    // With room for one character less than the result needs, the prompt comes back untouched
    // rather than cut short.
    expect(injectVoiceLockIntoPrompt(prompt, voices, locked.prompt.length - 1)).toEqual({
      changed: false,
      prompt,
    });
  });
});

describe("a director's plan", () => {
  // Only the second, third and fifth of these words continue the shot before; the others count as
  // hard cuts.
  const shots = ["无缝", "Continue", "一镜到底", "continuation", "tail_clip"].map((handoff) => ({
    scene: "景",
    handoff,
  }));

  it("is read under the names that models use", () => {
    const characters = [{ role: "甲" }, { sample_line: "只有台词" }, { visual: "高个" }, { name: "丁" }];
    const answer = JSON.stringify({
      style: "胶片\n质感",
      characters,
      scenes: [{}, { title: "街" }],
      shots: [...shots, 7, {}],
    });
    // Expected arrays must match in length, so the 7 and the empty shot have to be dropped. The
    // street keeps the number of its place, scene_2, although the empty scene before it is gone.
    expect(parseDirectorPlanJson(`好的：\`\`\`json\n${answer}\n\`\`\` 完`)).toMatchObject({
      styleBible: "胶片 质感",
      characters: [{ name: "甲" }, { appearance: "高个" }],
      scenes: [{ id: "scene_2", name: "街" }],
      shots: ["hard_cut", "continue", "continue", "hard_cut", "continue"].map((transitionType) => ({
        transitionType,
      })),
    });
    // A line without a picture makes no shot, and without shots there is no plan.
    expect(parseDirectorPlanJson('{"shots":[{"line":"没有画面"}]}')).toBeUndefined();
  });

  // Each group is a chain of shot indices. In hybrid mode shot 3 is a hard cut and starts a new
  // one.
  it.each([
    ["hybrid", "012 34"],
    ["chain", "01234"],
    ["anchor", "0 1 2 3 4"],
  ])("runs in %s mode as %s", (mode, chains) => {
    expect(
      buildExecutionSchedule(shots, mode)
        .map((chain) => chain.join(""))
        .join(" "),
    ).toBe(chains);
  });
});
