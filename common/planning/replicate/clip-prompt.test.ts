/*
 * Compiles prompts from small inputs and checks telling phrases instead of whole texts, so that
 * other wording may change freely. The first tests settle who or what a subject number stands for,
 * and who speaks which line in which voice. A plain compiled prompt then serves as the sound
 * sample that the format check gets in damaged forms. The last tests cover the orders for
 * keyframes, and the mending of an optimised answer against the draft that it came from.
 */
import { expect, it } from "vitest";
import { promptFormatIssue } from "../../prompts/prompt-format";
import { type ClipPromptInput, compileH3Prompt } from "./clip-prompt";
import { buildKeyframeSynthesisPrompt } from "./keyframe-prompt";
import { checkedOptimization } from "./optimization";

const frame = { keyframes: [{ index: 1 }] };
const clerk = { kind: "role", name: "店员·白衬衫", index: 2 };
const labelled = (...labels: string[]) => labels.map((label) => ({ label }));

// Numbers and names to trace: 9.6 seconds are announced as 10, and a span of 9 over three frames
// starts them at 0, 3 and 6 seconds, with one sentence each. Double quotes within a line become
// single ones. 包 turns into a subject where it stands alone, but not in 面包 or 包子铺. Where a voice
// must be absent, the pattern has "with" straight after "Chinese", so a timbre between them fails
// the case.
it.each<[string, ClipPromptInput, (string | RegExp)[]]>([
  [
    "a replaced person speaks and leaves the old outfit behind",
    { ...frame, anchors: [clerk], seconds: 9.6, dialogue: '说"好"', shotVisual: "8K 穿白色衬衫的店员微笑。" },
    [
      /^subject_definitions:\n<Subject 1>: Scene keyframe.*\n<Subject 2>: Character \(店员\) from @图2/,
      "This 10-second 9:16 sequence executes a grounded single-take performance, combining shot composition through <Subject 1>, character identity from <Subject 2>.",
      "Scene staging: <Subject 2>(店员)微笑.",
      "<Subject 2> (店员) replaces 店员·白衬衫 in <Subject 1>",
      /<Subject 2> inhales quietly.*clip end\): "说'好'"/,
    ],
  ],
  [
    "turns go to their speakers, a voice to whose it is",
    {
      ...frame,
      anchors: [clerk],
      unreplacedRoles: ["顾客"],
      voiceRoles: ["店员"],
      dialogue: "店员：您好\n顾客：来一杯",
    },
    [
      "intact while replacing ONLY 店员·白衬衫 with <Subject 2>",
      '<Subject 2> (店员) speaks in Chinese using vocal timbre from <Audio 1> with natural conversational cadence: "您好"; 顾客 speaks in Chinese with natural conversational cadence: "来一杯".',
    ],
  ],
  [
    "each speaks in their own voice",
    {
      ...frame,
      anchors: [clerk],
      people: ["顾客·红裙"],
      voiceRoles: ["音色样本 · A", "音色样本 · B"],
      voiceSpeakers: ["店员·白衬衫", "顾客·红裙"],
      dialogue: "顾客：来一杯\n店员：您好",
    },
    [
      /顾客 speaks in Chinese using vocal timbre from <Audio 2> with .*\(店员\) speaks in Chinese using vocal timbre from <Audio 1> with/,
    ],
  ],
  [
    "where only a narrator speaks, the voice is theirs",
    { ...frame, anchors: [clerk], voiceRoles: ["店员"], dialogue: "旁白：三年后。" },
    [/旁白 speaks off screen, with closed lips, in Chinese using vocal timbre from <Audio 1>/],
  ],
  ...[true, false].map((hasOneVoice): [string, ClipPromptInput, RegExp[]] => [
    `a film's ${hasOneVoice ? "only voice is everybody's" : "last of several voices stays with its person"} where no line names anybody`,
    {
      ...frame,
      unreplacedRoles: ["妈妈·碎花裙"],
      voiceRoles: ["音色样本 · A"],
      voiceSpeakers: ["女主·白衬衫"],
      hasOneVoice,
      lines: ["我家娃上个月还喊热", "现在一觉到天亮"],
      dialogue: "现在一觉到天亮",
    },
    [
      hasOneVoice
        ? /妈妈 speaks naturally in Chinese using vocal timbre from <Audio 1> with/
        : /妈妈 speaks naturally in Chinese with/,
    ],
  ]),
  [
    "a narrator has nobody's voice",
    { ...frame, anchors: [clerk], voiceRoles: ["店员"], dialogue: "（旁白）三年后。\n店员：您好" },
    [
      /旁白 speaks off screen, with closed lips, in Chinese with [^;]*"三年后。"; .*\(店员\) speaks in Chinese using vocal timbre/,
    ],
  ],
  [
    "a replaced product is not ordered by its old name",
    {
      ...frame,
      anchors: [clerk, { kind: "product", name: "金色咖啡机", targetName: "银色保温杯", index: 3 }],
      shotVisual: "店员举起银色保温杯",
    },
    ["Scene staging: <Subject 2>(店员)举起<Subject 3>."],
  ],
  [
    "a product of one sign is not replaced inside other words",
    {
      ...frame,
      anchors: [{ kind: "product", name: "帆布袋", targetName: "包", index: 2 }],
      shotVisual: "女孩拿着面包，背着包走进包子铺",
    },
    ["Scene staging: 女孩拿着面包，背着<Subject 2>走进包子铺."],
  ],
  [
    "a replaced place is not ordered by its old name, and what is called after it is no place",
    {
      ...frame,
      anchors: [{ kind: "scene", name: "咖啡店", targetName: "厨房", index: 2 }],
      shotVisual: "女主播在厨房拿起厨房湿巾",
    },
    ["Scene staging: 女主播在<Subject 2>拿起厨房湿巾.", "practical lighting follow <Subject 2>."],
  ],
  [
    "the motion clip follows the pictures, and things are named in the timeline",
    {
      ...frame,
      hasActionRef: true,
      ratio: "16:9",
      anchors: [
        { kind: "product", index: 2 },
        { kind: "scene", index: 3 },
      ],
    },
    [
      /<Subject 4>: Motion and pacing reference from @视频1.*original background/,
      "16:9 widescreen",
      /\[Shot 1\].*<Subject 2> appears clearly in frame.*lighting follow <Subject 3>\./,
    ],
  ],
  [
    "several frames share the span and the line",
    {
      keyframes: [{}, {}, {}],
      hasSynthesizedKeyframe: true,
      span: 9,
      dialogue: "一。二。三。",
      voiceDescription: "清亮",
    },
    [
      "<Subject 2> (at beat 2): partially_preserved",
      /\[Shot 2\] At 00:03\.000,.*cadence: "二。"\n\[Shot 3\] At 00:06\.000,.*clip end\): "三。"/,
      "Spoken voice, consistent across segments: 清亮",
    ],
  ],
  [
    "a line that cannot be divided runs through its frames",
    { keyframes: [{}, {}], hasSynthesizedKeyframe: true, span: 8, dialogue: "半夜喝奶粉再也不用等了" },
    [/\[Shot 1\].*"半夜喝奶粉再也不用等了"\.?\n\[Shot 2\].*runs on here/],
  ],
])("%s", (_, input, expected) => {
  const prompt = compileH3Prompt(input);
  // A string must occur as it stands. In a pattern the dot stops at a line break, so a match that
  // goes on into the next shot has to spell out \n.
  for (const part of expected) expect(prompt).toMatch(part);
  // One list serves all cases: a label that a prompt does not use is no issue, while a token
  // without a label is.
  expect(promptFormatIssue(prompt, labelled("图1", "图2", "图3", "音1", "音2", "视频1"))).toBe("");
});

// A colon alone does not make a speaker. 店员 and 小美 name the clerk and 店长 is among the people, but
// 重点来了 and 店员推荐 are nobody, so they stay within the spoken words. Two unknown names that open
// successive lines do count.
it.each([
  ["重点来了：这款杯子只要九十九", '"重点来了：这款杯子只要九十九"'],
  [
    "店员：这款杯子只要九十九",
    '<Subject 2> (店员) speaks in Chinese with natural conversational cadence: "这款杯子只要九十九"',
  ],
  ["店员推荐：这款最好卖", '"店员推荐：这款最好卖"'],
  ["小美（笑）：来了", '<Subject 2> (店员) speaks in Chinese with natural conversational cadence: "来了"'],
  [
    "旁白：夜深了",
    '旁白 speaks off screen, with closed lips, in Chinese with natural conversational cadence: "夜深了"',
  ],
  [
    "（OS）我不能输",
    '<Subject 2> speaks off screen, with closed lips, in Chinese with natural conversational cadence: "我不能输"',
  ],
  ["店长：来了", '店长 speaks in Chinese with natural conversational cadence: "来了"'],
  ["小王：来了\n小李：坐", '小王 speaks in Chinese with natural conversational cadence: "来了"; 小李 speaks'],
])("of %j only a speaker's name is left unsaid", (dialogue, said) => {
  // With this second name, 小美's line goes to <Subject 2>, who is still labelled 店员.
  const anchors = [{ ...clerk, replacementName: "小美" }];
  expect(compileH3Prompt({ ...frame, anchors, people: ["店长·西装"], dialogue })).toContain(said);
});

it("whoever speaks again beside the cast says their own lines", () => {
  // The clip holds one line of 顾客, whom neither the anchors nor any list of people names. Her
  // second line stands only in the lines of the whole.
  const lines = ["店员：您好，要点什么？", "顾客：来一杯拿铁。", "顾客：再要一个三明治。"];
  // Turns are joined by semicolons, so [^;]* keeps the name and the words within one turn.
  expect(compileH3Prompt({ ...frame, anchors: [clerk], dialogue: lines[1], lines })).toMatch(
    /顾客 speaks in [^;]*: "来一杯拿铁。"/,
  );
});

const sound = compileH3Prompt(frame);
it.each([
  [sound.replace("summary:", "summary ："), ["图1"], ""],
  [sound.replace("summary:", ""), ["图1"], "字段"],
  [sound.replace("N/A", " "), ["图1"], "字段"],
  [sound, [], "字段"],
  [sound.replace("@图1", "@图12"), ["图1", "图2"], "素材 @图12。"],
  ["integrated_multimodal_description: a\noverall_soundscape: b\nnon_diegetic_music: c", [], ""],
])("the format check, case %#", (prompt, labels, issue) => {
  // An empty string would match any answer, so a case that expects no issue needs the pattern for
  // an empty one.
  expect(promptFormatIssue(prompt, labelled(...labels))).toMatch(issue || /^$/);
});

it("a keyframe's order counts only the slots that are sent", () => {
  // The clerk has no src and is not sent. The product therefore gets number 2 although it is
  // second in the list; a Reference 3 would mean that he was counted.
  const order = buildKeyframeSynthesisPrompt({
    slots: [clerk, { kind: "product", name: "杯子", replacementName: "咖啡机", src: "machine.png" }],
  });
  expect(order).toContain("Reference 2 defines the replacement product (咖啡机)");
  expect(order).not.toMatch(/Reference 3|店员|watermarks|Rebuild/);
  // With no picture to send, the order is another one: it asks for the shot to be rebuilt.
  expect(buildKeyframeSynthesisPrompt({ slots: [clerk] })).toMatch(/Rebuild this shot.*watermarks/);
});

it("a new person is not painted into a frame that shows only the product", () => {
  const slots = [{ kind: "product", name: "杯子", src: "cup.png" }];
  const orders = [slots, [...slots, { ...clerk, src: "lin.png" }]].map((all) =>
    buildKeyframeSynthesisPrompt({ slots: all }),
  );
  expect(orders.map((order) => order.includes("a frame without people stays without people"))).toEqual([
    false,
    true,
  ]);
});

it("an optimised prompt gets back a binding that it lost, and the shared voice", () => {
  // 图12 contains 图1, so a plain search for the lost label would still find something and miss the
  // gap.
  const draft = compileH3Prompt({ ...frame, anchors: [{ ...clerk, index: 12 }] });
  // The voice line adds 8 characters to the draft, so 20 leave room for the whole repair.
  const task = {
    draft,
    own: [],
    language: "zh",
    voice: "清亮",
    hasLine: true,
    references: labelled("图1", "图12"),
    maxChars: draft.length + 20,
  };
  const answer = draft.replace(/<Subject 1>: .*\n/, "");
  const mended = checkedOptimization(answer, task);
  expect(mended).toBe(draft.replace("overall_soundscape:\n", "overall_soundscape:\n口播音色：清亮\n"));
  // The binding alone would just fit here, but not with the voice line. The answer then comes back
  // untouched instead of half mended.
  expect(checkedOptimization(answer, { ...task, maxChars: draft.length })).toBe(answer);
});
