/*
 * Checks what writeVideoNode does to the canvas and tells its agent, and which lines
 * storyboardLines and linesOfCell take from a table. On the fixture canvas, writes() shows the
 * cards that were laid and calls whatever was asked of it; a reuse ends with an update and a
 * patch. Calls within one test share their canvas and its records, so their order matters.
 */
import { expect, test } from "vitest";
import { CHARACTER_TRANSFER_VIDEO_MODEL } from "../../../common/models/catalogue";
import { linesOfCell } from "../../../common/planning/storyboard-lines";
import { fieldsOf } from "../../../common/values";
import { createCanvas } from "./canvas.fixture";
import { storyboardLines } from "./storyboard-lines";
import { writeVideoNode } from "./video-node";

// The prompts share 80 characters and differ in the last two, which still counts as the same wish.
// The card made has the same text but is ready, so it is passed over; an empty writes() shows that
// no second card was laid.
test("a wish that is repeated finds the video node that still waits", async () => {
  const prompt = "雨".repeat(80);
  const video = { type: "video", title: "AI 视频", prompt: `${prompt}停了` };
  const made = { ...video, id: "made", status: "ready", hasSrc: true };
  const canvas = createCanvas([made, { ...video, id: "waits", status: "empty", hasSrc: false }]);
  const repeated = await writeVideoNode({ prompt: `${prompt}下了` }, { canvas });
  expect(repeated).toMatchObject({ node_id: "waits", data: { reused: true } });
  expect(canvas.writes()).toEqual([]);
  expect(canvas.calls.slice(-2).map(({ args }) => args)).toMatchObject([
    { id: "waits", prompt: `${prompt}下了` },
    { id: "waits", seconds: undefined },
  ]);
  for (const { args } of canvas.calls.slice(-2)) {
    expect(args).not.toHaveProperty("reference_node_ids");
    expect(args).not.toHaveProperty("dialogue");
  }
  // What the user has set on the node stays, unless the call says otherwise.
  await writeVideoNode({ prompt: `${prompt}下了`, seconds: 12, resolution: "1080P" }, { canvas });
  expect(canvas.calls.at(-1)!.args).toMatchObject({ id: "waits", seconds: 12, resolution: "1080P" });
  const args = {
    prompt: `${prompt}走吧，好`,
    dialogue_lines: ["走吧", "好"],
    segment_index: 2.4,
    seconds: 300,
  };
  // With reuseDraft false a card is laid although a like one waits. The values are brought into
  // shape on the way: index 2.4 becomes 2, 300 seconds become 120, and the two lines are joined
  // with a line break.
  await writeVideoNode(args, { canvas, reuseDraft: false });
  expect(canvas.writes()).toMatchObject([{ segment_index: 2, dialogue: "走吧\n好", seconds: 120 }]);
  expect(await writeVideoNode({ prompt: " " }, { canvas })).toMatchObject({ ok: false });
});

// The prompts share 84 characters, so either card would do for the new wording. An id in others
// rules a card out: without theirs the second is found, and with both ruled out nothing is reused.
test("a card that waits for its task to send it is no draft of another task, whose own behind it is found", async () => {
  const start = "她在咖啡馆里，".repeat(12);
  const card = { type: "video", title: "一", status: "empty" };
  const canvas = createCanvas([
    { ...card, id: "theirs", prompt: `${start}浇花` },
    { ...card, id: "own", prompt: `${start}递咖啡` },
  ]);
  const write = (others: string[]) =>
    writeVideoNode({ title: "一", prompt: `${start}递冰咖啡` }, { canvas, others });
  expect(await write(["theirs"])).toMatchObject({ node_id: "own", data: { reused: true } });
  expect((await write(["theirs", "own"])).data).not.toHaveProperty("reused");
});

test("a clip that its film has written anew keeps its card, whatever that says; another film's, or another version, does not take it", async () => {
  const clip = { type: "video", status: "empty", prompt: "她推门", segment_index: 1 };
  const canvas = createCanvas([
    { ...clip, id: "next", segment_group: "《灯灭了 2》" },
    { ...clip, id: "own", segment_group: "《灯灭了》" },
  ]);
  // New words alone do not find the card, although group and index agree; its id in renewed does,
  // whether the words are the same or not. The card next has the same index but another group.
  const takesPlace = async (prompt: string, renewed?: string[]) => {
    const args = { prompt, segment_group: "《灯灭了》", segment_index: 1 };
    return (await writeVideoNode(args, { canvas, xijuGuard: { renewed } })).node_id === "own";
  };
  expect(await takesPlace("他点灯")).toBe(false);
  expect(await takesPlace("她推门", ["own"])).toBe(true);
  expect(await takesPlace("他关灯", ["own"])).toBe(true);
});

// 30 characters in 5 seconds are 6 a second and bring a warning; in 6 seconds they are 5 a second
// and bring none. Two writes show that the warning holds nothing back.
test("a clip with more to say than it has time for is written, and its agent hears of it", async () => {
  const canvas = createCanvas([]);
  const prompt = `<Subject 1>: Character, a cook.\n<Subject 1> speaks in Chinese: "${"面".repeat(30)}"`;
  const write = async (seconds: number) => (await writeVideoNode({ prompt, seconds }, { canvas })).data;
  expect(await write(5)).toMatchObject({ warning: expect.stringContaining("30 字 / 5s") });
  expect(await write(6)).toMatchObject({ warning: undefined });
  expect(canvas.writes()).toHaveLength(2);
});

test("whoever gives a clip more voices than its model takes hears which is not sent", async () => {
  const not_sent = [{ id: "d", title: "丁", reason: "最多 3 段角色音频，这段排在后面用不上" }];
  const canvas = { call: async () => ({ ok: true, error: "", node_id: "clip", data: { not_sent } }) };
  expect((await writeVideoNode({ prompt: "四个人说话" }, { canvas })).data).toMatchObject({ not_sent });
});

test("a repeated call leaves the words that the user has changed, and says so", async () => {
  const prompt = "雨".repeat(80);
  const node = {
    type: "video",
    title: "AI 视频",
    status: "empty",
    prompt: `${prompt}用户的`,
    isReworded: true,
  };
  const canvas = createCanvas([
    { ...node, id: "waits" },
    { id: "lamp", type: "image" },
  ]);
  const reference_node_ids = ["lamp"];
  const args = { dialogue_lines: ["走吧"], reference_node_ids };
  const { data } = await writeVideoNode({ ...args, prompt: `${prompt} @图1 走吧` }, { canvas });
  expect(data).toMatchObject({ reused: true, next_step: expect.stringContaining("用户已经改过") });
  const [update, patch] = canvas.calls.slice(-2);
  // The node's isReworded keeps the new prompt out of the update and the dialogue out of the
  // patch, while the references still go through.
  expect(update!.args).toEqual({ id: "waits", reference_node_ids });
  expect(patch!.args).not.toHaveProperty("dialogue");
});

test("who lays a film again, told otherwise, hears that its card says so by now", async () => {
  const prompt = "雪".repeat(80);
  const canvas = createCanvas([{ id: "waits", type: "video", title: "AI 视频", status: "empty", prompt }]);
  const { data } = await writeVideoNode({ prompt: `${prompt}，夜里` }, { canvas });
  expect(canvas.calls.find(({ tool }) => tool === "canvas_update_node")?.args?.prompt).toContain("夜里");
  expect(data).toMatchObject({ reused: true, next_step: expect.stringContaining("已经是这次写的") });
});

test("whoever may order a film's clips hears with each what it waits for, before its order is refused", async () => {
  const place = { segment_group: "《早市》", segment_index: 2 };
  const clip = { id: "second", type: "video", title: "二", status: "empty", prompt: "他笑了", ...place };
  const canvas = createCanvas([{ ...clip, whyHeld: "先只做第 1 段" }]);
  // False and left out differ here: with false the agent is told that it need not wait for the
  // user's press, so whyHeld must follow as the reason to wait; left out, the reason is not told.
  const nextStep = async (unattended?: boolean) =>
    fieldsOf((await writeVideoNode({ title: "二", prompt: "他笑了", ...place }, { canvas, unattended })).data)
      .next_step;
  expect(await nextStep(false)).toMatch(/不用等他点.*，但不是现在：先只做第 1 段$/);
  expect(await nextStep()).not.toContain("先只做");
});

test("only on the phone, where nobody can press it, an agent hears that it orders the film itself; a drama has its own way", async () => {
  const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
  const canvas = createCanvas([
    { id: "waits", type: "video", title: "猫", status: "empty", prompt: "猫醒了" },
  ]);
  const nextStep = async (prompt: string, who: object) =>
    fieldsOf((await writeVideoNode({ title: "猫", prompt }, { canvas, ...who })).data).next_step;
  for (const prompt of ["猫醒了", "猫跑了"]) {
    // The answer without guard or channel is the yardstick for the rest: a drama whose storyboard
    // is known must give exactly this, the others must begin with it and add a sentence.
    const told = await nextStep(prompt, {});
    expect(told).not.toContain("submit_video_node");
    const drama = { isDuanju: true, storyboardOf: () => "table" };
    expect(await nextStep(prompt, { channelContext, xijuGuard: drama })).toBe(told);
    // Whoever has ordered the film at the window need not press it either.
    expect(await nextStep(prompt, { unattended: false })).toMatch(new RegExp(`^${told}。.*不用等他点`));
    expect(await nextStep(prompt, { unattended: false, xijuGuard: drama })).toBe(told);
    // A trailer, for instance, is none of its clips; and not every kind of drama offers to make them.
    for (const other of [{ storyboardOf: () => undefined }, { isDuanju: false }]) {
      const onPhone = await nextStep(prompt, { channelContext, xijuGuard: { ...drama, ...other } });
      // Who presses it at home has said so, and buys nothing yet.
      expect(onPhone).toMatch(new RegExp(`^${told}。.*没说以后自己点.*submit_video_node`));
    }
  }
});

// Undefined in the last column means that the patch carries no model. The run's model is given
// only to a card with video-fast or none that becomes 30 s long in a run with video-value; a
// shorter length, another run's model or another model on the card changes nothing.
test.each([
  ["video-fast", 30, "video-value", "video-value"],
  ["", 30, "video-value", "video-value"],
  ["video-prism", 30, "video-value", undefined],
  ["video-fast", 12, "video-value", undefined],
  ["video-fast", 30, "video-film", undefined],
  ["bought-elsewhere", 30, "video-value", undefined],
])(
  "a waiting card of %j that becomes %i s long, in a run with %s, gets %j",
  async (own, seconds, modelId, given) => {
    const prompt = "雨停了";
    const canvas = createCanvas([
      { id: "waits", type: "video", title: "AI 视频", status: "empty", prompt, modelId: own },
    ]);
    await writeVideoNode({ prompt, seconds, modelId }, { canvas });
    expect(canvas.calls.at(-1)!.args).toMatchObject({ id: "waits", seconds });
    expect(canvas.calls.at(-1)!.args.modelId).toBe(given);
  },
);

test("a transfer is the same only with the same people in the same order", async () => {
  const wish = { modelId: CHARACTER_TRANSFER_VIDEO_MODEL, prompt: "换成她", reference_node_ids: ["a", "b"] };
  const upstream = [
    { id: "a", type: "image" },
    { id: "b", type: "video" },
  ];
  const same = { type: "video", title: "角色迁移", status: "empty", seconds: 10, ratio: "9:16", upstream };
  const canvas = createCanvas([{ ...wish, ...same, id: "waits" }]);
  expect(await writeVideoNode(wish, { canvas })).toMatchObject({ node_id: "waits" });
  // The same two ids turned round are another transfer, so a new card is laid; the single write
  // shows that the first call only found the waiting one.
  const turned = { ...wish, reference_node_ids: ["b", "a"] };
  expect(await writeVideoNode(turned, { canvas })).toMatchObject({
    data: { awaiting_user: true, seconds: 10 },
  });
  expect(canvas.writes()).toMatchObject([{ videoSubjectToReplace: "person", resolution: "768P" }]);
});

test("a prompt that leaves out what the storyboard has said in it is not written", async () => {
  const board = { id: "board", type: "table", columns: ["镜号", "台词"], rows: [["S3", "林夏：你来了"]] };
  const lamp = { id: "lamp", type: "image", title: "场景锚点｜街口" };
  const canvas = createCanvas([board, lamp]);
  const write = (prompt: string) =>
    writeVideoNode({ title: "Clip03", prompt, reference_node_ids: ["lamp"] }, { canvas });
  expect((await write("@图1 雨停了")).error).toMatch(
    /\[D01\] 本段台词「你来了」没有出现在提示词里.*没有人说.*dialogue_lines/s,
  );
  expect(canvas.writes()).toEqual([]);
  expect(await write("@图1 你来了")).toMatchObject({ ok: true });
  expect(canvas.writes()).toMatchObject([{ prompt: "@<ref:lamp> 你来了", dialogue: "你来了" }]);
});

// A cell that begins with 无 may say that nobody speaks, may be a line itself, or may begin with a
// speaker's name such as 无尘. Captions and sounds are no lines even in quotes, and notes on length
// such as 2s or （6字） are cut off.
test.each([
  ["无台词", []],
  ["无论如何，我都会回来。", ["无论如何，我都会回来。"]],
  ["无线耳机真好用", ["无线耳机真好用"]],
  ["无人说话", []],
  ["林夏：无", []],
  ["/", []],
  ["字幕：三年后", []],
  ["—", []],
  ["无尘【冷笑】「你也配」2s", ["你也配"]],
  ["无尘：「你也配」", ["你也配"]],
  ["无台词（字幕：「三年后」）", []],
  ["无对白，旁白【温暖】：“温暖回家。”", ["温暖回家。"]],
  ["无对白，只有“咚咚”的敲门声", []],
  ["无（画面上“三年后”）", []],
  ["林夏：「你来了」「走吧」", ["你来了", "走吧"]],
  ["旁白【画外】：雨下了一夜 3.5s", ["雨下了一夜"]],
  ["走吧（约 2 字）", ["走吧"]],
  ["林夏【咬牙】账都是我付的 2s（6字）", ["账都是我付的"]],
  ["林夏（低声）：走吧", ["走吧"]],
  ["林夏【瞪眼】（不说话）", []],
  ["林夏：你走\n周妈：我不走", ["你走", "我不走"]],
  ["无对话，只有环境音 2s", []],
  ["动作无声", []],
  ["音乐老师：同学们好", ["同学们好"]],
  ["今晚8:30见！", ["今晚8:30见！"]],
])("the cell %s holds the lines %j", (cell, lines) => {
  expect(linesOfCell(cell)).toEqual(lines);
});

// Segment 1 is tagged in two rows, so both lines come back. 13 is found as S13, in which 3 must
// not be found. Row 2 belongs to Clip01, so it is no second clip. The table notes has no column of
// lines and is passed over.
test.each([
  ["第1段 重逢", undefined, ["甲", "乙"]],
  ["", 13, ["丁"]],
  ["", 3, undefined],
  ["", 2, undefined],
  ["重逢", undefined, undefined],
])("the lines of a clip titled %j with number %j are %j", async (title, segmentIndex, lines) => {
  const columns = ["镜号", "段落", "对白"];
  const rows = [
    ["1", "Clip01 雨夜", "甲"],
    ["2", "Clip01 雨夜", "乙"],
    ["S13", "", "丁"],
  ];
  const canvas = createCanvas([
    { id: "notes", type: "table", columns: ["镜号"], rows },
    { id: "t", type: "table", columns, rows },
  ]);
  expect(await storyboardLines(canvas, { segmentIndex, title, prompt: "", seconds: 5 })).toEqual(lines);
});

// The shot's row and the next are added up and held against the clip's seconds: 2.5 + 2.5 = 5 is
// more than 4, so 乙 is asked for; at 5 the clip is joined, and 乙 counts only if the prompt has it.
// 3–6s and 6–9s make 3 + 3 = 6. After the last row the sum is NaN, so even 15 joins nothing.
test.each([
  ["films its own shot, which is shorter than a clip can be", 4, "", ["2.5秒", "2.5秒"], ["乙"]],
  ["joins two shots", 5, "丙", ["2.5秒", "2.5秒"], []],
  ["joins two shots and has the line", 5, "乙，丙", ["2.5秒", "2.5秒"], ["乙"]],
  ["joins two shots, by when they begin", 6, "", ["3–6s", "6–9s"], []],
  ["is of the last shot", 15, "", ["2.5秒"], ["乙"]],
])("a clip that %s is asked for no line of another", async (_, seconds, prompt, times, lines) => {
  const rows = ["2.5秒", ...times].map((time, at) => [`第${at + 1}镜`, time, "甲乙丙"[at]]);
  const canvas = createCanvas([{ id: "t", type: "table", columns: ["镜号", "时长", "台词"], rows }]);
  expect(await storyboardLines(canvas, { segmentIndex: 2, title: "", prompt, seconds })).toEqual(lines);
});

test("what a narration's own card reads is not asked of the clips; a line that was cut out of one is", async () => {
  const rows = [["1", "旁白：清晨，老街醒了。\n老板：趁热吃！"]];
  const reading = { id: "read", type: "audio", prompt: "清晨，老街醒了\n面摊前排起了队。" };
  // The upstream video marks a voice cut from a clip, so its text is left out of what the
  // narrations read and 趁热吃！ is still asked for. The other line is in the text of read, whose
  // missing full stop does not matter.
  const cut = { id: "cut", type: "audio", prompt: "趁热吃", upstream: [{ id: "clip", type: "video" }] };
  const canvas = createCanvas([{ id: "t", type: "table", columns: ["镜号", "台词"], rows }, reading, cut]);
  expect(await storyboardLines(canvas, { segmentIndex: 1, title: "", prompt: "", seconds: 5 })).toEqual([
    "趁热吃！",
  ]);
});
