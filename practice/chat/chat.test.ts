/*
 * Checks the chat side of the practice gateway from outside: it starts a real gateway on a
 * temporary folder, signs in once for a key, and sends requests over HTTP. The tests share that
 * gateway and key. Most of them replay a conversation as user messages, with tool results written
 * as text that starts with "[tool:", and compare the next step that comes back. No step is carried
 * out here, so a test has to supply the result of each tool itself.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterAll, beforeAll, expect, test } from "vitest";
import { startGateway } from "../server";

/**
 * A fresh folder for each run, so nothing that an earlier run stored can change the results.
 */
const dir = mkdtempSync(join(tmpdir(), "practice-chat-"));
/**
 * Assigned in beforeAll, so it can be used inside tests and hooks but not while the test tables
 * are being built.
 */
let gateway: Awaited<ReturnType<typeof startGateway>>;
let key = "";

/**
 * Reads the origin and the key at the moment of the call, which lets the same helper serve the
 * sign-in requests, sent before there is a key, and the tests after them.
 */
const post = (path: string, body: unknown) =>
  fetch(`${gateway.origin}${path}`, {
    method: "POST",
    headers: { authorization: `Bearer ${key}`, "content-type": "application/json" },
    body: JSON.stringify(body),
  });

// The order matters: the code is asked of the gateway's control only after the send request has
// been answered, and the key comes out of the verification. No real message has to arrive.
beforeAll(async () => {
  gateway = await startGateway({ dir });
  const phone = "13800000000";
  await post("/api/image/auth/sms/send", { phone });
  const code = gateway.control.code(phone);
  key = ((await (await post("/api/image/auth/sms/verify", { phone, code })).json()) as any).imageApiKey;
});
// The gateway is closed before its folder is removed, so that it is not still running on files
// that disappear.
afterAll(async () => {
  await gateway.close();
  rmSync(dir, { recursive: true, force: true });
});

/**
 * Sends the whole conversation each time, since a test moves on by passing more turns. A turn may
 * be a string or a list of content parts. Only the content of the answer is returned; thoughts and
 * native calls are not seen through this helper.
 */
async function ask(system: string, ...turns: unknown[]): Promise<string> {
  const messages = [
    { role: "system", content: system },
    ...turns.map((content) => ({ role: "user", content })),
  ];
  const reply = await post("/v1/chat/completions", { model: "gemini-4-hydrogen", messages });
  return ((await reply.json()) as any).choices[0].message.content;
}

test("a streamed answer tells thoughts, then text, then the bill, and calls come in native form", async () => {
  // Sets the answer that the request below receives, in place of one worked out from its text.
  gateway.control.answer({
    reasoning: "想一想",
    content: "好的",
    calls: [{ tool: "look", args: { id: 1 } }],
  });
  const messages = [{ role: "user", content: "你好" }];
  const reply = await post("/v1/chat/completions", { model: "gpt-6.2-sol", messages, stream: true });
  // Keeps only the events that carry an object; blank lines and a closing mark that is not JSON
  // would make JSON.parse throw. The slice then cuts the six characters of "data: ".
  const lines = (await reply.text()).split("\n").filter((line) => line.startsWith("data: {"));
  const chunks = lines.map((line) => JSON.parse(line.slice(6)));
  // A chunk may come without any choice, so a missing delta counts as an empty object, and its
  // first key is undefined in the list below.
  const deltas = chunks.map((chunk) => chunk.choices[0]?.delta ?? {});
  expect(deltas.map((delta) => Object.keys(delta)[0])).toEqual([
    "reasoning_content",
    "content",
    "tool_calls",
    undefined,
    undefined,
  ]);
  // In the native form the arguments travel as a JSON string, not as an object.
  expect(deltas[2].tool_calls[0].function).toEqual({ name: "look", arguments: '{"id":1}' });
  expect(chunks.at(-1).mirabo.cost_credits).toBe(0.2);
});

test("a reminder whose time has come is words alone", async () => {
  // The prompt offers tools as well, but mentions "words_only". The expected answer is therefore a
  // reply, with the words that ask for the reminder taken off the front.
  const answer = await ask('Answer {"tool", "args"}, or {"reply"} with "words_only"', "提醒我交房租");
  expect(JSON.parse(answer)).toEqual({ reply: "时间到了：交房租", words_only: true });
});

test("an agent run looks, works, and reports what really happened", async () => {
  const system =
    'Answer one JSON object: {"tool", "args"} or {"reply"}. Tools: canvas_list_nodes, generate_image';
  const wish = "帮我生成一张雪山日出的图片";
  // With no tool result in the conversation yet, the first step has to be a look at the canvas.
  const look = JSON.parse(await ask(system, wish));
  expect(look.tool).toBe("canvas_list_nodes");
  const seen = '[tool:canvas_list_nodes] {"ok":true,"data":{"nodes":[]}}';
  const draw = JSON.parse(await ask(system, wish, seen));
  expect(draw).toMatchObject({
    tool: "generate_image",
    args: { prompt: expect.stringContaining("雪山日出") },
  });
  // The number is written as a Chinese numeral in the wish and has to arrive as the number 3.
  expect(JSON.parse(await ask(system, "画三张雪山日出", seen)).args.count).toBe(3);

  const drawn = '[tool:generate_image] {"ok":true,"node_id":"n1"}';
  expect(JSON.parse(await ask(system, wish, seen, drawn)).reply).toContain("做好了");
  // The same wish with a tool that only places a node. Its success must not be reported as a
  // finished picture.
  const offersNone = system.replace(", generate_image", ", canvas_write_node");
  const placed = '[tool:canvas_write_node] {"ok":true,"node_id":"n1"}';
  expect(JSON.parse(await ask(offersNone, wish, seen, placed)).reply).toContain("还没有生成");
  const refused = '[tool:generate_image] {"ok":false,"error":"图片额度已用完"}';
  // The reason given by the failed tool has to reach the user instead of a claim of success.
  expect(JSON.parse(await ask(system, wish, seen, refused)).reply).toContain("图片额度已用完");
  expect(JSON.parse(await ask(system, "今天过得怎么样？")).reply).toBeTruthy();
});

// A string is a piece of the reply expected at once; an object is the step expected after the
// canvas was looked at. An empty string accepts any reply, yet a tool call still fails the row,
// because there is then no reply to search. Several rows pair wishes that look alike, such as a
// cat that is to be drawn and a drawing that is called off.
test.each<[string, object | string]>([
  ["先别出片，聊聊想法", ""],
  ["先不画了", ""],
  ["先别画，给我讲讲构图", ""],
  ["给我画一张讲讲道理的猫", { tool: "generate_image" }],
  ["帮我取三个店名", "练习网关里的替身"],
  ["帮我看看这两张图", "练习网关里的替身"],
  ["帮我选一张", "练习网关里的替身"],
  ["给我3张海边的照片", { tool: "generate_image", args: { count: 3 } }],
  ["能不能帮我画个头像", { tool: "generate_image" }],
  ["做一张海报多少钱", "练习网关里的替身"],
  ["你好呀", "你好！"],
  ["眼睛再大一点", "练习网关里的替身"],
  ["卖多少钱合适？", "练习网关里的替身"],
  ["谢谢，画得真好", "不客气"],
  ["太好看了，辛苦啦！", "不客气"],
  ["画一只猫，不要做成视频", { tool: "generate_image", args: { title: "猫" } }],
  ["帮我画一只不高兴的猫", { tool: "generate_image" }],
  ["帮我做一张特别好看的海报，9:16", { tool: "generate_image", args: { ratio: "9:16" } }],
  ["再亮一点", { tool: "generate_image", args: { reference_node_ids: ["n7"] } }],
])("the practice model does what is said: %s", async (wish, next) => {
  const system =
    'Answer one JSON object: {"tool", "args"} or {"reply"}. Tools: canvas_list_nodes, generate_image';
  // One picture is on the canvas, which gives a wish such as "再亮一点" something to refer to.
  const seen = '[tool:canvas_list_nodes] {"ok":true,"data":{"nodes":[{"id":"n7","type":"image"}]}}';
  // Asked for every row, though only the rows with a string use it.
  const first = JSON.parse(await ask(system, wish));
  if (typeof next === "string") expect(first.reply).toContain(next);
  else expect(JSON.parse(await ask(system, wish, seen))).toMatchObject(next);
});

// Each row lists the nodes expected in one batch of calls, in canvas order. An empty list means
// that no batch is made, as when the wish is for a new film.
test.each([
  ["那就出片吧", ["one", "two"]],
  ["出片", ["one", "two"]],
  ["做一条海边的视频，直接出片", []],
  ["拍两个人在雨里吵架的视频", []],
])("「%s」 has the films made that wait: %j", async (wish, waiting) => {
  const system =
    'Answer {"tool"} or {"reply"}. Tools: canvas_list_nodes, generate_video, submit_video_node, load_skill';
  // The title ends in a double quote, which JSON.stringify escapes, so the listing is read
  // correctly only if escaped quotes are handled.
  const clip = (id: string, status: string) => ({ id, type: "video", title: `「${id}」"`, status });
  // The clip in the middle is ready already and must not be made a second time.
  const nodes = [clip("one", "empty"), clip("made", "ready"), clip("two", "empty")];
  const seen = `[tool:canvas_list_nodes] ${JSON.stringify({ ok: true, data: { nodes } })}`;
  // A single call or a reply has no tools field, so the default turns it into the empty list that
  // some rows expect.
  const { tools = [] } = JSON.parse(await ask(system, wish, seen));
  expect(tools.map(({ args }: any) => args.node_id)).toEqual(waiting);
});

test("a clip that waits for the voices of the first gets them, and is then made", async () => {
  const system =
    'Answer {"tool"} or {"reply"}. Tools: canvas_list_nodes, submit_video_node, video_extract_voices';
  const clip = (id: string) => ({ id, type: "video", title: id, status: "empty" });
  const told = (tool: string, result: object) => `[tool:${tool}] ${JSON.stringify(result)}`;
  // The first clip was made, while the second was refused with an error that names the tool to use
  // before trying again.
  const seen = [
    told("canvas_list_nodes", { ok: true, data: { nodes: [clip("one"), clip("two")] } }),
    told("submit_video_node", { ok: true, node_id: "one" }),
    told("submit_video_node", { ok: false, error: "先只做第 1 段，再用 video_extract_voices 剪出音色" }),
  ];
  // Reads the list anew on each call, so every result pushed below lengthens the conversation that
  // is sent.
  const next = async () => JSON.parse(await ask(system, "出片吧", ...seen));
  // The voices come from the clip that succeeded and go to the one that was refused.
  expect(await next()).toMatchObject({
    tool: "video_extract_voices",
    args: { video_node_id: "one", attach_to_video_node_ids: ["two"] },
  });
  seen.push(told("video_extract_voices", { ok: true }));
  // Once the voices are attached, the refused clip is submitted again; the first is not repeated.
  expect(await next()).toMatchObject({ tool: "submit_video_node", args: { node_id: "two" } });
  seen.push(told("submit_video_node", { ok: true, node_id: "two" }));
  expect((await next()).reply).toContain("视频做好了");
});

test("a film that follows an attached one is made once its user was asked, as its skill wants", async () => {
  const tools = 'Answer {"tool"} or {"reply"}. canvas_list_nodes canvas_write_node generate_video';
  // The skill's name in the prompt is what sets this conversation apart from the last check, which
  // sends the bare tool list.
  const system = `${tools} <skill name="reference-video-recreation-workflow">`;
  const turns = [
    "照这条片子拍一条，人换成店员\n\n附件：\n- 视频「开业」（画布节点 film）",
    '[tool:canvas_list_nodes] {"ok":true,"data":{"nodes":[]}}',
  ];
  const film = { tool: "generate_video", args: { reference_node_ids: ["film"] } };
  expect(JSON.parse(await ask(system, ...turns))).toMatchObject(film);
  // The refusal asks for a question to the user first, so the next step has to be that question
  // and not the same call again.
  turns.push('[tool:generate_video] {"ok":false,"error":"拦截：当前技能要求先向用户确认，请先发起提问。"}');
  expect(JSON.parse(await ask(system, ...turns))).toMatchObject({ kind: "question" });
  turns.push("[question_answer] 温暖日常");
  // The user's answer clears the way, and the call that was refused is expected once more.
  expect(JSON.parse(await ask(system, ...turns))).toMatchObject(film);
  // Without the skill another wish may be for anything.
  const text = turns[0].replace("拍一条", "写一段文案");
  expect(JSON.parse(await ask(tools, text, turns[1]))).toMatchObject({ tool: "canvas_write_node" });
});

test("the program's own services get the forms that they read", async () => {
  const film = await ask(
    "integrated_multimodal_description …",
    "Target duration: 8 seconds. Aspect ratio: 16:9.\n\nUser idea:\n@图1 在海边奔跑\n\n请在正文中保留本次实际素材编号：@图1，并只引用它们。",
  );
  // With a target of 8 seconds the second shot starts halfway, at 00:04.000. The pattern also
  // wants the mark of the material kept and the sections in this order.
  expect(film).toMatch(
    /^subject_definitions: [\s\S]*@图1[\s\S]*\[Shot 2\] At 00:04\.000[\s\S]*non_diegetic_music: /,
  );

  const { shots } = JSON.parse(
    await ask('只输出 {"shots":[…]}', "分镜结构：剧情推进\n\n故事：女孩找到一封旧信"),
  );
  expect(shots).toHaveLength(9);
  for (const shot of shots) expect(shot.length).toBeGreaterThanOrEqual(18);

  // No effect is named in this request, so the sentence has to come out complete without one.
  const sentence = await ask("…", "用户没有指定效果，按画面自己判断最自然的一种。\n按规则写那一句话。");
  // The lookahead asks for at least one of three camera moves. As the dot matches no line break,
  // the 40 to 120 characters must also stand on one line.
  expect(sentence).toMatch(/^(?=.*(?:推近|横移|手持)).{40,120}$/);

  const cards = await ask('返回 JSON：{"cards":[{"title":"…","score":5}]}', "给我 4 个旅行短片点子");
  // The number of cards comes from the 4 in the wish, while the fields and the score of 5 follow
  // the example in the prompt.
  expect(JSON.parse(cards).cards.map((card: any) => card.score)).toEqual([5, 5, 5, 5]);
});

test("a picture drawn here is recognised again", async () => {
  // The picture is made by the same gateway, and its address is then sent back as an image part of
  // a chat turn.
  const body = { model: "z-image", prompt: "竹林里的一只熊猫", size: "512x512" };
  const { data } = (await (await post("/v1/images/generations", body)).json()) as any;
  const picture = { type: "image_url", image_url: { url: data[0].url } };
  const question = { type: "text", text: "倒推这张图的生成提示词，按规则只输出那一段。" };
  // The text has to open with the prompt that the picture was made from, followed by at least 60
  // more characters on the same line.
  expect(await ask("…", [question, picture])).toMatch(/^竹林里的一只熊猫.{60,}/);
});

test.each([
  ["在吗", { tool: "generate_image" }],
  ["先别做了", { reply: "好的，先不做了。" }],
])("what comes from the phone meanwhile ends the work only when it calls it off: %s", async (news, next) => {
  // The new message reaches the model only inside the error of the refused call. A mere greeting
  // leaves the wish standing, so the drawing is tried again; a message that calls it off ends the
  // work with a reply.
  const error = `没有执行，也没有扣费：你刚才又发来「${news}」。它取消了这一步，就不要再做`;
  const results = [
    '[tool:canvas_list_nodes] {"ok":true,"data":{"nodes":[]}}',
    `[tool:generate_image] ${JSON.stringify({ ok: false, error })}`,
  ];
  const system =
    'Answer one JSON object: {"tool", "args"} or {"reply"}. Tools: canvas_list_nodes, generate_image';
  expect(JSON.parse(await ask(system, "画一只猫", ...results))).toMatchObject(next);
});

test.each([
  ["整理一下画布", "canvas_graph_op", { action: "tidy" }],
  ["把这只猫的背景换成雪山", "generate_image", { reference_node_ids: ["n2"] }],
  ["让它动起来", "generate_video", { reference_node_ids: ["n2"] }],
  ["用这张照片做一张淘宝主图，竖版", "generate_image", { reference_node_ids: ["n2"], ratio: "9:16" }],
  ["把这张图做成5秒的视频", "generate_video", { reference_node_ids: ["n2"], seconds: 5 }],
])("「%s」 works with what is on the canvas", async (wish, tool, args) => {
  const system =
    'Answer one JSON object: {"tool", "args"} or {"reply"}. Tools: canvas_list_nodes, canvas_graph_op, generate_image, generate_video';
  // Two pictures and no hint which is meant: the expected reference is n2, the last on the canvas.
  const nodes = ["n1", "n2"].map((id) => ({ id, type: "image" }));
  const seen = `[tool:canvas_list_nodes] ${JSON.stringify({ ok: true, data: { nodes } })}`;
  expect(JSON.parse(await ask(system, wish, seen))).toMatchObject({ tool, args });
  // Tidying works on the canvas as a whole, so the checks on which picture is meant do not apply
  // to it.
  if (tool !== "canvas_graph_op") {
    // An attachment outranks the position on the canvas, so n1 is now expected.
    const chosen = `${wish}\n\n附件：\n- 图片「猫」（画布节点 n1）`;
    expect(JSON.parse(await ask(system, chosen, seen)).args.reference_node_ids).toEqual(["n1"]);
    // Here n1 is listed last among the materials, the reverse of the canvas order, which shows
    // that this list is followed first.
    const made = "[system] 到现在为止的素材：\n- 图片「狗」（画布节点 n2）\n- 图片「猫」（画布节点 n1）";
    expect(JSON.parse(await ask(system, made, wish, seen)).args.reference_node_ids).toEqual(["n1"]);
    // "再试一次" names nothing itself; the tool and its arguments have to come from the wish before
    // it.
    expect(JSON.parse(await ask(system, wish, "再试一次", seen))).toMatchObject({ tool, args });
    // The selected picture is in neither list, and its node is still the one to use.
    const selected = `${made}\n- 用户选中：图片「鸟」（画布节点 n3）`;
    expect(JSON.parse(await ask(system, selected, wish, seen)).args.reference_node_ids).toEqual(["n3"]);
    // Offering one more tool in the prompt changes the step: removing a background now goes to
    // that tool, as a batch of one call.
    const { tools } = JSON.parse(await ask(`${system}, image_ai_tool`, selected, "把这张的背景去掉", seen));
    expect(tools).toMatchObject([{ tool: "image_ai_tool", args: { node_id: "n3" } }]);
  }
});

// A row names the one node or clip that its wish touches, or a reply that asks back when the wish
// is unclear. A bare "重新生成" remakes both clips only when a system note ties the message to the
// film; with a clip attached or selected it gets the question. Asking for three clips where two
// exist gets it too. Arrays must match in length, so a batch may hold no further calls.
test.each([
  ["给女主换一条红色长裙", { tool: "canvas_get_node", args: { id: "lead" } }],
  ["地点换成海边", { tool: "canvas_get_node", args: { id: "scene" } }],
  ["第二段缩短到6秒", { tool: "canvas_get_node", args: { id: "two" } }],
  ["改成竖屏", { tools: [{ args: { node_id: "one", ratio: "9:16" } }, { args: { node_id: "two" } }] }],
  ["把这两段视频重新生成一遍", { tools: [{ args: { node_id: "one" } }, { args: { node_id: "two" } }] }],
  ["这三段重新生成", { reply: expect.stringContaining("哪一处") }],
  ["先别重新生成视频", { reply: expect.stringContaining("哪一处") }],
  ["各段视频重新生成", { tools: [{ args: { node_id: "one" } }, { args: { node_id: "two" } }] }],
  ["重新生成", { reply: expect.stringContaining("哪一处") }],
  [
    ["[system] 这部片子已经在画布上。用户的下一条消息只是对它说的", "重新生成"],
    { tools: [{ args: { node_id: "one" } }, { args: { node_id: "two" } }] },
  ],
  ["重新生成\n\n附件：\n- 视频「第 2 段」（画布节点 two）", { reply: expect.stringContaining("哪一处") }],
  [
    ["[system] 到现在为止的素材：\n- 用户选中：视频「第 2 段」（画布节点 two）", "重新生成"],
    { reply: expect.stringContaining("哪一处") },
  ],
  ["第一段不要了", { tool: "video_stitch_clips", args: { node_ids: ["two"] } }],
  ["把第一段和第二段对调", { tool: "video_stitch_clips", args: { node_ids: ["two", "one"] } }],
  ["阿远的声音换成沙哑一点的", { tool: "generate_audio", args: { voiceDesc: "沙哑一点的" } }],
  ["换个背景音乐", { reply: expect.stringContaining("还没有音乐") }],
  ["节奏改快一点", { reply: expect.stringContaining("哪一处") }],
  [
    "把这张图的背景换成星空\n\n附件：\n- 图片「猫」（画布节点 cat）",
    { tool: "generate_image", args: { reference_node_ids: ["cat"] } },
  ],
  ["把这张照片的背景换成雪山", { tool: "generate_image" }],
  ["再来一张海边的图，16:9，4 秒看懂", { tool: "generate_image" }],
])("of a long film 「%s」 changes just that", async (wish, step) => {
  // The type of each node is derived from its title: "段" makes a video, "音" an audio and anything
  // else an image.
  const nodes = Object.entries({
    lead: "定妆参考",
    scene: "场景空镜",
    one: "第 1 段 · 0:00",
    two: "第 2 段 · 0:10",
    voice: "角色音色 · 阿远",
  }).map(([id, title]) => ({
    id,
    type: /段/.test(title) ? "video" : /音/.test(title) ? "audio" : "image",
    title,
  }));
  // The group name in the prompt tells that the canvas holds a long film; the same listing without
  // it would not say so.
  const system =
    'Answer {"tool"} or {"reply"}. canvas_list_nodes generate_image 画布上有 9 个节点：group「长片 · 书店」';
  const seen = `[tool:canvas_list_nodes] ${JSON.stringify({ ok: true, data: { nodes } })}`;
  // A wish may be one message or a list of them; flat gives both the same form before the canvas
  // listing is added.
  expect(JSON.parse(await ask(system, ...[wish].flat(), seen))).toMatchObject(step);
});

test.each([
  ["第二段台词改成「就是它」", { tool: "canvas_update_node", args: { id: "line", content: "就是它" } }],
  ["产品换成保温杯", { tool: "generate_image", args: { title: "保温杯" } }],
  ["第二段重新生成", { reply: expect.stringContaining("重跑本段") }],
])("of a re-creation 「%s」 changes what its workbench is made from", async (wish, step) => {
  // The segment number stands in the titles, so "第二段" has to find the line of "段 2" by its digit.
  const nodes = [
    { id: "line", type: "text", title: "段 2 台词" },
    { id: "slot", type: "subject", title: "主推商品 · 瓶装商品" },
    { id: "two", type: "video", title: "段 2 出片" },
  ];
  const system =
    'Answer {"tool"} or {"reply"}. canvas_list_nodes 画布上有 9 个节点：group「视频复刻 · 原片」';
  const seen = `[tool:canvas_list_nodes] ${JSON.stringify({ ok: true, data: { nodes } })}`;
  expect(JSON.parse(await ask(system, wish, seen))).toMatchObject(step);
});

test("the director of a long film tells by their titles what pictures and sounds show, and whether it is drawn", async () => {
  // The marks count from 1, so the four names become 图1 to 图4, the keys used in the expected
  // materials.
  const wired = ["保温杯.png", "操场.jpg", "阿远.png", "女孩在海边.jpg"].map(
    (name, at) => `@图${at + 1} 是「${name}」。`,
  );
  const film = [
    "总时长：30 秒",
    "段数区间：3–4 段。",
    "创意：手绘动画，两个人去跑步",
    ...wired,
    "@音1 是「片尾曲.mp3」。",
  ];
  expect(JSON.parse(await ask("你是长片导演。", film.join("\n")))).toMatchObject({
    isDrawn: true,
    materials: { 图1: "thing", 图2: "place", 图3: "阿远", 图4: "", 音1: "music" },
  });
});

test("whoever is named in a changed segment is there, and without a name nobody has changed", async () => {
  // The line after the change names no speaker, so who says it has to be worked out from the
  // people in the segment.
  const segment = (at: number, now: string) =>
    `第 ${at} 段，原来出镜：老周\n改之前：\n老周看报\n台词：老周「走吧。」\n改之后：\n${now}\n台词：「走吧。」`;
  // The first change names someone who is not in the list of people and still counts as present.
  // The second says only "他", so the person from before stays.
  const told = [
    "片里的人物：林夏（短发，风衣）、老周",
    segment(1, "王奶奶看报"),
    segment(2, "深夜，他喝茶"),
    "输出 {",
  ];
  const says = (who: string) => [{ who, line: "走吧。" }];
  expect(JSON.parse(await ask("只判断改过的几段视频里有谁", told.join("\n\n")))).toMatchObject({
    segments: [
      { segment: 1, seen: ["王奶奶"], says: says("王奶奶"), first: "" },
      { segment: 2, seen: ["老周"], says: says("老周"), first: "深夜，他喝茶" },
    ],
  });
});

test("an answer that a test has set waits while the program asks what a message means", async () => {
  // Set before the three questions about meaning, which must get answers of their own and leave
  // this one unused.
  gateway.control.answer({ content: "下一步" });
  const film = (message: string) =>
    `说到过的，最近的在前：\nA. 《账本》：已经做好\n\n用户的消息：\n${message}\n\n输出 {"film":"A"}`;
  const reading = async (message: string) =>
    JSON.parse(await ask("只判断消息指什么，只输出一个 JSON 对象。", film(message))).wants;
  // The awaits in the list run one after another, so the three requests reach the gateway in the
  // order written.
  expect([await reading("完美！"), await reading("第二段太长，改短"), await reading("再来一条")]).toEqual([
    "other",
    "change",
    "new",
  ]);
  // An ordinary message finally receives the answer that was set, which proves that none of the
  // questions had used it up.
  expect(await ask("", "你好")).toBe("下一步");
});
