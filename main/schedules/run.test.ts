/*
 * Drives the task runner from start to outcome with stubs in place of the agent, canvas, projects,
 * payer, film maker and publisher. A test calls rig with the collaborators and task input it cares
 * about, then start, and compares the outcome with the calls the stubs recorded. The task itself
 * comes from the real buildTask. Much of what is pinned down concerns money: whether a failed run
 * may be repeated is read from isFree and checkpointId in the outcome.
 */
import { expect, it, vi } from "vitest";
import type { AgentRefusal, AgentRunSummary } from "../../common/records/agent";
import type { TaskInput } from "../../common/records/schedules";
import { lacksSome } from "./films";
import { createTaskRunner, type TaskRunnerOptions } from "./run";
import { buildTask } from "./tasks";

/**
 * The run that tests start from: it succeeded and spent 3 credits on one picture, so isFree is
 * false. Tests spread it into a new object to change fields; changing it in place would leak into
 * later tests. The cast lets it leave out fields of the real type.
 */
const summary = {
  ok: true,
  runId: "run",
  reply: "画好了",
  steps: 2,
  credits: 3,
  modelCredits: 1,
  toolCalls: [
    { id: "1", tool: "generate_image", title: "", ok: true, node_id: "n", credits: 3, sideEffect: "cost" },
  ],
  refusedCalls: [],
  workspace: "早报",
  stopReason: "reply",
  checkpointId: "",
  inVain: false,
  isFree: false,
} as unknown as AgentRunSummary;
const busy: AgentRefusal = { ok: false, error: "上一条指令还在执行", stopReason: "busy" };
const price = {
  id: "1",
  runId: "run",
  tool: "generate_image",
  title: "生成图片",
  args: {},
  editableFields: [],
  credits: 3,
};

/**
 * The stubs in given are spread last and win over the defaults. The mocks that rig returns are the
 * default ones, so a test that passes its own prepareProject can't read calls from the returned
 * one.
 */
function rig(given: Partial<TaskRunnerOptions> = {}, input: TaskInput = {}) {
  const runTask = vi.fn<TaskRunnerOptions["agent"]["runTask"]>(async () => summary);
  // True means the project name could be had. False sends the runner on to another name.
  const prepareProject = vi.fn(async (_: string, __: boolean) => true);
  const dropProject = vi.fn();
  const run = createTaskRunner({
    agent: { runTask },
    canvas: { call: async () => ({ ok: true, error: "" }) },
    prepareProject,
    dropProject,
    resolveFolder: (root) => ({ ok: true, root }),
    mediaDir: () => "/nowhere",
    askUser: async () => true,
    onlyCosts: () => true,
    payer: () => "甲",
    makeFilms: async () => ({ credits: 0, report: "", error: "" }),
    publish: async () => ({ report: "", error: "" }),
    // Resolves at once, so tests in which the runner has to wait take no real time.
    wait: async () => {},
    ...given,
  });
  const built = buildTask(
    { name: "早报", prompt: "画早报", projectNameTemplate: "早报", ...input },
    { now: Date.now(), defaultMaxCredits: 10 },
  );
  // Input that buildTask refuses ends the test with its reason here, and the check narrows the
  // type so that built.task can be used below.
  if ("error" in built) throw new Error(built.error);
  const stop = new AbortController();
  const order = {
    runId: "run",
    owner: "甲",
    resumeRunId: "",
    isReworded: false,
    workspace: "",
    hasRetries: true,
    signal: stop.signal,
    // Asked anew at each call, as the runner expects a function and not a fixed value.
    publishing: () => built.task.autoPublish,
    postSignal: () => new AbortController().signal,
    onWorkspace: vi.fn(),
    onStep: vi.fn(),
  };
  // Each start gets the same order object, so a test can change its fields between two starts.
  return { start: () => run(built.task, order), runTask, prepareProject, dropProject, order, stop };
}

it("goes on with its pictures, and with the task's new words when it was edited meanwhile", async () => {
  const { start, runTask, order } = rig(
    {},
    { attachments: [{ id: "n7", title: "杯子", src: "https://a/b.png" }] },
  );
  // The first round resumes with the words unchanged and sends no message, since the run has them
  // already; the second sends the task's prompt. The attachments must go along in both.
  for (const isReworded of [false, true]) {
    Object.assign(order, { resumeRunId: "run", isReworded });
    await start();
  }
  expect(runTask.mock.calls.map(([{ message }]) => message)).toEqual([undefined, "画早报"]);
  for (const [{ attachments }] of runTask.mock.calls) expect(attachments).toMatchObject([{ title: "杯子" }]);
});

it("takes a name of its own when another task was faster", async () => {
  const { start, prepareProject, runTask } = rig();
  // Two names are refused and the third attempt falls back to the default true, which is why the
  // project ends up with the number 3.
  prepareProject.mockResolvedValueOnce(false).mockResolvedValueOnce(false);
  await start();
  expect(runTask.mock.calls[0]![0].workspace).toBe("早报 3");
});

it("waits while somebody else works on the project", async () => {
  const { start, runTask } = rig();
  // After two busy answers the third call gets the default summary. The 3 credits are counted
  // once, although runTask was called three times.
  runTask.mockResolvedValueOnce(busy).mockResolvedValueOnce(busy);
  expect(await start()).toMatchObject({ status: "succeeded", credits: 3 });
  expect(runTask).toHaveBeenCalledTimes(3);
});

// One case fails by an answer with ok false, the other by a rejected promise. Both must make start
// reject before runTask is reached, so nothing can have been spent.
it.each([
  ["the canvas does not answer", { canvas: { call: async () => ({ ok: false, error: "画布窗口不可用" }) } }],
  ["the project cannot be written", { prepareProject: () => Promise.reject(new Error("磁盘已满")) }],
])("asks no model when %s", async (_, given) => {
  const { start, runTask } = rig(given);
  await expect(start()).rejects.toThrow();
  expect(runTask).not.toHaveBeenCalled();
});

it("a task without a canvas needs no window", async () => {
  const canvas = { call: async () => ({ ok: false, error: "画布窗口不可用" }) };
  const { start, runTask, prepareProject } = rig({ canvas }, { canvasMode: "none" });
  expect(await start()).toMatchObject({ status: "succeeded" });
  expect([runTask.mock.calls[0]![0].workspace, prepareProject.mock.calls]).toEqual(["", []]);
});

// In the second case the folder resolves, but to an empty root. The message must then name the
// path from the task, as the empty one would tell the user nothing.
it.each([
  ["is gone from the disk", { ok: true, root: "/nowhere/pictures" }, "目录不存在：/nowhere/pictures"],
  ["is bound and away", { ok: true, root: "" }, "目录不存在：/nowhere/pictures"],
  ["may not be used", { ok: false, error: "工作区未授权" }, "工作区未授权"],
] as const)("a task does not begin when its folder %s", async (_, folder, error) => {
  const task = { kind: "code", workspaceRoot: "/nowhere/pictures" } as const;
  const { start, runTask, prepareProject } = rig({ resolveFolder: () => folder }, task);
  await expect(start()).rejects.toThrow(error);
  expect([runTask, prepareProject].map(({ mock }) => mock.calls)).toEqual([[], []]);
});

it("a task does not begin when its picture is gone", async () => {
  // The rig's mediaDir is /nowhere, so there is no file behind this address. The error has to name
  // the picture by its title, which is what the user knows it by.
  const attachments = [{ title: "杯子", src: "kelvo-media://media/cup.png" }];
  const { start, runTask } = rig({}, { attachments });
  await expect(start()).rejects.toThrow("「杯子」");
  expect(runTask).not.toHaveBeenCalled();
});

it("nobody who signs in during a run pays for it", async () => {
  // Nobody is signed in at the beginning, and the run still starts. Then 甲, the order's owner,
  // signs in and the first price is approved; once 乙 has taken over, the second is refused.
  let payer: string | null = null;
  const { start, runTask } = rig({ payer: () => payer });
  let approved: unknown[] = [];
  runTask.mockImplementation(async (_, { confirm, signal }) => {
    payer = "甲";
    approved = [await confirm(price as any)];
    payer = "乙";
    approved.push(await confirm(price as any));
    // Stands in for an agent that heeds its signal: it reports cancelled only if the runner has
    // aborted it. The outcome must still give the change of account as the error.
    return { ...summary, stopReason: signal.aborted ? "cancelled" : "reply" };
  });
  expect(await start()).toMatchObject({ status: "failed", error: "执行期间换了账号，任务已停止" });
  expect(approved).toEqual([true, false]);
});

it("a task of another account begins nothing, and is not tried again", async () => {
  const { start, runTask, prepareProject } = rig({ payer: () => "乙" });
  // Unlike a missing folder or picture, this resolves with a failed outcome and does not reject;
  // isForbidden is what marks it.
  const end = {
    status: "failed",
    isForbidden: true,
    credits: 0,
    error: expect.stringContaining("不是设置这个任务的账号"),
  };
  expect(await start()).toMatchObject(end);
  expect([runTask, prepareProject].map(({ mock }) => mock.calls)).toEqual([[], []]);
});

// The last column holds the expected checkpointId and isFree. A checkpoint allows going on from
// where the run stopped, isFree allows starting over, and with neither the purchase must not be
// repeated.
it.each([
  ["a checkpoint knows what was bought", { stopReason: "error", checkpointId: "run" }, ["run", false]],
  ["nobody answered, and a picture was bought", { stopReason: "question_timeout" }, ["", false]],
  ["nobody answered, and nothing was bought", { stopReason: "question_timeout", isFree: true }, ["", true]],
])("tells whether a failed run may be repeated: %s", async (_, end, [checkpointId, isFree]) => {
  const { start, runTask } = rig();
  runTask.mockResolvedValue({ ...summary, ...end } as AgentRunSummary);
  expect(await start()).toMatchObject({ status: "failed", checkpointId, isFree });
});

it("films that break off keep what was bought, and nothing is bought again", async () => {
  const makeFilms: TaskRunnerOptions["makeFilms"] = async (_, __, { onStep }) => {
    // The 4 credits are reported before the error is thrown, and that is how they survive it: 3
    // from the agent's run and 4 from here make the expected 7.
    onStep(4, "已生成 1 段");
    throw new Error("画布没有打开");
  };
  const { start } = rig({ makeFilms }, { pipeline: { autoRenderVideo: true } });
  const end = { status: "failed", error: "画布没有打开", credits: 7, isFree: false, checkpointId: "" };
  expect(await start()).toMatchObject(end);
});

it.each([
  ["may be made again when nothing was bought for it", true, true],
  ["is not made again when its pictures were bought", false, false],
])("a film that was refused %s", async (_, isFree, again) => {
  // The film part is free in both cases, so the run's own isFree decides: the whole may be
  // repeated only if both parts cost nothing.
  const makeFilms = async () => ({ credits: 0, report: "", error: "没有通过审核", isFree: true });
  const { start, runTask } = rig({ makeFilms }, { pipeline: { autoRenderVideo: true } });
  runTask.mockResolvedValueOnce({ ...summary, isFree });
  expect(await start()).toMatchObject({ status: "failed", isFree: again });
});

it("a film lacks the shot whose call was refused, too", async () => {
  const makeFilms: TaskRunnerOptions["makeFilms"] = async (_, calls) => ({
    credits: 0,
    report: "",
    error: lacksSome(calls, "generate_video") ? "少一个镜头" : "",
  });
  const { start, runTask } = rig({ makeFilms }, { pipeline: { autoRenderVideo: true } });
  // Both calls carry the same id, and the refused one stands in refusedCalls only. The runner must
  // hand both to makeFilms, or the missing shot would go unnoticed.
  const [placed, refused] = [true, false].map((ok) => ({ id: "call-2-1", tool: "generate_video", ok }));
  runTask.mockResolvedValueOnce({
    ...summary,
    toolCalls: [placed],
    refusedCalls: [refused],
  } as AgentRunSummary);
  expect(await start()).toMatchObject({ status: "failed", error: "少一个镜头" });
});

it("a film that was left half done is no success, and none of its pictures are posted", async () => {
  const publish = vi.fn(async () => ({ report: "", error: "" }));
  const { start, runTask } = rig({ publish }, { autoPublish: { enabled: true, platforms: ["douyin"] } });
  const reply = "第三张图没有通过审核";
  // The summary still says ok; resumable is what makes this a failure. The agent's reply becomes
  // the error, and the checkpoint is kept for going on.
  runTask.mockResolvedValueOnce({ ...summary, reply, resumable: true, checkpointId: "run" });
  expect(await start()).toMatchObject({ status: "failed", error: reply, checkpointId: "run" });
  expect(publish).not.toHaveBeenCalled();
});

it("a run whose only picture failed has failed, and does not buy it again", async () => {
  const { start, runTask } = rig();
  const record = "「生成图片」没有成功";
  const toolCalls = summary.toolCalls.map((call) => ({ ...call, ok: false }));
  runTask.mockResolvedValueOnce({ ...summary, reply: "猫画好了。", record, inVain: true, toolCalls });
  const error = `猫画好了。\n（${record}）`;
  expect(await start()).toMatchObject({ status: "failed", error, checkpointId: "", isFree: false });
});

/**
 * The columns are the case, the reply, the record, inVain and the text expected in brackets after
 * the reply. An empty record adds nothing, so 早安。 stays as it is.
 */
const nothing = "没有新增或修改内容";
it.each([
  ["a claim in any words", "旁白配好了。", nothing, false, nothing],
  ["a reply without a record", "早安。", "", false, ""],
  ["a failure", "海报马上就好。", nothing, true, nothing],
  ["what did not succeed", "画好了。", "「生成图片」没有成功", false, "「生成图片」没有成功"],
])("%s is told with what its run has really done, where that says something", async (...given) => {
  const [, reply, record, inVain, told] = given;
  const { start, runTask } = rig();
  runTask.mockResolvedValueOnce({ ...summary, reply, record, inVain });
  const outcome = await start();
  // A success carries the text in reply and a failure in error, so whichever is filled gets
  // compared.
  expect(outcome.reply || outcome.error).toBe(told ? `${reply}\n（${told}）` : reply);
});

/**
 * It has a checkpoint, but isForbidden outweighs it: an empty new project isn't kept for a run
 * that can't go on by itself.
 */
const unpaid = { resumable: true, checkpointId: "run", isForbidden: true };
// The number is the count the canvas reports, and the last column is the workspace in the outcome.
// With count 0 and inVain the project is dropped and the workspace is empty; with count 1 the same
// run keeps 早报.
it.each<[string, number, Partial<AgentRunSummary>, TaskInput, string]>([
  ["goes when nothing came of the run", 0, { inVain: true }, {}, ""],
  ["stays when there is something on its canvas", 1, { inVain: true }, {}, "早报"],
  ["stays after an answer", 0, {}, {}, "早报"],
  ["goes after an answer when none was wanted", 0, {}, { canvasMode: "none" }, ""],
  ["holds what was made also when none was wanted", 1, {}, { canvasMode: "none" }, "早报"],
  ["stays when the agent has gone over to the user's", 0, { inVain: true, workspace: "客户" }, {}, "客户"],
  ["stays when the run can go on there", 0, { resumable: true, checkpointId: "run" }, {}, "早报"],
  ["goes when it could only go on there once somebody pays", 0, unpaid, {}, ""],
  [
    "stays when it is the user's own",
    0,
    { inVain: true },
    { canvasMode: "existing-project", targetProject: "早报" },
    "早报",
  ],
])("its new project %s", async (_, count, end, input, workspace) => {
  const canvas = { call: async () => ({ ok: true, error: "", data: { count } }) };
  const { start, runTask, dropProject } = rig({ canvas }, input);
  runTask.mockResolvedValueOnce({ ...summary, ...end });
  expect((await start()).workspace).toBe(workspace);
  // The outcome and the drop must agree: a workspace that is still named was not dropped, and an
  // empty one means 早报 was dropped exactly once.
  expect(dropProject.mock.calls).toEqual(workspace ? [] : [["早报"]]);
});

it("once publishing has begun, a failed run is never tried again", async () => {
  const publish = async () => ({ report: "抖音：没有确认", error: "抖音：没有确认" });
  const { start, runTask } = rig({ publish }, { autoPublish: { enabled: true, platforms: ["douyin"] } });
  // No tool calls, and a checkpoint to go on from: the run alone could be resumed. The outcome
  // must clear the checkpoint all the same, because a second run might post again what is already
  // out.
  runTask.mockResolvedValueOnce({ ...summary, toolCalls: [], checkpointId: "run" });
  expect(await start()).toMatchObject({
    status: "failed",
    error: "抖音：没有确认",
    isFree: false,
    checkpointId: "",
  });
});
