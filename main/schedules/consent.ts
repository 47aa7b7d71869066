import { join } from "node:path";
import { normalizePlatform, PLATFORM_CONFIG } from "../../common/platforms";
import { type ScheduledTask, scheduleLabel } from "../../common/records/schedules";
import { recordsOf } from "../../common/values";
import type { ToolContext, ToolResult } from "../base/tools/record";
import { createMirrorFile } from "../stores/mirror-file";
import type { Scheduler } from "./scheduler";
import { doesNoMore, runsADay, spends } from "./spending";

export const USUAL_BUDGET = 10;

const price = (task: ScheduledTask) => `每次执行最多花费 ${spends(task)} 积分`;

export function posting({ autoPublish }: ScheduledTask): Record<string, string> {
  const { enabled, submitMode, platforms } = autoPublish;
  if (!enabled || submitMode !== "direct") return {};
  const names = platforms.map((id) => PLATFORM_CONFIG[normalizePlatform(id)].name).join("、");
  return { 发布: `每次执行后直接公开发布到${names}，不再询问` };
}

/** Nobody sees what a run does there, perhaps with a script. */
const working = ({ workspaceRoot }: ScheduledTask): Record<string, string> =>
  workspaceRoot ? { 文件夹: `每次执行都可以读写 ${workspaceRoot} 里的文件` } : {};

/** What the user must know before a task is run at once; nothing when it needs no yes. */
export function risksOfRun(task: ScheduledTask): Record<string, string> {
  const risks = { ...(spends(task) > 0 && { 预算: price(task) }), ...posting(task) };
  return Object.keys(risks).length > 0 ? { 任务: task.name, ...risks } : risks;
}

/** The same of a task that works from now on, with what else the run's tasks have spent or may spend in a day. */
function risksOf(task: ScheduledTask, rest: number, free: number): Record<string, string> {
  const times = runsADay(task);
  const own = spends(task) * times;
  const all = own + rest;
  const acts = { ...posting(task), ...working(task) };
  // Whoever is asked for another reason still says yes to the price.
  const isAsked = all > free || Object.keys(acts).length > 0;
  if (own === 0 || !isAsked) return acts;
  return {
    预算: times > 1 ? `${price(task)}，每天最多 ${times} 次，共 ${own} 积分` : price(task),
    ...(all > own && { 合计: `连同这次对话里执行过的和其他的任务，每天最多花费 ${all} 积分` }),
    ...acts,
  };
}

/** A task that an agent's run has made or changed. */
interface Left {
  /** What it may have spent each time. */
  budget: number;
  /** When it was run before that. */
  earlier: string[];
}

/** Those that have left tasks behind most recently; one that stopped may go on for days. */
const MAX_RUNS = 200;

/** What each run has left, by its id and the task's; a run goes on after the program's end, and its sum with it. */
function createLeftovers(userData: string) {
  const file = createMirrorFile(join(userData, "schedule-consents.json"), (message) =>
    console.warn(`[schedule] schedule-consents.json 写入失败：${message}`),
  );
  const runs = new Map(
    recordsOf(file.read()?.runs).map((run) => [
      String(run.runId),
      new Map(
        recordsOf(run.tasks).map(({ id, budget, earlier }) => [
          String(id),
          { budget: Number(budget) || 0, earlier: Array.isArray(earlier) ? earlier.map(String) : [] } as Left,
        ]),
      ),
    ]),
  );
  return {
    of: (runId: string) => runs.get(runId) ?? new Map<string, Left>(),
    keep(runId: string, taskId: string, task: Left) {
      const left = runs.get(runId) ?? new Map<string, Left>();
      left.set(taskId, task);
      runs.delete(runId);
      runs.set(runId, left);
      for (const id of [...runs.keys()].slice(0, -MAX_RUNS)) runs.delete(id);
      const stored = [...runs].map(([id, tasks]) => ({
        runId: id,
        tasks: [...tasks].map(([taskId, one]) => ({ id: taskId, ...one })),
      }));
      file.save({ runs: stored });
    },
  };
}

/**
 * A task spends and publishes without asking, and any text that the agent reads can wish for both. All that a run leaves
 * behind counts together, with what of it has run already: a task that is over makes no room for the next one. As its
 * calls may run at once, each asks only when it runs.
 */
export function createTaskConsent(
  { snapshot, runs: log }: Pick<Scheduler, "snapshot" | "runs">,
  userData: string,
) {
  const leftovers = createLeftovers(userData);
  const changing = new Map<string, Set<ScheduledTask>>();

  /** A run that was started by hand had a yes of its own; one that goes on after a failure keeps its id and budget. */
  const timesRun = (id: string) => [
    ...new Set(
      log(id, Number.MAX_SAFE_INTEGER).flatMap(({ trigger, runId }) =>
        trigger === "manual" ? [] : runId || [],
      ),
    ),
  ];
  const spent = ([id, { budget, earlier }]: [string, Left]) =>
    budget * timesRun(id).filter((runId) => !earlier.includes(runId)).length;
  const sum = (amounts: number[]) => amounts.reduce((all, one) => all + one, 0);

  /** `store` leaves the task as it is shown here, and answers it; without a yes it is not called. */
  return async (
    task: ScheduledTask,
    { runId, maxCredits, askUser, unattended }: ToolContext,
    store: () => Promise<ToolResult> | ToolResult,
    old?: ScheduledTask,
  ): Promise<ToolResult> => {
    const wasAgreed = old && (old.enabled || old.isAgreed) && doesNoMore(task, old);
    if (!task.enabled || wasAgreed) return store();
    const left = leftovers.of(runId);
    const underWay = changing.get(runId) ?? new Set();
    changing.set(runId, underWay);
    // One that is only paused goes on without a question, so it makes no room for another.
    const stored = snapshot().tasks.filter(
      ({ id, enabled, isAgreed }) => (enabled || isAgreed) && left.has(id),
    );
    const others = [...stored, ...underWay].filter(({ id }) => id !== task.id);
    const planned = others.map((one) => spends(one) * runsADay(one));
    const rest = sum([...planned, ...[...left].map(spent)]);
    // What a chat message starts may not spend more than the message itself.
    const free = Math.min(USUAL_BUDGET, maxCredits);
    const risks = risksOf(task, rest, free);
    const earlier = timesRun(task.id);
    underWay.add(task);
    try {
      if (Object.keys(risks).length > 0) {
        const about = { 任务: task.name, 时间: scheduleLabel(task.schedule) };
        // The instruction may be longer than what is seen at once.
        const told = { ...about, ...risks, 指令: task.prompt };
        if (!(await askUser?.("让定时任务自己花费或发布", told))) {
          const reason = unattended ? "这需要用户在电脑上确认" : "用户没有同意";
          // 别自动公开发布了: the agent may have taken it out of the instruction as well.
          const isQuieter = unattended && old && posting(old).发布 && !posting(task).发布;
          const way = isQuieter ? "。公开发布现在就能关掉：只写 id 和发布的参数，再调用一次" : "";
          const error = `${reason}，任务没有改动${way}。不经同意，这次对话里的任务加起来每天最多花费 ${free} 积分，也不能直接发布或使用文件夹。提醒等不买东西的任务，max_credits 写 0 就不用确认`;
          return { ok: false, error };
        }
      }
      const result = await store();
      if (result.ok) {
        const { id } = result.data as ScheduledTask;
        const before = leftovers.of(runId).get(id) ?? { budget: 0, earlier };
        leftovers.keep(runId, id, { ...before, budget: Math.max(before.budget, spends(task)) });
      }
      return result;
    } finally {
      underWay.delete(task);
      if (underWay.size === 0) changing.delete(runId);
    }
  };
}
