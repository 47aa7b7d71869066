import { expect, it, vi } from "vitest";
import type { AgentRefusal, AgentRunSummary } from "../../common/records/agent";
import type { TaskInput } from "../../common/records/schedules";
import { createTaskRunner, type TaskRunnerOptions } from "./run";
import { buildTask } from "./tasks";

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
  workspace: "早报",
  stopReason: "reply",
  checkpointId: "",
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

function rig(given: Partial<TaskRunnerOptions> = {}, input: TaskInput = {}) {
  const runTask = vi.fn<TaskRunnerOptions["agent"]["runTask"]>(async () => summary);
  const prepareProject = vi.fn(async (_: string, __: boolean) => true);
  const run = createTaskRunner({
    agent: { runTask },
    canvas: { call: async () => ({ ok: true, error: "" }) },
    prepareProject,
    askUser: async () => true,
    onlyCosts: () => true,
    payer: () => "甲",
    makeFilms: async () => ({ credits: 0, report: "", error: "" }),
    publish: async () => ({ report: "", error: "" }),
    wait: async () => {},
    ...given,
  });
  const built = buildTask(
    { name: "早报", prompt: "画早报", projectNameTemplate: "早报", ...input },
    { now: Date.now(), defaultMaxCredits: 10 },
  );
  if ("error" in built) throw new Error(built.error);
  const stop = new AbortController();
  const order = { runId: "run", resumeRunId: "", workspace: "", signal: stop.signal, onWorkspace: vi.fn() };
  return { start: () => run(built.task, order), runTask, prepareProject, order, stop };
}

it("takes a name of its own when another task was faster", async () => {
  const { start, prepareProject, runTask } = rig();
  prepareProject.mockResolvedValueOnce(false).mockResolvedValueOnce(false);
  await start();
  expect(runTask.mock.calls[0]![0].workspace).toBe("早报 3");
});

it("waits while somebody else works on the project", async () => {
  const { start, runTask } = rig();
  runTask.mockResolvedValueOnce(busy).mockResolvedValueOnce(busy);
  expect(await start()).toMatchObject({ status: "succeeded", credits: 3 });
  expect(runTask).toHaveBeenCalledTimes(3);
});

it.each([
  ["the canvas does not answer", { canvas: { call: async () => ({ ok: false, error: "画布窗口不可用" }) } }],
  ["the project cannot be written", { prepareProject: () => Promise.reject(new Error("磁盘已满")) }],
])("asks no model when %s", async (_, given) => {
  const { start, runTask } = rig(given);
  await expect(start()).rejects.toThrow();
  expect(runTask).not.toHaveBeenCalled();
});

it("nobody who signs in during a run pays for it", async () => {
  let payer: string | null = null;
  const { start, runTask } = rig({ payer: () => payer });
  let approved: unknown[] = [];
  runTask.mockImplementation(async (_, { confirm, signal }) => {
    payer = "甲";
    approved = [await confirm(price as any)];
    payer = "乙";
    approved.push(await confirm(price as any));
    return { ...summary, stopReason: signal.aborted ? "cancelled" : "reply" };
  });
  expect(await start()).toMatchObject({ status: "failed", error: "执行期间换了账号，任务已停止" });
  expect(approved).toEqual([true, false]);
});

it.each([
  ["a checkpoint knows what was bought", { stopReason: "error", checkpointId: "run" }, ["run", false]],
  ["nobody answered, and a picture was bought", { stopReason: "question_timeout" }, ["", false]],
  ["nobody answered, and nothing was bought", { stopReason: "question_timeout", toolCalls: [] }, ["", true]],
])("tells whether a failed run may be repeated: %s", async (_, end, [checkpointId, isFree]) => {
  const { start, runTask } = rig();
  runTask.mockResolvedValue({ ...summary, ...end } as AgentRunSummary);
  expect(await start()).toMatchObject({ status: "failed", checkpointId, isFree });
});

it("a film that was left half done is no success, and none of its pictures are posted", async () => {
  const publish = vi.fn(async () => ({ report: "", error: "" }));
  const { start, runTask } = rig({ publish }, { autoPublish: { enabled: true, platforms: ["douyin"] } });
  const reply = "第三张图没有通过审核";
  runTask.mockResolvedValueOnce({ ...summary, reply, resumable: true, checkpointId: "run" });
  expect(await start()).toMatchObject({ status: "failed", error: reply, checkpointId: "run" });
  expect(publish).not.toHaveBeenCalled();
});

it("a run whose only picture failed has failed, and does not buy it again", async () => {
  const { start, runTask } = rig();
  const reply = "图片没有生成：网关没有说明是否扣费";
  const toolCalls = summary.toolCalls.map((call) => ({ ...call, ok: false }));
  runTask.mockResolvedValueOnce({ ...summary, reply, toolCalls });
  expect(await start()).toMatchObject({ status: "failed", error: reply, checkpointId: "", isFree: false });
});

it("once publishing has begun, a failed run is never tried again", async () => {
  const publish = async () => ({ report: "抖音：没有确认", error: "抖音：没有确认" });
  const { start, runTask } = rig({ publish }, { autoPublish: { enabled: true, platforms: ["douyin"] } });
  runTask.mockResolvedValueOnce({ ...summary, toolCalls: [], checkpointId: "run" });
  expect(await start()).toMatchObject({
    status: "failed",
    error: "抖音：没有确认",
    isFree: false,
    checkpointId: "",
  });
});
