import { beforeEach, describe, expect, test, vi } from "vitest";
import { FILMS_FOLLOW } from "../unattended";
import { done, paidTool, type Script, sentText, startAgent } from "./run.fixture";
import type { AgentRunInput, RunFlow } from "./state";
import { testRun } from "./state.fixture";
import { recordOf as recordOfRun } from "./truth";
import { ordersFilm, ordersMedia, ordersOnCanvas, REFUSES_MEDIA } from "./vocabulary";

const call = (tool: string, prompt = "猫") => ({ tool, args: { prompt } });
const paint = call("paint");
const film = call("generate_video");
const write = { tool: "canvas_write_node", args: { kind: "text", content: "猫" } };
const broken = { ok: false, error: "额度不足" };
const look = { tool: "canvas_list_nodes", args: {} };

describe("the record of a run", () => {
  /** The films on the canvas when the run is over. */
  let films = [{}];
  beforeEach(() => {
    films = ["n1", "n2"].map((id) => ({ id, type: "video", status: "empty" }));
  });
  const canvas = { call: async () => ({ ok: true, error: "", node_id: "n9", data: { nodes: films } }) };
  /** What the run did, whose model then says that all is done. */
  async function summaryOf(calls: Script, input: Partial<AgentRunInput> = {}, results = [done()]) {
    const answer = async () => results.shift() ?? done();
    const tools = [
      paidTool(answer, { needsConfirm: true }),
      paidTool(answer, { name: "generate_video", title: "建视频节点", sideEffect: "canvas" }),
      paidTool(answer, { name: "submit_video_node", title: "生成视频" }),
      paidTool(answer, { name: "post", title: "发布", sideEffect: "external" }),
      paidTool(answer, { name: "kb_upsert", title: "写入知识库", sideEffect: "none", changes: true }),
    ];
    const all = [...calls, { reply: "都做好了。" }];
    const summary = await startAgent({ tools, services: { canvas } }).run(all, {
      message: "猫",
      confirm: async () => true,
      ...input,
    });
    expect(summary.reply).toBe("都做好了。");
    return summary;
  }
  const recordOf = async (...run: Parameters<typeof summaryOf>) => (await summaryOf(...run)).record;
  const lost = { ok: false, error: "断线", noRetrySameRequest: true };
  const no = { confirm: async () => false };
  const onlyOne = () => {
    const answers = [true, false];
    return { confirm: async () => answers.shift()! };
  };
  const dog = call("paint", "狗");

  test.each<[string, string, Script, Partial<AgentRunInput>?, object[]?]>([
    ["nothing was called", "没有新增或修改内容", []],
    ["it only looked", "没有新增或修改内容", [{ tool: "canvas_list_nodes", args: {} }]],
    ["all went well", "", [paint]],
    ["something was kept that needs no undo", "", [call("kb_upsert")]],
    ["a call failed", "「画一张」没有成功", [write, paint], {}, [broken]],
    ["a later step made it good", "", [paint, paint], {}, [broken]],
    ["only another picture was made", "「画一张」有 1 次没有成功", [paint, dog], {}, [broken]],
    ["of two at once one failed", "「画一张」有 1 次没有成功", [{ tools: [paint, dog] }], {}, [broken]],
    [
      "a lost picture was followed by another",
      "「画一张」有 1 次结果不明，可能已经计费",
      [paint, dog],
      {},
      [lost],
    ],
    ["the user took only one of two", "「画一张」有 1 次没有经你同意，没有执行", [paint, dog], onlyOne()],
    ["the budget did not allow it", "「画一张」没有成功", [write, paint], { maxCredits: 1 }],
    ["nobody knows how it ended", "「画一张」结果不明，可能已经计费", [paint], {}, [lost]],
    ["a post was not confirmed", "「发布」结果不明，可能已经完成", [call("post")], {}, [lost]],
    ["the user said no", "「画一张」没有经你同意，没有执行", [write, paint], no],
    ["a call was left out", "还有 1 个步骤没有执行", [`${JSON.stringify(write)}\n${JSON.stringify(paint)}`]],
    ["films were only laid out", "2 个视频节点等待提交", [film, film], {}, [done(), done({ node_id: "n2" })]],
    ["a film was ordered", "", [film, call("submit_video_node")]],
    ["the program orders them itself", "", [film], { extraSystemRules: FILMS_FOLLOW }],
  ])("when %s: %s", async (_, record, calls, input, results) =>
    expect(await recordOf(calls, input, results as ReturnType<typeof done>[])).toBe(record),
  );

  test.each([
    ["image", "1 个图片节点等待提交"],
    ["audio", "1 个音频节点等待提交"],
    ["text", ""],
  ])("tells of an empty card that passes for a medium: %s", async (kind, record) => {
    films = [{ id: "n9", status: "empty" }];
    const args = { kind, content: "柴犬", prompt: "柴犬" };
    expect(await recordOf([{ tool: "canvas_write_node", args }])).toBe(record);
  });

  test("leaves out films that the user has ordered or deleted meanwhile", async () => {
    const laid = [done(), done({ node_id: "n2" }), done({ node_id: "n3" })];
    films = [
      { id: "n1", status: "generating" },
      { id: "n2", status: "empty" },
    ];
    expect(await recordOf([film, film, film], {}, laid)).toBe("1 个视频节点等待提交");
  });

  const put = (platform: string, submit_mode: string, more = {}) => ({
    tool: "publish",
    args: { platform, submit_mode, title: "雨", node_id: "v1", ...more },
  });
  const press = { tool: "browser_act", args: { prompt: "点击「发布」" } };
  test.each<[string, boolean, Script]>([
    ["is only filled in", true, [put("douyin", "preview")]],
    ["is only filled in on one of two sites", true, [put("douyin", "preview"), put("kuaishou", "direct")]],
    ["is a draft", false, [put("douyin", "draft")]],
    ["was looked at first", false, [put("douyin", "preview"), put("douyin", "direct")]],
    [
      "was sent under another title",
      false,
      [put("douyin", "preview"), put("douyin", "direct", { title: "夜" })],
    ],
    [
      "is not the film that was sent",
      true,
      [put("douyin", "preview"), put("douyin", "direct", { node_id: "v2" })],
    ],
    [
      "was sent with a cover",
      false,
      [put("douyin", "preview"), put("douyin", "direct", { node_id: undefined, node_ids: ["c1", "v1"] })],
    ],
    ["was sent by a press", false, [put("douyin", "preview"), press]],
    ["may be out", false, [put("douyin", "preview"), put("douyin", "lost")]],
  ])("tells of a post that is not out: one that %s: %s", async (_, isTold, script) => {
    const [text, external] = [{ type: "string" }, "external"] as const;
    const publish = async ({ submit_mode: mode }: { submit_mode?: unknown }) =>
      mode === "lost"
        ? lost
        : { ok: true, data: { clickedPublish: mode === "direct", savedDraft: mode === "draft" } };
    const node_ids = { type: "array", items: "string" } as const;
    const args = { platform: text, submit_mode: text, title: text, node_id: text, node_ids };
    const tools = [
      paidTool(publish, { name: "publish", args, sideEffect: external }),
      paidTool(async () => ({ ok: true }), { name: "browser_act", sideEffect: external }),
    ];
    const { record } = await startAgent({ tools }).run([...script, { reply: "发了。" }], {
      message: "发抖音",
    });
    expect(record.includes("作品已填好，还没有发布")).toBe(isTold);
  });

  const reword = (id: string) => ({ tool: "canvas_update_node", args: { id, prompt: "夜里" } });
  const submit = (id: string) => ({ tool: "submit_video_node", args: { prompt: id } });
  test.each<[string, number, Script]>([
    ["the words of two films", 2, [reword("f1"), reword("f2")]],
    ["the words of two films, of which one was made anew", 1, [reword("f1"), reword("f2"), submit("f1")]],
    ["a film's words once more after it was made anew", 1, [reword("f1"), submit("f1"), reword("f1")]],
    ["a picture's words, and drew it on another card", 0, [reword("p1"), call("paint", "p2")]],
    ["a picture's words, and made a film", 1, [reword("p1"), submit("f1")]],
    ["a film's title", 0, [{ tool: "canvas_update_node", args: { id: "f1", title: "夜" } }]],
    ["a text, and the words of an empty card", 0, [reword("t1"), reword("f3")]],
  ])("tells what is still as it was made before: a run has changed %s", async (_, count, script) => {
    const kinds = { f: "video", p: "image", t: "text" } as Record<string, string>;
    const nodes = ["f1", "f2", "f3", "p1", "p2", "t1"].map((id) => ({
      id,
      type: kinds[id[0]!],
      status: id === "f3" ? "empty" : "ready",
    }));
    const call = async (_: string, { id = "" }: { id?: unknown } = {}) => ({
      ok: true,
      error: "",
      node_id: String(id),
      data: { nodes },
    });
    const buy = async ({ prompt }: { prompt?: unknown }) => done({ node_id: String(prompt) });
    const tools = [paidTool(buy), paidTool(buy, { name: "submit_video_node" })];
    const { run } = startAgent({ tools, services: { canvas: { call } as never } });
    const { record } = await run([...script, { reply: "都重新生成了。" }], { message: "换成夜里" });
    expect(record).toBe(count > 0 ? `${count} 个节点改过，还没有重新生成` : "");
  });

  test.each<[string, string, Script]>([
    ["made a part anew", "拼好的成片还是旧的", [submit("f1")]],
    ["made another film anew", "", [submit("f2")]],
    ["joined it again", "", [submit("f1"), call("video_stitch_clips")]],
    ["joined it too early", "拼好的成片还是旧的", [call("video_stitch_clips"), submit("f1")]],
  ])("tells that a joined film is old: a run has %s", async (_, record, script) => {
    const film = { type: "video", status: "ready" };
    const nodes = [{ id: "f1" }, { id: "f2" }, { id: "all", shots: ["f1"] }].map((one) => ({
      ...film,
      ...one,
    }));
    const call = async () => ({ ok: true, error: "", data: { nodes } });
    const tools = [
      paidTool(async ({ prompt }) => done({ node_id: String(prompt) }), { name: "submit_video_node" }),
      paidTool(async () => done({ node_id: "new" }), { name: "video_stitch_clips", sideEffect: "canvas" }),
    ];
    const { run } = startAgent({ tools, services: { canvas: { call } as never } });
    const said = { reply: "第一段重做了，成片也重新拼好了。" };
    expect(await run([...script, said], { message: "第一段重做" })).toMatchObject({ ...said, record });
  });

  test.each<[string, number, string[], string[], string]>([
    ["another clip in its place", 0, ["f2"], ["f4"], "f1 f4 f3"],
    ["another clip in its place and one more", 0, ["f2"], ["f4", "f5"], "f1 f4 f3 f5"],
    ["others in the place of all", 0, ["f1", "f2", "f3"], ["f4", "f5", "f6"], "f4 f5 f6"],
    ["two others", 1, ["f2"], ["f4", "f5"], "f4 f5"],
    ["as many others", 1, ["f2"], ["f4", "f5", "f6"], "f4 f5 f6"],
    ["another clip in the place of its neighbour", 1, ["f2"], ["f4"], "f1 f2 f4"],
    ["another clip before it", 1, ["f2"], ["f4"], "f1 f4 f2 f3"],
  ])("a clip whose words were changed is old unless the film was joined again with %s", async (...row) => {
    const [, count, changed, filmed, joined] = row;
    const shots: Record<string, string> = { all: "f1 f2 f3", new: joined };
    const ids = ["f1", "f2", "f3", "all", "f4", "f5", "f6", "new"];
    const nodes = ids.map((id) => ({ id, type: "video", status: "ready", shots: shots[id]?.split(" ") }));
    const onCanvas = async (_: string, { id = "" }: { id?: string } = {}) => ({
      ok: true,
      error: "",
      node_id: id,
      data: { nodes },
    });
    const tools = [
      paidTool(async ({ prompt }) => done({ node_id: String(prompt) }), { name: "submit_video_node" }),
      paidTool(async () => done({ node_id: "new" }), { name: "video_stitch_clips", sideEffect: "canvas" }),
    ];
    const { run } = startAgent({ tools, services: { canvas: { call: onCanvas } as never } });
    const script = [...changed.map(reword), ...filmed.map(submit), call("video_stitch_clips")];
    const { record } = await run([...script, { reply: "做好了。" }], { message: "换成夜里" });
    expect(record).toBe(count > 0 ? `${count} 个节点改过，还没有重新生成` : "");
  });

  const delegate = { kind: "delegate", brief: "写页面" };
  const codeAgent = { run: async () => ({ ok: false, status: "error" }) } as any;
  test.each<[string, boolean, Script, Partial<AgentRunInput>?, object[]?]>([
    ["it was only asked something", false, [{ tool: "canvas_list_nodes", args: {} }]],
    ["a picture was ordered, and it only talked", true, [{ reply: "都做好了。" }], { message: "画一只猫" }],
    [
      "a picture was ordered for each morning, and it only talked",
      true,
      [{ reply: "都做好了。" }],
      { message: "每天早上九点半画一只猫" },
    ],
    [
      "a text was ordered on the canvas, and it only looked there",
      true,
      [{ tool: "canvas_list_nodes", args: {} }, { reply: "都做好了。" }],
      { message: "写一篇小红书文案，放到画布上", unattended: true },
    ],
    ["the only picture was too dear", true, [paint], { maxCredits: 1 }],
    ["a card stands in for it", true, [paint, write], { maxCredits: 1 }],
    ["it was to spend nothing, and wrote a card", false, [paint, write], { maxCredits: 0 }],
    ["it was to spend nothing, and did nothing", true, [paint], { maxCredits: 0 }],
    ["the user said no, and nothing else was done", true, [paint], no],
    ["a free call failed", true, [film], {}, [broken]],
    ["it was to spend nothing, and laid a card", false, [film], { maxCredits: 0 }],
    ["one of two pictures failed", false, [{ tools: [paint, dog] }], {}, [broken]],
    ["a card stands in for a coding task", true, [delegate, write], { codeAgent }],
  ])("when %s, all was in vain: %s", async (_, inVain, calls, input, results) =>
    expect((await summaryOf(calls, input, results as ReturnType<typeof done>[])).inVain).toBe(inVain),
  );

  test.each<[string, boolean, object, Script]>([
    ["a script and an empty card, and wanted a film", true, write, [{ wants: "made" }]],
    ["a first frame and an empty card, and wanted a film", true, paint, [{ wants: "made" }]],
    ["a picture and an empty card, and wanted to make the film by hand", false, paint, ["wants: cards"]],
    ["a script and an empty card, and wanted what the model does not tell", false, write, []],
  ])("a task that has left %s, was in vain: %s", async (_, inVain, first, said) => {
    const media = { node_id: "frame", data: { url: "kelvo-media://media/frame.png" } };
    const tools = [
      paidTool(async () => done(media), { name: "generate_image" }),
      paidTool(async () => done(), { name: "generate_video", sideEffect: "canvas" }),
    ];
    const start = first === paint ? call("generate_image") : first;
    const calls = [start, film, { reply: "都做好了。" }, ...said];
    const { run, requests } = startAgent({ tools, services: { canvas } });
    const summary = await run(calls, { message: "写段文案，配条短视频", unattended: true });
    expect(summary).toMatchObject({ reply: "都做好了。", inVain });
    expect(requests[3].rawMessages[0].content).toContain("写段文案，配条短视频");
  });

  test("a task that has joined its film was not in vain, though a card is left over", async () => {
    const result = done({ node_id: "joined", data: { url: "kelvo-media://media/film.mp4" } });
    const tools = [
      paidTool(async () => done(), { name: "generate_video", sideEffect: "canvas" }),
      paidTool(async () => result, {
        name: "video_stitch_clips",
        sideEffect: "canvas",
        leaves: "edited film",
      }),
    ];
    const { run } = startAgent({ tools, services: { canvas } });
    const calls = [film, call("video_stitch_clips"), { reply: "拼好了。" }, { wants: "made" }];
    expect(await run(calls, { message: "把昨天的片段拼成一条视频", unattended: true })).toMatchObject({
      inVain: false,
    });
  });

  test.each<[string, boolean, object]>([
    ["was refused", true, { ok: false, error: "画面违规" }],
    ["was refused, and charged", false, { ok: false, error: "没有存下", credits: 5 }],
    ["may have been charged", false, lost],
    ["was bought", false, done()],
  ])("a run whose picture %s may be done again: %s", async (_, isFree, result) =>
    expect((await summaryOf([paint], {}, [result as ReturnType<typeof done>])).isFree).toBe(isFree),
  );

  test.each<[string, boolean, Script, Partial<AgentRunInput>?, object[]?]>([
    ["it was too dear", true, [paint], { maxCredits: 1 }],
    ["the user said no", true, [paint], no],
    ["the model misspelt it", false, [{ tool: "paint", args: { promt: "猫" } }]],
    ["the gateway refused it", false, [paint], {}, [broken]],
    ["the account had no quota for it", true, [paint], {}, [{ ...broken, status: 402 }]],
    ["it was too dear, and then another failed", false, [paint, film], { maxCredits: 1 }, [broken]],
  ])("when %s, the same run would end the same way: %s", async (_, isForbidden, calls, input, results) =>
    expect((await summaryOf(calls, input, results as ReturnType<typeof done>[])).isForbidden).toBe(
      isForbidden,
    ),
  );

  test("so it would when nobody can pay for the model's answers", async () => {
    const empty = Object.assign(new Error("文本额度已用完，请补充后再试"), { status: 402 });
    expect(await startAgent().run([empty])).toMatchObject({ stopReason: "error", isForbidden: true });
  });

  test("lies on the disk while a paid call is under way, should the program end there", async () => {
    let kept: string | undefined;
    const tool = paidTool(async () => {
      kept = runStore.load("run-1")?.record;
      return done();
    });
    const { run, runStore } = startAgent({ tools: [tool] });
    await run([paint, { reply: "画好了。" }]);
    expect(kept).toBe("「画一张」结果不明，可能已经计费");
  });

  test("tells there of films that wait, but for the one that is being made", async () => {
    let kept: string | undefined;
    const ids = ["n1", "n2"];
    const tools = [
      paidTool(async () => done({ node_id: ids.shift() }), { name: "generate_video", sideEffect: "canvas" }),
      paidTool(
        async () => {
          kept = runStore.load("run-1")?.record;
          return done();
        },
        { name: "submit_video_node", title: "生成视频", args: { node_id: { type: "string" } } },
      ),
    ];
    const { run, runStore } = startAgent({ tools });
    const submit = { tool: "submit_video_node", args: { node_id: "n1" } };
    await run([film, film, submit, { reply: "第一条做好了。" }]);
    expect(kept).toBe("「生成视频」结果不明，可能已经计费 · 1 个视频节点等待提交");
  });

  test("names a coding task that failed", async () => {
    expect(await recordOf([delegate], { codeAgent })).toBe("「代码任务」没有成功");
  });

  test("names the files that coding tasks have deleted, and none that is moved or written again", async () => {
    const changes = [
      [
        { rel: "客户名单.txt", deleted: true, lost: true },
        { rel: "雨.png", deleted: true },
        { rel: "网页.html", deleted: true, lost: true },
      ],
      [{ rel: "网页.html", created: true }],
    ];
    const tidies = {
      run: async () => ({ ok: true, status: "completed", filesChanged: changes.shift() }),
    } as any;
    expect(await recordOf([delegate, delegate], { codeAgent: tidies })).toBe(
      "文件夹里删除了「客户名单.txt」",
    );
  });

  test("tells that a film lacks clips, though its model calls it done", async () => {
    const tools = [paidTool(async () => done(), { name: "generate_video", sideEffect: "canvas" })];
    const flowFor = () => ({ leads: () => false, isHalfDone: () => true });
    const { run } = startAgent({ tools, services: { canvas, flowFor } });
    expect(await run([film, { reply: "整部都好了。" }], { message: "猫" })).toMatchObject({
      record: "片子还有分段没有建成视频节点 · 1 个视频节点等待提交",
    });
  });

  test("leaves out what an earlier run of the film has left open", () => {
    const run = testRun();
    run.state.unclear = { paint: "画一张" };
    const post = { id: "p", tool: "publish", title: "发布", ok: true, node_id: null, credits: 0 };
    run.state.toolCalls = [{ ...post, sideEffect: "none", unposted: true, isEarlier: true }];
    expect(recordOfRun(run)).toBe("没有新增或修改内容");
  });

  const nothing = "没有新增或修改内容";
  test.each([
    ["a reminder", "提醒我下午三点给客户打电话", { words_only: true }, ""],
    [
      "an answer by another name",
      "今天星期几",
      { words_only: true, reply: undefined, message: "星期二" },
      "",
    ],
    ["a claim", "给小猫配一段旁白", { words_only: false }, nothing],
    ["a reply without a word of it", "给小猫配一段旁白", {}, nothing],
    ["an order that came to nothing", "画一张海报", { words_only: true }, nothing],
  ])("does not speak of work where only words were wanted: %s", async (_, message, said, record) => {
    const tools = [paidTool(async () => done())];
    const reply = { reply: "好了。", ...said };
    const summary = await startAgent({ tools }).run([reply, reply], { message, unattended: true });
    expect(summary).toMatchObject({ ok: true, record });
  });

  test("is told to the next run, but not as the model's own words", async () => {
    const { run, requests } = startAgent();
    const history = [
      { role: "user", content: "画一只猫" },
      { role: "assistant", content: "画好了！", record: "没有新增或修改内容" },
    ];
    await run([{ reply: "我看看。" }], { message: "真好看", history });
    expect(requests[0].rawMessages.slice(1, 3)).toEqual([
      { role: "assistant", content: "画好了！" },
      { role: "user", content: "[system] 上一次运行的记录：没有新增或修改内容" },
    ]);
  });
});

describe("a reply without work", () => {
  const ASKED = "这次运行还没有调用过任何工具";
  /** Reading the link may be work; the answer is short all the same. */
  const NAME_THIS = "看看 https://a.example/menu，帮我想一个店名";
  /** How often the model hears that it has done nothing, when it says the same again and again. */
  async function pushes(
    message: string,
    reply: string,
    before: Script = [],
    input: Partial<AgentRunInput> = {},
  ) {
    const { run, requests } = startAgent({ tools: [paidTool(async () => done(), { needsConfirm: true })] });
    const summary = await run([...before, ...Array(3).fill({ reply })], { message, ...input });
    expect(summary).toMatchObject({ ok: true, reply });
    return sentText(requests.at(-1)).split(ASKED).length - 1;
  }

  test.each([
    ["画一只猫", "画好了！"],
    ["帮我画一只猫", "好的，我马上为你画，请稍等。"],
    ["帮我画一只猫", `我会用 canvas_write_node 来做。${"先想构图，再想颜色。".repeat(5)}`],
    ["帮我画一只猫", `${"先想构图，再想颜色。".repeat(5)}步骤如下：`],
    ["帮我画一只猫", `${"雨夜里的一只猫。".repeat(5)}已放到画布。`],
    ["打开 https://example.com/a 看看", "好的，我打开看看。"],
    ["帮我画一只猫", "画好了！喜欢吗？不满意我再改。"],
    ["帮我画一只猫", "已生成，还要再来一张吗？"],
    ["帮我画一只猫", "猫在画布上，如需修改请告诉我。"],
  ])("goes back once, and then stands: %s %s", async (message, reply) =>
    expect(await pushes(message, reply)).toBe(1),
  );

  test("is answered by the program, and not in the user's name", async () => {
    const { run, requests } = startAgent({ tools: [paidTool(async () => done())] });
    await run([{ reply: "好的，这就做。" }, { reply: "好的，这就做。" }], { message: "帮我做一张海报" });
    expect(requests[1].rawMessages.at(-1).content).toMatch(/^\[system\] 画布上还没有生成目标图片/);
  });

  test.each([
    ["真好看", "谢谢！"],
    ["帮我起个英文名", "Luna。"],
    ["截图快捷键是什么", "Ctrl + Shift + S。"],
    ["下载的文件在哪里", "在「下载」文件夹里。"],
    ["刚才那张画好了吗？", "画好了，就在画布左边。"],
    ["帮我画一只猫", "什么品种的猫？"],
    ["帮我画一只猫", "好的！想要什么风格？告诉我就开始。"],
    ["帮我做一条 15 秒的带货视频", "好的，请先附上一张商品照片，我就开始做。"],
    ["帮我翻译：猫", "cat"],
    ["帮我写一段猫的介绍", "猫是一种安静的动物，喜欢在午后晒太阳。".repeat(3)],
  ])("is an answer: %s %s", async (message, reply) => expect(await pushes(message, reply)).toBe(0));

  test.each([
    ["帮我把画布整理一下", "好的，我来整理。", 1],
    ["这几张排整齐", "好的，我来整理。", 1],
    ["把这个视频去水印", "好的！我现在就帮你把这段视频的水印去掉，处理完成后会放在画布上，请稍等。", 1],
    ["帮我配个音：欢迎光临", "好的，我来配音。", 1],
    ["帮我整理一下画布", "按时间排，还是按项目排？", 0],
  ])("goes back when the model itself says that it has not begun: %s %s", async (message, reply, times) => {
    const { run, requests } = startAgent();
    const promise = { reply, done: false };
    expect(await run([promise, promise], { message })).toMatchObject({ ok: true, reply });
    expect(sentText(requests.at(-1)).split(ASKED).length - 1).toBe(times);
    expect(requests).toHaveLength(1 + times);
  });

  test.each(["好的，我来去水印，请稍等。", "大约 9 点，没有超过每条消息的积分上限，我这就做。"])(
    "goes back from a chat, too, where somebody waits for it: %s",
    async (reply) => {
      const { run, requests } = startAgent();
      const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
      const promise = { reply, done: false };
      await run([promise, promise], { message: "把这个视频去水印", unattended: true, channelContext });
      expect(requests).toHaveLength(2);
    },
  );

  const LATER = "我这就来画，做好后发布，请稍等。";
  const POSTER = "画一张生煎包海报发到抖音";
  test.each<[string, string, object, Script?, Partial<AgentRunInput>?]>([
    ["at the window", "把这段视频的水印去了", { reply: "好的，我来处理，请稍等。" }],
    ["of a task", POSTER, { reply: LATER }, [], { unattended: true }],
    ["of a task, by its own word", POSTER, { reply: "我来画。", done: false }, [], { unattended: true }],
    ["of a task that has looked around", POSTER, { reply: LATER }, [look], { unattended: true }],
  ])(
    "that is a promise goes back before anything is made, which somebody at the window is asked about: %s",
    async (_, message, promise, before = [], input = {}) => {
      const asked: boolean[] = [];
      const confirm = async ({ each = false }: { each?: boolean }) => asked.push(each) > 0;
      const { run } = startAgent({ tools: [paidTool(async () => done(), { needsConfirm: true })] });
      const script = [...before, promise, paint, { reply: "做好了。" }];
      const { reply } = await run(script, { message, confirm, ...input });
      expect([reply, asked]).toEqual(["做好了。", [!input.unattended]]);
    },
  );

  test.each([
    ["海报呢", false, 0],
    ["把招牌上的字改成行书", true, 1],
  ])(
    "is kept for somebody with a phone who wants work, and buys nothing again for who asks how far it is: %s",
    async (message, is, times) => {
      const paid = vi.fn(async () => done());
      const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
      const { run } = startAgent({ tools: [paidTool(paid)] });
      const script = [{ reply: "正在处理，请稍等。" }, { is }, paint, { reply: "好了。" }];
      await run(script, { message, unattended: true, channelContext });
      expect(paid).toHaveBeenCalledTimes(times);
    },
  );

  test("of a reminder is there, whatever its model calls it", async () => {
    const said = [{ reply: "该交房租了！", done: false }, { reply: "提醒已发出。" }];
    const { reply } = await startAgent().run(said, { message: "提醒我交房租", unattended: true });
    expect(reply).toBe("该交房租了！\n\n提醒已发出。");
  });

  const GREETING = "亲，您好！客服马上就来，请稍等。";
  test.each<[string, (stop: AbortController) => object]>([
    ["writes it again", () => ({ reply: GREETING })],
    ["only nods", () => ({ reply: "好的。" })],
    [
      "is stopped",
      (stop) => {
        stop.abort();
        return { reply: "好" };
      },
    ],
  ])("that was ordered and asks to wait stands when its model then %s", async (_, then) => {
    const stop = new AbortController();
    const { run, requests } = startAgent();
    const input = { message: "写一句网店客服的自动回复", signal: stop.signal };
    const { reply } = await run([{ reply: GREETING }, () => then(stop)], input);
    expect([reply, requests.length]).toEqual([GREETING, 2]);
  });

  test.each<[string, string, string, string, boolean?]>([
    ["a promise", "把招牌上的字改大", "好的，我来改，请稍等。", "画布上没有招牌。", true],
    ["what was ordered", "写一句网店客服的自动回复", GREETING, "写好了，可以直接复制使用。", false],
    ["what nobody has judged", "写一句网店客服的自动回复", GREETING, "写好了，可以直接复制使用。"],
  ])("that asks to wait stands above the last one unless it is a promise: %s", async (_, ...story) => {
    const [message, first, last, is] = story;
    const { reply } = await startAgent().run([{ reply: first }, { reply: last }, { is }], { message });
    expect(reply).toBe(is ? last : `${first}\n\n${last}`);
  });

  const NOTE = `${"巷口的第一笼生煎，底脆汤多，排队也值得。".repeat(3)}\n#早餐`;
  const NEXT = { reply: `${NOTE}\n\n接下来为你生成海报，请稍等。` };
  test("that brings a text keeps it without its promise when the user declines the rest", async () => {
    const { run, requests } = startAgent({ tools: [paidTool(async () => done(), { needsConfirm: true })] });
    const input = { message: "写一段小红书文案，再生成一张海报", confirm: async () => false };
    const { reply } = await run([NEXT, paint, { reply: "好的，先不生成海报。" }], input);
    expect(reply).toBe(`${NOTE}\n\n好的，先不生成海报。`);
    expect(requests[1].rawMessages.at(-1).content).toContain("用户没有看到上面的回答");
  });

  const MADE = "海报画好了。";
  const SHORT = "一笼一世界";
  test.each<[string, string, string, boolean, string, boolean?]>([
    ["it was ordered", NEXT.reply, MADE, false, `${NOTE}\n\n${MADE}`],
    ["it was ordered from afar", NEXT.reply, MADE, false, `${NOTE}\n\n${MADE}`, true],
    ["it was only a plan", NEXT.reply, MADE, true, MADE],
    ["it was all that its model had thought of", NOTE, MADE, false, `${NOTE}\n\n${MADE}`],
    ["it is short", `${SHORT}\n接下来画海报，请稍等。`, MADE, false, `${SHORT}\n\n${MADE}`],
    ["it was only a nod", "好的，没问题！\n我这就画，请稍等。", "海报先不画。", true, "海报先不画。"],
  ])("that brings a text keeps it beside what is made, if it was ordered: %s", async (_, ...story) => {
    const [reply, then, is, said, unattended] = story;
    const tools = [paidTool(async () => done(), { name: "generate_image" })];
    const script = [{ reply }, call("generate_image"), { reply: then }, { is }];
    const input = { message: "写一段文案，再生成一张海报", unattended };
    expect((await startAgent({ tools }).run(script, input)).reply).toBe(said);
  });

  test.each([
    ["is drawn", 2, "已按你的要求停止。"],
    ["is judged", 3, MADE],
  ])("that brings a text keeps it when its user stops the run while the rest %s", async (_, at, last) => {
    const stop = new AbortController();
    const script: Script = [NEXT, call("generate_image"), { reply: MADE }];
    script[at] = () => {
      stop.abort();
      return {};
    };
    const tools = [paidTool(async () => done(), { name: "generate_image" })];
    const input = { message: "写一段文案，再生成一张海报", signal: stop.signal };
    expect((await startAgent({ tools }).run(script, input)).reply).toBe(`${NOTE}\n\n${last}`);
  });

  describe("after work has begun", () => {
    const COVERS = "用第一张产品图做三张小红书封面";
    const FIRST = { reply: "第一张好了，接下来做第二张，请稍等。" };
    const [one, two, three] = ["红", "蓝", "绿"].map((colour) => call("paint", colour));
    /** What is painted, asked for and said; on the canvas lies a card with this status. */
    async function story(
      script: Script,
      message = COVERS,
      status = "ready",
      input: Partial<AgentRunInput> = {},
    ) {
      const nodes = [{ id: "n1", type: "video", status }];
      const painted: unknown[] = [];
      const asked: boolean[] = [];
      const paints = paidTool(async ({ prompt }) => done({ node_id: `p${painted.push(prompt)}` }), {
        needsConfirm: true,
      });
      const books = paidTool(async () => ({ ok: true }), { name: "schedule_create", sideEffect: "external" });
      const { run, requests } = startAgent({
        tools: [paints, books],
        services: { canvas: { call: async () => ({ ok: true, error: "", data: { nodes } }) } },
      });
      const confirm = async ({ each = false }: { each?: boolean }) => asked.push(each) > 0;
      const { reply } = await run(script, { message, confirm, ...input });
      return { painted, asked, reply, steps: requests.length };
    }
    const all = { tools: [two, three] };
    const ready = { reply: "三张都做好了。" };

    const mistake = { tool: "paint", args: { prompt: "红", size: "大" } };

    test.each<[string, Script, string[], boolean[]]>([
      [
        "a look",
        [look, { reply: "接下来为您生成三张封面，请您稍等片刻。" }, one, all, ready],
        ["红", "蓝", "绿"],
        [true, false, false],
      ],
      ["the first picture", [one, FIRST, all, ready], ["红", "蓝", "绿"], [false, true, true]],
      [
        "the first, by its own word",
        [one, { reply: "第一张好了，接下来做第二张", done: false }, all, ready],
        ["红", "蓝", "绿"],
        [false, true, true],
      ],
      [
        "a call that its model has mended",
        [mistake, one, { reply: "第一张好了，接下来做第二张", done: false }, all, ready],
        ["红", "蓝", "绿"],
        [false, true, true],
      ],
    ])(
      "a promise after %s goes back; what was made is bought again only by a yes of its own",
      async (_, script, painted, asked) =>
        expect(await story(script)).toMatchObject({ painted, asked, reply: ready.reply }),
    );

    const RENDERING = { reply: "第二段还在生成，请稍等。" };
    test.each<[string, Script, string?, string?, Partial<AgentRunInput>?]>([
      ["is being made", [look, RENDERING], "视频好了吗", "generating"],
      ["is being made beside a new picture", [one, RENDERING], "继续", "queued"],
      ["was declined", [one, FIRST], COVERS, "ready", { confirm: async () => false }],
      ["is set for later", [call("schedule_create"), { reply: "今晚八点开始，请稍候。" }]],
      ["is sent to the phone", [one, FIRST], COVERS, "ready", { unattended: true }],
      ["depends on its user", [one, { reply: "第一张好了，接着做另外两张吗？", done: false }]],
      ["depends on what its user thinks", [one, { reply: "画好了，满意吗？满意我再画两张。", done: false }]],
      ["cannot be done", [look, { reply: "画布上没有产品图，画不了。" }]],
      ["is there already", [look, { reply: "三张封面就在画布左边。" }]],
      ["was made before somebody asked", [look, { reply: "好了，打不开就稍等几秒再点。" }], "视频好了吗"],
      ["is a text that asks to wait", [one, { reply: "配好了：「请稍候，马上为您接通。」" }]],
    ])("a reply stands where the rest %s", async (_, script, ...more) => {
      const { length } = script;
      const last = script.at(-1);
      const { reply, steps } = await story(script, ...more);
      expect([{ reply }, steps]).toEqual([{ reply: (last as { reply: string }).reply }, length]);
    });

    const LOADING = "三张都做好了，图片加载中，请稍等。";
    const LONG = "第一张好了，接下来继续为你做第二张和第三张，做好后告诉你，请稍等。";
    const SIGN = "您的咖啡正在制作，请稍候。";
    const ADVICE = "主体很清楚，右下角略暗，可以把招牌提亮一点，左边再裁掉三分之一。";
    test.each<[string, string, string?, Script?]>([
      ["好的。", LOADING],
      ["好的。", SIGN, "写一句让客人等候的话", [look, { reply: SIGN }]],
      [
        "以上就是建议。",
        `${ADVICE}\n\n以上就是建议。`,
        "这张照片怎么样",
        [look, { reply: ADVICE, done: false }],
      ],
      [LOADING, LOADING],
      ["对不起，后面两张没有做出来，积分不够了。", "对不起，后面两张没有做出来，积分不够了。"],
      ["只做了第一张。", "只做了第一张。", COVERS, [one, { reply: LONG }]],
    ])(
      "a finished answer that went back is read once, also before %s",
      async (then, reply, message, script = [one, { reply: LOADING }]) =>
        expect(await story([...script, { reply: then }], message)).toMatchObject({ reply, steps: 3 }),
    );

    test("a promise that went back is not read after a no", async () => {
      const answers = [true, false];
      const confirm = async () => answers.shift()!;
      const script = [one, { reply: LONG }, two, { reply: "好的。" }];
      expect(await story(script, COVERS, "ready", { confirm })).toMatchObject({ reply: "好的。", steps: 4 });
    });

    test("a finished answer stands when the window has gone meanwhile", async () => {
      const call = vi.fn(async () => ({ ok: true, error: "", data: { nodes: [] } }));
      const { run } = startAgent({ tools: [paidTool(async () => done())], services: { canvas: { call } } });
      const last = () => {
        call.mockRejectedValue(new Error("画布窗口不可用"));
        return { reply: LOADING };
      };
      expect(await run([one, last])).toMatchObject({ ok: true, reply: LOADING });
    });
  });

  const CLAIM = { reply: "第二句台词已经改成「我不走」啦！" };
  const [OFFER, SORRY] = [{ reply: "更狠的两句：「滚！」「走！」选一句我就换上。" }, { reply: "好的。" }];
  test.each<[string, Script]>([
    ["finds it false", [CLAIM, { is: true }, write, CLAIM]],
    ["finds it false after a look, and it is never made true", [look, CLAIM, { is: true }, SORRY]],
    ["finds none", [OFFER, { is: false }]],
    ["does not judge", [CLAIM, "这要看情况。"]],
    ["is not asked, since it is true", [write, CLAIM]],
  ])("a film is not called changed that nobody has changed: its model %s", async (_, script) => {
    const flowFor = () => ({ leads: () => false, wantsChange: true });
    const { run, requests } = startAgent({ services: { flowFor } });
    const said = script.findLast((one) => typeof one === "object" && "reply" in one);
    expect(await run([...script], { message: "第二句改得狠一点" })).toMatchObject(said as object);
    expect(requests).toHaveLength(script.length);
  });

  test.each<[string, string, Partial<RunFlow>]>([
    ["a film that is done", "好了。", { isChange: true, wantsChange: true }],
    [
      "one whose storyboard alone is new",
      "好了。",
      { isChange: true, wantsChange: true, isBehind: () => true },
    ],
    ["one of which nothing is wanted", "台词改好了，我这就重新生成，请稍等。", { isChange: true }],
    ["one that is still being made", "台词改好了，我这就重新生成，请稍等。", { wantsChange: true }],
  ])("a promise does not end the change of %s: %s", async (_, said, flow) => {
    const flowFor = () => ({ leads: () => true, ...flow });
    const { run } = startAgent({ tools: [paidTool(async () => done())], services: { flowFor } });
    const script = [write, { reply: "台词改好了，我这就重新生成，请稍等。" }, paint, { reply: "好了。" }];
    expect(await run(script, { message: "第一段台词改短，重新出一遍" })).toMatchObject({ reply: said });
  });

  const refused = { tool: "canvas_update_node", args: { id: "n2" } };
  const OWN_CLAIM = { ...CLAIM, changed: "第二句台词" };
  const SLOGAN_SHORT = { reply: "「好喝，不贵。」", changed: "广告语" };
  test.each<[string, Script, Partial<AgentRunInput>?]>([
    ["is told, and changes it", [OWN_CLAIM, { is: true }, write, OWN_CLAIM]],
    ["is told after a try that has failed", [refused, OWN_CLAIM, { is: true }, SORRY]],
    ["has only shortened a slogan, and writes it again", [SLOGAN_SHORT, { is: true }, SLOGAN_SHORT]],
    ["is not asked when it says itself that it tells of no change", [{ ...OFFER, changed: "" }]],
    ["is told when it does not say what its reply is", [CLAIM, { is: true }, write, CLAIM]],
    ["is told when it answers in plain words", [CLAIM.reply, { is: true }, write, CLAIM]],
    ["is not asked for a promise", [{ reply: "好的，我来改。", done: false }, write, OWN_CLAIM]],
    ["is not asked after its user's no", [paint, OWN_CLAIM], { confirm: async () => false }],
    ["is not asked for a reminder", [{ ...OWN_CLAIM, words_only: true }], { unattended: true }],
  ])("nor one that the canvas has planned: its model %s", async (_, script, input) => {
    const nodes = [{ id: "n1", type: "group", note: "这个编组是一部长片" }];
    const call = async (tool: string) =>
      tool === "canvas_update_node"
        ? { ok: false, error: "找不到节点 n2" }
        : { ok: true, error: "", node_id: "n9", data: { nodes } };
    const tools = [paidTool(async () => done(), { needsConfirm: true })];
    const { run, requests } = startAgent({ tools, services: { canvas: { call } as never } });
    const said = script.findLast((one) => typeof one === "object" && "reply" in one) as { reply: string };
    const { reply } = await run([...script], { message: "第二句改得狠一点", ...input });
    expect([reply, requests.length]).toEqual([said.reply, script.length]);
  });

  const KEPT = { reply: "记住了，明早八点提醒你！", changed: "明早的提醒" };
  const PAINTED = { reply: "画好了！", changed: "猫" };
  const HUNG = { reply: "海报已经做好啦！", changed: "海报" };
  const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
  test.each<[string, string, Script, Partial<AgentRunInput>?]>([
    ["is told, and does it", "明早八点提醒我浇花", [KEPT, { is: true }, paint, KEPT]],
    [
      "is not sent to buy again what a phone asks after",
      "海报呢",
      [HUNG, { is: true }, { is: false }],
      { unattended: true, channelContext },
    ],
    ["is not sent to set a task's reminder again", "提醒我浇花", [KEPT], { unattended: true }],
    ["is not asked for thanks", "谢谢", [{ reply: "不客气，都记好了！", changed: "" }]],
    ["is not asked where the order itself tells", "画一只猫", [PAINTED, paint, PAINTED]],
  ])(
    "nor is anything else called done that nobody has done: its model %s",
    async (_, message, script, input) => {
      const { run, requests } = startAgent({ tools: [paidTool(async () => done())] });
      const confirm = vi.fn(async () => true);
      const { reply } = await run([...script], { message, confirm, ...input });
      expect(requests).toHaveLength(script.length);
      // It was ordered: whoever trusts the tool is not asked.
      expect(confirm).not.toHaveBeenCalledWith(expect.objectContaining({ each: true }));
      expect(script.findLast((one) => typeof one === "object" && "reply" in one)).toMatchObject({ reply });
    },
  );

  test.each<[boolean, string, Script]>([
    [false, "信已经写好了。", []],
    [true, "对不起，画布上没有信。", []],
    [false, "寄样杯的插图画好了，是一只包好的杯子和一张手写的小卡片，放在画布上。", [paint]],
  ])(
    "a letter that was taken for a claim is not lost when its model then only points to it or tells of a picture: %s",
    async (is, then, work) => {
      const letter = "周总您好：\n\n上周说的样杯今天寄出了，顺丰单号稍后发您。\n\n小顾";
      const script = [{ reply: letter, changed: "信" }, { is: true }, ...work, { reply: then }, { is }];
      const tools = [paidTool(async () => done())];
      const { reply } = await startAgent({ tools }).run(script, { message: "跟周总说一声样杯寄了" });
      expect(reply).toBe(is ? then : `${letter}\n\n${then}`);
    },
  );

  test("an offer that can be read already stays when its user stops the run that still judges it", async () => {
    const stop = new AbortController();
    const flowFor = () => ({ leads: () => false, wantsChange: true });
    const judge = () => {
      stop.abort();
      return { is: false };
    };
    const input = { message: "第一段节奏太慢，换一换", signal: stop.signal };
    const summary = await startAgent({ services: { flowFor } }).run([OFFER, judge], input);
    expect(summary).toMatchObject({ stopReason: "cancelled", ...OFFER });
  });

  const GUIDE = "三分法、对称、引导线。".repeat(5);
  test.each<[string, string, string, string, true?]>([
    ["你好", "你好！我是创作助手。", "你好！我会画图。", "你好！我会画图。"],
    ["这几张排整齐", "好的，我来整理。", "画布是空的。", "画布是空的。"],
    ["帮我整理文件夹", "没有绑定文件夹。", "好的。", "没有绑定文件夹。\n\n好的。"],
    ["讲讲构图", GUIDE, GUIDE, GUIDE],
    ["提醒我画画", "该画画了。", "", "该画画了。", true],
  ])(
    "is said once, also where its model calls it a promise: %s %s",
    async (message, reply, then, said, words_only) => {
      const { run, requests } = startAgent();
      const script = [{ reply, done: false, words_only }, { reply: then }];
      const summary = await run(script, { message, unattended: words_only });
      expect([summary.reply, requests.length]).toEqual([said, then ? 2 : 1]);
    },
  );

  test.each([
    ["a-1", ["a-1"]],
    [
      ["a-2", "a-1"],
      ["a-2", "a-1"],
    ],
    [undefined, undefined],
  ])("says what shall be posted, also when it was sent back: %s", async (post_nodes, chosen) => {
    const said = [{ reply: "好的，我来整理。", done: false, post_nodes }, { reply: "画布是空的。" }];
    expect(await startAgent().run(said, { message: "这几张排整齐" })).toMatchObject({ chosen });
  });

  test("a call that says so of itself is carried out all the same", async () => {
    const bought = vi.fn(async () => done());
    await startAgent({ tools: [paidTool(bought)] }).run([
      { tool: "paint", prompt: "猫", done: false },
      "好了。",
    ]);
    expect(bought).toHaveBeenCalledOnce();
  });

  test("after a call, also one that the user declined, it stands", async () => {
    const declines = { confirm: async () => false };
    expect(await pushes("画一只猫", "没有画。", [paint], declines)).toBe(0);
  });

  test("goes back again when an answer came between", async () => {
    const question = {
      kind: "question",
      question: "什么颜色？",
      options: [{ label: "黑" }, { label: "白" }],
    };
    const before = [{ reply: "好的。" }, question];
    expect(await pushes("画一只猫", "好的。", before, { askQuestion: async () => "黑" })).toBe(2);
  });

  test.each<[string, Script]>([
    ["the connection breaks", Array(5).fill(new Error("断线"))],
    ["nothing readable comes", Array(5).fill("")],
  ])("stands when it went back and %s", async (_, after) => {
    const answer = async (input: Partial<AgentRunInput>) =>
      startAgent().run([{ reply: "山野咖啡" }, ...after], { message: NAME_THIS, ...input });
    expect(await answer({})).toMatchObject({ ok: true, reply: "山野咖啡" });
    const message = "帮我画一只猫";
    expect(await answer({ message, unattended: true })).toMatchObject({ ok: false });
  });

  test.each([
    [NAME_THIS, "山野咖啡", "以上就是我的回答。", "山野咖啡\n\n以上就是我的回答。"],
    [NAME_THIS, "山野咖啡", "名字是「山野咖啡」。", "名字是「山野咖啡」。"],
    [NAME_THIS, "1. 山野\n2. 云朵", "山野、云朵", "山野、云朵"],
    ["帮我画一只猫", "画好了！", "对不起，还没有画。", "对不起，还没有画。"],
    ["帮我画一只猫", "我不能画真人。", "好的，明白了。", "我不能画真人。\n\n好的，明白了。"],
    ["帮我整理文件夹", "没有绑定文件夹，工具不可用。", "好的。", "没有绑定文件夹，工具不可用。\n\n好的。"],
    ["帮我写首歌", "步数已用尽，请回复继续。", "春天来了。", "春天来了。"],
  ])("is not lost when the model then only points to it: %s %s %s", async (message, reply, then, answer) =>
    expect((await startAgent().run([{ reply }, { reply: then }], { message })).reply).toBe(answer),
  );

  const SCRIPT = "镜头一：清晨的街角，蒸笼冒着热气。镜头二：老板娘掀开笼盖。镜头三：第一位客人坐下。";
  const POLITE = `${SCRIPT}满意的话请回复「继续」，我再开始出图。`;
  const DONE = "分镜脚本已经写好了，等你确认。";
  test.each<[string, number, string, Script]>([
    ["a text stands as it is", 1, POLITE, [POLITE]],
    ["later in a run it is kept", 3, `${POLITE}\n\n${DONE}`, [look, { reply: POLITE }, { reply: DONE }]],
    ["the mere claim goes back", 2, DONE, [{ reply: "步数已用尽，请回复继续。" }, { reply: DONE }]],
  ])("that ends in 请回复「继续」: %s", async (_, calls, answer, script) => {
    const { run, requests } = startAgent();
    const message = "帮我写一个三镜头的早餐店分镜脚本，先别出图";
    expect((await run(script, { message })).reply).toBe(answer);
    expect(requests).toHaveLength(calls);
  });

  test.each<[string, string, Script, string, Partial<AgentRunInput>?]>([
    [
      "it only looked at the canvas since",
      "帮我写一个三镜头的早餐店分镜脚本",
      [look, { reply: POLITE }, look, { reply: DONE }],
      `${POLITE}\n\n${DONE}`,
    ],
    [
      "it has put it on the canvas since",
      "帮我写一个分镜脚本",
      [look, { reply: POLITE }, write, { reply: DONE }],
      DONE,
    ],
    [
      "nobody is at the window",
      "帮我写一个三镜头的早餐店分镜脚本",
      [look, { reply: POLITE }, { reply: DONE }],
      `${POLITE}\n\n${DONE}`,
      { unattended: true },
    ],
    [
      "the message orders a picture",
      "帮我生成一张早餐店的海报",
      [look, { reply: SCRIPT }, { reply: "提示词写好了。" }],
      `${SCRIPT}\n\n提示词写好了。`,
    ],
    [
      "the text is about models",
      "帮我写一段大模型的科普文案",
      [{ reply: `它的底层是由海量文字训练的大模型。${SCRIPT}` }],
      `它的底层是由海量文字训练的大模型。${SCRIPT}`,
    ],
  ])("that is a whole text reaches the user when %s", async (_, message, script, answer, input) => {
    const tools = [paidTool(async () => done(), { name: "generate_image" })];
    expect((await startAgent({ tools }).run(script, { message, ...input })).reply).toBe(answer);
  });

  const SLOGAN = "好喝不贵，天天来一杯。";
  test.each([SLOGAN, "「好喝不贵，天天来一杯！」"])(
    "is not shown twice when only a part of it is written again: %s",
    async (reply) => {
      const whole = `${SLOGAN}要更短的也可以，告诉我字数。`;
      const message = "写一句奶茶的广告语";
      expect((await startAgent().run([{ reply: whole }, { reply }], { message })).reply).toBe(whole);
    },
  );

  test("that breaks off is judged by the model's own words", async () => {
    const tools = [paidTool(async () => done(), { name: "generate_image" })];
    const plan = "好的！接下来我会：\n1. 先看一下画布\n2. 写好提示词\n3.✂";
    const input = { message: "帮我生成一张猫的图片" };
    const summary = await startAgent({ tools }).run(
      [plan, call("generate_image"), { reply: "好了。" }, { is: true }],
      input,
    );
    expect(summary).toMatchObject({ reply: "好了。", record: "" });
    const { reply } = await startAgent().run(["山野咖啡✂", "山野咖啡"], {
      message: NAME_THIS,
    });
    expect(reply).toBe("山野咖啡");
  });

  test("that is a whole text is there when the run has no steps left", async () => {
    const steps = [look, { reply: POLITE }, look, look];
    const input = { message: "帮我写一个三镜头的早餐店分镜脚本", maxSteps: 4 };
    expect((await startAgent().run(steps, input)).reply).toMatch(new RegExp(`^${POLITE}\n\n任务步骤有点多`));
  });

  test("with nobody at the window goes back for an order only", async () => {
    expect(await pushes("帮我画一只猫", "好的。", [], { unattended: true })).toBe(1);
    expect(await pushes("每天早上 8 点来一张励志图片", "好的。", [], { unattended: true })).toBe(1);
    expect(await pushes("帮我想个名字", "咪咪", [], { unattended: true })).toBe(0);
  });
});

const LAYOUT = "标题放在上面三分之一，杯子占满下面，底色用奶油白，四周留出空来。".repeat(2);
test.each<[string, string, string, Script?]>([
  ["its user does not want yet", "先不生成图片，说说怎么排版", LAYOUT],
  ["a skill's scripts have made", "帮我生成一张海报", LAYOUT, [{ kind: "delegate", brief: "做海报" }]],
  ["depends on its user's answer", "帮我生成一张海报", `${LAYOUT}要用哪一句标题？`],
])("nobody presses for a picture that %s", async (_, message, reply, before = []) => {
  const codeAgent = { run: async () => ({ ok: true, status: "completed" }) } as never;
  const tools = [paidTool(async () => done(), { name: "generate_image" })];
  const flowFor = () => ({ leads: () => false, stage: () => ({ images: true }) });
  const { run, requests } = startAgent({ tools, services: { flowFor } });
  const input = { message, codeAgent, workspaceRoot: "/ours" };
  expect((await run([...before, { reply }, { reply }], input)).reply).toBe(reply);
  expect(requests).toHaveLength(before.length + 1);
});

test("what a model tells of itself is no answer to an order", async () => {
  const itself = `你看到的是我的推理过程，不是最后的回答。${LAYOUT}`;
  const { reply } = await startAgent().run([{ reply: itself }, { reply: LAYOUT }], {
    message: "帮我写一份排版说明",
  });
  expect(reply).toBe(LAYOUT);
});

test.each([false, true])(
  "a text that was ordered on the canvas is sent there once when it stands in the reply, unattended: %s",
  async (unattended) => {
    const reply = "秋天的第一杯奶茶，配一本没看完的书。".repeat(4);
    const write = { tool: "canvas_write_node", args: { kind: "text", content: reply } };
    const { run, requests, canvasCalls } = startAgent();
    const message = "写一篇小红书文案，放到画布上";
    const summary = await run([{ reply }, write, { reply: "写好了。" }], { message, unattended });
    expect(sentText(requests[1])).toContain("还没有写上去");
    expect(canvasCalls.filter(({ tool }) => tool === "canvas_write_node")).toHaveLength(1);
    expect(summary).toMatchObject({ record: "", inVain: false });
  },
);

test.each([
  ["帮我写一个雨夜的提示词", true],
  ["帮我写一个提示词，不管怎样都要下雨", true],
  ["给我讲讲怎么写提示词", false],
])("a prompt belongs on the canvas, and advice in the reply: %s", async (message, isPrompt) => {
  const { run, requests } = startAgent();
  const reply = "先写主体，再写动作、环境、光线和镜头，最后写风格。".repeat(4);
  await run([{ reply }, { reply }], { message });
  expect(sentText(requests.at(-1)).includes("提示词应该放在画布上")).toBe(isPrompt);
});

test("nor is a text asked for in place of what the user has declined", async () => {
  const { run, requests } = startAgent({ tools: [paidTool(async () => done(), { needsConfirm: true })] });
  const input = { message: "把这几张照片拼成九宫格，放到画布上", confirm: async () => false };
  await run([paint, ...Array(2).fill({ reply: "好的，没有拼。" })], input);
  expect(requests).toHaveLength(2);
});

describe("orders", () => {
  test.each([
    ["把这个剧本生成视频", "视频"],
    ["帮我生成一张海报，标题是如何过年", "海报"],
    ["根据这段文案帮我出图", "出图"],
    ["看看这张图，帮我做一张带标题的海报", "海报"],
    ["根据这个视频生成一张海报", "海报"],
    ["做一条 15 秒的产品视频", "视频"],
    ["生成一个视频，不要字幕", "视频"],
    ["把它做成短片吧", "短片"],
    ["想一个画面，生成一张 16:9 的灵感图，并写下构思", "图"],
  ])("%s: %s", (message, thing) => expect(ordersMedia(message)).toBe(thing));

  test.each([
    "写一个视频脚本",
    "帮我生成一张海报的文案",
    "把这个剧本生成视频要多少积分",
    "帮我做一个视频吗",
    "帮我想个视频的点子，先不生成",
    "不要生成视频",
    "我周末去拍视频",
    "做一张图不如做一个好看的视频",
    "拍视频",
    "我写脚本，出图，剪辑，每天都这样",
    "帮我翻译：做一个视频",
    "帮我把“生成视频”翻译成英文",
    "生成视频之前要准备什么",
    "这张图可以做成视频吗",
    "把这张照片怎么做成海报",
    "把这个故事怎么做成视频",
    "客户要一张海报，我该怎么报价",
  ])("none in: %s", (message) => expect([ordersMedia(message), ordersFilm(message)]).toEqual(["", false]));

  test.each([
    "帮我拍一条产品短片",
    "给我拍个10秒的产品视频",
    "照着这个脚本生成视频",
    "帮我做短视频，主题是露营",
    "把刚才的图变成5秒的视频",
    "再来一条不同风格的视频",
    "剪个30秒的旅行vlog",
    "用这几张图做视频",
    "给妈妈做一个生日祝福视频",
    "我想做一个产品视频",
    "我要一条15秒的短视频",
  ])("a film: %s", (message) => expect(ordersFilm(message)).toBe(true));

  test.each([
    "做视频要多少钱",
    "周末去海边拍视频",
    "帮我看看这个视频",
    "她每天做短视频",
    "用手机拍视频，画面总是抖",
    "先别做视频",
    "帮我给视频配个标题",
    "我们公司制作短视频",
    "我要看一个视频",
    "给客户做了一个视频",
  ])("no film: %s", (message) => expect(ordersFilm(message)).toBe(false));

  test.each<[string, boolean]>([
    ["帮我做一张特别好看的海报", false],
    ["帮我做三张不同风格的海报", false],
    ["帮我做一张不锈钢保温杯的海报", false],
    ["帮我做一张不一样的新年图片", false],
    ["帮我做一张贺卡，王先生过生日用", false],
    ["帮我做一张海报，优先突出产品", false],
    ["画三只猫", false],
    ["先别生成图片", true],
    ["不要生成", true],
  ])("%s refuses pictures: %s", (message, refuses) =>
    expect([ordersMedia(message) === "", REFUSES_MEDIA.test(message)]).toEqual([refuses, refuses]),
  );

  test.each([
    "想一个 30 秒短片的故事，在画布上写成分镜表格：镜号、画面",
    "写一篇小红书文案，放到画布上",
    "把今天的热点整理进我的画布",
    "每天早上往画布里加一条文案灵感",
  ])("a text on the canvas: %s", (message) => expect(ordersOnCanvas(message)).toBe(true));

  test.each([
    "看看画布上有什么没做完的，告诉我",
    "检查一下在画布上生成的图片有没有问题",
    "数一数放在画布上的图片",
    "不要放到画布上，直接发给我",
    "有新订单就整理到画布上",
    "如果今天下雨，在画布上写一句提醒",
    "文案写到画布上了吗",
    "帮我翻译：放到画布上",
    "每天晚上整理画布",
  ])("nothing on the canvas: %s", (message) => expect(ordersOnCanvas(message)).toBe(false));

  test.each<[string, number, Partial<AgentRunInput>, Script?]>([
    ["帮我生成一张海报", 1, {}],
    ["帮我生成一张海报", 0, { unattended: true }],
    ["把刚才的图变成5秒的视频", 1, {}],
    ["把刚才的图变成5秒的视频", 0, { unattended: true }],
    ["帮我拍一条产品短片", 0, {}, [{ tool: "canvas_write_node", args: { kind: "video", prompt: "走" } }]],
    ["帮我生成一张海报，每天早上发给我", 0, {}, [call("schedule_create")]],
    ["聊聊海报和视频是怎么做出来的", 0, {}],
    ["给我讲讲短剧的视频怎么拍", 0, {}],
  ])("%s leads to a push for the picture or film: %s times", async (message, times, input, before = []) => {
    const tools = ["generate_image", "generate_video"].map((name) => paidTool(async () => done(), { name }));
    tools.push(paidTool(async () => ({ ok: true }), { name: "schedule_create", sideEffect: "external" }));
    const { run, requests } = startAgent({ tools });
    const reply = "海报要先定主题，再定构图和颜色，最后才是文字。".repeat(3);
    await run([...before, ...Array(3).fill({ reply })], { message, ...input });
    expect(sentText(requests.at(-1)).split("一次都没成功执行").length - 1).toBe(times);
  });
});
