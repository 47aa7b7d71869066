/*
 * Drives executeToolBatch with small runs whose tools, canvas and user are written in the test,
 * then reads back errors, approvals, charges and events. A test builds its tools with paid or by
 * hand, passes them to testRun, and sends one or more batches through that same run. The run
 * carries spent credits, earlier calls and refusals from batch to batch, so a later expectation
 * holds only after the batches before it. Several tools and confirm callbacks take their answers
 * from a queue with shift, which ties each answer to the order of calls. errorsOf turns the
 * results into one string per call, with "" where no error was given.
 */
import { expect, test, vi } from "vitest";
import type { ConfirmRequest } from "../../../common/records/agent";
import { withoutYes } from "../../../practice/chat/results";
import type { ToolResult } from "../../base/tools/record";
import { prepareSubmission } from "../generation/video-request";
import { FILMS_FOLLOW } from "../unattended";
import type { Run } from "./state";
import { type TestTool, testRun } from "./state.fixture";
import { executeToolBatch } from "./tool-batch";
import { recordOf } from "./truth";

const done = async (): Promise<ToolResult> => ({ ok: true });
const calls = (...prompts: string[]) => prompts.map((prompt) => ({ tool: "make", args: { prompt } }));
const errorsOf = (entries: { result: ToolResult }[]) => entries.map(({ result }) => result.error ?? "");
/**
 * The numbers come from the first test: 55 of 60 credits are spent and the call for 4 is let
 * through, so the call for 3 finds only 1 left. The pattern is anchored at the start, so the
 * refusal must open with this sentence, but more may follow.
 */
const CAP = expect.stringMatching(/^本次会话的计费工具已达到执行上限：需要约 3 积分，只剩 1。/);

/**
 * A tool that costs credits, with the parts that differ between tests laid over the defaults.
 * Because more is spread last, it can replace even the name and the price.
 */
const paid = (run: TestTool["run"], more: Partial<TestTool> = {}): TestTool => ({
  name: "make",
  title: "生成",
  sideEffect: "cost",
  // The prompt doubles as the price, so calls("4", "3", "1") orders three things for 4, 3 and 1
  // credits. A tool whose calls carry no numeric prompt needs its own estimate, since Number gives
  // NaN for it.
  estimateCredits: async ({ prompt }) => Number(prompt),
  run,
  ...more,
});

test("calls that run at once spend no more than the run may, together", async () => {
  const make = vi.fn(done);
  const run = testRun({ tools: [paid(make)] });
  // The run from testRun may spend 60, so 5 are left. The call for 4 reserves its share before the
  // others are judged: 3 no longer fits, while 1 still does and brings the sum to exactly 60. One
  // refusal must not stop the cheaper call behind it.
  run.state.toolCredits = 55;
  const entries = await executeToolBatch(run, calls("4", "3", "1"), { thought: "" });
  expect(errorsOf(entries)).toEqual(["", CAP, ""]);
  expect(make).toHaveBeenCalledTimes(2);
  expect(run.state.toolCredits).toBe(60);
  // toMatchObject compares the length of arrays as well, so this also proves that the refused call
  // left no record.
  expect(run.state.toolCalls).toMatchObject([{ credits: 4 }, { credits: 1 }]);
});

/**
 * A message from a phone is both unattended and tied to a channel. The scheduled task in the table
 * below has only the first of these, which is how the two are told apart.
 */
const fromPhone = {
  unattended: true,
  channelContext: { channel: "weixin", targetKey: "", peerId: "", contextToken: "" },
} as const;
// The last column says whether the error names the limit per message, and whether it offers to go
// on after another message. With 55 spent, a price of 6 is too much for the 5 left but fits a
// fresh 60, so another message helps. A price of 61 exceeds even a fresh 60, so that offer would
// be a false hope. Only the phone is told of the limit, and a scheduled task gets neither hint, as
// nobody is there to write.
test.each([
  ["a phone", "where the limit is set that their picture exceeds", fromPhone, 0, "61", [true, false]],
  ["a phone", "that their next message can pay for what this one cannot", fromPhone, 55, "6", [true, true]],
  ["the window", "that their next message can pay for it", {}, 55, "6", [false, true]],
  ["the window", "of no message that could not pay for it either", {}, 0, "61", [false, false]],
  ["no place, as a scheduled task,", "of none", { unattended: true }, 55, "6", [false, false]],
])("who writes from %s hears %s", async (_, _hears, input, spent, price, told) => {
  const run = testRun({ tools: [paid(done)], input });
  run.state.toolCredits = spent;
  const [error] = errorsOf(await executeToolBatch(run, calls(price), { thought: "" }));
  expect(error).toMatch(/^本次会话的计费工具已达到执行上限/);
  expect(["每条消息的积分上限", "再发一条消息接着做"].map((words) => error.includes(words))).toEqual(told);
});

test.each([
  ["", ""],
  [", also where the program would submit them later", FILMS_FOLLOW],
])("with nobody at the window no shot of a film is bought that cannot be paid whole%s", async (_, rules) => {
  const submit = vi.fn(done);
  // Numbers the nodes n1, n2, n3 as they are laid, which the submissions below rely on.
  let laid = 0;
  let isEarly = true;
  const lay = async () => ({ ok: true, node_id: `n${(laid += 1)}` });
  const args = { node_id: { type: "string" } } as const;
  const tools = [
    { name: "generate_video", sideEffect: "canvas", run: lay } as TestTool,
    paid(submit, {
      name: "submit_video_node",
      args,
      // Three clips for 25 make 75 against a limit of 60. Each clip alone would fit, so a refusal
      // of n1 can only come from counting the film as a whole.
      estimateCredits: async () => 25,
      // While isEarly holds, the tool itself refuses the second clip in favour of the first. That
      // advice would lead in a circle, because the first is refused for its price.
      whyRefused: async ({ node_id }) => (node_id === "n2" && isEarly ? "先只做第 1 段" : ""),
    }),
  ];
  const canvas = { call: async () => ({ ok: true, data: { type: "video" } }) };
  const input = { unattended: true, extraSystemRules: rules };
  const run = testRun({ tools, input, services: { canvas } as object });
  const send = (...ids: string[]) =>
    executeToolBatch(
      run,
      ids.map((node_id) => ({ tool: "submit_video_node", args: { node_id } })),
      { thought: "" },
    );
  // Each clip is laid in a batch of its own, so the count of three has to be kept by the run
  // across batches.
  for (const title of ["一", "二", "三"])
    await executeToolBatch(run, [{ tool: "generate_video", args: { title } }], { thought: "" });
  const tooDear = expect.stringContaining("3 段视频共需约 75 积分，只剩 60");
  expect(errorsOf(await send("n1"))).toEqual([tooDear]);
  // The second waits for the first, which would be refused again.
  expect(errorsOf(await send("n1", "n2"))).toEqual([tooDear, tooDear]);
  expect(submit).not.toHaveBeenCalled();
  // The limit is raised on the same run, so it must be read anew for each batch. 75 covers the
  // three clips exactly, and they may then be sent one at a time.
  run.limit.maxCredits = 75;
  isEarly = false;
  for (const id of ["n1", "n2", "n3"]) expect(errorsOf(await send(id))).toEqual([""]);
});

test("who lets each message from a phone pay for a part gets that part, and not the same refusal again", async () => {
  const submit = paid(done, {
    name: "submit_video_node",
    args: { node_id: { type: "string" } },
    // Two clips for 8 make 16, over the limit of 10, while a single one fits.
    estimateCredits: async () => 8,
  });
  const canvas = { call: async (_: string, { id }: any) => ({ ok: true, data: { id, type: "video" } }) };
  const run = testRun({ tools: [submit], input: fromPhone, services: { canvas } as object, maxCredits: 10 });
  const send = async (...ids: string[]) => {
    const calls = ids.map((node_id) => ({ tool: submit.name, args: { node_id } }));
    return errorsOf(await executeToolBatch(run, calls, { thought: "" }));
  };
  // The pair is refused with the advice to submit only the clips that can be paid for. It must not
  // suggest deleting any, since the rest can follow with the next message. Sending n1 alone is
  // taking that advice, so it has to go through.
  const [refused] = await send("n1", "n2");
  expect(refused).toContain("现在就只提交付得起的几段");
  expect(refused).not.toContain("删掉");
  expect(await send("n1")).toEqual([""]);
});

// Three clips for 3 make 9, which is enough for a silent film. A spoken one also needs its voices
// extracted, estimated at 1, so it takes 10. The row with 9.5 shows that the estimate counts and
// not the later charge: with the real 0.1 the sum would be 9.1 and would fit.
test.each([
  ["spoken", 9, 0],
  ["spoken", 9.5, 0],
  ["spoken", 10, 3],
  ["silent", 9, 3],
])(
  "of a %s film of three clips for 3 credits each, a limit of %d pays for %i",
  async (kind, limit, count) => {
    const args = { node_id: { type: "string" } } as const;
    const submit = vi.fn(done);
    let laid = 0;
    let isHeard = false;
    const tools = [
      {
        name: "generate_video",
        sideEffect: "canvas",
        run: async () => ({ ok: true, node_id: `n${(laid += 1)}` }),
      } as TestTool,
      paid(submit, { name: "submit_video_node", args, estimateCredits: async () => 3 }),
      paid(
        async () => {
          // Running this tool is what releases the later clips in the canvas below.
          isHeard = true;
          return { ok: true, credits: 0.1 };
        },
        { name: "video_extract_voices", args, estimateCredits: async () => 1 },
      ),
    ];
    const canvas = {
      async call(_: string, { id, voices_follow }: any) {
        // In a spoken film the clips after n1 are held until the voices have been extracted. A
        // query that sets voices_follow gets no such hold, so the price of those clips can be
        // asked for before that has happened.
        const waits = kind === "spoken" && id !== "n1" && !isHeard && !voices_follow;
        const data = { id, type: "video", segment_group: "雨", whyHeld: waits ? "先剪出音色" : "" };
        return { ok: true, data };
      },
    };
    const input = { unattended: true };
    const run = testRun({ tools, input, services: { canvas } as object, maxCredits: limit });
    const step = (tool: string, args: Record<string, string>) =>
      executeToolBatch(run, [{ tool, args }], { thought: "" });
    for (const prompt of ["一", "二", "三"]) await step("generate_video", { prompt });
    // Where the limit is too small this is the only submission, and it must already be refused:
    // buying n1 would leave a film that cannot be finished. The further steps are taken only where
    // the film can be paid for.
    await step("submit_video_node", { node_id: "n1" });
    if (kind === "spoken" && count > 0) await step("video_extract_voices", { node_id: "n1" });
    for (const node_id of ["n2", "n3"]) if (count > 0) await step("submit_video_node", { node_id });
    expect(submit).toHaveBeenCalledTimes(count);
  },
);

test("a picture without its background takes the place of the one before, another side of it does not", async () => {
  const args = { tool: { type: "string" }, node_id: { type: "string" } } as const;
  const run = testRun({ tools: [{ name: "edit", args, run: done }] });
  // Here tool inside args is an ordinary argument of edit, which picks the kind of edit. The outer
  // tool names what is called.
  const edits = ["remove-bg", "multi-angle"].map((tool) => ({ tool: "edit", args: { tool, node_id: "n1" } }));
  await executeToolBatch(run, edits, { thought: "" });
  // Both edits start from n1, but only the one that removes the background records it in from. The
  // other result is a picture in its own right, so its record names no predecessor.
  expect(run.state.toolCalls.map(({ from }) => from)).toEqual([["n1"], undefined]);
});

test("an argument that a tool does not know is told of, and nothing is paid for without it", async () => {
  const make = vi.fn(done);
  const confirm = vi.fn(async () => true);
  const args = { prompt: { type: "string" } } as const;
  const free: TestTool = { name: "note", args, sideEffect: "canvas", run: done };
  const run = testRun({ tools: [paid(make, { args, needsConfirm: true }), free], input: { confirm } });
  // aspect_ratio and reason are both undeclared, yet only the first is reported. A reason is taken
  // as the model's own remark and passed over in silence.
  const given = { prompt: "1", aspect_ratio: "16:9", reason: "横版" };
  const results = await executeToolBatch(
    run,
    ["note", "make"].map((tool) => ({ tool, args: given })),
    { thought: "" },
  );
  // The free tool runs and lists what it left out, since its result can be put right at no cost.
  // The paid one is refused before the user is asked, because they would otherwise pay for a
  // picture in the wrong shape.
  expect(results[0].result).toEqual({ ok: true, ignored_args: ["aspect_ratio"] });
  expect(results[1].result.error).toContain("没有名为 aspect_ratio 的参数。可用参数：prompt");
  expect([make.mock.calls, confirm.mock.calls]).toEqual([[], []]);
});

test("a reminder for half past nine is not set for its usual time, because its hour had another name", async () => {
  const remind = vi.fn(done);
  const args = { prompt: { type: "string" }, time: { type: "string" } } as const;
  const run = testRun({ tools: [{ name: "remind", args, sideEffect: "external", run: remind }] });
  // The hour is nested under schedule, which the tool does not declare, while its declared time
  // stays empty. Dropping the unknown argument and running would lose the hour without a word, so
  // the call has to fail and name time.
  const given = { prompt: "喝水", schedule: { time: "21:30" } };
  const [{ result }] = await executeToolBatch(run, [{ tool: "remind", args: given }], { thought: "" });
  expect([result.ok, result.error, remind.mock.calls]).toEqual([false, expect.stringContaining("time"), []]);
});

// The given description is declared by none of these tools, and id only by the second. That one
// has all its declared arguments filled, unlike the reminder above, whose time was left open.
test.each<[string, Partial<TestTool>]>([
  ["a look at another program that takes no arguments", { args: {}, needsConfirm: true, mayRepeat: true }],
  ["an order that is complete", { args: { id: { type: "string" } }, needsConfirm: true }],
  ["a web page", { mayRepeat: true }],
])("a remark of the model's own keeps nobody from %s", async (_, more) => {
  const act = vi.fn(done);
  const tools: TestTool[] = [{ name: "act", sideEffect: "external", run: act, ...more }];
  const run = testRun({ tools, input: { confirm: async () => true } });
  const given = { id: "t1", description: "看看场景" };
  const [{ result }] = await executeToolBatch(run, [{ tool: "act", args: given }], { thought: "" });
  expect([result.ok, act.mock.calls.length]).toEqual([true, 1]);
});

/**
 * What varies around two orders of the same tool: a call in the step between them, a call that
 * accompanies both, another prompt for the second order, a post whose outcome is unknown, and
 * nobody at the window.
 */
interface Repeat {
  before?: string;
  beside?: string;
  prompt?: string;
  lost?: true;
  unattended?: true;
}
test.each<[string, boolean, string, Repeat]>([
  ["a picture that is ordered twice in a row", true, "make", {}],
  ["a whole step that also writes a card", true, "make", { beside: "note" }],
  ["a post", true, "post", {}],
  ["a post that the site has not confirmed", true, "post", { lost: true }],
  ["another picture", false, "make", { prompt: "2" }],
  ["the same words when a card was changed in between", false, "make", { before: "note" }],
  ["two equal pictures with nobody at the window", false, "make", { unattended: true }],
])("the question says that it was done already: %s (%s)", async (_, isTold, tool, more) => {
  const asked: unknown[] = [];
  // push returns the new length, which is above 0, so each question is noted and approved in one
  // expression.
  const confirm = async ({ each, warning = "" }: ConfirmRequest) => asked.push([each, warning]) > 0;
  // The flag marks a failure that may have taken effect all the same. Such a post counts as done
  // when the user is asked about the next one.
  const lost = { ok: false, error: "没有确认", noRetrySameRequest: true };
  const tools: TestTool[] = [
    paid(done, { needsConfirm: true }),
    {
      name: "post",
      sideEffect: "external",
      needsConfirm: true,
      run: async () => (more.lost ? lost : done()),
    },
    { name: "note", sideEffect: "canvas", run: done },
  ];
  const run = testRun({ tools, input: { confirm, unattended: more.unattended } });
  const step = (names: (string | undefined)[], prompt = "1") => {
    // The step number is moved on by hand, because executeToolBatch is called here without the
    // loop around it. Without this the two orders would look like parts of one step.
    run.state.steps += 1;
    const calls = names.flatMap((name) => (name ? { tool: name, args: { prompt } } : []));
    return executeToolBatch(run, calls, { thought: "" });
  };
  await step([tool, more.beside]);
  // Without a before this is an empty batch, so the two orders are always two steps apart and only
  // the call in between differs.
  await step([more.before]);
  await step([tool, more.beside], more.prompt);
  // An ordinary question has no each and no warning. A repeated one sets each to true, besides the
  // sentence that it was done just now. The note needs no approval, so two questions are expected
  // in every row.
  const usual = [undefined, ""];
  expect(asked).toEqual([usual, isTold ? [true, expect.stringContaining("刚刚已经执行过一次")] : usual]);
});

test.each([
  ["a picture after another light was set", ["generate", "set 蝴蝶光", "generate"], false],
  ["a picture after something in another panel", ["generate", "set 标题 分镜", "generate"], true],
  ["a message after one to somebody else", ["send 甲", "send 乙", "send 甲"], true],
])("in a panel the question says that it was done already: %s (%s)", async (_, deeds, isTold) => {
  const warnings: string[] = [];
  const confirm = async ({ warning = "" }: ConfirmRequest) => warnings.push(warning) > 0;
  const type = { type: "string" } as const;
  const args = { id: type, method: type, args: type };
  const panel: TestTool = {
    name: "panel",
    args,
    sideEffect: "external",
    needsConfirm: true,
    mayRepeat: true,
    run: done,
  };
  const run = testRun({ tools: [panel], input: { confirm } });
  // A deed reads as method, argument and panel, split at the spaces. "set 标题 分镜" goes to the panel
  // 分镜, whereas "set 蝴蝶光" names none and stays in 光影, where the generate calls go.
  for (const [method, given, id = "光影"] of deeds.map((deed) => deed.split(" ")))
    await executeToolBatch(run, [{ tool: "panel", args: { id, method, args: given } }], { thought: "" });
  expect(warnings.map((warning) => warning !== "")).toEqual([false, false, isTold]);
});

test.each([
  [
    "was set in other words",
    { name: "早报", prompt: "写早报" },
    { name: "早报", prompt: "写早报并发布" },
    "",
  ],
  ["was read first", { id: "t-1", prompt: "写早报" }, { id: "t-1", prompt: "写早报，配图" }, ""],
  ["was found under its id", { id: "早上的", time: "06:00" }, { id: "t-1", time: "06:00" }, ""],
  [
    "is another one",
    { name: "早报", prompt: "写早报" },
    { name: "晚报", prompt: "写晚报" },
    "有 1 次没有成功",
  ],
  ["has another id", { id: "t-1", prompt: "写早报" }, { id: "t-2", prompt: "写晚报" }, "有 1 次没有成功"],
])("a first try that failed is told of by the task that succeeds: it %s", async (_, first, then, record) => {
  const type = { type: "string" } as const;
  const results = [{ ok: false, error: "不行" }, { ok: true }];
  const set: TestTool = {
    name: "schedule_set",
    title: "定时",
    args: { id: type, name: type, prompt: type, time: type },
    sideEffect: "external",
    run: async () => results.shift()!,
  };
  const run = testRun({ tools: [set] });
  for (const args of [first, then]) {
    run.state.steps += 1;
    await executeToolBatch(run, [{ tool: set.name, args }], { thought: "" });
  }
  // An empty record stays empty through &&, which means that nothing is left to report.
  expect(recordOf(run)).toBe(record && `「定时」${record}`);
});

test("a second try that clearly failed is tried again without a question, and its tool's own warning hides none", async () => {
  const asked: unknown[] = [];
  const confirm = async ({ warning }: ConfirmRequest) => asked.push(warning) > 0;
  // The undefined at the front falls through to done, so the calls succeed, fail clearly, and
  // succeed from then on.
  const failures = [undefined, { ok: false, error: "服务繁忙" }];
  let own = "";
  const make = paid(async () => failures.shift() ?? done(), {
    needsConfirm: true,
    confirmEach: async () => own,
  });
  // Four equal calls are made here, one more than the usual three, so the limit on repeats is
  // raised out of the way.
  const run = testRun({ tools: [make], input: { confirm }, settings: { maxRepeatCalls: 9 } });
  const call = () => executeToolBatch(run, [{ tool: "make", args: { prompt: "1" } }], { thought: "" });
  for (const _ of [1, 2, 3]) await call();
  own = "已经有视频，会再次计费";
  await call();
  // Four calls lead to three questions. The first is plain, and the second warns because the first
  // had succeeded. The third is not asked for, since the second had clearly failed and its
  // approval still holds. In the last one the tool's own warning comes after the general sentence
  // and does not replace it.
  expect(asked).toEqual([
    undefined,
    expect.stringContaining("再次计费"),
    `刚刚已经执行过一次同样的操作。${own}`,
  ]);
});

test("what has failed in another program may be half done there: it is asked for again", async () => {
  const confirm = vi.fn(async () => true);
  const render: TestTool = {
    name: "mcp_blender_render",
    group: "mcp:blender",
    sideEffect: "external",
    needsConfirm: true,
    // For an ordinary tool a plain failure like this would leave the approval standing. With the
    // group of another program it does not, as part of the script may have run before the error.
    run: async () => ({ ok: false, error: "第 3 行出错" }),
  };
  const run = testRun({ tools: [render], input: { confirm } });
  for (const _ of [1, 2]) await executeToolBatch(run, [{ tool: render.name, args: {} }], { thought: "" });
  expect(confirm).toHaveBeenCalledTimes(2);
});

test("nobody is asked for the price of what its tool would refuse", async () => {
  const make = vi.fn(done);
  const confirm = vi.fn(async () => true);
  // The tool's own check has to come before the question. Only the second prompt passes it, hence
  // one approval and one run for two calls.
  const whyRefused = async ({ prompt }: { prompt?: unknown }) =>
    prompt === "1" ? "时长由原片决定" : undefined;
  const run = testRun({ tools: [paid(make, { needsConfirm: true, whyRefused })], input: { confirm } });
  const entries = await executeToolBatch(run, calls("1", "2"), { thought: "" });
  expect(errorsOf(entries)).toEqual(["时长由原片决定", ""]);
  expect([make.mock.calls.length, confirm.mock.calls.length]).toEqual([1, 1]);
});

// The second film has the first as its upstream. If the first has no file yet, there is nothing to
// go on from and the second waits. If it has one, the second can use that file as it stands. With
// previous set it needs the end of the new take, so it can share the step only as long as the
// first is not refused.
test.each([
  ["waits for it", {}, "它接着「一」拍"],
  ["goes along with it as it is, when that is made anew", { src: "一.mp4" }, ""],
  ["goes along, to begin with the end of its new take", { src: "一.mp4", previous: "1" }, ""],
  ["waits, when that one is refused", { src: "一.mp4", previous: "1", refused: "太长" }, "它接着「一」拍"],
] as [string, { src?: string; previous?: string; refused?: string }, string][])(
  "of two films in one step the one that goes on from the other %s",
  async (_, { src, previous, refused = "" }, why) => {
    const film = { type: "video", status: "empty", modelId: "video-prism" };
    const films = [
      { ...film, id: "1", title: "一", src },
      { ...film, id: "2", title: "二", upstream: [{ id: "1", type: "video" }], previous },
    ];
    const submit: TestTool = {
      name: "submit_video_node",
      args: { node_id: { type: "string" } },
      sideEffect: "cost",
      whyRefused: async ({ node_id }) => (node_id === "1" ? refused : ""),
      run: done,
    };
    const run = testRun({ tools: [submit] });
    // The canvas is replaced after the run is built, so that it looks up each film by the id asked
    // for.
    run.context.canvas.call = async (_tool, args) => {
      const data = films.find(({ id }) => id === args?.id);
      return { ok: true, error: "", data } as never;
    };
    const both = ["1", "2"].map((node_id) => ({ tool: submit.name, args: { node_id } }));
    const [first, second] = errorsOf(await executeToolBatch(run, both, { thought: "" }));
    // includes("") is always true, so where no refusal is expected it is the third value that
    // proves the error empty.
    expect([first, second.includes(why), second === ""]).toEqual([refused, true, why === ""]);
  },
);

test("a segment is not made from the old end of one for which not enough is left", async () => {
  const run = testRun({
    maxCredits: 10,
    tools: [
      {
        name: "submit_video_node",
        args: { node_id: { type: "string" } },
        sideEffect: "cost",
        // The first costs 20 of 10 and is refused. The second, for 5, could be paid for, but it
        // continues the first, whose file on the canvas is still the old take. Making it now would
        // join it to an end that is to be replaced.
        estimateCredits: async ({ node_id }) => (node_id === "1" ? 20 : 5),
        run: done,
      },
    ],
  });
  const films: Record<string, object> = { 1: { title: "一" }, 2: { previous: "1" } };
  run.context.canvas.call = async (_tool, { id }: any) =>
    ({ ok: true, error: "", data: { id, type: "video", src: "一.mp4", ...films[id] } }) as never;
  const both = ["1", "2"].map((node_id) => ({ tool: "submit_video_node", args: { node_id } }));
  const [first, second] = errorsOf(await executeToolBatch(run, both, { thought: "" }));
  expect([first, second]).toEqual([
    expect.stringContaining("执行上限"),
    expect.stringContaining("接着「一」拍"),
  ]);
});

test("a film does not go along with a voice that the same step has spoken anew", async () => {
  const args = { node_id: { type: "string" }, title: { type: "string" } } as const;
  const tool = (name: string): TestTool => ({ name, args, sideEffect: "cost", run: done });
  const run = testRun({ tools: [tool("generate_audio"), tool("submit_video_node")] });
  const upstream = [{ id: "voice", type: "audio" }];
  // The film's upstream holds a voice that exists already. The new audio is matched to it by
  // title, since the call that speaks it carries no node id.
  run.context.canvas.call = async (_tool, { id }: any) => {
    const data =
      id === "voice" ? { id, type: "audio", title: "角色音色 · 甲" } : { id, type: "video", upstream };
    return { ok: true, error: "", data } as never;
  };
  const submit = { tool: "submit_video_node", args: { node_id: "1" } };
  const errorAfter = async (title: string) => {
    const calls = [{ tool: "generate_audio", args: { title } }, submit];
    return errorsOf(await executeToolBatch(run, calls, { thought: "" }))[1];
  };
  // Both batches go through one run, one after the other. Audio under another title leaves the
  // voice as it was, so the film may go along.
  expect([await errorAfter("角色音色 · 甲"), await errorAfter("片头")]).toEqual([
    expect.stringContaining("下一步再提交"),
    "",
  ]);
});

test("who does not want a film's first clip listened to can have the next one all the same", async () => {
  const args = { node_id: { type: "string" } } as const;
  const submit = paid(done, {
    name: "submit_video_node",
    args,
    estimateCredits: async () => 5,
    // Goes through the real prepareSubmission, so the hold reported by the canvas reaches the
    // batch as it would in use.
    async whyRefused(given, context) {
      const prepared = await prepareSubmission(given, context);
      return "error" in prepared ? prepared.error : "";
    },
  });
  const listen = paid(done, { name: "video_extract_voices", args, needsConfirm: true });
  const canvas = {
    call: async (_: string, { cuts_voices }: any) => ({
      ok: true,
      data: {
        type: "video",
        videoInput: { prompt: "走吧" },
        whyHeld: cuts_voices ? "先用 video_extract_voices" : "",
      },
    }),
  };
  const run = testRun({
    tools: [submit, listen],
    input: { confirm: async ({ tool }) => tool === submit.name },
    services: { canvas } as object,
  });
  const results: string[] = [];
  for (const tool of ["submit_video_node", "video_extract_voices", "submit_video_node"])
    results.push(
      ...errorsOf(await executeToolBatch(run, [{ tool, args: { node_id: "2" } }], { thought: "" })),
    );
  expect(results).toEqual([expect.stringContaining("video_extract_voices"), "user_rejected", ""]);
});

test("of two equal paid calls in one step the user is asked for one", async () => {
  const confirm = vi.fn(async () => true);
  const run = testRun({ tools: [paid(done, { needsConfirm: true })], input: { confirm } });
  const entries = await executeToolBatch(run, calls("1", "1", "2"), { thought: "" });
  // The duplicate is refused before anybody is asked, so three calls lead to two questions, for 1
  // and for 2.
  expect(errorsOf(entries)).toEqual(["", expect.stringContaining("只执行第一个"), ""]);
  expect(confirm).toHaveBeenCalledTimes(2);
});

test("of two equal clips one is laid, while a step may be taken back twice", async () => {
  const [lay, undo] = [vi.fn(done), vi.fn(done)];
  const action = { type: "string", enum: ["undo"] } as const;
  const clip: TestTool = { name: "clip", sideEffect: "canvas", countsAs: "new", run: lay };
  // mayRepeat names the actions that may occur twice in a step: two undos are two steps back,
  // while two equal clips would be a slip.
  const run = testRun({
    tools: [clip, { name: "graph", args: { action }, sideEffect: "canvas", mayRepeat: ["undo"], run: undo }],
  });
  const twice = ["clip", "clip", "graph", "graph"].map((tool) => ({ tool, args: { action: "undo" } }));
  await executeToolBatch(run, twice, { thought: "" });
  expect([lay.mock.calls.length, undo.mock.calls.length]).toEqual([1, 2]);
  // Also for the line below the reply.
  const counted = run.events.map((event) => event.type === "agent:tool_result" && event.countsAs);
  // The second clip was not laid, so it adds no entry. Each undo is reported as "nothing", so that
  // it is not counted as something new.
  expect(counted.filter(Boolean)).toEqual(["new", "nothing", "nothing"]);
});

// Only a clear yes counts. An object without approve and a callback that throws are both treated
// like a no, and the error of the throwing one does not leave the batch.
test.each<[string, () => Promise<any>]>([
  ["declined", async () => false],
  ["answered with an empty record", async () => ({})],
  [
    "that could not be asked for",
    async () => {
      throw new Error("窗口已关闭");
    },
  ],
])("an approval %s lets nothing run", async (_, confirm) => {
  const make = vi.fn(done);
  const run = testRun({ tools: [paid(make, { needsConfirm: true })], input: { confirm } });
  const entries = await executeToolBatch(run, calls("8"), { thought: "" });
  expect(errorsOf(entries)).toEqual(["user_rejected"]);
  expect(make).not.toHaveBeenCalled();
  // No other event comes between the question and the result, so the window is never told that the
  // tool has started.
  expect(run.events.map(({ type }) => type)).toEqual(["agent:confirm", "agent:tool_result"]);
  expect([run.state.toolCredits, run.state.toolCalls]).toEqual([0, []]);
});

test("the user changes only what the tool lets them, and a bad change runs nothing", async () => {
  const make = vi.fn(done);
  // The first answer changes an editable field and one that is not, the second empties a required
  // one. They are taken in the order of the calls.
  const answers = [{ prompt: "2", model: "dear" }, { prompt: "" }];
  const tool = paid(make, {
    needsConfirm: true,
    confirmEditableFields: ["prompt"],
    args: { prompt: { type: "string", required: true }, model: { type: "string" } },
  });
  const confirm = async () => ({ approve: true as const, args: answers.shift()! });
  const run = testRun({ tools: [tool], input: { confirm } });
  const entries = await executeToolBatch(
    run,
    ["1", "3"].map((prompt) => ({ tool: "make", args: { prompt, model: "cheap" } })),
    { thought: "" },
  );
  expect(errorsOf(entries)).toEqual(["", "确认后的参数不合法：缺少必填参数 prompt"]);
  // The prompt becomes 2, while model keeps the value from the call. The second call is checked
  // again after the change, and an empty string counts as missing there, so it never reaches the
  // tool.
  expect(make.mock.calls.map(([args]: any) => args)).toEqual([{ prompt: "2", model: "cheap" }]);
});

test("what is told to the user leads a long text, and no argument hides it", async () => {
  const confirm = vi.fn(async (_: object) => false);
  const text = { type: "string" } as const;
  const tool = paid(done, {
    args: { prompt: text, 发布: text },
    needsConfirm: true,
    // The key is the same as that of an argument with the opposite value. The user has to see what
    // will really happen, so the tool's value wins.
    confirmDetails: () => ({ 发布: "公开" }),
  });
  const run = testRun({ tools: [tool], input: { confirm } });
  const args = { prompt: "1", 发布: "不公开" };
  await executeToolBatch(run, [{ tool: "make", args }], { thought: "" });
  const [request] = confirm.mock.lastCall!;
  // Compared as text because the order of the keys matters here: the detail has to stand before
  // the prompt, which may be long. An object comparison would not notice the order.
  expect(JSON.stringify(request)).toContain('"args":{"发布":"公开","prompt":"1"}');
  expect(request).toMatchObject({ details: { 发布: "公开" } });
});

test("a stop during the first approval asks for no other and runs nothing", async () => {
  const make = vi.fn(done);
  const stop = new AbortController();
  const confirm = vi.fn(() => {
    stop.abort();
    // This promise never settles, so the batch must watch the signal while it waits, or the test
    // would hang.
    return new Promise<boolean>(() => undefined);
  });
  const run = testRun({
    tools: [paid(make, { needsConfirm: true })],
    input: { confirm, signal: stop.signal },
  });
  expect(await executeToolBatch(run, calls("1", "2"), { thought: "" })).toEqual([]);
  expect([confirm.mock.calls.length, make.mock.calls.length]).toEqual([1, 0]);
});

// The number is how often the user is asked over two equal calls. After a clear refusal nothing
// has been done, so the first approval covers the second try. After a time-out, a lost answer or
// an exception the work may have been done, and a second approval is needed just as after a
// success.
test.each<[string, () => Promise<any>, number]>([
  ["a clear refusal", async () => ({ ok: false, error: "节点没有提示词" }), 1],
  ["a time-out", async () => ({ ok: false, error: "画布响应超时（5000ms）" }), 2],
  ["a lost answer", async () => undefined, 2],
  [
    "an exception",
    async () => {
      throw new Error("坏了");
    },
    2,
  ],
  ["a success", done, 2],
])("after %s, repeating the call has taken %3$i approvals", async (_, outcome, asked) => {
  const confirm = vi.fn(async () => true);
  const run = testRun({ tools: [paid(outcome, { needsConfirm: true })], input: { confirm } });
  await executeToolBatch(run, calls("1"), { thought: "" });
  await executeToolBatch(run, calls("1"), { thought: "" });
  expect(confirm).toHaveBeenCalledTimes(asked);
});

test("who has walked away is not taken for somebody who said no", async () => {
  const make = vi.fn(done);
  // null means that no answer came, as distinct from false. The error still begins with
  // user_rejected, so nothing runs, but it goes on to say that nobody refused, and withoutYes
  // turns it into a request to come back.
  const run = testRun({ tools: [paid(make, { needsConfirm: true })], input: { confirm: async () => null } });
  const [error] = errorsOf(await executeToolBatch(run, calls("8"), { thought: "" }));
  expect(error).toMatch(/^user_rejected：.*没有拒绝/);
  expect(withoutYes(error)).toContain("回来说一声");
  expect(make).not.toHaveBeenCalled();
});

test("who has said no twice is not asked again, until they agree to something", async () => {
  // The yes to the second call clears the first no. The third and fourth are two in a row, so the
  // fifth and sixth are turned away without a question, which leaves four questions for six calls.
  const answers = [false, true, false, false];
  const confirm = vi.fn(async () => answers.shift()!);
  const run = testRun({ tools: [paid(done, { needsConfirm: true })], input: { confirm } });
  const errors: string[] = [];
  for (const prompt of ["1", "2", "3", "4", "5", "6"]) {
    errors.push(...errorsOf(await executeToolBatch(run, calls(prompt), { thought: "" })));
  }
  const over = expect.stringContaining("连续 2 次没有同意「生成」");
  expect(errors).toEqual(["user_rejected", "", "user_rejected", "user_rejected", over, over]);
  expect(confirm).toHaveBeenCalledTimes(4);
});

test("each call of a step is asked for, and the step counts as one refusal when none was approved", async () => {
  // The first step takes three answers of no and counts as one refusal. The second ends with the
  // yes and clears the count. From then on the queue is empty and each answer is no.
  const answers = [false, false, false, false, true];
  const confirm = vi.fn(async () => answers.shift() ?? false);
  const run = testRun({ tools: [paid(done, { needsConfirm: true })], input: { confirm } });
  const asked: number[] = [];
  for (const step of [["春", "夏", "秋"], ["冬", "晴"], ["雨", "雪"], ["风"], ["雾"]]) {
    await executeToolBatch(run, calls(...step), { thought: "" });
    asked.push(confirm.mock.calls.length);
  }
  // The questions so far, step by step. 雨 and 雪 make one refused step and 风 the second, so 雾 is no
  // longer asked for and the number stays at 8.
  expect(asked).toEqual([3, 5, 7, 8, 8]);
});

test("an approval does not hold for what has been changed on the canvas since", async () => {
  const confirm = vi.fn(async () => true);
  // The failure is a clear one, after which the approval would normally cover another try. It is
  // the edit in between that ends it.
  const film = paid(async () => ({ ok: false, error: "内容没有通过审核" }), { needsConfirm: true });
  const edit: TestTool = { name: "edit", sideEffect: "canvas", run: done };
  const run = testRun({ tools: [film, edit], input: { confirm } });
  for (const tool of ["make", "edit", "make"]) {
    await executeToolBatch(run, [{ tool, args: { prompt: "1" } }], { thought: "" });
  }
  expect(confirm).toHaveBeenCalledTimes(2);
});

test("a node that the same step changes is not paid for: the user would agree to what it was", async () => {
  const confirm = vi.fn(async () => true);
  const make = vi.fn(done);
  const film = paid(make, {
    args: { node_id: { type: "string" } },
    needsConfirm: true,
    // Needed because these calls have no prompt from which the usual estimate could take a number.
    estimateCredits: async () => 1,
  });
  const edit: TestTool = { name: "edit", args: { id: { type: "string" } }, sideEffect: "canvas", run: done };
  const run = testRun({ tools: [film, edit], input: { confirm } });
  const step = [
    { tool: "edit", args: { id: "n1" } },
    ...["n1", "n2"].map((node_id) => ({ tool: "make", args: { node_id } })),
  ];
  const entries = await executeToolBatch(run, step, { thought: "" });
  // The node is recognised although one tool calls it id and the other node_id. n2 is untouched by
  // the edit and goes through as usual.
  expect(errorsOf(entries)).toEqual(["", expect.stringContaining("正在修改节点 n1"), ""]);
  expect([confirm.mock.calls.length, make.mock.calls.length]).toEqual([1, 1]);
});

test("the fourth identical call is refused, and an unknown tool is named", async () => {
  const run = testRun({ tools: [{ name: "look", run: done }] });
  const look = { tool: "look", args: {} };
  const entries = await executeToolBatch(run, [look, look, look, look, { tool: "fly", args: {} }], {
    thought: "",
  });
  const errors = errorsOf(entries);
  // look costs and changes nothing, so equal calls within one step are allowed, up to three.
  expect(errors.slice(0, 3)).toEqual(["", "", ""]);
  expect(errors[3]).toMatch(/^同一工具同一参数已调用 3 次/);
  // The list of names holds others before look, so the run has tools besides the one given here.
  expect(errors[4]).toMatch(/^没有名为 fly 的工具。可用工具：.* \/ look$/);
});

test.each([
  ["runs once the last of its conditions is met", ["选题", "大纲", "时长"], ""],
  ["is not asked for again and again while one is not met", ["选题", "选题", "选题"], "已停止重复执行"],
])("a paper that was refused three times %s", async (_, missing, last) => {
  const run = testRun({ tools: [{ name: "read", run: done }] });
  // Each step takes one condition from the queue, and an empty queue means that nothing is missing
  // any more.
  run.flow = { leads: () => false, refuse: () => missing.shift() ?? "" } as unknown as Run["flow"];
  const errors: string[] = [];
  for (let step = 0; step < 4; step += 1)
    errors.push(...errorsOf(await executeToolBatch(run, [{ tool: "read", args: {} }], { thought: "" })));
  // Three refusals with different reasons are progress and do not use up the tries. With the same
  // reason three times the fourth call is stopped, although refuse would now have let it pass.
  expect(errors[3]).toEqual(last && expect.stringContaining(last));
});

test("what lies twelve steps back on the canvas comes back, no more is taken back, and all of it can be redone", async () => {
  const canvas = { call: async () => ({ ok: true, data: {} }) };
  const run = testRun({ services: { canvas } as object });
  const move = async (action: string, times: number) => {
    // Twelve equal calls in one batch go far beyond the three allowed elsewhere, so undo and redo
    // must be exempt from that limit.
    const steps = Array.from({ length: times }, () => ({ tool: "canvas_graph_op", args: { action } }));
    return errorsOf(await executeToolBatch(run, steps, { thought: "" })).filter(Boolean);
  };
  expect(await move("undo", 12)).toEqual([]);
  // The count runs across batches, and the thirteenth undo is refused with a pointer to redo.
  // Redoing all twelve must then work, or the user could not get back to where they were.
  expect(await move("undo", 1)).toEqual([expect.stringMatching(/撤销 12 步.*redo/)]);
  expect(await move("redo", 12)).toEqual([]);
});

test("however often somebody writes in between, what is then asked again can still be bought", async () => {
  const make = vi.fn(done);
  const news = ["在吗", "好了吗", "人呢"];
  const confirm = async () => {
    const reason = news.shift();
    // Three answers turn the call down because a new message has come in, and advise calling again
    // unchanged. They must count neither as the user's refusals nor as used-up repeats, or the
    // fourth call would never reach the yes.
    return !reason || { approve: false as const, reason, advice: "原样再调用一次" };
  };
  const run = testRun({ tools: [paid(make)], input: { confirm } });
  for (let step = 0; step < 4; step += 1) await executeToolBatch(run, calls("1"), { thought: "" });
  expect(make).toHaveBeenCalledTimes(1);
});

test.each([
  ["another one each time is bought in the end", ["第 1 段", "第 2 段", "第 3 段"], 1],
  ["the same one again and again is given up", ["第 1 段", "第 1 段", "第 1 段"], 0],
])("of clips that wait for an earlier clip, one that waits for %s", async (_, awaited, count) => {
  const make = vi.fn(done);
  // A new reason each time shows that the clips before it are getting on, so the fourth try is let
  // through. The same reason three times shows a standstill, and the fourth try is dropped even
  // though the queue would give no reason by then.
  const whyRefused = async () => awaited.shift();
  const run = testRun({ tools: [paid(make, { whyRefused })] });
  for (let step = 0; step < 4; step += 1) await executeToolBatch(run, calls("1"), { thought: "" });
  expect(make).toHaveBeenCalledTimes(count);
});

test("results come in the order of the calls, media with them", async () => {
  const draw = async ({ prompt }: any): Promise<ToolResult> => {
    // The first call finishes after the second, so results gathered as they arrive would come out
    // reversed.
    await new Promise((resolve) => setTimeout(resolve, prompt === "慢" ? 20 : 0));
    return { ok: true, node_id: prompt, data: { files: [{ path: `/${prompt}.png` }, { name: "无" }] } };
  };
  const run = testRun({ tools: [{ name: "generate_image", title: "生图", leaves: "medium", run: draw }] });
  const entries = await executeToolBatch(
    run,
    ["慢", "快"].map((prompt) => ({ tool: "generate_image", args: { prompt } })),
    { thought: "" },
  );
  expect(entries.map(({ result }) => result.node_id)).toEqual(["慢", "快"]);
  // The media follow the order of the calls too. The file without a path is left out, and a
  // missing url is stored as "".
  expect(run.state.generatedMedia).toEqual(
    ["慢", "快"].map((nodeId) => ({
      tool: "generate_image",
      nodeId,
      title: "生图",
      path: `/${nodeId}.png`,
      url: "",
    })),
  );
});

test("only what is or may be charged counts as spent, and only a sum does", async () => {
  // The estimates are 1, 3, 5 and 7. "50" is a string and no sum, so the estimate of 1 stands. The
  // plain failure costs 0. A charge of 2 replaces the estimate of 5. The last may have been
  // charged despite its failure, so its 7 count in full, which makes 10.
  const results: any[] = [
    { ok: true, credits: "50" },
    { ok: false, error: "没有库存" },
    { ok: true, credits: 2 },
    { ok: false, error: "已生成，画布没有响应", noRetrySameRequest: true },
  ];
  const run = testRun({ tools: [paid(async () => results.shift())] });
  for (const prompt of ["1", "3", "5", "7"]) await executeToolBatch(run, calls(prompt), { thought: "" });
  expect(run.state.toolCredits).toBe(10);
  expect(run.state.toolCalls.map(({ credits }) => credits)).toEqual([1, 0, 2, 7]);
});
