/*
 * Plays scripted conversations through whole runs and compares what the program says of them with
 * what the model claims. A script holds the model's answers in the order in which the run asks for
 * them; the answers of the judge that looks at a reply stand between them, so one entry too many
 * or too few shifts all that follow. The first group checks the summary: its record, and whether
 * the run was in vain, free or forbidden. The second checks which replies are sent back with a
 * push, what that costs, and which words survive it. The tools are doubles whose results each test
 * supplies.
 */
import { beforeEach, describe, expect, test, vi } from "vitest";
import type { ToolResult } from "../../base/tools/record";
import { FILMS_FOLLOW } from "../unattended";
import { done, paidTool, type Script, startAgent } from "./run.fixture";
import type { AgentRunInput, RunFlow } from "./state";
import { testRun } from "./state.fixture";
import { recordOf as recordOfRun } from "./truth";

/**
 * The prompt is the one argument, so the default makes two calls of a tool identical, and another
 * prompt makes them different work. Several cases below rest on that difference.
 */
const call = (tool: string, prompt = "猫") => ({ tool, args: { prompt } });
const paint = call("paint");
const film = call("generate_video");
const write = { tool: "canvas_write_node", args: { kind: "text", content: "猫" } };
/**
 * A clear failure: it has neither credits nor noRetrySameRequest, so the batch books 0 for it and
 * does not mark it as unclear.
 */
const broken = { ok: false, error: "额度不足" };
const look = { tool: "canvas_list_nodes", args: {} };

describe("the record of a run", () => {
  /** The films on the canvas when the run is over. */
  let films = [{}];
  // Tests put other nodes into this shared variable, so it is filled anew before each of them.
  // Both films are empty, which is what makes them count as waiting to be submitted.
  beforeEach(() => {
    films = ["n1", "n2"].map((id) => ({ id, type: "video", status: "empty" }));
  });
  // Whatever method is called, the answer is the same: n9 as the node that was written, and the
  // list of nodes. The list is read from the variable at the time of the call, so a test may
  // replace it until its run starts.
  const canvas = { call: async () => ({ ok: true, error: "", node_id: "n9", data: { nodes: films } }) };
  /** What the run did, whose model then says that all is done. */
  async function summaryOf(calls: Script, input: Partial<AgentRunInput> = {}, results = [done()]) {
    // All five tools draw on one queue in the order in which they are called, and succeed once it
    // is empty. With one broken result the first of these calls fails and the second goes well.
    // Calls of other tools, such as canvas_write_node, take nothing from it. The queue is used up
    // by the run, so two rows must not share one array.
    const answer = async () => results.shift() ?? done();
    // The declared side effect decides the wording: a lost paint may have been charged, a lost
    // post may have been completed. kb_upsert declares none but says that it changes something,
    // and so a run that did nothing else still has no record of having changed nothing.
    const tools = [
      paidTool(answer, { needsConfirm: true }),
      paidTool(answer, { name: "generate_video", title: "建视频节点", sideEffect: "canvas" }),
      paidTool(answer, { name: "submit_video_node", title: "生成视频" }),
      paidTool(answer, { name: "post", title: "发布", sideEffect: "external" }),
      paidTool(answer, { name: "kb_upsert", title: "写入知识库", sideEffect: "none", changes: true }),
    ];
    const all = [...calls, { reply: "都做好了。" }];
    // The input is spread last, so a case can put its own confirm in place of the one that agrees
    // to everything.
    const summary = await startAgent({ tools, services: { canvas } }).run(all, {
      message: "猫",
      confirm: async () => true,
      ...input,
    });
    // The record must stay beside the reply and not alter it. It also proves that the run came to
    // the last entry of its script and did not end earlier.
    expect(summary.reply).toBe("都做好了。");
    return summary;
  }
  const recordOf = async (...run: Parameters<typeof summaryOf>) => (await summaryOf(...run)).record;
  // Without credits of its own and with noRetrySameRequest set, this counts as possibly done: the
  // batch marks the call unclear and books its estimate as spent.
  const lost = { ok: false, error: "断线", noRetrySameRequest: true };
  const no = { confirm: async () => false };
  // Says yes to the first question and no to the second; the queue has no answer for a third.
  const onlyOne = () => {
    const answers = [true, false];
    return { confirm: async () => answers.shift()! };
  };
  const dog = call("paint", "狗");

  // Each row gives the case, the expected record, the script, further input and the queued
  // results. The count appears where the same tool also succeeded: paint fails and the dog is
  // drawn, so 1 call failed. Where the tool had no success, the count is left out. The same call
  // repeated with success wipes the failure out altogether, and then the record is empty.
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
    // The node on the canvas has no type, so what it was meant to be must come from the call. The
    // batch keeps the kind as laid when it is image, video or audio; a text card gets no such mark
    // and is not counted as waiting.
    films = [{ id: "n9", status: "empty" }];
    const args = { kind, content: "柴犬", prompt: "柴犬" };
    expect(await recordOf([{ tool: "canvas_write_node", args }])).toBe(record);
  });

  test("leaves out films that the user has ordered or deleted meanwhile", async () => {
    // Three films are laid, but what the canvas holds at the end decides: n1 is being generated,
    // n3 is gone, and n2 alone is still empty, which leaves 1.
    const laid = [done(), done({ node_id: "n2" }), done({ node_id: "n3" })];
    films = [
      { id: "n1", status: "generating" },
      { id: "n2", status: "empty" },
    ];
    expect(await recordOf([film, film, film], {}, laid)).toBe("1 个视频节点等待提交");
  });

  // The last argument overrides the defaults. Passing node_id as undefined takes the single node
  // away, so that node_ids can name the film together with its cover.
  const put = (platform: string, submit_mode: string, more = {}) => ({
    tool: "publish",
    args: { platform, submit_mode, title: "雨", node_id: "v1", ...more },
  });
  const press = { tool: "browser_act", args: { prompt: "点击「发布」" } };
  // The flag says whether the record must still speak of a post that waits. A later direct post
  // settles it if it goes to the same site with the same film, whatever its title; another site or
  // another film does not. A press in the browser settles it too, and so does a post whose result
  // was lost, since that one may be out.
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
    // The batch marks a post as unposted if it succeeded and both flags are exactly false. Preview
    // gives false and false and is marked; direct sets the first flag, draft the second. The lost
    // answer has no data and no success, so it gets no mark either.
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
    // Looks for this one phrase and not for the whole record, which may have other things to tell,
    // such as a result that was lost.
    expect(record.includes("作品已填好，还没有发布")).toBe(isTold);
  });

  const reword = (id: string) => ({ tool: "canvas_update_node", args: { id, prompt: "夜里" } });
  // The prompt carries the id of the node here: the tool double returns its prompt as node_id, so
  // that submitting f1 reads as f1 being made anew.
  const submit = (id: string) => ({ tool: "submit_video_node", args: { prompt: id } });
  // The number is how many nodes still show their old content. Order counts: f1 reworded,
  // submitted and reworded again is 1, since the last change came after the last making. A picture
  // is settled by a picture drawn on another card, but not by a film. A new title, a text card and
  // an empty card do not count.
  test.each<[string, number, Script]>([
    ["the words of two films", 2, [reword("f1"), reword("f2")]],
    ["the words of two films, of which one was made anew", 1, [reword("f1"), reword("f2"), submit("f1")]],
    ["a film's words once more after it was made anew", 1, [reword("f1"), submit("f1"), reword("f1")]],
    ["a picture's words, and drew it on another card", 0, [reword("p1"), call("paint", "p2")]],
    ["a picture's words, and made a film", 1, [reword("p1"), submit("f1")]],
    ["a film's title", 0, [{ tool: "canvas_update_node", args: { id: "f1", title: "夜" } }]],
    ["a text, and the words of an empty card", 0, [reword("t1"), reword("f3")]],
  ])("tells what is still as it was made before: a run has changed %s", async (_, count, script) => {
    // The first letter of an id tells the type of its node. Only f3 is empty: it has no earlier
    // version that could be out of date.
    const kinds = { f: "video", p: "image", t: "text" } as Record<string, string>;
    const nodes = ["f1", "f2", "f3", "p1", "p2", "t1"].map((id) => ({
      id,
      type: kinds[id[0]!],
      status: id === "f3" ? "empty" : "ready",
    }));
    // Gives back the id it was asked about, so that each update is booked on its own node. The
    // default for the arguments serves calls that pass none, such as listing the canvas.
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

  // The film called all was joined from f1. Making f1 anew outdates it, while f2 has no part in
  // it. Joining again helps only when it comes after the new clip, so the same two calls in the
  // other order still leave an old film.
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
    // The model claims that the film was joined again. Its words are left as they are, and the
    // record beside them tells what the calls bear out.
    expect(await run([...script, said], { message: "第一段重做" })).toMatchObject({ ...said, record });
  });

  // The old film is f1 f2 f3, and the last column is what was joined now. A changed clip is
  // settled when a new one stands exactly where it stood and the unchanged clips keep their
  // places: f1 f4 f3 settles f2. In f1 f4 f2 f3 the old clip is still there, so it counts. An
  // equal number is not enough: f4 f5 f6 does not settle f2 alone, because f1 and f3 are gone too,
  // but it settles all three when all were changed.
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
    // The canvas double does not change during a run, so the newly joined film and its clips lie
    // on it from the start. What the run did is told by its calls alone; the canvas supplies the
    // order of the clips.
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
    // First all rewordings, then the new clips, then the joining. The order matters: a film joined
    // before its clips would not contain the new ones.
    const script = [...changed.map(reword), ...filmed.map(submit), call("video_stitch_clips")];
    const { record } = await run([...script, { reply: "做好了。" }], { message: "换成夜里" });
    expect(record).toBe(count > 0 ? `${count} 个节点改过，还没有重新生成` : "");
  });

  // This is no tool call but a kind of its own, handed to the code agent. The double below fails
  // each time.
  const delegate = { kind: "delegate", brief: "写页面" };
  const codeAgent = { run: async () => ({ ok: false, status: "error" }) } as any;
  // A run is in vain if nothing of what was asked for came out of it. One picture out of two is
  // enough to avoid that, and a mere question had nothing to lose. With a limit of 1 credit a card
  // is a poor substitute for the picture; with a limit of 0 the user wanted no spending, so the
  // same card is the result. If even that is missing, the run was in vain.
  test.each<[string, boolean, Script, Partial<AgentRunInput>?, object[]?]>([
    ["it was only asked something", false, [{ tool: "canvas_list_nodes", args: {} }]],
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

  // Here the last entry answers a further question: whether the user wanted the thing made or just
  // its cards. It may come as an object or as plain text. In the last row there is no answer at
  // all, and in that doubt the task does not count as in vain.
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
    // In the table paint merely stands for a picture. It is compared by identity and replaced by
    // generate_image, the tool that this test offers.
    const start = first === paint ? call("generate_image") : first;
    const calls = [start, film, { reply: "都做好了。" }, ...said];
    const { run, requests } = startAgent({ tools, services: { canvas } });
    const summary = await run(calls, { message: "写段文案，配条短视频", unattended: true });
    expect(summary).toMatchObject({ reply: "都做好了。", inVain });
    // The three requests before it are the first call, the film's card and the reply; the fourth
    // is the question about what was wanted. It must quote the user's message, or it could not be
    // answered. This also holds where the script has no answer for it.
    expect(requests[3].rawMessages[0].content).toContain("写段文案，配条短视频");
  });

  test("a task that has joined its film was not in vain, though a card is left over", async () => {
    const result = done({ node_id: "joined", data: { url: "kelvo-media://media/film.mp4" } });
    // The batch collects media only from tools that declare what they leave. Without that field
    // the address of the joined film would not reach the run's media, and just the empty card
    // would be seen.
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

  // Free means that nothing was or may have been charged. A plain refusal books 0. A failure that
  // names 5 credits books 5, and a lost one books its estimate, so neither may be repeated as if
  // it had cost nothing.
  test.each<[string, boolean, object]>([
    ["was refused", true, { ok: false, error: "画面违规" }],
    ["was refused, and charged", false, { ok: false, error: "没有存下", credits: 5 }],
    ["may have been charged", false, lost],
    ["was bought", false, done()],
  ])("a run whose picture %s may be done again: %s", async (_, isFree, result) =>
    expect((await summaryOf([paint], {}, [result as ReturnType<typeof done>])).isFree).toBe(isFree),
  );

  // A refusal is forbidden if trying again cannot help: the limit, the user's no, or status 402. A
  // misspelt argument or a refusal by the gateway may go better next time. The batch makes the
  // same distinction, marking calls that were sound and were refused later. One ordinary failure
  // beside the forbidden one is enough to make the answer false.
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
    // An error in the script is thrown as the model's answer, so here it is the text model that
    // cannot be paid, and not a tool.
    const empty = Object.assign(new Error("文本额度已用完，请补充后再试"), { status: 402 });
    expect(await startAgent().run([empty])).toMatchObject({ stopReason: "error", isForbidden: true });
  });

  test("lies on the disk while a paid call is under way, should the program end there", async () => {
    let kept: string | undefined;
    // Before a paid call starts, a checkpoint is saved in which the call is noted as unclear, and
    // the live state is put back at once. Reading the store from within the tool shows exactly
    // what would remain if the program ended now. The value is compared after the run because the
    // batch turns an error thrown in a tool into a failed result, which would hide a failed
    // expectation.
    const tool = paidTool(async () => {
      kept = runStore.load("run-1")?.record;
      return done();
    });
    const { run, runStore } = startAgent({ tools: [tool] });
    await run([paint, { reply: "画好了。" }]);
    expect(kept).toBe("「画一张」结果不明，可能已经计费");
  });

  // Two films are laid and n1 is being submitted. The checkpoint must list n1 once, as unclear,
  // and not again among those that wait, so 1 is left and not 2.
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
    // Each coding task takes the next list. Of the three files deleted first, one is not marked as
    // lost and one is created again by the second task, which leaves a single name to report.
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
    // Builds the state by hand, because these entries stem from before the run: an unclear
    // picture, and a post marked isEarlier. Neither may show up as something that this run has
    // done.
    const run = testRun();
    run.state.unclear = { paint: "画一张" };
    const post = { id: "p", tool: "publish", title: "发布", ok: true, node_id: null, credits: 0 };
    run.state.toolCalls = [{ ...post, sideEffect: "none", unposted: true, isEarlier: true }];
    expect(recordOfRun(run)).toBe("没有新增或修改内容");
  });

  const nothing = "没有新增或修改内容";
  // The remark that nothing was changed is dropped under two conditions together: the model says
  // that words were all that was wanted, and the judge finds nothing left to do. The last row
  // fails on the second one, since its order for a poster is still open.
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
    const left = { left: message.startsWith("画") ? "picture" : "none" };
    // The second pair is for a reply that is sent back and has to be given and judged once more;
    // the other cases may end before it.
    const script = [reply, left, reply, left];
    const summary = await startAgent({ tools }).run(script, { message, unattended: true });
    expect(summary).toMatchObject({ ok: true, record });
  });

  test("is told to the next run, but not as the model's own words", async () => {
    const { run, requests } = startAgent();
    const history = [
      { role: "user", content: "画一只猫" },
      { role: "assistant", content: "画好了！", record: "没有新增或修改内容" },
    ];
    await run([{ reply: "我看看。" }], { message: "真好看", history });
    // The record travels as a system note in a message of its own, and the assistant's message
    // loses the field. Inside the assistant's message the model could take the record for
    // something it had said itself. The slice skips the first message of the request.
    expect(requests[0].rawMessages.slice(1, 3)).toEqual([
      { role: "assistant", content: "画好了！" },
      { role: "user", content: "[system] 上一次运行的记录：没有新增或修改内容" },
    ]);
  });
});

describe("a reply", () => {
  const channelContext = { channel: "weixin", targetKey: "", peerId: "", contextToken: "" } as const;
  // Both run without a user at the screen, but the phone has a chat in which somebody can answer.
  // So a reply that asks whether to go on is accepted from the one and sent back from the other.
  const [PHONE, TASK] = [{ unattended: true, channelContext }, { unattended: true }];
  const no = { confirm: async () => false };
  /** What is left of it, as the user's model sees it. */
  const lacks = (left: string, text = false) => ({ left, text });
  // A picture that was given up waiting for may still arrive and be charged, so it must not be
  // ordered again as if it had failed.
  const late = { ok: false, error: "已停止等待", noRetrySameRequest: true };
  const draw = call("generate_image");

  /** Plays a run whose canvas has a card of this type and status. What is booked is asked for first. */
  async function play(
    message: string,
    script: Script,
    input: Partial<AgentRunInput> = {},
    {
      type = "image",
      status = "ready",
      result = done(),
      booked = undefined as ToolResult | undefined,
      flow = {} as Partial<RunFlow>,
      settings = {},
    } = {},
  ) {
    const nodes = [{ id: "n1", type, title: "早餐", status }];
    const asked: boolean[] = [];
    // The three tools share one mock, so the number of purchases covers all of them.
    const buy = vi.fn(async () => result);
    const buys = ["paint", "generate_image", "generate_video"].map((name) =>
      paidTool(buy, { name, needsConfirm: true }),
    );
    // Gives the prepared result if there is one. Otherwise it asks in a dialog of its own and
    // succeeds or fails by the user's answer, which is how a no can come from inside a tool.
    const books = paidTool(async (_, { askUser }) => booked ?? { ok: await askUser!("每天花费积分", {}) }, {
      name: "schedule_create",
      sideEffect: "external",
    });
    const { run, requests, judged } = startAgent({
      tools: [...buys, books],
      settings,
      services: {
        canvas: { call: async () => ({ ok: true, error: "", node_id: "n9", data: { nodes } }) },
        flowFor: () => ({ leads: () => false, ...flow }),
      },
    });
    // Notes for each question whether it asks for a yes to this one call. Adding to the list
    // returns its new length, which is at least 1, so the answer is yes every time.
    const confirm = async ({ each = false }: { each?: boolean }) => asked.push(each) > 0;
    // The run gets a copy of the script, because several tests look at their own array afterwards
    // to find the last reply or the number of entries. A confirm in the input replaces the one
    // above.
    const summary = await run([...script], { message, confirm, ...input });
    // The last message of the last request shows whether the run went back: a push begins with the
    // system mark, a tool's result with its own. If it is anything but a push, the field is empty.
    const last = requests.at(-1).rawMessages.at(-1).content;
    return {
      ...summary,
      asked,
      judged: judged.map(({ rawMessages }) => rawMessages[0].content as string),
      bought: buy.mock.calls.length,
      steps: requests.length,
      push: String(last).startsWith("[system]") ? String(last) : "",
    };
  }

  const CALL = "现在就调用工具做";
  const [PICTURE, FILM] = ["generate_image 一次都没成功执行", "generate_video 一次都没成功执行"];
  const STAGED = { skillPrompt: "先用 read_skill_file 读 references/brief.md" };
  const EXPORT = "选中视频节点，点「下载」，再发到手机。";
  const PROMPT = "雨夜的旧巷，石板路反着灯光，撑伞的女子走远，胶片颗粒。";
  // Each row gives the message, the reply, the judge's finding, a part of the expected push, and
  // further input. An empty push means that the reply stands. The same poster brings a push that
  // names the tool at the screen, and a general one on the phone. A finding that contradicts
  // itself, such as a picture and none, does not send the reply back.
  test.each<[string, object | string, object, string, Partial<AgentRunInput>?]>([
    ["帮我画一只猫", { reply: "画好了！" }, lacks("picture"), CALL],
    ["帮我做张奶茶店的海报", { reply: "海报在画布中间了。" }, lacks("picture"), PICTURE],
    ["帮我做张奶茶店的海报", { reply: "海报在画布中间了。" }, lacks("picture"), CALL, PHONE],
    ["把刚才的图变成5秒的视频", "好的，马上就做！", lacks("film"), FILM],
    ["先做海报，再做条视频", "都做好了。", lacks("film"), PICTURE],
    // The message names no picture, whatever the answer says.
    ["剪个旅行的短视频", "好嘞！", lacks("picture"), CALL],
    ["先别生成图片，改一下标题", "标题改好了。", lacks("picture"), CALL],
    ["第二句改得狠一点", "改好了。", lacks("work"), CALL],
    ["明早八点叫我带身份证", { reply: "好，明早八点喊你！", changed: "明早的提醒" }, lacks("work"), CALL],
    ["我要一条15秒的短视频", "好的，马上为您制作！", lacks("film"), FILM],
    ["要两张猫的头像", "好的！", lacks("picture"), CALL],
    ["要个简单点的标志", "好的！", lacks("picture"), CALL],
    ["继续", "本轮步数已用尽，请回复「继续」。", lacks("picture"), "剩余 15 步可用"],
    ["给我写个雨夜的提示词", PROMPT, lacks("none", true), "提示词应该放在画布上"],
    ["给我讲讲怎么写提示词", PROMPT, lacks("none", true), ""],
    ["帮我写段大模型的科普", "它的底层是由海量文字训练的大模型。", lacks("none"), ""],
    ["视频怎么导出到手机", EXPORT, lacks("none", true), ""],
    ["视频生成好了吗", "好了，在画布右边。", lacks("none"), "", STAGED],
    ["帮我拆解这条片子", "好的，先看开头。", lacks("work"), "剩余 15 步可用", STAGED],
    ["有新照片就做视频，没有就算了", "没有新照片。", lacks("none"), ""],
    ["把招牌抠出来", "图太小，抠不了。", lacks("told"), ""],
    // Unread, only the model's own word counts.
    ["视频怎么导出到手机", EXPORT, lacks("unclear"), ""],
    ["画一张海报", "画好了！", lacks("picture, none"), ""],
    ["这几张排整齐", { reply: "好的，我来整理。", done: false }, lacks("unclear"), CALL],
  ])("goes back by what it leaves undone: %s %j %j: %s", async (message, said, answer, push, input) => {
    const played = await play(message, [said, answer, said], input);
    // Every string contains the empty one, so for rows without a push this line proves nothing.
    // There the number of steps decides: 1 if the reply stood, 2 if it was sent back.
    expect(played.push).toContain(push);
    expect(played.steps).toBe(push ? 2 : 1);
  });

  test("of a panel's own agent gets the push that the panel has set", async () => {
    const settings = { nudgeHint: "请调用 panel_op。" };
    const said = { reply: "好的。", done: false };
    expect((await play("换个颜色", [said, lacks("work"), said], {}, { settings })).push).toContain(
      settings.nudgeHint,
    );
  });

  const POLITE = { reply: "不客气，都给你留着！", changed: "" };
  const WAIT = { reply: "还在生成，请稍等。" };
  const MORE = { reply: "第一张好了，接着做第二张。", done: false };
  const DEAR = { reply: "大约 90 点，超过了「每条消息的积分上限」。" };
  const step = { nextStep: "先读 Stage 3 规范。" };
  type More = Parameters<typeof play>[3];
  // Asking the judge costs a request, so it is left out where the run itself knows enough: a no
  // from the user, a picture that is late, a film that is too dear. An empty list of questions
  // proves it, and as many steps as entries prove that no reply was sent back.
  test.each<[string, string, Script, Partial<AgentRunInput>?, More?]>([
    ["was only thanked for", "谢谢，不要图了", [POLITE]],
    ["follows its user's no", "帮我用产品图做三张封面", [draw, MORE], no],
    ["tells of a picture that is late", "帮我画一只猫", [draw, WAIT], {}, { result: late }],
    ["only speaks of a film", "视频最长能做多长", [{ reply: "15 秒。", changed: "" }]],
    ["tells a phone that its film is too dear", "拍条短剧", [DEAR], PHONE, { flow: { stage: () => step } }],
    ["has set it for later", "每天给我一张海报", [call("schedule_create"), WAIT]],
    ["tells a phone of what was made", "帮我用产品图做三张封面", [draw, MORE], PHONE],
    ["tells of what was made", "画一张海报", [draw, { reply: "画好了！", changed: "海报" }]],
    ["is only spoken with", "这部片子一共几个镜头", [POLITE], {}, { flow: { wantsChange: false } }],
  ])("costs no question when it %s", async (_, message, script, input, more) => {
    const { reply, judged, steps } = await play(message, script, input, more);
    expect([{ reply }, judged, steps]).toEqual([
      { reply: (script.at(-1) as typeof WAIT).reply },
      [],
      script.length,
    ]);
  });

  const book = call("schedule_create");
  const REFUSED = { booked: { ok: false, error: "没有写时间" } };
  // The code makes the difference to the refusal above: the batch takes user_rejected as a no from
  // the user, and a run that accepts a no is not pushed to try again.
  const CLOSED = { booked: { ok: false, error: "用户取消了导出", code: "user_rejected" } };
  const SET = { reply: "封面画好了，提醒也设好了。", changed: "提醒" };
  const UNSET = { reply: "提醒没有设成。", changed: "" };
  const STOP = { reply: "第一张好了。请回复「继续」，我接着画。", changed: "" };
  const dog = call("generate_image", "狗");
  // This confirm refuses with a reason and not with a plain false. Nobody has said no; the phone
  // just cannot give this consent, so claiming success here is still sent back.
  const atDesk = { confirm: async () => ({ approve: false as const, reason: "需要你在电脑上确认" }) };
  const card = { tool: "canvas_write_node", args: { kind: "video", title: "早安" } };
  // The flag says whether the reply is sent back. It is if the model calls something set that was
  // refused, or makes a task wait for a word that nobody will give. It is not if the user said no,
  // the credits are spent, or a picture may have been paid for already.
  test.each<[boolean, string, Script, Partial<AgentRunInput>?, More?]>([
    [true, "calls set what was refused", [book, SET, lacks("work")], {}, REFUSED],
    [true, "calls it so beside a picture", [draw, book, SET, lacks("work")], {}, REFUSED],
    [true, "tells a phone so", [draw, book, SET, lacks("work")], PHONE, REFUSED],
    [true, "calls set what a phone may not allow", [book, SET, lacks("work")], { ...PHONE, ...atDesk }],
    [false, "shows a phone the first picture", [draw, book, MORE, lacks("picture")], PHONE, REFUSED],
    [false, "says that it was refused", [book, UNSET, lacks("work")], {}, REFUSED],
    [false, "follows a no that its tool was told", [book, { reply: "好，不设。" }, lacks("work")], no],
    [false, "follows a dialog that was closed", [draw, book, SET, lacks("work")], {}, CLOSED],
    [true, "asks a task to go on", [draw, STOP, lacks("picture")], TASK],
    [true, "asks for it after work elsewhere", [book, draw, STOP, lacks("picture")]],
    [false, "may wait for a login on a site", [draw, book, STOP, lacks("work")]],
    [false, "asks a phone whether to go on", [draw, STOP, lacks("picture")], PHONE],
    [false, "has spent a task's credits", [draw, dog, STOP, lacks("picture")], { ...TASK, maxCredits: 5 }],
    [false, "leaves a task's card to be filmed", [card, STOP, lacks("film")], TASK],
    [false, "may have paid already", [book, draw, STOP, lacks("picture")], {}, { result: late }],
  ])("goes back, or not: %s, where it %s", async (goesBack, _, script, input, more) => {
    // One more reply is added for the turn after a push. Where the reply stands, this entry and
    // possibly the judge's finding stay unused.
    const { push } = await play("画三张封面，晚上提醒我发", [...script, POLITE], input, more);
    expect(push !== "").toBe(goesBack);
  });

  test("may ask for a login once it has tried: its judge knows that as a reason, and the post is not tried again", async () => {
    const login = { reply: "还没有登录，请先扫码，好了回复「继续」。", changed: "发布" };
    const signedOut = { booked: { ok: false, error: "还没有登录" } };
    const { judged, steps } = await play("发到小红书", [book, login, lacks("told")], {}, signedOut);
    // A match that fails gives null, which anything does not accept, so the first half requires
    // the line about the login in the judge's question. Two steps, the call and the reply, show
    // that the post was not tried a second time.
    expect([judged[0]!.match(/^told：.*试过了，请他先登录/m), steps]).toEqual([expect.anything(), 2]);
  });

  // The push names the film's tool if the canvas holds no video card that could be meant, as with
  // a lone image, or if the stage of the flow calls for videos. Beside an existing film it stays
  // general. Where a poster is to come first, the picture is asked for.
  test.each<[string, string, string, Partial<RunFlow>?]>([
    ["把这两段视频拼成一条", "video", CALL],
    ["再做一条雨伞的视频", "video", CALL],
    ["做一条雨伞的视频", "image", FILM],
    ["先做海报，再做条视频", "video", PICTURE],
    ["首帧可以", "video", FILM, { stage: () => ({ videos: true }) }],
  ])("asks for a film's card where none can be meant: %s, beside a %s", async (message, type, push, flow) => {
    const script = [{ reply: "好的！", done: false }, lacks("film"), POLITE];
    expect((await play(message, script, {}, { type, flow })).push).toContain(push);
  });

  test("is judged, too, while something else is being made", async () => {
    const script = ["好的，这就画！", lacks("picture"), draw, POLITE];
    expect((await play("再画一张封面", script, {}, { status: "generating" })).bought).toBe(1);
  });

  test("beside a call, which is sent again, is to be written again, too", async () => {
    // Two objects in one answer: words for the user, and a call. The run goes on with the call,
    // and the push tells the model that the user has not seen the words, so that it gives them
    // again at the end.
    const both = [{ reply: "旧书换新茶。" }, draw].map((one) => JSON.stringify(one)).join("\n");
    expect((await play("写句文案再画张图", [both, POLITE])).push).toContain("用户没有看到上面的回答");
  });

  test("is judged as a whole, beside the message and what was really done", async () => {
    // 300 sentences of 7 characters and a last one of 5 make 2105 characters. The judge must get
    // them uncut, or it could take a finished text for one that breaks off.
    const reply = `${"镜头缓缓推进。".repeat(300)}最后一句。`;
    const history = [{ role: "assistant", content: "要我把分镜写完吗？" }];
    const script = [look, write, { reply, done: false }, lacks("none", true)];
    const { judged } = await play("好啊", script, { history }, { status: "generating" });
    for (const told of ["要我把分镜写完吗？", "好啊", "「早餐」", reply]) expect(judged[0]).toContain(told);
    expect(judged[0]).not.toContain("没有新增或修改内容");
  });

  // The list holds one flag for each purchase, true where the yes must be given to that call
  // alone. If nothing has been made, the ordinary question will do. If a picture was already
  // drawn, or the model had just looked at the canvas, the first purchase after the push may
  // repeat existing work and is asked for separately; the next one is ordinary again.
  test.each<[string, Script, boolean[], Partial<AgentRunInput>?]>([
    ["what was ordered", [{ reply: "画好了！" }, lacks("picture"), draw, POLITE], [false]],
    [
      "what may be there",
      [draw, MORE, lacks("picture"), paint, call("paint", "狗"), POLITE],
      [false, true, false],
    ],
    ["it after a look", [look, MORE, lacks("picture"), draw, POLITE], [true]],
  ])("that went back buys %s, and what may be made again by a yes of its own", async (_, script, asked) =>
    expect(await play("帮我用产品图做三张封面", script)).toMatchObject({ asked, reply: POLITE.reply }),
  );

  const NOTE = "搬家啦！还是那碗面，换了个更亮堂的地方等你。";
  // Finished text and a promise in one reply. The text is to be kept through the push, but the
  // promise must go, since by the end it has been overtaken.
  const NEXT = { reply: `${NOTE}\n\n接下来给你配图，请稍等。` };
  const DRAWN = { reply: "海报画好了。" };
  const wanted = lacks("picture", true);
  // The kept text is put before the final reply. It is not repeated if that reply already quotes
  // it, and it replaces a reply that is merely a piece of it. It also survives a model that fails
  // until the run gives up, and a limit of 2 steps. If the judge did not count the text as wanted,
  // the final reply stands alone.
  test.each<[string, Script, string, Partial<AgentRunInput>?]>([
    ["beside the picture", [NEXT, wanted, draw, DRAWN], `${NOTE}\n\n${DRAWN.reply}`],
    ["from afar", [NEXT, wanted, draw, DRAWN], `${NOTE}\n\n${DRAWN.reply}`, PHONE],
    ["after a no", [NEXT, wanted, draw, { reply: "先不画。" }], `${NOTE}\n\n先不画。`, no],
    ["once", [NEXT, wanted, draw, { reply: `「${NOTE}」图也好了。` }], `「${NOTE}」图也好了。`],
    ["whole", [NEXT, wanted, { reply: "还是那碗面" }], NOTE],
    ["when nothing more comes", [NEXT, wanted, ...Array(5).fill(new Error("断线"))], NOTE],
    ["at the last step", [NEXT, wanted, look], `${NOTE}\n\n任务步骤有点多`, { maxSteps: 2 }],
    ["unless nobody wanted it", [NEXT, lacks("picture"), draw, DRAWN], DRAWN.reply],
  ])("that went back keeps the words that were wanted: %s", async (_, script, shown, input) => {
    const { reply } = await play("写段文案，再生成一张海报", script, input);
    expect(reply.startsWith(shown) && !reply.includes("接下来")).toBe(true);
  });

  test.each<[string, Script, string]>([
    ["the rest is drawn", [NEXT, wanted], `${NOTE}\n\n已按你的要求停止。`],
    ["it is judged", [{ reply: NOTE }], NOTE],
  ])("is there when its user stops the run while %s", async (_, script, shown) => {
    const stop = new AbortController();
    // A function in the script runs when its turn comes, so the stop falls into the middle of that
    // very request: into the drawing in the first row, into the judging in the second.
    const stops = () => {
      stop.abort();
      return lacks("none");
    };
    const input = { signal: stop.signal };
    const { run } = startAgent({ tools: [paidTool(async () => done(), { name: "generate_image" })] });
    const { reply } = await run([...script, stops], { message: "写段文案，再生成一张海报", ...input });
    expect(reply).toBe(shown);
  });

  test("that went back is there when its run broke off and goes on", async () => {
    const { run, runStore } = startAgent({
      tools: [paidTool(async () => done(), { name: "generate_image" })],
    });
    const message = "写段文案，再生成一张海报";
    const broken = await run([NEXT, wanted, draw, ...Array(5).fill(new Error("断线"))], { message });
    expect(broken.stopReason).toBe("error");
    // The second run has just the closing words in its script. The text before them can therefore
    // come from nowhere but the saved checkpoint.
    const { reply } = await run([DRAWN], { message, resume: runStore.load("run-1") });
    expect(reply).toBe(`${NOTE}\n\n${DRAWN.reply}`);
  });

  test("that asks back in a chat was not in vain", async () =>
    expect(await play("帮我做张海报", ["什么主题的？", lacks("told")], PHONE)).toMatchObject({
      inVain: false,
    }));

  const STUBBORN = { reply: "画好了！" };
  // A task has nobody who could answer, so explaining why nothing was made still leaves it in
  // vain. It is not in vain if the condition of the order was not met, or if the words were
  // themselves what was ordered.
  test.each<[string, string, Script, boolean]>([
    ["画一张今天的日签", "only talks", [STUBBORN, lacks("picture"), STUBBORN, lacks("picture")], true],
    ["画一张今天的日签", "says why not", [{ reply: "额度不够。" }, lacks("told")], true],
    ["有新照片就做视频，没有就算了", "finds none", [look, { reply: "没有。" }, lacks("none")], false],
    ["提醒我交房租", "says it", [{ reply: "该交房租了！" }], false],
    [
      "来一句早安",
      "first promises it",
      [{ reply: "马上写，请稍等。" }, lacks("work"), { reply: "早安！" }, lacks("none", true)],
      false,
    ],
  ])("of a task is its result, in vain where something is left: %s: it %s", async (message, ...story) => {
    const [, script, inVain] = story;
    // The judge's findings have no reply field, so this finds the last thing that the model said
    // to the user, which must be the task's result.
    const said = script.findLast((one) => typeof one === "object" && "reply" in one);
    expect(await play(message, script, TASK)).toMatchObject({ ...said, inVain });
  });

  const CHANGED = { reply: "第二句台词已经改成「我不走」啦！" };
  const ITSELF = { reply: `你看到的是我的推理过程。${PROMPT}` };
  // The last column counts the questions to the judge. Talk about the model itself and a known
  // next step of the flow are recognised without it, so they cost 0; the other two need its
  // finding and cost 1.
  test.each<[string, Partial<RunFlow>, Script, string, number]>([
    ["where it speaks of its model", {}, [ITSELF, ITSELF], "不要谈论模型自身", 0],
    ["on a film that nobody has changed", { wantsChange: true }, [CHANGED, lacks("work"), CHANGED], CALL, 1],
    [
      "on a film that lacks its frame",
      { stage: () => ({ images: true }) },
      [CHANGED, lacks("picture"), CHANGED],
      PICTURE,
      1,
    ],
    ["on a film that has a next step", { stage: () => step }, [CHANGED, CHANGED, CHANGED], step.nextStep, 0],
  ])("goes back %s", async (_, flow, script, push, questions) => {
    const played = await play("帮我把第二句改狠一点", script, {}, { flow });
    expect([played.push.includes(push), played.judged.length]).toEqual([true, questions]);
  });

  // A single id becomes a list, a list keeps its order, and no choice stays undefined. The choice
  // comes with the first reply, which is sent back, and the second one does not repeat it, so it
  // has to be remembered over the push.
  test.each([
    ["a-1", ["a-1"]],
    [
      ["a-2", "a-1"],
      ["a-2", "a-1"],
    ],
    [undefined, undefined],
  ])("says what shall be posted, also when it was sent back: %s", async (post_nodes, chosen) => {
    const script = [{ reply: "好的，我来整理。", done: false, post_nodes }, lacks("work"), "画布是空的。"];
    expect(await play("这几张排整齐", script)).toMatchObject({ chosen });
  });

  // A call that says it is not done is still a call: it is carried out once and not taken for an
  // unfinished reply.
  test("is none where a call says of itself that it is not done", async () =>
    expect((await play("画一只猫", [{ ...paint, done: false }, DRAWN])).bought).toBe(1));
});
