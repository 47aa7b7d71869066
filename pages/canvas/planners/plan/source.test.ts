// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import { setFields } from "../../core/set-fields";
import type { CanvasNode } from "../../core/types";
import { showResult } from "../../generation/landing";
import { orderOf } from "../../generation/video-request";
import { media, startPlanning } from "../planner.fixture";

/**
 * Starts with a film in which one sentence is heard in every 8 seconds: 16 s give words at 1–4 and
 * 9–12, and so two shots. The helpers it adds wire nodes into the film and read the panel's boxes
 * and the nodes laid in groups.
 */
async function startFilm(durationSec = 16) {
  const planning = await startPlanning(durationSec);
  const { canvas, source, answers } = planning;
  const text = "这只保温杯真好用。";
  const words = Array.from({ length: durationSec / 8 }, (_, at) => ({
    word: text,
    start: at * 8 + 1,
    end: at * 8 + 4,
  }));
  answers.transcribe = () => ({ ok: true, data: { text, words, segments: [] } });
  return {
    ...planning,
    wire(type: string, fields: Partial<CanvasNode>) {
      const node = canvas.addNode(type, { status: "ready", ...fields, x: -900, y: 0 })!;
      canvas.connectNodes(node.id, source.id);
      return node;
    },
    lines: () => [...planning.modalRoot.querySelectorAll("textarea")].map(({ value }) => value),
    groupNodes: () => canvas.state.nodes.filter(({ parentId }) => parentId),
  };
}

// What was wired before the order was taken went into making the film; what comes later is meant
// for the copy. So the sunset and the prompt must appear neither as a picture nor as a line, while
// the face must.
test.each([
  ["replicate", "已展开"],
  ["ref-recreate", "已铺好"],
])("%s gives a generated film to whom is wired in later, and speaks no prompt of it", async (tool, said) => {
  const { canvas, source, wire, useTool, agree, told, lines, groupNodes } = await startFilm();
  wire("image", { title: "海边日落", src: media("sunset.png") });
  wire("text", { text: "一个女孩在海边奔跑，夕阳逆光，电影质感，竖屏" });
  // Marks the moment of the order. Wiring the face before it would make the face part of the old
  // film.
  canvas.hooks.taskTaken.run(source);
  // While the film is on its way.
  wire("image", { title: "小美", src: media("face.png") });
  showResult(canvas, source, { src: media("made.mp4"), mediaKind: "video" });
  await useTool(tool);
  expect(lines().slice(-2)).toEqual(["这只保温杯真好用。", "这只保温杯真好用。"]);
  await agree("铺到画布");
  await told(said);
  // A picture may be a node of its own in the group or a member of another node, so both are
  // gathered.
  const shown = groupNodes().flatMap(({ src, members = [] }) => [src, ...members.map((one) => one.src)]);
  expect(shown).toContain(media("face.png"));
  expect(shown).not.toContain(media("sunset.png"));
});

// A wish for silence is repeated for both shots; shared out like a script, it would leave the
// second one empty.
test("a film in which nobody shall speak is told so for each of its shots", async () => {
  const { wire, useTool, lines } = await startFilm();
  wire("text", { text: "全程无对白，只有音乐" });
  await useTool("replicate");
  expect(lines()).toEqual(["全程无对白，只有音乐", "全程无对白，只有音乐"]);
});

// The first half has a film that was never ordered here, so the wired script counts. In the second
// half everything was wired before the order and nothing after it, and then the same things are
// taken all the same.
test("an imported film, and one with nothing new, take what is wired into them", async () => {
  const { canvas, source, wire, useTool, agree, told, lines, groupNodes } = await startFilm();
  wire("image", { title: "商品白底图", src: media("product.png") });
  wire("image", { src: media("face.png") });
  wire("text", { text: "大家好。\n再见。" });
  await useTool("replicate");
  expect(lines()).toEqual(["大家好。", "再见。"]);
  canvas.ui.closeModal();
  canvas.hooks.taskTaken.run(source);
  showResult(canvas, source, { src: media("made.mp4"), mediaKind: "video" });
  await useTool("replicate");
  await agree("铺到画布");
  await told("已展开");
  expect(groupNodes().map(({ src }) => src)).toContain(media("face.png"));
});

// The film has four shots. Sentences fill them in order, and too many are joined: five sentences
// share the third shot, five lines the fourth. A speaker's name is repeated when the speech is
// split, but "重点来了" is no speaker and is not. Headings by shot or time are dropped and keep their
// places, so an empty first shot stays empty. Numbers 1 to 4 go when they match the four shots,
// while 1 and 2 alone stay part of the words.
test.each([
  [["一句。两句。三句。四句。五句。"], ["一句。", "两句。", "三句。四句。", "五句。"]],
  [["重点来了：一句。两句。"], ["重点来了：一句。", "两句。", "", ""]],
  [
    ["一句。两句。", "三句。"],
    ["一句。", "两句。", "三句。", ""],
  ],
  [["店员：欢迎！今天半价。\n顾客：来一杯。"], ["店员：欢迎！", "店员：今天半价。", "顾客：来一杯。", ""]],
  [["旁白：船出发了。去三十海里外。"], ["旁白：船出发了。", "旁白：去三十海里外。", "", ""]],
  [["旁白：三年后。林夏：到了。"], ["旁白：三年后。", "林夏：到了。", "", ""]],
  [["镜头1：早。\n镜头2（3-6秒）：无台词\n镜头3：午。\n镜头4：晚。"], ["早。", "无台词", "午。", "晚。"]],
  [["镜头1：\n镜头2：早。\n镜头3：午。\n镜头4：晚。"], ["", "早。", "午。", "晚。"]],
  [["镜头1\n早。\n镜头2\n午。"], ["早。", "午。", "", ""]],
  [["0-3秒：早。\n3-6秒：午。"], ["早。", "午。", "", ""]],
  [["1. 早。\n2. 午。\n3. 晚。\n4. 夜。"], ["早。", "午。", "晚。", "夜。"]],
  [["1. 轻。\n2. 薄。"], ["1. 轻。", "2. 薄。", "", ""]],
  [["3-5秒速干！\n镜头一转。"], ["3-5秒速干！", "镜头一转。", "", ""]],
  [["一\n二\n三\n四\n五"], ["一", "二", "三", "四\n五"]],
])("%j is a film's whole new script", async (texts, expected) => {
  // Every text becomes a node of its own, wired in the order of the row.
  const { wire, useTool, lines } = await startFilm(32);
  for (const text of texts) wire("text", { text });
  await useTool("replicate");
  expect(lines()).toEqual(expected);
});

// Each row has the script, the shots that the chat answers with, and the lines expected in four
// shots. A shot answered as "" or "（无）" becomes "无台词", while shots beyond the script stay empty.
// With five shots for four places, the silent one gives way. In the last row the answer holds
// words that the script does not have, so it is dropped and the script's own line is used.
test.each([
  [
    "【0-3秒】\n画面：主播举伞\n口播：下雨天最怕什么？\n【3-6秒】\n画面：伞特写\n口播：伞骨翻过去。这把不会。",
    ["下雨天最怕什么？", "伞骨翻过去。这把不会。"],
    ["下雨天最怕什么？", "伞骨翻过去。这把不会。", "", ""],
  ],
  ["镜头1：主播举伞。台词：“真轻。”\n镜头2：空镜", ["真轻。", ""], ["真轻。", "无台词", "", ""]],
  [
    "钩子：还在淋雨？\n卖点：一按就开。",
    [{ text: "还在淋雨？\n一按就开。" }],
    ["还在淋雨？", "一按就开。", "", ""],
  ],
  [
    "镜头1：主播（惊讶）：“天哪！”她举起伞：“真轻。”\n镜头2：空镜",
    ["主播：天哪！真轻。", "（无）"],
    ["主播：天哪！真轻。", "无台词", "", ""],
  ],
  [
    "镜头1：一。\n镜头2：二。\n镜头3：三。\n镜头4：空镜\n镜头5：五。",
    ["一。", "二。", "三。", "无台词", "五。"],
    ["一。", "二。", "三。", "五。"],
  ],
  ["店员：要袋子吗？", ["顾客：不用，谢谢。"], ["店员：要袋子吗？", "", "", ""]],
])(
  "of the script %j only what is said is spoken, in the script's own shots",
  async (text, shots, expected) => {
    const { wire, useTool, lines, answers, sent } = await startFilm(32);
    answers.planChat = () => ({ content: JSON.stringify({ shots }) });
    wire("text", { text });
    await useTool("replicate");
    expect(lines()).toEqual(expected);
    await useTool("replicate");
    // An answer that was used is remembered, so the second start asks nothing. The row with the
    // shop assistant had its answer dropped and is asked for again.
    expect(sent.planChat).toHaveLength(expected[0].includes("店员") ? 2 : 1);
  },
);

// A film's own model is kept for the shots in the last row; in the other two another one takes
// over.
test.each([
  ["minimax_h3_zm_titim", "video-fast"],
  ["video-frames", "video-fast"],
  ["video-film", "video-film"],
])("the shots of a film by %s are made by %s", async (modelId, expected) => {
  const { source, useTool, agree, told, groupNodes } = await startFilm();
  source.modelId = modelId;
  // Both tools run on the same film, one after the other, and each lays two video shots, which
  // makes the four below.
  for (const [tool, label, said] of [
    ["replicate", "铺到画布", "已展开"],
    ["split", "素材", "已拆成"],
  ]) {
    await useTool(tool);
    await agree(label);
    await told(said);
  }
  const shots = groupNodes().filter(({ type }) => type === "video");
  expect(shots.map((shot) => shot.modelId)).toEqual(Array(4).fill(expected));
});

/**
 * Lays a storyboard of two shots. `onFilm` is wired into the film before planning, whereas
 * `connect` links one picture to both finished shots and returns its id, so that a test can delete
 * it again.
 */
async function startStoryboard(onFilm?: string) {
  const film = await startFilm();
  const { canvas } = film;
  if (onFilm) film.wire("image", { title: onFilm, src: media(onFilm) });
  await film.useTool("replicate");
  await film.agree("铺到画布");
  await film.told("已展开");
  const shots = film.groupNodes().filter(({ type }) => type === "video");
  const connect = (title: string) => {
    const picture = canvas.addNode("image", { title, src: media(title), status: "ready", x: -900, y: 0 })!;
    for (const { id } of shots) canvas.connectNodes(picture.id, id);
    return picture.id;
  };
  return { ...film, shots, connect };
}

test("a shot's prompt tells of what is connected to it, until somebody writes into it", async () => {
  const { canvas, shots, connect } = await startStoryboard();
  const plain = shots[0].prompt!;
  // Writing by hand takes this shot out of the automatic wording, so its entry stays undefined
  // from here on.
  shots[1].prompt += " 慢慢推近";
  // Picks the numbers of the references that are described as possibly showing something else,
  // such as "2,3". A prompt without such a sentence gives undefined.
  const told = () =>
    shots.map(({ prompt }) => prompt!.match(/(?<=If Reference )\d(?= shows anything else)/g)?.join());
  connect("商品白底图.png");
  expect(told()).toEqual(["2", undefined]);
  // Its name does not tell that 小雅 is no cup.
  const person = connect("小雅.png");
  expect(told()).toEqual(["2,3", undefined]);
  expect(shots[0].prompt).toMatch(/If Reference 3 shows a person, .* the person in Reference 1 stays\./);
  canvas.state.selected = new Set([person]);
  canvas.deleteSelected();
  expect(told()).toEqual(["2", undefined]);

  // An order from before the product was told of: its film may still come.
  setFields(shots[0], { prompt: plain, status: "error", remoteTaskId: "late" });
  // Has to follow the fields above, because it records the order from the shot as it is now. The
  // change run next must leave the prompt alone, as it still matches that order; only a new
  // connection rewrites it.
  shots[0].orderedAs = orderOf(shots[0], canvas);
  canvas.hooks.changed.run(canvas.state);
  expect(told()).toEqual([undefined, undefined]);
  connect("咖啡店.png");
  expect(told()).toEqual(["2,3", undefined]);
});

// The title decides the wording: the first two are spoken of as a person, the last two as some
// other thing. A cup added beside them gets Reference 3 and does not take Reference 2 away.
test.each([
  ["小雅.png", "with the person from Reference 2, holding", "If Reference 3 shows no person, only its"],
  ["模特场景图.png", "with the person from Reference 2, holding", "If Reference 3 shows no person, only its"],
  ["商品图.png", "If Reference 2 shows anything else, only its", "If Reference 3 shows anything else, only"],
  ["场景图.png", "If Reference 2 shows anything else, only its", "If Reference 3 shows anything else, only"],
])(
  "%s on the film takes its own place in the shots, also beside another thing",
  async (title, own, other) => {
    const { canvas, shots, connect } = await startStoryboard(title);
    const alone = shots[0].prompt;
    expect(alone).toContain(own);
    const cup = connect("保温杯.png");
    expect(shots[0].prompt).toContain(own);
    expect(shots[0].prompt).toContain(other);
    canvas.state.selected = new Set([cup]);
    canvas.deleteSelected();
    // Removing the cup has to bring back the very same prompt, with no trace of the second
    // picture.
    expect(shots[0].prompt).toBe(alone);
  },
);

test("a shot without a line stops the run, until its line says that nobody speaks", async () => {
  const { canvas, wire, useTool, agree, told, sent, toasts, groupNodes } = await startFilm();
  // One sentence for two shots, so the second is laid with an empty line.
  wire("text", { text: "大家好。" });
  await useTool("replicate");
  await agree("铺到画布");
  await told("已展开");
  const run = () => canvas.runReplicateStoryboard(canvas.state.nodes.find(({ replicate }) => replicate)!);
  await run();
  expect(toasts.at(-1)).toContain("镜头 2 的台词是空的");
  // The last text node in the group belongs to the second shot. An empty line means undecided and
  // stops the run; this mark means silence and lets it pass.
  groupNodes().findLast(({ type }) => type === "text")!.text = "（无台词）";
  const frame = groupNodes().find(({ type }) => type === "image")!;
  // A picture that is still being made stops the run as well, even when every line is settled.
  frame.status = "generating";
  await run();
  expect(toasts.at(-1)).toContain(`「${frame.title}」还在生成`);
  frame.status = "ready";
  await run();
  await agree("开始生成");
  await expect.poll(() => sent.video).toHaveLength(2);
  expect(sent.video[0].prompt).toContain("say exactly: “大家好。”");
  expect(sent.video[1].prompt).toContain("Nobody speaks in this shot");
  // The mark is turned into an instruction and must not reach the model as words to be spoken.
  expect(sent.video[1].prompt).not.toContain("无台词");
});

// The number is how many orders the second run adds. Unchanged, the shot goes on waiting for the
// film already ordered; with another line or prompt that film is no longer wanted, and one new
// order is sent.
test.each<[string, number, Partial<Record<CanvasNode["type"], object>>]>([
  ["as it was", 0, {}],
  ["with another line", 1, { text: { text: "换一句" } }],
  ["with another prompt", 1, { video: { prompt: "慢慢推近" } }],
])(
  "a shot whose film is late is waited for %s only if it is still the one that is wanted",
  async (_, more, changes) => {
    // With 8 seconds there is one shot, so the orders can be counted without telling shots apart.
    const { canvas, answers, useTool, agree, told, sent, groupNodes } = await startFilm(8);
    await useTool("replicate");
    await agree("铺到画布");
    await told("已展开");
    const run = () => canvas.runReplicateStoryboard(canvas.state.nodes.find(({ replicate }) => replicate)!);
    answers.video = () => ({ taskId: "t" });
    answers.task = () => ({ state: "running", files: [] });
    // The faked clock also moves along with real time, so that polling helpers do not hang.
    vi.useFakeTimers({ shouldAdvanceTime: true });
    await run();
    await agree("开始生成");
    await vi.waitFor(() => expect(sent.video).toHaveLength(1));
    // The task keeps answering "running", and after 31 minutes the shot is given up as an error,
    // though its film may still come.
    await vi.advanceTimersByTimeAsync(31 * 60_000);
    expect(groupNodes().find(({ type }) => type === "video")?.status).toBe("error");
    // The changes are looked up by node type; a type without an entry gives undefined, which
    // Object.assign passes over.
    for (const node of groupNodes()) Object.assign(node, changes[node.type]);
    await run();
    await agree("开始生成");
    // Leaves time for an order to go out, so that a count of one in the unchanged case is not
    // merely counted too early.
    await vi.advanceTimersByTimeAsync(10_000);
    vi.useRealTimers();
    expect(sent.video).toHaveLength(1 + more);
  },
);
