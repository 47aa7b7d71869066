/*
 * Drives whole runs of the agent with a scripted model and checks what the user, the model and the
 * count of points end up with. The first argument of run lists the model's replies in order, an
 * Error among them being a request that fails. What the model was sent is read from requests, and
 * what listeners were told from events. Several tests call run twice on one rig, the second time
 * with a stored checkpoint; requests then goes on counting across both runs.
 */
import { expect, test, vi } from "vitest";
import type { ChatTextPart } from "../../../common/chat";
import type { ConfirmRequest } from "../../../common/records/agent";
import { buildChatMessages } from "../../chat/requests";
import type { GenerationTools } from "../types";
import { done, paidTool, type Script, sentText, startAgent } from "./run.fixture";

/**
 * Tests that use this object twice repeat the call with equal arguments, and equal arguments are
 * what the guard against a second purchase goes by.
 */
const paint = { tool: "paint", args: { prompt: "雨中的猫" } };
const list = { tool: "canvas_list_nodes", args: {} };
/**
 * The message comes back as the error of the summary; code and status are set beside it on the
 * same object.
 */
const failure = (message: string) => Object.assign(new Error(message), { code: "AUTH", status: 401 });

test("looks, writes and reports; the model reads each result, and nothing is left to continue", async () => {
  const { run, requests, events, canvasCalls, checkpoints } = startAgent();
  const summary = await run([
    list,
    {
      thought: "写下来",
      tool: "canvas_write_node",
      args: { kind: "text", title: "猫", content: "雨中散步" },
    },
    { reply: "写好了。" },
  ]);
  expect(summary).toMatchObject({
    ok: true,
    stopReason: "reply",
    reply: "写好了。",
    steps: 3,
    resumable: false,
  });
  expect(summary.toolCalls.map(({ tool, ok }) => [tool, ok])).toEqual([
    ["canvas_list_nodes", true],
    ["canvas_write_node", true],
  ]);
  expect(canvasCalls.every(({ workspace }) => workspace === "一号")).toBe(true);
  // The third request is the first that can hold the result of the second call.
  expect(sentText(requests[2])).toContain("[tool:canvas_write_node] ");
  // The summary of the canvas is made anew for each step: this one already counts the node that
  // the step before has written.
  expect(requests[2].system).toContain("画布上有 1 个节点：text「猫」");
  // A run that ended with a reply keeps no checkpoint, so there is nothing to resume.
  expect(checkpoints()).toEqual([]);
  const types = events.map(({ type }) => type);
  expect([types[0], types.at(-1)]).toEqual(["agent:start", "agent:done"]);
  expect(events.every(({ runId }) => runId === "run-1")).toBe(true);
});

test("the first step sees the message with its attachments, the conversation, the notes of the folder, and the film model", async () => {
  // The picture and the sheet of the film share one address, so the check below counts images
  // without telling them apart.
  const picture = "data:image/jpeg;base64,AA==";
  const { run, requests } = startAgent({
    services: {
      // Just a.png yields image data. The others come back as a plain path, which cannot be sent
      // and is noted in the text as an unreadable picture.
      imageFor: async (address) => (address === "kelvo-media://media/a.png" ? picture : "/tmp/a.png"),
      sheetFor: async () => ({ dataUrl: picture, durationSec: 8 }),
      folderContext: async (_, project) => `${project}只用蓝色`,
      canvas: {
        // These two ids make node-7 and node-8 nodes of the canvas. file-1 is not among them, so
        // the text has to tell the model by which id to refer to it.
        call: async () => ({ ok: true, data: { nodes: [{ id: "node-7" }, { id: "node-8" }] }, error: "" }),
      },
    },
  });
  const attachments = [
    { id: "node-7", kind: "image", title: "猫", src: "kelvo-media://media/a.png" },
    { id: "file-1", kind: "image", title: "坏图", src: "kelvo-media://media/b.png" },
    { id: "node-8", kind: "video", title: "雨", src: "kelvo-media://media/c.mp4" },
    {
      id: "attachment-m1",
      kind: "image",
      title: "小雅 · 红裙",
      src: "kelvo-media://media/b.png",
      subjectId: "s",
    },
    { id: "file-2", kind: "text", name: "说明.txt", text: "要下雨" },
  ];
  const history = [
    { role: "user", content: "先画狗" },
    { role: "system", content: "不属于对话" },
    { role: "assistant", content: "狗画好了" },
  ];
  await run([{ reply: "好" }], { message: "照着画", attachments, history, videoModelId: "video-film" });
  const [{ rawMessages, system }] = requests;
  expect(system).toContain("一号只用蓝色");
  expect(system).toContain("「质量版」（video-film）");
  expect(system).toContain("图片模型是「GPT-Image 2.6 · Sunburst」");
  expect(system).toContain(`现在是 ${new Date().getFullYear()}年`);
  // The system entry in the history is dropped, and the two others keep their order in front of
  // the new message.
  expect(rawMessages.slice(0, 2)).toEqual([history[0], history[2]]);
  // One message carries everything: the text first, then two pictures, which are a.png and the
  // sheet of the film. The unreadable ones add words but no picture.
  const [{ text }, ...pictures] = rawMessages[2].content;
  expect(pictures).toEqual(Array(2).fill({ type: "image_url", image_url: { url: picture } }));
  expect(text.split("\n")).toEqual([
    "照着画",
    "",
    "附件：",
    "- 图片「猫」（画布节点 node-7） kelvo-media://media/a.png",
    "- 图片「坏图」（不在画布上；要引用或处理它，node_id 写 file-1） kelvo-media://media/b.png（图片无法读取）",
    expect.stringContaining("（画布节点 node-8） kelvo-media://media/c.mp4（时长 8s / 静音无音轨"),
    expect.stringContaining("「小雅 · 红裙」（主体 s 里的图；引用时写主体的节点 s"),
    "- 文本「说明.txt」：",
    "要下雨",
  ]);
});

test("a long message and the attachments behind long documents reach the model", async () => {
  const { run, requests } = startAgent();
  // The first length has to arrive whole. The second is one character over the limit of 60,000, so
  // it is cut by one and the text has to say so.
  const attachments = [38_210, 60_001].map((length) => ({
    id: "file-1",
    kind: "text",
    name: `${length}.txt`,
    text: "雨".repeat(length),
  }));
  // The last character marks the end of the message: it gets through only if nothing was cut off
  // behind the 15,000 others.
  await run([{ reply: "好" }], { message: `${"风".repeat(15_000)}完`, attachments });
  // Goes through buildChatMessages as well, so that a cut made at that later stage would show too.
  const { messages } = await buildChatMessages({ rawMessages: requests[0].rawMessages }, []);
  const text = (messages.at(-1)!.content as ChatTextPart[]).map((part) => part.text).join("");
  expect(text).toContain("风完");
  expect(text.match(/雨+/g)!.map(({ length }) => length)).toEqual([38_210, 60_000]);
  expect(text).toContain("「60001.txt」（共 60001 字，这里只有前 60000 字，要告诉用户）：");
});

test.each([
  ["kelvo-media://media/a.png", true],
  ["file:///home/me/passport.png", false],
])("a canvas that somebody else made shows the model no files from elsewhere: %s", async (src, isShown) => {
  const { run, requests } = startAgent({
    services: {
      mediaDir: "/media",
      // Image data is given for whatever address is asked, so the file from elsewhere can be held
      // back only by a check of the address itself.
      imageFor: async () => "data:image/png;base64,AA==",
      canvas: { call: async () => ({ ok: true, data: { id: "n1", type: "image", src }, error: "" }) },
    },
  });
  await run([{ tool: "canvas_get_node", args: { id: "n1" } }, { reply: "好" }], { message: "看看" });
  expect(sentText(requests[1]).includes("image_url")).toBe(isShown);
});

test("a run that used up its steps goes on with as many again", async () => {
  // With a limit of two, the script of the first run is used up exactly when the run has to stop.
  const { run, runStore, requests } = startAgent({ settings: { maxSteps: 2 } });
  // A different offset each time keeps the looks from counting as the same call repeated.
  const looks = (offset: number) => ({ tool: "canvas_list_nodes", args: { offset } });
  const stopped = await run([looks(1), looks(2)]);
  expect(stopped).toMatchObject({
    stopReason: "max_steps",
    reply: "任务步骤有点多，我先停在这里。可以让我继续，或者把范围缩小一点。",
    checkpointId: "run-1",
  });
  const resumed = await run([looks(3), { reply: "好了" }], { resume: runStore.load("run-1") });
  // The steps of both runs are added up, 2 and 2, while resumeStep tells where the second one
  // began.
  expect(resumed).toMatchObject({ stopReason: "reply", steps: 4, resumed: true, resumeStep: 2 });
  // This is the first request after the resumption, and both results from before the stop have to
  // be in it.
  expect(sentText(requests[2]).match(/\[tool:canvas_list_nodes\]/g)).toHaveLength(2);
});

test("a paid call that ended is not made again after the next step failed", async () => {
  let paid = 0;
  // The price grows with the count, 5 and then 10: a second purchase would show in the credits as
  // 15, not just in paid.
  const { run, runStore, requests } = startAgent({
    tools: [paidTool(async () => done({ credits: ++paid * 5 }))],
  });
  // The paid call succeeds and the request after it fails, so the checkpoint already holds the
  // result of the picture.
  const broken = await run([paint, failure("密钥无效")]);
  expect(broken).toMatchObject({
    ok: false,
    stopReason: "error",
    error: "密钥无效",
    credits: 5,
    resumable: true,
  });
  const resumed = await run([{ reply: "图在画布上" }], { resume: runStore.load("run-1") });
  expect(resumed).toMatchObject({ stopReason: "reply", credits: 5 });
  expect(sentText(requests.at(-1))).toContain("[tool:paint] ");
  expect(paid).toBe(1);
});

test("a program that ended during a paid call does not buy it again", async () => {
  let paid = 0;
  const rig = startAgent({
    tools: [
      paidTool(async () => {
        paid += 1;
        // Takes the checkpoint while the paid call is still under way, which is what a program
        // that ended here would leave behind. The first one is kept, whatever calls follow.
        left ??= rig.runStore.load("run-1");
        return done();
      }),
    ],
  });
  // Declared below the tool that assigns it because its type needs rig. That works since the tool
  // does not run before rig.run is called.
  let left: ReturnType<typeof rig.runStore.load> | undefined;
  await rig.run([paint, { reply: "好了" }]);
  const resumed = await rig.run([paint, { reply: "请你确认" }], { resume: left });
  expect(paid).toBe(1);
  // The resumed run made the last two requests. The first of them warns of the unknown outcome,
  // and the second carries the refusal of the same call.
  expect(sentText(rig.requests.at(-2))).toContain("结果未知，可能已经提交并计费：paint");
  expect(sentText(rig.requests.at(-1))).toContain("同样的请求已经发出过，结果未知");
  expect(resumed.toolCalls).toEqual([]);
});

test("who goes on after such an end is asked whether to buy it again, and told that it may be paid for", async () => {
  let paid = 0;
  // Both pictures are ordered in one step at first, so both are open when the checkpoint is taken.
  // After the resumption they are ordered one by one.
  const pictures = ["一", "二"].map((prompt) => ({ tool: "paint", args: { prompt } }));
  const rig = startAgent({
    tools: [
      paidTool(
        async () => {
          paid += 1;
          left ??= rig.runStore.load("run-1");
          return done();
        },
        { needsConfirm: true },
      ),
    ],
  });
  let left: ReturnType<typeof rig.runStore.load> | undefined;
  const asked: unknown[] = [];
  // push gives the new length, which is above zero, so this notes the question and agrees in one
  // expression.
  const confirm = async ({ args, mayBePaid }: ConfirmRequest) => asked.push([args.prompt, mayBePaid]) > 0;
  await rig.run([{ tools: pictures }, { reply: "好了" }], { confirm });
  // What the first run asked is of no interest; the list is to hold the questions of the resumed
  // run.
  asked.length = 0;
  const resumed = await rig.run([...pictures, { reply: "好了" }], { confirm, resume: left });
  // Two pictures were bought before the end and two after it, each of the latter with the warning
  // that it may have been paid for already.
  expect([paid, asked]).toEqual([
    4,
    [
      ["一", true],
      ["二", true],
    ],
  ]);
  expect(resumed.toolCalls.map(({ ok }) => ok)).toEqual([true, true]);
});

test("after a paid call with an unknown outcome the user hears of it before the next, however that is worded", async () => {
  // An error alone does not make an outcome unknown; noRetrySameRequest is what tells it from the
  // plain refusal with status 429.
  const lost = { ok: false, error: "断线", noRetrySameRequest: true };
  // One result for each call, in order: refused, lost, done, done.
  const results = [{ ok: false, error: "网关繁忙", status: 429 }, lost, done(), done()];
  const { run } = startAgent({
    tools: [paidTool(async () => results.shift()!, { needsConfirm: true })],
  });
  const asked: unknown[] = [];
  const confirm = async ({ args, mayBePaid }: ConfirmRequest) => {
    asked.push([args.prompt, mayBePaid ?? false]);
    return true;
  };
  const prompts = ["鸟", "猫", "一只猫", "狗"];
  const calls = prompts.map((prompt) => ({ tool: "paint", args: { prompt } }));
  await run([...calls, { reply: "好了" }], { confirm });
  // The busy gateway leaves no doubt behind, so 猫 is asked without a warning. The lost call does,
  // and 一只猫 gets the warning though its prompt is new. Once the user has agreed to that, 狗 is
  // asked plainly again.
  expect(asked).toEqual([
    ["鸟", false],
    ["猫", false],
    ["一只猫", true],
    ["狗", false],
  ]);
});

test("stopped during a paid call, its late result counts, and one without result is not repeated", async () => {
  for (const result of [done(), { ok: false, error: "已停止" }]) {
    const controller = new AbortController();
    let paid = 0;
    const { run, runStore } = startAgent({
      tools: [
        paidTool(async () => {
          paid += 1;
          // Stops the run from inside the call and still returns a result, as a service does that
          // had the order already.
          controller.abort();
          return result;
        }),
      ],
    });
    const stopped = await run([paint], { signal: controller.signal });
    // A result that came counts with its 5 points. Without one nothing is counted, but the record
    // has to say that the call may have been charged.
    expect(stopped).toMatchObject({
      ok: true,
      stopReason: "cancelled",
      reply: "已按你的要求停止。",
      credits: result.ok ? 5 : 0,
      record: result.ok ? "" : "「画一张」结果不明，可能已经计费",
      resumable: true,
    });
    // After a lost result the script orders the same picture once more, and paid staying at 1
    // shows that it is turned away.
    const script: Script = result.ok ? [{ reply: "好了" }] : [paint, { reply: "好了" }];
    await run(script, { resume: runStore.load("run-1") });
    expect(paid).toBe(1);
  }
});

test("stopped while a call waits for approval, nothing has run and the step is asked for anew", async () => {
  const controller = new AbortController();
  let paid = 0;
  const { run, runStore } = startAgent({
    tools: [paidTool(async () => done({ credits: ++paid }), { needsConfirm: true })],
  });
  // Stopping closes the question with a no. That must not be kept as the user's refusal, or the
  // same call could not be asked again after the resumption.
  const confirm = async () => {
    controller.abort();
    return false;
  };
  await run([paint], { signal: controller.signal, confirm });
  expect(paid).toBe(0);
  await run([paint, { reply: "好了" }], { resume: runStore.load("run-1"), confirm: async () => true });
  expect(paid).toBe(1);
});

test("a question waits for its answer; without one the run ends", async () => {
  const question = {
    kind: "question",
    question: "什么风格？",
    options: [{ label: "写实" }, { label: "手绘" }],
  };
  const { run, requests, checkpoints } = startAgent();
  const answered = await run([question, { reply: "好的" }], {
    askQuestion: async () => ({ selected: ["手绘"] }),
  });
  expect(answered.questions).toMatchObject([{ question: "什么风格？", answer: ["手绘"] }]);
  expect(sentText(requests[1])).toContain("[question_answer]");
  // No answer is an end of its own kind, not an error, and like a finished run it leaves no
  // checkpoint behind.
  expect(await run([question], { askQuestion: async () => null })).toMatchObject({
    stopReason: "question_timeout",
  });
  expect(checkpoints()).toEqual([]);
});

test("a loaded skill gives the run more steps, unless the caller has set them", async () => {
  const args = { id: { type: "string" } } as const;
  // With the side effect none, the borrowed paid tool is an ordinary one that loads a skill by its
  // id.
  const tools = [paidTool(async () => ({ ok: true }), { name: "load_skill", sideEffect: "none", args })];
  const loads = { tool: "load_skill", args: { id: "kepu" } };
  // Sixty looks are more than either limit allows, so it is the limit and not the end of the
  // script that stops the run.
  const looks = Array.from({ length: 60 }, (_, offset) => ({ tool: "canvas_list_nodes", args: { offset } }));
  const free = await startAgent({ tools }).run([loads, ...looks]);
  // The larger allowance after loading is 36 steps here; with maxSteps given by the caller the
  // same script ends at 10.
  expect(free).toMatchObject({ stopReason: "max_steps", steps: 36 });
  const fixed = await startAgent({ tools }).run([loads, ...looks], { maxSteps: 10 });
  expect(fixed.steps).toBe(10);
});

test("a coding task goes to the sub-agent of the run's folder, and its result back to the model", async () => {
  const order = { kind: "delegate", brief: "整理素材", acceptance: ["有目录"] };
  const asked: any[] = [];
  const codeAgent = {
    async run(task: any) {
      asked.push(task);
      // The second order throws. That has to become a failed subtask which the model can read
      // about, not the end of the run.
      if (asked.length > 1) throw new Error("磁盘已满");
      return { ok: true, status: "completed", summary: "整理好了", filesChanged: [{ rel: "目录.md" }] };
    },
  };
  const { run, requests, events } = startAgent();
  const summary = await run([order, order, { reply: "好了" }], { codeAgent, workspaceRoot: "/ours" });
  expect(asked[0]).toMatchObject({ brief: "整理素材", acceptance: ["有目录"], workspaceRoot: "/ours" });
  expect(summary.subtasks).toMatchObject([
    { status: "completed", ok: true, summary: "整理好了" },
    { status: "error", ok: false },
  ]);
  expect(events.filter(({ type }) => type === "subtask:start")).toHaveLength(2);
  expect(sentText(requests[2])).toContain("磁盘已满");

  // This run gets neither a folder nor a code agent: the order is answered with the reason, and
  // the model can tell the user what to do.
  await run([order, { reply: "请先绑定文件夹" }]);
  expect(sentText(requests.at(-1))).toContain("没有绑定已授权的本地文件夹");
});

test("who approves a command sees which of its words belong together", async () => {
  const asked: any[] = [];
  const codeAgent: any = {
    // Passes the command on as separate words, the last of them empty.
    run: ({ onConfirm }: any) =>
      onConfirm({ command: "git", args: ["commit", "-m", "第一稿 完成", ""], reason: "" }),
  };
  const confirm = async (request: object) => asked.push(request) > 0;
  const order = { kind: "delegate", brief: "提交" };
  await startAgent().run([order, { reply: "好了" }], { codeAgent, confirm, workspaceRoot: "/ours" });
  // Joined by blanks alone, the message would look like two arguments and the empty one would
  // vanish. Quotes keep both visible, and words without a blank stay bare.
  expect(asked[0].args.命令).toBe('git commit -m "第一稿 完成" ""');
});

test("unreadable replies are sent back twice, then the run stops and can go on with another model", async () => {
  const { run, requests, events } = startAgent();
  const broken = '{"tool": "canvas_list_nodes", "args": {';
  const look = { message: "画布上有什么" };
  // Unreadable replies use up steps as well: two of them and the answer make three.
  expect(await run([broken, broken, { reply: "好了" }], look)).toMatchObject({ ok: true, steps: 3 });
  expect(sentText(requests[2])).toContain("只写一个合法的 JSON 对象");
  expect(events.filter(({ type }) => type === "agent:invalid")).toHaveLength(2);
  // The third unreadable reply in a row ends the run, but as resumable, so its work is not lost.
  expect(await run([broken, broken, broken])).toMatchObject({
    ok: false,
    stopReason: "error",
    resumable: true,
  });
});

test("an answer that was cut off says so, and a call that was is asked for in pieces", async () => {
  // In these scripts ✂ at the end of an entry marks a reply that was cut off by the length limit;
  // it is not part of the text.
  const hint = "…\n\n（提示：回答太长，到这里断了。说「继续」可以接着写。）";
  // The same answer once as bare text and once inside an object that was not closed: both have to
  // come out as the same sentence with the hint.
  for (const said of ["从前有只猫✂", '{"thought":"写","reply":"从前有只猫✂']) {
    const { reply } = await startAgent().run([said], { message: "讲个故事" });
    expect(reply).toBe(`从前有只猫${hint}`);
  }
  // A half-written call is not completed by guesswork: its content would be cut short on the
  // canvas.
  const { run, requests } = startAgent();
  await run(['{"tool":"canvas_write_node","args":{"content":"从前✂', { reply: "好" }], {
    message: "讲个故事",
  });
  expect(sentText(requests[1])).toContain("超过长度上限，被截断了，请分成几步");
});

test("of a broken list of paid calls none is made before the model has written it again", async () => {
  const paint = (prompt: string) => ({ tool: "paint", args: { prompt } });
  const painted: string[] = [];
  // push gives the new length, so the nodes are numbered "1" and "2" in the order in which they
  // were painted.
  const tool = paidTool(async ({ prompt }) => done({ node_id: String(painted.push(String(prompt))) }));
  const list = { tools: [paint("猫"), paint("狗")] };
  const { run } = startAgent({ tools: [tool] });
  // Takes away the second prompt and all that closes it. The call for 猫 is still whole and could
  // be read on its own, and that is just what must not happen: written again with the full list,
  // it would be paid twice.
  const broken = `${JSON.stringify(list).slice(0, -6)}✂`;
  // The same with tags: the prompt is complete, but the call breaks off in the name of its next
  // parameter.
  const tagged = '<invoke name="paint"><parameter name="prompt">猫</parameter><parameter name="size✂';
  // The sentence in front of the broken call is a promise, not an answer, so the run must not end
  // with it.
  const said = '{"reply":"马上画","tool":"paint","args":{"prompt":"猫✂';
  const { reply } = await run([broken, tagged, list, { reply: "都画好了。" }], { message: "画猫和狗" });
  expect([painted, reply]).toEqual([["猫", "狗"], "都画好了。"]);
  expect((await run([said, { reply: "好" }, { reply: "好" }], { runId: "run-2" })).reply).toBe("好");
});

test("a connection that breaks off is told in words, without the system's", async () => {
  const broken = Object.assign(new Error("读取响应失败（ECONNRESET: aborted）"), { code: "NETWORK" });
  const { run } = startAgent({ settings: { modelRetries: 0 } });
  const { error } = await run([broken, broken, broken]);
  // The part after the comma may hold no capital letter, which keeps ECONNRESET from reaching the
  // user.
  expect(error).toMatch(/^网络中断，[^A-Z]+$/);
});

test("a model that thinks aloud can say hello, and nobody reads its thoughts", async () => {
  // The second form has lost its opening tag; what stands before the closing one still counts as
  // thought.
  for (const said of ["<think>简短问好</think>你好！", "简短问好</think>你好！"]) {
    const { run, events } = startAgent();
    expect(await run([said], { message: "你好" })).toMatchObject({ ok: true, steps: 1, reply: "你好！" });
    // Searches the events as one text, so the thought would be found in whatever field it turned
    // up.
    expect(JSON.stringify(events)).not.toContain("简短问好");
  }
});

test("of several calls below each other the model hears which were not made, also behind a reply", async () => {
  const write = (content: string) =>
    JSON.stringify({ tool: "canvas_write_node", args: { kind: "text", content } });
  const { run, requests, canvasCalls } = startAgent();
  // In the first reply one call is carried out and the other is left. In the second a reply stands
  // in front of the call, so nothing is carried out. The third writes the call by itself.
  const script = [`${write("猫")}\n${write("狗")}`, `{"reply":"马上写狗！"}\n${write("狗")}`, write("狗")];
  const summary = await run([...script, { reply: "都写好了" }], { message: "写一段猫，再写一段狗" });
  expect(summary).toMatchObject({ steps: 4, reply: "都写好了" });
  const written = canvasCalls.filter(({ tool }) => tool === "canvas_write_node");
  // 狗 was written down three times by the model and has to reach the canvas once.
  expect(written.map(({ args }) => args.content)).toEqual(["猫", "狗"]);
  for (const request of requests.slice(1, 3)) {
    expect(request.rawMessages.at(-1).content).toContain("还有 1 个调用没有执行");
  }
  // A model that ignores the hint may end the run all the same, but the record then tells of the
  // step that was left undone.
  const insisting = await run([script[0], { reply: "都写好了" }], { message: "写猫和狗" });
  expect(insisting.record).toBe("还有 1 个步骤没有执行");
});

test("an answer in the form of a call is an answer", async () => {
  // The text may lie in reply, content or text, inside args or beside them, and must not be sent
  // back as a call to an unknown tool.
  for (const said of [
    { tool: "reply", args: { reply: "你好！" } },
    { tool: "final", args: { content: "你好！" } },
    { tool: "final_message", args: { text: "你好！" } },
    { tool: "none", reply: "你好！" },
  ]) {
    const summary = await startAgent().run([said], { message: "你好" });
    expect(summary).toMatchObject({ stopReason: "reply", steps: 1, reply: "你好！" });
  }
});

test("a message that a tool should send which there is not is no answer", async () => {
  // The message is meant for others. Shown as the reply, it would look as if it had been sent.
  const call = { tool: "send_wechat_message", args: { message: "新茶到店，老客九折。" } };
  const { run, requests } = startAgent();
  const { reply } = await run([call, { reply: "我发不了微信群消息。" }], { message: "给老客群发一条消息" });
  expect(reply).toBe("我发不了微信群消息。");
  expect(sentText(requests[1])).toContain("没有名为 send_wechat_message 的工具");
});

test("a model that knows no other way to answer is heard, and what it says does not look sent", async () => {
  const call = { tool: "send_message", args: { message: "新茶到店，老客九折。" } };
  const { run, requests } = startAgent();
  // The first call goes back to the model as in the test before. Repeated, its message is taken as
  // the answer, so the third entry of the script is not used.
  const { reply } = await run([call, call, call], { message: "给老客群发一条消息" });
  expect(reply).toBe("新茶到店，老客九折。\n\n（提示：这段文字只写在这里，没有发给别人。）");
  expect(requests).toHaveLength(2);
});

test("a picture whose answer broke off is not bought again on the first approval", async () => {
  let paid = 0;
  const generation = {
    creditsForImage: async () => 1,
    async image() {
      paid += 1;
      // Fails with an unknown outcome: the order may have gone through although no picture came
      // back.
      return { ok: false, error: "读取响应失败（aborted）", noRetrySameRequest: true };
    },
  } as unknown as GenerationTools;
  const { run } = startAgent({ services: { generation } });
  // A yes for the first order and a no for the next.
  const answers = [true, false];
  const again = { tool: "generate_image", args: { prompt: "猫" } };
  const summary = await run([again, again, { reply: "先看看画布" }], {
    confirm: async () => answers.shift()!,
  });
  // An empty list shows that the user was asked a second time; paid staying at 1 shows that the
  // first yes did not cover the repeated order.
  expect([paid, answers]).toEqual([1, []]);
  // It counts as spent.
  expect(summary.credits).toBe(1);
});

test.each([
  [50, "10 秒的视频约 20 点，1080P 的约 50 点。"],
  [20, "10 秒的视频约 20 点。"],
])("the price of a film is known before one is ordered, also for a big screen: %s", async (sharp, told) => {
  // For this model ten seconds cost 20 and the big screen costs sharp. Other models cost 1, so a
  // price taken from the wrong one would show.
  const creditsForVideo = async ({ modelId, seconds, resolution }: any) =>
    modelId !== "video-film" ? 1 : resolution === "1080P" ? sharp : seconds * 2;
  const generation = { creditsForVideo } as unknown as GenerationTools;
  const { run, requests } = startAgent({ services: { generation } });
  await run([{ reply: "约 20 点。" }], { message: "做一条10秒的视频多少钱", videoModelId: "video-film" });
  // With equal prices the sentence on 1080P is left out, as it would tell nothing new.
  expect(requests[0].system).toContain(told);
});

test.each([false, true])(
  "a film that is too large to be sent has a place, at the window: nobody there %s",
  async (unattended) => {
    const { run, requests } = startAgent();
    await run([{ reply: "好。" }], { message: "我的视频发不上来", unattended });
    // The advice is to click on the canvas, which is of use only to somebody who sits in front of
    // it.
    expect(requests[0].system.includes("「上传文件」")).toBe(!unattended);
  },
);

test("the film that is there is made again only after a yes of its own", async () => {
  // The tool below changes this very object and the canvas answers with it, so the second call
  // finds a node that has its film.
  const node = { id: "n1", type: "video", videoInput: { prompt: "走" }, src: "" };
  const film = { ok: true, data: node, error: "" };
  const submitVideoNode = async () => {
    node.src = "kelvo-media://media/film.mp4";
    return done({ credits: 3 });
  };
  const { run } = startAgent({
    services: {
      canvas: { call: async () => film },
      generation: { creditsForVideo: async () => 3 } as unknown as GenerationTools,
      toolContext: { videoOps: { submitVideoNode } } as any,
    },
  });
  const asked: unknown[] = [];
  // The new length is 1 for the first question alone: that one is approved and the second
  // declined.
  const confirm = async ({ each = false }: ConfirmRequest) => asked.push(each) === 1;
  // The second call has one argument more, so it is not an equal call. It is the film already
  // there that has to bring up the question of its own.
  const calls = [{}, { wait: true }].map((more) => ({
    tool: "submit_video_node",
    args: { node_id: "n1", ...more },
  }));
  const summary = await run([...calls, { reply: "视频在画布上。" }], { confirm });
  // The second question comes with each set, which keeps an earlier yes from standing for it, and
  // the 3 points are counted once.
  expect([asked, summary.credits]).toEqual([[false, true], 3]);
});

// Some of these look like calls, with a name and even parameters, but they belong to what the user
// asked to see and must come through unchanged in one step.
test.each([
  '角色设定：{"name":"小红","age":12}，可以直接用。',
  '```json\n[{"name":"小红"},{"name":"小明"}]\n```',
  '接口这样回答：{"name":"get_weather","parameters":{"city":"北京"}}',
  '配置写成 {"title":"雨","size":3} 就行。',
  '[{"name":"林夏","age":25},{"name":"周桂芬","age":56}]',
])("JSON in the midst of an answer is part of the answer: %s", async (reply) => {
  const summary = await startAgent().run([reply], { message: "JSON 长什么样？" });
  expect(summary).toMatchObject({ steps: 1, reply });
});

test.each([
  '{"user_info":{"name":"Lin","age":25}}',
  '[{"name":"Alice","age":25}]',
  '{"city":"成都","days":3}',
])("who asks for JSON gets the bare record: %s", async (reply) => {
  const summary = await startAgent().run([reply], { message: "示例数据长什么样，按 JSON 格式" });
  expect(summary).toMatchObject({ steps: 1, reply });
});

test("a call that names no tool that there is goes back, also when it is no usual call", async () => {
  // There is a name and a prompt but no tool key, so this could pass for a record. It has to go
  // back to the model instead of being shown as the answer.
  const wish = { name: "生成图片", prompt: "一只猫坐在窗台上看雨，黄昏，暖色调，电影感" };
  const script = [{ tool: "canvas_list_nodes", args: {} }, wish, { reply: "画不了，没有能画图的工具。" }];
  expect((await startAgent().run(script, { message: "帮我画一只猫" })).steps).toBe(3);
});

test("a prompt that the user changes while approving is the one that the model goes on with", async () => {
  const tool = paidTool(async () => done(), { needsConfirm: true, confirmEditableFields: ["prompt"] });
  const { run, requests } = startAgent({ tools: [tool] });
  // Returns changed arguments with the approval. For 狗 the replacement finds nothing, so that call
  // is approved as it was.
  const confirm = async ({ args }: ConfirmRequest) => ({
    approve: true as const,
    args: { prompt: String(args.prompt).replace("白猫", "黑猫") },
  });
  const cat = (time: string) => ({ tool: "paint", args: { prompt: `${time}的白猫` } });
  const dog = { tool: "paint", args: { prompt: "狗" } };
  await run([{ tools: [cat("白天"), dog] }, { reply: "好" }], { confirm });
  expect(sentText(requests[1])).toContain("白天的黑猫");
  // The old word must be gone from the model's own earlier call too, or it would go on with the
  // prompt that the user has changed.
  expect(sentText(requests[1])).not.toContain("白猫");
  // One note for two approved calls: the one that came back unchanged gets none.
  expect(sentText(requests[1]).match(/用户确认时改了 prompt/g)).toHaveLength(1);
});

test("a declined picture is not asked for again", async () => {
  const tools = [paidTool(async () => done(), { name: "generate_image", needsConfirm: true })];
  const { run, requests } = startAgent({ tools });
  const call = { tool: "generate_image", args: { prompt: "海报" } };
  // The message asks for a picture and none was made, yet the reply has to be accepted: two steps
  // mean that the model was not sent back to try again.
  const summary = await run([call, { reply: "你取消了生成，海报还没有做。" }], {
    message: "帮我出图：一张海报",
    confirm: async () => false,
  });
  expect(summary).toMatchObject({ steps: 2, credits: 0 });
  expect(sentText(requests[1])).toContain("user_rejected");
});

test("a limit of less than a point admits nothing that costs one", async () => {
  const buy = vi.fn(async () => done());
  // The estimate of 1 is above the limit of 0.6. Rounded up to a whole point, the limit would let
  // it through.
  await startAgent({ tools: [paidTool(buy, { estimateCredits: async () => 1 })] }).run(
    [paint, { reply: "没有画" }],
    { maxCredits: 0.6 },
  );
  expect(buy).not.toHaveBeenCalled();
});
