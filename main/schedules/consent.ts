import { normalizePlatform, PLATFORM_CONFIG } from "../../common/platforms";
import { type ScheduledTask, scheduleLabel } from "../../common/records/schedules";
import type { ToolContext, ToolResult } from "../base/tools/record";
import { mostRunsADay } from "./times";

export const USUAL_BUDGET = 10;

/** What one run may buy by itself: other tasks buy nothing, or ask for each purchase. */
const spends = ({ confirmPolicy, maxCredits }: ScheduledTask) =>
  confirmPolicy === "auto-budget" ? maxCredits : 0;
const runsADay = ({ schedule }: ScheduledTask) => mostRunsADay(schedule, Date.now());

const price = (task: ScheduledTask) => `每次执行最多花费 ${spends(task)} 积分`;

function posting({ autoPublish }: ScheduledTask): Record<string, string> {
  const { enabled, submitMode, platforms } = autoPublish;
  if (!enabled || submitMode !== "direct") return {};
  const names = platforms.map((id) => PLATFORM_CONFIG[normalizePlatform(id)].name).join("、");
  return { 发布: `每次执行后直接公开发布到${names}，不再询问` };
}

/** What the user must know before a task is run at once; nothing when it needs no yes. */
export function risksOfRun(task: ScheduledTask): Record<string, string> {
  const risks = { ...(spends(task) > 0 && { 预算: price(task) }), ...posting(task) };
  return Object.keys(risks).length > 0 ? { 任务: task.name, ...risks } : risks;
}

/** The same of a task that works from now on, with what others may spend in a day. */
function risksOf(task: ScheduledTask, others: ScheduledTask[], free: number): Record<string, string> {
  const times = runsADay(task);
  const own = spends(task) * times;
  const all = others.reduce((sum, one) => sum + spends(one) * runsADay(one), own);
  if (own === 0 || all <= free) return posting(task);
  return {
    预算: times > 1 ? `${price(task)}，每天最多 ${times} 次，共 ${own} 积分` : price(task),
    ...(all > own && { 合计: `连同这次对话里的其他任务，每天最多花费 ${all} 积分` }),
    ...posting(task),
  };
}

/**
 * A task spends and publishes without asking, and any text that the agent reads can wish for both. All that a run leaves
 * behind counts together; as its calls may run at once, each asks only when it runs.
 */
export function createTaskConsent(tasks: () => ScheduledTask[]) {
  const runs = new Map<string, { left: Set<string>; underWay: Set<ScheduledTask> }>();

  /** `store` leaves the task as it is shown here, and answers it; without a yes it is not called. */
  return async (
    task: ScheduledTask,
    { runId, maxCredits, askUser }: ToolContext,
    store: () => Promise<ToolResult> | ToolResult,
  ): Promise<ToolResult> => {
    const { left, underWay } = runs.get(runId) ?? { left: new Set<string>(), underWay: new Set() };
    runs.set(runId, { left, underWay });
    const stored = tasks().filter(({ id, enabled }) => enabled && left.has(id));
    const others = [...stored, ...underWay].filter(({ id }) => id !== task.id);
    // What a chat message starts may not spend more than the message itself.
    const free = Math.min(USUAL_BUDGET, maxCredits);
    const risks = risksOf(task, others, free);
    underWay.add(task);
    try {
      if (Object.keys(risks).length > 0) {
        const about = { 任务: task.name, 时间: scheduleLabel(task.schedule) };
        // The instruction may be longer than what is seen at once.
        const told = { ...about, ...risks, 指令: task.prompt };
        if (!(await askUser?.("让定时任务自己花费或发布", told))) {
          const error = `用户没有同意，任务没有改动。不经同意，这次对话里的任务加起来每天最多花费 ${free} 积分，也不能直接发布`;
          return { ok: false, error };
        }
      }
      const result = await store();
      if (result.ok) left.add((result.data as ScheduledTask).id);
      return result;
    } finally {
      underWay.delete(task);
    }
  };
}
