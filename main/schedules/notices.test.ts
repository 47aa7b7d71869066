/*
 * Checks the texts with which a finished run is announced, on the desktop and in chats. Each case
 * feeds one run through createNotices with mocked channels and compares what these received. The
 * tasks leave webhooks off, so the default webhook sender is not reached.
 */
import { expect, it, vi } from "vitest";
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import { createNotices } from "./notices";

// Each run also has 0.3 model credits, so the failed one says 2.1 + 0.3 = 2.4. The third error
// names its cost already and has no retry, so nothing is put before it; a cancelled run gets no
// such prefix at all.
it.each<[string, Partial<ScheduleRun>, string]>([
  [
    "what a stopped run had posted",
    { status: "cancelled", error: "抖音：已发布", credits: 1 },
    "抖音：已发布",
  ],
  [
    "what a failed run has cost, and that it is tried again",
    { status: "failed", error: "第二段没有完成", credits: 2.1, retry: {} as ScheduleRun["retry"] },
    "（已花费 2.4 积分，5 分钟后自动重试）第二段没有完成",
  ],
  [
    "that once",
    { status: "failed", error: "程序退出时任务被中断，已花费 2.4 积分", credits: 2.1 },
    "程序退出时任务被中断，已花费 2.4 积分",
  ],
])("a notice says %s", async (_, run, body) => {
  const notify = vi.fn();
  const tellChats = vi.fn(async () => []);
  const tell = createNotices({ notify, open: () => {}, tellChats });
  await tell(
    { name: "早报", notify: { desktop: "all" } } as ScheduledTask,
    { modelCredits: 0.3, ...run } as ScheduleRun,
  );
  expect(notify).toHaveBeenCalledWith(expect.objectContaining({ body }));
  expect(tellChats).toHaveBeenCalledWith(expect.anything(), expect.stringContaining(body));
});

it.each([
  ["succeeded", "", ""],
  ["cancelled", "已取消", "⏹ 已取消 · "],
  ["failed", "执行失败", "❌ 失败 · "],
] as const)(
  "the notice of a reminder does not say that its work is done: %s",
  async (status, end, outcome) => {
    const notify = vi.fn();
    const tellChats = vi.fn(async (_wish: unknown, _text: string) => []);
    const task = { name: "给客户回电话", notify: { desktop: "all" } } as ScheduledTask;
    const run = { status, taskName: task.name, reply: "该给客户回电话了", error: "" } as ScheduleRun;
    await createNotices({ notify, open: () => {}, tellChats })(task, run);
    expect(notify.mock.calls[0][0].title).toBe(`定时任务「给客户回电话」${end}`);
    // Only the first line is compared, since the reply may follow below it.
    expect(tellChats.mock.calls[0]![1].split("\n")[0]).toBe(`[Kelvo Design 定时任务] ${outcome}给客户回电话`);
  },
);
