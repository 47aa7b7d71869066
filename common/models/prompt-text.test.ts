/*
 * Follows a prompt from its stored tokens through slot labels and wired text to the string that is
 * sent, and a script to the words that are spoken. Most cases build a small scene from a list of
 * nodes and "from>to" edges, then compare the result as a whole, so blanks, line breaks and order
 * count. The order of the edges matters, because slots are numbered and sections are placed by it.
 * The last case changes one node step by step, so its checks depend on the order in which they
 * run.
 */
import { describe, expect, it } from "vitest";
import { cutPrompt, promptMarker, promptMarkers, stripPromptMarker } from "../prompts/prompt-tokens";
import {
  appendVideoEndingHint,
  VIDEO_DIALOGUE_ENDING_HINT,
  VIDEO_DIALOGUE_ENDING_HINT_EN,
} from "../prompts/reference-text";
import { SILENT_SHOT, withDialogueLine } from "./dialogue";
import { connectedTextContext, nodeTextPayload } from "./inputs";
import { audioNarration, narrationLine } from "./narration";
import { bindPromptLabels, normalizePromptMentions, restoreReferenceTokens } from "./prompt-labels";
import {
  dropReference,
  generationPromptFor,
  promptTextForModel,
  prunePromptReferences,
  referenceSourceOf,
} from "./prompt-text";
import { referenceRow, tokenChips } from "./reference-row";
import { image, sceneOf } from "./scene.fixture";
import type { GenerationRecord } from "./types";

/**
 * The title heads the section of wired text, as 【t】 does below; an empty one makes the section
 * fall back to 【文本】.
 */
const text = (id: string, words: string, title = id) => ({ id, type: "text", title, text: words });
/**
 * One fixture for two readings: as Markdown it keeps the empty row and escapes the pipe in the
 * header, as narration it loses both the header and the empty row.
 */
const table = {
  id: "t",
  type: "table",
  columns: ["镜头", "台|词"],
  rows: [
    ["1", "走\n\n进来"],
    ["", ""],
    ["2", "**停**下"],
  ],
};

describe("reference tokens", () => {
  it("survive any id and are found again", () => {
    // A blank, a slash, a percent sign and angle brackets could each be confused with the token's
    // own syntax, so the id must come back exactly.
    for (const id of ["node-1", "角色 A/1", "100%", "a<b>c"]) {
      expect(promptMarkers(`x${promptMarker(id)}y`)).toMatchObject([{ from: 1, refId: id }]);
    }
    // Written by hand and not by promptMarker: a lone percent sign is no valid escape, and the id
    // must still be read as it stands.
    expect(promptMarkers("@<ref:100%>")[0].refId).toBe("100%");
  });

  it("take their space along when they go", () => {
    // The first token takes one blank with it, so no double blank stays behind. The second stands
    // right after a comma and has none to take.
    expect(stripPromptMarker("看 @<ref:a> 和 @<ref:b> 走，@<ref:a>停", "a")).toBe("看 和 @<ref:b> 走，停");
  });

  it.each([
    ["half a token", `${"字".repeat(8)}@<ref:abc>`, 12, "字".repeat(8)],
    ["half a slot label", "看着@图12走", 5, "看着"],
    ["half a character", "走😀", 2, "走"],
    ["nothing at all", "走进来", 3, "走进来"],
  ])("a cut leaves no %s", (_, prompt, limit, cut) => {
    expect(cutPrompt(prompt, limit)).toBe(cut);
  });
});

describe("the prompt as models read it", () => {
  // The id must stay "v", since the edges of the scenes below lead to it.
  const node = (prompt: string, fields: GenerationRecord = {}): GenerationRecord => ({
    id: "v",
    type: "video",
    modelId: "video-fast",
    prompt,
    ...fields,
  });
  // Each kind is numbered by itself, so a is 图1, b is 图2 and s is 音1.
  const scene = sceneOf(
    [image("a"), image("b"), { id: "s", type: "audio", src: "s.wav" }],
    ["a>v", "b>v", "s>v"],
  );

  it("names slots, drops what is gone and leaves no gap", () => {
    // The token for "gone" has no slot and becomes nothing; the two blanks around it shrink to
    // one. Line breaks are kept, as only runs of blanks and tabs are joined.
    expect(promptTextForModel(scene, node(" @<ref:b> 走向 @<ref:gone> @<ref:a>\n说 @<ref:s> "))).toBe(
      "@图2 走向 @图1\n说 @音1",
    );
  });

  it("calls a picture and its copy, which go along once, by both names", () => {
    // The film holds a, the canvas holds copy, and both have the source her.png. The one slot
    // carries the id of copy, so the token for a is matched by its source.
    const film = node("@<ref:a> 走向门口", { references: [{ id: "a", src: "her.png", viaPrompt: true }] });
    const copied = sceneOf([image("copy", { src: "her.png" })], ["copy>v"]);
    expect(promptTextForModel(copied, film)).toBe("@图1 走向门口");
    expect(tokenChips(copied, film).get("@<ref:a>")).toMatchObject({ name: "copy", idle: "" });
    // The old token for a also counts as copy, so nothing is taken as forgotten and added a second
    // time.
    expect(restoreReferenceTokens(copied, film, "@图1 跑向门口", film.prompt!)).toBe("@<ref:copy> 跑向门口");
  });

  it("numbers what a film has copied where its card is named", () => {
    // The token names the card a, but the film's copy has an id of its own; `of` leads to the
    // copy, and its source to the slot.
    const references = [{ id: "lf-char-1", of: "a", name: "保温杯", src: "cup.png" }];
    const segment = node("她举起 @<ref:a>", { references });
    expect(promptTextForModel(sceneOf([image("a", { src: "cup.png" })], []), segment)).toBe("她举起 @图1");
  });

  it("goes back to tokens, with 图1 apart from 图10 and forgotten references at the end", () => {
    expect(bindPromptLabels(scene, node(""), "@图1 和 @图10")).toBe("@<ref:a> 和 @图10");
    // b was named before the rewrite and is missing after it, so its token is added at the end; a
    // is still there and is not added again.
    expect(restoreReferenceTokens(scene, node(""), "@图1 遇见 @图1", "@<ref:a> @<ref:b>")).toBe(
      "@<ref:a> 遇见 @<ref:a> @<ref:b>",
    );
  });

  it("reads hand-written file names as what they name", () => {
    const named = sceneOf([image("a", { title: "女主定妆照.png" })], ["a>v"]);
    expect(normalizePromptMentions(named, node(""), "@女主定妆照.png #古风 走来 @背景音乐 响起 @图1走")).toBe(
      "@图1 走来 「背景音乐」 响起 @图1走",
    );
  });

  it.each([
    ["@小美妈妈在厨房做饭，阳光照进来 #古风", "@图2在厨房做饭，阳光照进来 #古风"],
    ["@小美走来，@小美妈妈.png，笑着", "@图1走来，@图2，笑着"],
    ["@IMG_20240102和@img_20240101", "@图4和@图3"],
    ["@小美妈，笑着", "@图2，笑着"],
    ["@背景音乐，响起", "「背景音乐」，响起"],
    ["@品牌标志设计放在右下角", "@图5放在右下角"],
    ["底部写 hello@kelvo.com", "底部写 hello@kelvo.com"],
    ["@小美2走来", "「小美2走来」"],
    ["@女主角坐在窗边，手里捧着一杯热拿铁。背景虚化。", "@图6坐在窗边，手里捧着一杯热拿铁。背景虚化。"],
    ["让 @女主角妈妈 站在门口", "让 @图7 站在门口"],
    ["照 @Clip01_KF2.png 的光线重画", "照 @图9 的光线重画"],
    ["照 @Clip01_KF 的光线重画", "照 「Clip01_KF」 的光线重画"],
    ["请@小王看一下，画面要温暖", "请「小王看一下」，画面要温暖"],
    ["@小王：@旁白.mp3,开始", "「小王」：「旁白.mp3」,开始"],
    ["@女主角 副本走向@女主角 和@产品图 白底.png", "@图10走向@图6 和@图11"],
  ])("keeps what follows a name: %s", (prompt, read) => {
    // The place in this list gives the label: 小美.png is 图1 and 产品图 白底.png is 图11. A new title
    // belongs at the end, or the expected labels above shift.
    const pictures = [
      "小美.png",
      "小美妈妈.png",
      "IMG_20240101.jpg",
      "IMG_20240102.jpg",
      "品牌标志设计稿.png",
      "女主角",
      "女主角妈妈",
      "Clip01_KF1.png",
      "Clip01_KF2.png",
      "女主角 副本",
      "产品图 白底.png",
    ];
    const named = sceneOf(
      pictures.map((title, at) => image(`p${at}`, { title, src: title })),
      pictures.map((_, at) => `p${at}>v`),
    );
    expect(normalizePromptMentions(named, node(""), prompt)).toBe(read);
  });
});

describe("wired text", () => {
  it("becomes one section a source, tables as Markdown", () => {
    // The edges put the table first although it is the last node, and the blank text gets no
    // section.
    const scene = sceneOf([text("a", " 第一段 ", ""), text("blank", "  "), table], ["t>n", "a>n", "blank>n"]);
    const context = connectedTextContext(scene, { id: "n", type: "image" });
    expect(context.text).toBe(
      "【表格】\n| 镜头 | 台\\|词 |\n| --- | --- |\n| 1 | 走 进来 |\n|  |  |\n| 2 | **停**下 |\n\n【文本】\n第一段",
    );
    expect(context.sources.map(({ id, rows }) => [id, rows])).toEqual([
      ["t", 3],
      ["a", undefined],
    ]);
    expect(nodeTextPayload(scene, image("x"))).toBe("");
  });

  // 100 and 6900 make 7000. Beside 6800 only 200 of that would be left, yet 600 are kept, so a
  // long prompt does not push the wired text out.
  it.each([
    [100, 6900],
    [6800, 600],
  ])("beside a prompt of %i characters keeps %i", (own, kept) => {
    const scene = sceneOf([text("t", "x".repeat(10_000))], ["t>n"]);
    const sent = generationPromptFor(scene, { id: "n", type: "image", prompt: "字".repeat(own) });
    // The match includes the heading and its line break, four signs that count towards the kept
    // length.
    expect(sent.match(/【t】\nx+/)?.[0]).toHaveLength(kept);
    expect(sent).toContain("…（参考内容已截断）\n</reference_text>\n\n<user_prompt>\n字");
  });

  it("is cut where it is longest, and the card says so", () => {
    const texts = [text("手册", "x".repeat(9000)), text("文案", "标题：夏日冰饮，第二杯半价")];
    const node = { id: "n", type: "image", prompt: "按文案做海报" };
    const scene = sceneOf([...texts, node], ["手册>n", "文案>n"]);
    const sent = generationPromptFor(scene, node);
    expect(sent).toMatch(/…（参考内容已截断）\n\n【文案】\n标题：夏日冰饮，第二杯半价\n<\/reference_text>/);
    // Read from what is sent instead of being fixed here, so that the number on the card is
    // checked against the real cut.
    const kept = sent.match(/x{9,}/)![0].length;
    const chips = referenceRow(scene, node).map((chip) => ("title" in chip ? chip.title : ""));
    expect(chips).toEqual([
      `由连线自动引用为参考文本（9000 字，放不下，只送出前 ${kept} 字）· 删除会断开画布连线`,
      "由连线自动引用为参考文本（13 字）· 删除会断开画布连线",
    ]);
    expect(kept).toBeGreaterThan(6900);
  });

  it("stands alone without a prompt, and an image prompt without it is sent as it is", () => {
    const scene = sceneOf([text("t", "雨夜")], ["t>n"]);
    // Nothing follows the closing tag: a missing prompt leaves no empty section behind.
    expect(generationPromptFor(scene, { id: "n", type: "image" })).toMatch(/<\/reference_text>$/);
    expect(generationPromptFor(sceneOf([]), { id: "n", type: "image", prompt: "雨夜" })).toBe("雨夜");
  });
});

describe("the closing hint", () => {
  it("is added once to free text", () => {
    const hinted = appendVideoEndingHint("他说：走吧");
    expect(hinted).toBe(`他说：走吧\n${VIDEO_DIALOGUE_ENDING_HINT}`);
    // A prompt that already carries the hint may pass through again and must not collect a second
    // one.
    expect(appendVideoEndingHint(hinted)).toBe(hinted);
  });

  it("stands before the soundscape of a structured prompt, whose speech is quickened up to there", () => {
    // The same pacing words stand in both fields, which shows that only those before the
    // soundscape are changed.
    const prompt =
      'detailed_description: he says "come in" with natural pacing\noverall_soundscape: rain with natural pacing';
    const hinted = appendVideoEndingHint(prompt);
    expect(hinted).toBe(
      'detailed_description: he says "come in" with brisk 1.3x rapid short-drama cadence without mid-sentence pause\n' +
        `${VIDEO_DIALOGUE_ENDING_HINT_EN}\n\noverall_soundscape: rain with natural pacing`,
    );
    expect(appendVideoEndingHint(hinted)).toBe(hinted);
  });

  it.each([
    ["<d>来了</d> at a calm pace", "<d>来了</d> at a brisk 1.3x rapid short-drama cadence"],
    ["A woman walks at a slow pace. No dialogue.", "A woman walks at a slow pace. No dialogue."],
  ])("makes %j faster only where somebody speaks", (described, sent) => {
    const field = "detailed_description: [Shot 1] ";
    expect(appendVideoEndingHint(field + described)).toBe(field + sent);
  });
});

describe("shots of a storyboard speak their line", () => {
  const line = "Spoken dialogue — say exactly: “你好”";
  // Only t is wired to the shot; the other two cards are reached through dialogueNodeId.
  const scene = sceneOf([text("t", " 你好 "), text("card", ""), text("silent", "（无台词）")], ["t>v"]);
  const shot = (fields: GenerationRecord): GenerationRecord => ({
    id: "v",
    type: "video",
    prompt: "他抬头",
    ...fields,
  });

  // The original sound and a named speaker both suppress the wired line. An empty line card
  // outranks the older dialogue stored on the shot. A compiled segment and a character transfer
  // are returned before any line or hint is added.
  it.each<[string, GenerationRecord, string]>([
    ["a re-shot one", { replicate: {} }, `他抬头 ${line}\n${VIDEO_DIALOGUE_ENDING_HINT}`],
    [
      "one whose prompt has a line already",
      { split: {}, prompt: "Spoken dialogue — Say exactly: no" },
      `Spoken dialogue — Say exactly: no\n${VIDEO_DIALOGUE_ENDING_HINT}`,
    ],
    [
      "a segment under the original sound",
      { longform: { audioSource: "original" } },
      `他抬头\n${VIDEO_DIALOGUE_ENDING_HINT}`,
    ],
    [
      "a segment that says who speaks",
      { longform: {}, prompt: "[Shot 1] 她说「保重」" },
      `[Shot 1] 她说「保重」\n${VIDEO_DIALOGUE_ENDING_HINT}`,
    ],
    [
      "one that ends in the fields of its sounds",
      { longform: {}, prompt: "[Shot 1] 他抬头\n\nnon_diegetic_music: N/A" },
      `[Shot 1] 他抬头 ${line}\n\nnon_diegetic_music: N/A`,
    ],
    ["a compiled segment", { longform: {}, prompt: "subject_definitions: x" }, "subject_definitions: x"],
    [
      "a workbench shot with an empty line card",
      { plevikShot: { dialogueNodeId: "card", dialogue: "旧" } },
      `他抬头\n${VIDEO_DIALOGUE_ENDING_HINT}`,
    ],
    [
      "a workbench shot whose line says that nobody speaks",
      { plevikShot: { dialogueNodeId: "silent" } },
      `他抬头\n${VIDEO_DIALOGUE_ENDING_HINT}`,
    ],
    ["a character transfer", { modelId: "minimax_h3_zm_titim" }, "他抬头"],
  ])("%s", (_, fields, sent) => {
    expect(generationPromptFor(scene, shot(fields))).toBe(sent);
  });
});

// With no prompt and no spoken words there is nothing to send, so the silent sentence stands in
// for the text.
it.each(["", "无台词"])("a shot of a split film with the line %j says that nobody speaks", (line) => {
  const scene = sceneOf([image("frame"), text("t", line)], ["frame>v", "t>v"]);
  const sent = generationPromptFor(scene, { id: "v", type: "video", prompt: "", split: {} });
  expect(sent).toContain(SILENT_SHOT);
});

it("a shot's speaker is known by the storyboard's other lines", () => {
  const shots = ["小美：早", "小刚：早", "小美：走吧"].map((dialogue, at) => ({
    id: `v${at}`,
    type: "video",
    parentId: "board",
    prompt: "走",
    replicate: { dialogue },
  }));
  expect(generationPromptFor(sceneOf(shots), shots[1])).toContain("小刚：“早”");
});

// 店员 comes from the title of the role card and 小美 from the picture's title. 保温杯 has neither, so
// its name and colon stay inside the quotation marks as words to be said.
it("a shot of a split film is spoken by those who have a card, and by nobody who is only in its prompt", () => {
  const said = ["店员：欢迎光临", "小美：你好", "保温杯：一整天的温度"].map((dialogue) => {
    const shot = { id: "v", type: "video", prompt: "保温杯特写", split: { roleNodeIds: ["a"] } };
    const card = { id: "a", type: "subject", title: "角色 A · 店员·白衬衫" };
    const photo = image("p", { title: "小美.png" });
    return generationPromptFor(sceneOf([card, photo, text("t", dialogue), shot], ["p>v", "t>v"]), shot);
  });
  expect(said).toEqual(
    ["店员：“欢迎光临”", "小美：“你好”", "“保温杯：一"].map((one) => expect.stringContaining(one)),
  );
});

// 老周 and 阿丽 are taken as speakers though they are not among the people given, while 注意 and 第一 stay
// part of the speech. The stage direction （喘气） is dropped.
it.each([
  ["小美：记得点赞", "小美：“记得点赞”"],
  ["小美：你怎么才来？小刚（喘气）：路上堵车了。", "小美：“你怎么才来？” 小刚：“路上堵车了。”"],
  ["老周：来了\n阿丽：坐\n老周：好", "老周：“来了” 阿丽：“坐” 老周：“好”"],
  ["（OS）我不能输", "(voice-over, lips closed)：“我不能输”"],
  ["注意：明天放假", "“注意：明天放假”"],
  ["第一：便宜\n第二：好用", "“第一：便宜\n第二：好用”"],
])("a re-shot shot says %j without the names of its people", (dialogue, said) => {
  expect(withDialogueLine("走", dialogue, { people: ["小美", "小刚"] })).toBe(
    `走 Spoken dialogue — say exactly: ${said}`,
  );
});

describe("a narration", () => {
  it("is the user's words, then the wired ones, with nothing that cannot be spoken", () => {
    const scene = sceneOf(
      [table, text("a", "# 标题\n- **重点** [链接](http://x)\n2. 第二\n\n---\n甲|乙")],
      ["t>n", "a>n"],
    );
    const { script, blocks } = audioNarration(scene, { id: "n", type: "audio", prompt: "开场 @<ref:x> 白" });
    // The break inside the first cell shrinks to one line, the empty row goes, and the rule of
    // dashes vanishes while the pipe becomes a comma.
    expect(script).toBe("开场 白\n\n1，走\n进来。\n2，停下。\n\n标题\n重点 链接\n2，第二\n甲，乙");
    expect(blocks.map((block) => block.rows)).toEqual([2, 0]);
    expect(narrationLine(undefined)).toBe("");
    const transcript = "早上好。\n\n--- 时间轴 ---\n[0.0s–1.0s] 早上\n[1.0s–3.0s] 好。";
    expect(narrationLine(transcript)).toBe("早上好。");
    // Only lines that open with a bracket and a digit belong to the timeline, so the sentence
    // after it is still spoken.
    expect(narrationLine(`${transcript}\n\n记得吃早饭。`)).toBe("早上好。\n记得吃早饭。");
  });
});

// Between Chinese characters stars count as emphasis only around two or more signs: *今天* loses
// them, 长*宽*高 keeps them. A single ~ is a range and stays.
it.each([
  ["现货 3~5 天发货，到手价 100~200 元", "现货 3~5 天发货，到手价 100~200 元"],
  ["9:00~18:00 营业", "9:00~18:00 营业"],
  ["尺寸 60*80 厘米，长*宽*高 60*80*40", "尺寸 60*80 厘米，长*宽*高 60*80*40"],
  ["关注 kelvo_design，文件 my_new_film", "关注 kelvo_design，文件 my_new_film"],
  [
    "这是**重点**内容，*轻声*说，~~原价~~ `现价` _斜体_ ***都要***",
    "这是重点内容，轻声说，原价 现价 斜体 都要",
  ],
  ["重点是*今天*下单，60cm*80cm，体积是长*宽*高", "重点是今天下单，60cm*80cm，体积是长*宽*高"],
  ["他说*慢慢来*。\n***\n```\n第二段\n```", "他说慢慢来。\n第二段"],
  ["* **第一**：3*4\n* 第二", "第一：3*4\n第二"],
])("of %j only the marks that enclose something are not spoken", (written, spoken) => {
  expect(narrationLine(written)).toBe(spoken);
});

it("a removed reference leaves no trace on its node, and a connection counts before a copy in the list", () => {
  const node: GenerationRecord = {
    id: "v",
    prompt: "@<ref:a> 看 @<ref:b>",
    references: [
      { id: "a", src: "a" },
      { id: "b", src: "b", viaPrompt: true },
    ],
    videoRefOrder: ["image:b", "image:a"],
    audioVoiceReferenceId: "a",
  };
  const subject = { id: "s", type: "subject", members: [{ id: "m", src: "m" }] };
  const scene = sceneOf([image("a"), subject], ["a>v", "s>v"]);
  // a is both wired and in the node's own list, and the edge wins; b is only in the list and so is
  // manual.
  expect(referenceSourceOf(scene, node, "a")).toEqual({ kind: "edge", id: "a", sourceId: "a" });
  expect(referenceSourceOf(scene, node, "m")).toEqual({ kind: "member", id: "m", sourceId: "s" });
  expect(referenceSourceOf(scene, node, "b")).toEqual({ kind: "manual", id: "b" });
  expect(referenceSourceOf(scene, node, "x")).toBeNull();

  // Changes only the node: the edge from a remains in the scene and has to be cut separately.
  dropReference(node, "a");
  expect(node).toMatchObject({
    prompt: "看 @<ref:b>",
    videoRefOrder: ["image:b"],
    audioVoiceReferenceId: "",
  });
  // b still has its token, so nothing goes. Once the prompt loses it, b is dropped because it came
  // in through the prompt; a reference without viaPrompt would stay.
  expect(prunePromptReferences(node)).toBe(false);
  node.prompt = "看";
  expect(prunePromptReferences(node)).toBe(true);
  expect(node.references).toEqual([]);
});
