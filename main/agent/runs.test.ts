/*
 * Drives the door for agent runs with scripted model answers and checks which runs may go side by
 * side, how one stops and resumes, and what stays behind when it breaks, its page goes away or its
 * project is renamed or removed. Each test builds its own desk and queues answers with say before
 * the runs that use them. It then looks at the returned summaries, the events, the recorded inputs
 * and the run store, which the agent, the runs and the record of missed runs share.
 */
import { expect, test } from "vitest";
import type { AgentEvent } from "../../common/records/agent";
import { createProjectMoves } from "../stores/project-moves";
import { createMissedRuns } from "./missed-runs";
import { done, paidTool, startAgent } from "./run/run.fixture";
import type { AgentRunInput } from "./run/state";
import { createWaits } from "./run/waits";
import { createAgentRuns } from "./runs";

const refused = (stopReason: string) => ({ ok: false, stopReason });

/**
 * To follow a rename, the rig's services need the same projectMoves as the runs; tests that move a
 * project therefore pass one object to both.
 */
function desk(rig = startAgent(), projectMoves = createProjectMoves()) {
  const events: AgentEvent[] = [];
  const emit = (event: AgentEvent) => void events.push(event);
  const log = () => undefined;
  const quiet = { watched: () => true, flash: () => undefined, notify: () => null };
  const inputs: AgentRunInput[] = [];
  const runs = createAgentRuns({
    agent: {
      ...rig.agent,
      // Records what runTask hands over, so a test can see which values were filled in from a
      // checkpoint, then lets the rig's agent do the work.
      run(input) {
        inputs.push(input);
        return rig.agent.run(input);
      },
    },
    runStore: rig.runStore,
    workspace: {
      // Any root but "/ours" is refused, and runTask passes this error on as workspace_denied.
      resolve: (root) =>
        root === "/ours" ? { ok: true, root } : { ok: false, error: `工作区未授权：${root}` },
    },
    projectMoves,
    waits: createWaits({ emit, desk: quiet, log }),
    skillPrompt: (skillId) => skillId && `技能 ${skillId}`,
    emit,
    log,
  });
  return { ...rig, runs, events, inputs };
}

test("a project has one run at a time; runs of other projects go beside it", async () => {
  const { runs, say } = desk();
  const open = { kind: "question", question: "哪种？", options: [{ label: "甲" }] };
  // One open question for each run keeps all four live. No pause is needed before the refusals
  // below, since runTask registers a run before its first await.
  say([open, open, open, open]);
  const waiting = [
    runs.runTask({ runId: "a", workspace: "一号" }),
    runs.runTask({ runId: "b", workspace: "二号" }, { unattended: true }),
    runs.runTask({ runId: "c" }),
    runs.runTask({ runId: "d" }, { unattended: true }),
  ];
  expect(await runs.runTask({ workspace: "一号" })).toMatchObject({
    ...refused("busy"),
    error: "「一号」上一条指令还在执行，请稍候",
  });
  expect(await runs.runTask({ workspace: "二号" })).toMatchObject(refused("busy"));
  // Without a project, only attended runs block each other: this one meets "c", while "d" could
  // start beside "c" because it is unattended.
  expect(await runs.runTask({})).toMatchObject({ error: "上一条指令还在执行，请稍候" });
  // The project is free, but the id is still live, and live runs are keyed by id.
  expect(await runs.runTask({ runId: "a", workspace: "三号" })).toMatchObject(refused("busy"));

  // Counts "a" and "c"; "b" and "d" are unattended. Without an id, cancelRun then takes the oldest
  // live run, "a".
  expect(runs.count()).toBe(2);
  expect(runs.cancelRun()).toEqual({ ok: true, runId: "a" });
  expect(await waiting[0]).toMatchObject({ stopReason: "cancelled" });
  runs.rejectAll();
  // Stopped runs leave the count at once, though they stay live until they have ended, which
  // settled waits for.
  expect(runs.count()).toBe(0);
  await runs.settled();
  expect((await Promise.all(waiting)).map(({ stopReason }) => stopReason)).toEqual(
    Array(4).fill("cancelled"),
  );
  expect(runs.cancelRun("a")).toEqual({ ok: false, error: "没有正在执行的 Agent 任务" });
});

test("a stopped run approves nothing, and goes on under its own id with what it was told", async () => {
  let paid = 0;
  const paint = { tool: "paint", args: { prompt: "猫" } };
  const rig = startAgent({
    tools: [paidTool(async () => done({ credits: ++paid }), { needsConfirm: true })],
  });
  const { runs, say, inputs } = desk(rig);
  say([paint]);
  const first = {
    runId: "a",
    workspace: "一号",
    message: "画一只猫",
    model: "m1",
    skillId: "s1",
    stepByStep: true,
  };
  const running = runs.runTask({ ...first, workspaceRoot: "/ours" });
  // Gives the run time to reach the confirmation; stopped earlier, it would prove nothing about
  // the payment.
  await new Promise((resolve) => setTimeout(resolve, 20));
  runs.cancelRun("a");
  expect(await running).toMatchObject({ stopReason: "cancelled", resumable: true });
  expect(paid).toBe(0);

  say([{ reply: "好了" }, { reply: "好了" }]);
  expect(await runs.runTask({ resumeRunId: "a", stepByStep: false })).toMatchObject({
    runId: "a",
    resumed: true,
  });
  // The false in the request wins over the stored true because only a missing stepByStep falls
  // back to the checkpoint. The skill prompt is built again from the stored skill id.
  expect(inputs[1]).toMatchObject({
    ...first,
    workspaceRoot: "/ours",
    skillPrompt: "技能 s1",
    stepByStep: false,
  });
  expect(await runs.runTask({ resumeRunId: "a" })).toMatchObject(refused("no_checkpoint"));
  expect(await runs.runTask({ workspaceRoot: "/theirs" })).toMatchObject({
    ...refused("workspace_denied"),
    error: "工作区未授权：/theirs",
  });
});

test("a run that breaks says so, and leaves its project free", async () => {
  const flowFor = () => {
    throw new Error("no production");
  };
  const { runs, events } = desk(startAgent({ services: { flowFor } }));
  const heard: string[] = [];
  const onEvent = ({ type }: AgentEvent) => void heard.push(type);
  const broken = { ok: false, error: "no production", stopReason: "error" };
  expect(await runs.runTask({ runId: "a", workspace: "一号" }, { onEvent })).toMatchObject(broken);
  expect(events).toEqual([{ type: "agent:error", runId: "a", message: "no production" }]);
  expect(heard).toEqual(["agent:error"]);
  // The id is released in the finally block, so a failure frees the project just as a normal end
  // does.
  expect(runs.isLive("a")).toBe(false);
});

test("what a run said while its page was gone is told once when the project is back", async () => {
  const { runs, say, runStore } = desk();
  const missed = createMissedRuns({ runStore, isLive: runs.isLive });
  const looks = { tool: "canvas_list_nodes", args: {} };
  say([looks, { reply: "看过了" }]);
  const isGone = () => true;
  await missed.follow(runs.runTask({ runId: "a", workspace: "旧名" }), { isGone });

  const gone = new AbortController();
  say([
    looks,
    () => {
      // Aborting the caller's signal in the middle of a step cancels "b", which keeps its
      // checkpoint.
      gone.abort();
      return looks;
    },
  ]);
  await missed.follow(runs.runTask({ runId: "b", workspace: "旧名" }, { signal: gone.signal }), { isGone });
  // As a program that ended at once leaves it.
  runStore.save("c", {
    ...runStore.load("b")!,
    ending: undefined,
    stopReason: "interrupted",
    steps: 3,
    unclear: { paint: "画一张" },
  });
  // Differs from "c" only in being unattended, and is missing from the three that are told below.
  runStore.save("d", { ...runStore.load("c")!, unattended: true });

  missed.projectMoved("旧名", "一号");
  expect(await missed.take("旧名")).toEqual([]);
  expect(await missed.take("一号")).toMatchObject([
    { runId: "a", reply: "看过了", resumable: false },
    { runId: "b", stopReason: "cancelled", resumable: true },
    { runId: "c", checkpointId: "c", reply: expect.stringMatching(/第 3 步.*「画一张」的结果未知/) },
  ]);
  expect(await missed.take("一号")).toEqual([]);
  say([{ reply: "接着做完了" }]);
  // Being told does not use up the checkpoint of "b".
  expect(await runs.runTask({ resumeRunId: "b" })).toMatchObject({ reply: "接着做完了" });
  expect(runStore.load("a")).toBeNull();
});

test("a run goes with its project to the new name, and the old name is free", async () => {
  const projectMoves = createProjectMoves();
  const { runs, say, runStore } = desk(startAgent({ services: { projectMoves } }), projectMoves);
  const missed = createMissedRuns({ runStore, isLive: runs.isLive, projectMoves });
  const looks = { tool: "canvas_list_nodes", args: {} };
  const rename = () => {
    projectMoves.moved("一号", "二号");
    missed.projectMoved("一号", "二号");
    return looks;
  };
  // Both runs draw on this one queue: "a" takes the first three answers and stays at the question,
  // which leaves the last reply for "c".
  say([
    looks,
    rename,
    { kind: "question", question: "哪种？", options: [{ label: "甲" }] },
    { reply: "新的" },
  ]);
  const isGone = () => true;
  const running = missed.follow(runs.runTask({ runId: "a", workspace: "一号" }), {
    workspace: "一号",
    isGone,
  });
  // The new name in the checkpoint shows that the rename has reached the running "a".
  while (runStore.load("a")?.workspace !== "二号") await new Promise((resolve) => setTimeout(resolve, 5));
  expect(await runs.runTask({ runId: "b", workspace: "二号" })).toMatchObject(refused("busy"));
  expect(await runs.runTask({ runId: "c", workspace: "一号" })).toMatchObject({ reply: "新的" });
  runs.cancelRun("a");
  await running;
  // The outcome is filed under the name the project has when the run ends, not the one given to
  // follow, and moves along with a later rename.
  expect(await missed.take("一号")).toEqual([]);
  missed.projectMoved("二号", "三号");
  expect(await missed.take("三号")).toMatchObject([{ runId: "a", resumable: true }]);
});

test.each(["cleared", "deleted"])("a run whose conversation was %s leaves nothing behind", async (what) => {
  const projectMoves = createProjectMoves();
  const { runs, say, runStore } = desk(startAgent({ services: { projectMoves } }), projectMoves);
  say([
    { tool: "canvas_list_nodes", args: {} },
    { kind: "question", question: "哪种？", options: [{ label: "甲" }] },
  ]);
  const running = runs.runTask({ runId: "a", workspace: "一号" });
  // A checkpoint must exist first, or finding none at the end would prove nothing.
  await expect.poll(() => runStore.load("a")).not.toBeNull();
  // A move to an empty name marks the project as deleted; a cleared conversation is marked by the
  // second argument of cancelRun. Either way the checkpoint is dropped only as the run ends, so
  // the run is awaited before the store is checked.
  if (what === "deleted") projectMoves.moved("一号", "");
  runs.cancelRun("a", what === "cleared");
  await running;
  expect(runStore.load("a")).toBeNull();
});
