/*
 * Runs an agent with scripted replies and a fake canvas, then checks what its first request says
 * of the earlier conversation. Two helpers do the reading: one turns that request into plain
 * "role: text" lines, the other shortens the notes on pictures to a few letters and titles. Most
 * cases rest on the order of messages: the notes stand directly before the new message, so they
 * are the last line read. Others look at a finished run instead: its summary, its calls to the
 * canvas, or the `others` handed to a tool.
 */
import { expect, test } from "vitest";
import type { AgentHistoryEntry } from "../../../common/records/agent";
import { buildChatMessages } from "../../chat/requests";
import { pointedAt } from "./earlier";
import { done, paidTool, startAgent } from "./run.fixture";

const photo = { id: "file-a1", kind: "image", title: "小猫.png", src: "kelvo-media://media/cat.png" };
/**
 * The order matters: n3 lies before n1, as the canvas lists what came first before what came
 * later. None has a status, so none is told as merely lying there; that needs "ready". A test that
 * names one of them therefore sees only what its history says.
 */
const nodes = [
  { id: "n3", type: "image", title: "海边" },
  { id: "n1", type: "image", title: "森林" },
  { id: "n9", type: "text", title: "别人写的" },
];
/**
 * Each tool but the listing succeeds and answers the same id, so a test that needs distinct ids
 * must bring another canvas.
 */
const canvasWith = (lying: object[]) => ({
  call: async (tool: string) =>
    tool === "canvas_list_nodes"
      ? { ok: true, data: { count: lying.length, nodes: lying }, error: "" }
      : { ok: true, node_id: "new", data: {}, error: "" },
});

/** What the model reads of an earlier conversation before it hears the new message. */
async function readOf(history: AgentHistoryEntry[], input = {}, lying = nodes) {
  // The address goes into the made-up picture. `btoa` throws on characters beyond Latin-1, so
  // addresses in these tests have to stay plain.
  const imageFor = async (address: string) => `data:image/png;base64,${btoa(address)}`;
  const { run, requests } = startAgent({ services: { canvas: canvasWith(lying), imageFor } });
  // `input` is spread last, so a case may replace the message or the history too.
  await run([{ reply: "好" }], { message: "再来", history, ...input });
  const { messages } = await buildChatMessages({ rawMessages: requests[0].rawMessages }, []);
  // Cuts off what stands before the conversation and the new message itself. With notes, `at(-1)`
  // of the result is the notes; without them it is the last thing that was said.
  const read = messages.slice(1, -1).map(({ role, content }) => {
    const parts = typeof content === "string" ? [{ type: "text" as const, text: content }] : content;
    return `${role}: ${parts.map((part) => (part.type === "text" ? part.text : "🖼")).join("")}`;
  });
  return read;
}

// Each row gives a history and the names expected from it, oldest first. In the first row the
// lines come as n1, n3, n1; a repeated line keeps only its newest place, which leaves n3, n1.
// "gone" is not in the canvas list and gets no line. In the second row n1 has a `from`, so it is
// told as the photo and not a second time as something made.
test.each<[string, AgentHistoryEntry[], string[]]>([
  [
    "what was made last comes last, and what is gone is left out",
    [
      { role: "assistant", content: "一", nodes: [{ id: "n1" }, { id: "gone" }] },
      { role: "assistant", content: "二", nodes: [{ id: "n3" }] },
      { role: "assistant", content: "不客气", nodes: [] },
      { role: "assistant", content: "改好了", nodes: [{ id: "n1" }] },
    ],
    ["图片「海边」（画布节点 n3）", "图片「森林」（画布节点 n1）"],
  ],
  [
    "a photo is named by its card, as long as that is there",
    [
      { role: "user", content: "裁一下", attachments: [photo, { ...photo, id: "file-b2" }] },
      {
        role: "assistant",
        content: "好了",
        nodes: [{ id: "n1", from: "file-a1" }, { id: "gone", from: "file-b2" }, { id: "n3" }],
      },
    ],
    [
      "图片「小猫.png」（画布节点 n1）",
      "图片「小猫.png」（不在画布上；要引用或处理它，node_id 写 file-b2）",
      "图片「海边」（画布节点 n3）",
    ],
  ],
  [
    "a picture of another canvas, which began this one, can be put here",
    [
      {
        role: "user",
        content: "照着画",
        attachments: [
          { ...photo, id: "node-3" },
          { ...photo, id: "n3" },
        ],
      },
    ],
    ["图片「小猫.png」（不在画布上；要引用或处理它，node_id 写 node-3）", "图片「小猫.png」（画布节点 n3）"],
  ],
])("%s", async (_, history, named) => {
  const lines = (await readOf(history)).at(-1)!.split("\n").slice(1);
  // Drops what stands before the first "：", so sent and made pictures compare by name alone. The
  // rest is joined again in case a name has that sign too.
  expect(lines.map((line) => line.split("：").slice(1).join("："))).toEqual(named);
});

/** What the model is told, in its order: of each line its first letter, of what lies there and what was made or pressed. */
async function toldOrder(lying: object[], history: AgentHistoryEntry[], pressed: string[] = []) {
  const notes = (await readOf(history, { pressed }, lying as typeof nodes)).at(-1) ?? "";
  // The letters are 用 for what the user sent or selected, 运 for what a run made and 画 for what
  // else lies on the canvas. Several titles in one line are joined by "+", which tells one choice
  // of two from two choices.
  return [...notes.matchAll(/^- (.).*?：(.*)$/gm)].map(
    ([, who, names]) => who + [...names.matchAll(/「(.*?)」/g)].map(([, title]) => title).join("+"),
  );
}
/**
 * Id and title are the same, so the expected letters and titles can be read without a lookup.
 * "ready" lets a node be told even if no message speaks of it.
 */
const lay = (...titles: string[]) =>
  titles.map((title) => ({ id: title, type: "image", title, status: "ready" }));
/**
 * Given the id of a node that `lay` has put there, the photo counts as that node; any other id is
 * a photo outside the canvas.
 */
const sent = (id: string) => [{ id, kind: "image", title: id, src: "kelvo-media://media/a.png" }];
const made = (...ids: string[]) => ({ role: "assistant", content: "好了", nodes: ids.map((id) => ({ id })) });
const said = (entry: AgentHistoryEntry = {}) => ({ role: "user", content: "好看吗", ...entry });

// A node nobody spoke of is told before the first entry that reaches its place in the list. In the
// row with 猫, 别的, 杯子 at places 0, 1, 2 the first entry reaches 0, so only 运猫 comes. The second has
// `newest` at 1, which brings 画别的 before 用猫. The last entry, the new message, reaches to the end
// and brings 画杯子. In the row with 新猫 the clip was already told, so it is sorted before the new
// picture made with it.
test.each<[string, object[], AgentHistoryEntry[], string[], string[]]>([
  [
    "a photo that was sent is newer than one that was selected then",
    lay("门头"),
    [said({ pressed: ["门头"], newest: "门头", attachments: sent("file-杯子") })],
    [],
    ["用门头", "用file-杯子"],
  ],
  [
    "of several that were dropped at once the one that is named",
    lay("拉面", "门头", "菜单"),
    [said({ pressed: ["菜单"], newest: "菜单", attachments: sent("拉面") })],
    [],
    ["画门头", "用菜单", "用拉面"],
  ],
  [
    "what is pressed now, however old it is",
    lay("猫", "狗"),
    [said(), made("猫"), said(), made("狗")],
    ["猫"],
    ["运猫", "运狗", "用猫"],
  ],
  [
    "what was made from a picture that is still selected",
    lay("拉面", "海边"),
    [said({ pressed: ["拉面"] }), made("海边")],
    [],
    ["用拉面", "运海边"],
  ],
  [
    "a picture that was drawn anew, and not the clip that has taken it",
    lay("猫", "片段", "新猫"),
    [made("猫", "片段"), said(), made("新猫", "片段")],
    [],
    ["运猫", "运片段", "运新猫"],
  ],
  [
    "what was dropped since, and not what lay there all the time",
    lay("猫", "别的", "杯子"),
    [made("猫"), said({ pressed: ["猫"], newest: "别的" })],
    [],
    ["运猫", "画别的", "用猫", "画杯子"],
  ],
  [
    "a choice of several, but nothing that is empty, hidden or gone",
    [
      ...lay("猫", "狗"),
      { id: "空", type: "image", title: "空", status: "empty" },
      { id: "底", type: "image", title: "底", status: "ready", hidden: true },
    ],
    [],
    ["猫", "狗", "没了"],
    ["用猫+狗"],
  ],
])("the last to be told is %s", async (_, lying, history, pressed, order) => {
  expect(await toldOrder(lying, history, pressed)).toEqual(order);
});

test("a photo that was dropped onto the canvas stays told when a film was made from it", async () => {
  const lying = lay("门头", "猫", "保温杯", "杯子");
  // 猫 at place 1 brings 门头 before it, and 杯子 at place 3 brings 保温杯.
  expect(await toldOrder(lying, [made("猫"), made("杯子")])).toEqual([
    "画门头",
    "运猫",
    "画保温杯",
    "运杯子",
  ]);
  // Things were spoken of, but none of them is left on the canvas. 门头 must not be offered in their
  // stead, so nothing is told.
  expect(await toldOrder(lay("门头"), [made("gone")])).toEqual([]);
});

test("what a run has made on another canvas is the last one, and the canvas is named", async () => {
  const poster = { id: "p1", type: "image", title: "中秋海报" };
  const canvas = {
    // The run lists its own canvas without naming a workspace, which gives `nodes`; only the
    // lookup of another canvas passes a name.
    call: async (_: string, __?: object, { workspace = "" } = {}) => {
      const lying = workspace === "中秋" ? [poster] : nodes;
      return { ok: true, data: { count: lying.length, nodes: lying }, error: "" };
    },
  };
  const { run, requests } = startAgent({ services: { canvas } });
  const history = [
    { role: "assistant", content: "画好了", nodes: [{ id: "n1" }] },
    { role: "assistant", content: "画好了", nodes: [{ id: "n3" }, { id: "p1" }], workspace: "中秋" },
  ];
  await run([{ reply: "好" }], { message: "再亮一点", history, workspace: "猫" });
  const notes = String(requests[0].rawMessages.at(-2).content);
  // Within one entry, what lies on this canvas comes before what lies elsewhere. So n3 is told
  // first and the poster last, though one run made both.
  expect(notes.split("\n").at(-1)).toMatch(/图片「中秋海报」（在另一个画布「中秋」上，节点 p1/);
});

test("the user's own photo is still told when dozens of pictures were made from it", async () => {
  const lying = Array.from({ length: 40 }, (_, at) => ({ id: `m${at}`, type: "image", title: `图${at}` }));
  const made = lying.map(({ id }) => ({ role: "assistant", content: "好了", nodes: [{ id }] }));
  const history = [{ role: "user", content: "我的杯子", attachments: [photo] }, ...made];
  const notes = (await readOf(history, {}, lying as any)).at(-1)!.split("\n").slice(1);
  // The 24 newest lines are 图16 to 图39. The photo has fallen out of them and is put back in front,
  // because lines of sent photos have a limit of their own: 24 + 1 = 25.
  expect([notes.length, notes[0], notes.at(-1)]).toEqual([
    25,
    expect.stringContaining("用户发来：图片「小猫.png」"),
    expect.stringContaining("图39"),
  ]);
});

test("a picture of an earlier message is shown in the form in which models see it", async () => {
  // Stored as PNG, while the service answers JPEG: finding the JPEG in the request shows that the
  // address went through the service.
  const logo = { ...photo, src: "data:image/png;base64,AA==" };
  const { run, requests } = startAgent({ services: { imageFor: async () => "data:image/jpeg;base64,BB==" } });
  const history = [{ role: "user", content: "这是标志", attachments: [logo] }];
  await run([{ reply: "好" }], { message: "什么颜色", history });
  expect(JSON.stringify(requests[0].rawMessages)).toContain("data:image/jpeg;base64,BB==");
});

test("photos, documents, links and answers are still there with their messages", async () => {
  const lost = { ...photo, id: "file-c3", src: undefined };
  const script = { id: "file-d4", kind: "text", name: "剧本.txt", text: "第二场：雨" };
  const link = { id: "link-1", kind: "link", title: "参考", url: "https://a.example/1" };
  const read = await readOf([
    { role: "user", content: "看看", attachments: [photo, lost, script, { ...script, text: "" }, link] },
    { kind: "question", content: "什么品牌？", answer: "山野社" },
    { role: "assistant", content: "写好了" },
    { kind: "question", content: "横屏？", answer: "" },
  ]);
  // Documents follow the message they came with. An answered card becomes a question of the
  // assistant and a reply of the user; the empty answer of the last card adds no message. The
  // notes come after these six.
  expect(read.slice(0, 6)).toEqual([
    "user: 看看🖼",
    [
      "user: [system] 用户的上一条消息附有：",
      "- 文本「剧本.txt」：\n第二场：雨",
      "- 文本「剧本.txt」（正文没有留下，需要时请用户再附上一次）",
      "- 链接「参考」 https://a.example/1",
    ].join("\n"),
    "assistant: 什么品牌？",
    "user: 山野社",
    "assistant: 写好了",
    "assistant: 横屏？",
  ]);
  expect(read.at(-1)).toContain("file-a1");
  // It has no address left and no node on the canvas, so there is nothing the model could use it
  // by.
  expect(read.at(-1)).not.toContain("file-c3");
});

test("a cited card is told by its name, for its user may have changed it; one that is gone keeps its words", async () => {
  const card = { id: "n9", kind: "text", title: "开场白", text: "欢迎" };
  // The first message is the question itself, the second lists what was attached to it.
  const [, documents] = await readOf([
    { role: "user", content: "合适吗", attachments: [card, { ...card, id: "gone" }] },
  ]);
  expect(documents!.split("\n").slice(1)).toEqual([
    "- 文本「开场白」（画布节点 n9）：现在的内容用 canvas_get_node 读",
    "- 文本「开场白」：",
    "欢迎",
  ]);
});

test("a photo is still what is pointed at when a text is cited after it", () => {
  const text = { id: "n9", kind: "text", title: "开场白", text: "欢迎" };
  // The search goes back from the new message to the last entry that holds a medium, a node or a
  // selection. Both later entries have only a text, so it ends at the photo.
  const history = [said({ attachments: sent("n1") }), said({ attachments: [text] })];
  expect(pointedAt({ runId: "run-1", message: "把它的背景换成海边", history, attachments: [text] })).toEqual([
    "n1",
  ]);
});

test("the canvas hears which pictures are no older versions of a new one, also from a task without a conversation", async () => {
  const { run, canvasCalls } = startAgent();
  const draw = { tool: "canvas_write_node", args: { kind: "image", title: "图1", prompt: "猫" } };
  // Without a history the run is a task of its own. The three runs share one agent and thus one
  // canvas.
  const day = (history?: AgentHistoryEntry[]) => run([draw, { reply: "好" }], { message: "画一张", history });
  await day();
  await day();
  await day([made("n2")]);
  const drawn = canvasCalls.filter(({ tool }) => tool === draw.tool);
  // The first run finds nothing before it and the second names the picture of the first. The third
  // has a conversation that speaks of n2 alone, so n1 is not named.
  expect(drawn.map(({ args }) => args.others)).toEqual([undefined, ["n1"], ["n2"]]);
});

const phone = { channel: "weixin", targetKey: "a", peerId: "a", contextToken: "" } as const;
test.each([
  ["a scheduled run takes up none of the cards that lay there", {}, ["n3", "n1", "n9"]],
  ["a message from the phone may mean one of an earlier message", { channelContext: phone }, undefined],
])("%s", async (_, input, expected) => {
  const told: unknown[] = [];
  const video = async (_: object, { others }: { others?: string[] }) => {
    told.push(others);
    return { ok: true, node_id: "new" };
  };
  const { run } = startAgent({ services: { canvas: canvasWith(nodes), generation: { video } as never } });
  const lay = { tool: "generate_video", args: { prompt: "她递咖啡" } };
  await run([lay, { reply: "好" }], { message: "做一条", unattended: true, workspace: "店", ...input });
  // The single item also shows that the clip was asked for exactly once, even where `undefined` is
  // expected.
  expect(told).toEqual([expected]);
});

test("the newest texts are there to their end; answers on cards push no message out", async () => {
  const agreed = Array(20).fill({ kind: "question", content: "横屏？", answer: "竖屏" });
  // 完 marks the end of each long text: it is lost where the text was cut and there where it is
  // whole. No notes follow here, as nothing was made, attached or done by a skill.
  const [first, ...rest] = await readOf([
    { role: "user", content: `${"旧".repeat(50_000)}完` },
    ...agreed,
    { role: "assistant", content: `${"新".repeat(14_000)}完` },
  ]);
  expect(first).toMatch(/^user: 旧+…（已截断）$/);
  expect(rest.at(-1)).toMatch(/^assistant: 新{14000}完$/);
});

test("what was told at the beginning is still known after many short questions; long old texts make room", async () => {
  const talk = Array(10).fill([
    { role: "user", content: "卖多少钱合适？" },
    { role: "assistant", content: "59 元。" },
  ]);
  const cup = { role: "user", content: "这是我要卖的杯子，叫小满杯", attachments: [photo] };
  const read = await readOf([cup, { role: "assistant", content: "好", skillId: "ads" }, ...talk.flat()]);
  // 2 messages at the beginning, 20 short ones and the notes make 23.
  expect([read[0], read.length]).toEqual(["user: 这是我要卖的杯子，叫小满杯🖼", 23]);
  expect(read.at(-1)).toContain("技能 ads");

  const agreed = { kind: "question" as const, content: "什么品牌？", answer: "山野社" };
  const long = { role: "assistant", content: "旧".repeat(20_000) };
  const rest = await readOf([cup, agreed, long, ...talk.flat()]);
  // The long text uses up the share of the budget kept for older messages, so it goes, and the
  // message about the cup before it goes too. The answered card is picked out separately and
  // stays.
  expect(rest.slice(0, 3)).toEqual(["assistant: 什么品牌？", "user: 山野社", "user: 卖多少钱合适？"]);
  // The notes are built from the whole history, so the photo is still named though its message is
  // gone.
  expect(rest.at(-1)).toContain("file-a1");
});

test("a message that may answer a skill's question is told of that skill", async () => {
  const history = [{ role: "assistant", content: "请发来商品照片", skillId: "product-pictures" }];
  expect((await readOf(history)).at(-1)).toContain("技能 product-pictures");
  // A run that already has a skill gets no hint to load the earlier one.
  expect((await readOf(history, { skillId: "three-shot-film" })).join()).not.toContain("product-pictures");
});

test("a run tells what it has made, and the card of a photo, which shows the file itself", async () => {
  const paint = paidTool(async () => done({ node_id: "n7" }));
  const { run, canvasCalls } = startAgent({
    tools: [paint],
    services: { saveMedia: async () => ({ mediaUrl: "" }) },
  });
  // `src` is only the form for the model; `original` keeps the address of the file, which the card
  // has to show.
  const sent = { ...photo, src: "data:image/jpeg;base64,AA==", original: photo.src };
  const write = {
    tool: "canvas_write_node",
    args: { kind: "image", title: "草图", reference_node_ids: ["file-a1"] },
  };
  const look = { tool: "canvas_list_nodes", args: {} };
  const replies = [{ tool: "paint", args: { prompt: "雨" } }, write, look, { reply: "好" }];
  const summary = await run(replies, { attachments: [sent] });
  // The fake canvas numbers its nodes: the card of the photo got n1 before the drawing got n2,
  // while n7 comes from the paint tool. Listing the canvas adds nothing here.
  expect(summary.nodes).toEqual([{ id: "n1", from: "file-a1" }, { id: "n7" }, { id: "n2" }]);
  expect(canvasCalls.find(({ args }) => args.title === "小猫.png")!.args.src).toBe(photo.src);
});
