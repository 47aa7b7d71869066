import type { ScheduledTask, ScheduleNotify, ScheduleRun } from "../../common/records/schedules";
import { hundredths } from "../../common/values";
import { readableNotice, type ScheduleEvent, sendWebhook } from "../shell/webhook";

export interface NoticeOptions {
  notify(notice: { title: string; body: string; onClick?(): void }): unknown;
  /** Shows the project, or without one the list of tasks. */
  open(workspace: string): void;
  /** Answers what could not be delivered. */
  tellChats(wish: ScheduleNotify, text: string): Promise<string[]>;
  send?: typeof sendWebhook;
}

/** Whoever hears of a failure elsewhere sees no record, and would order the same once more. */
function reasonOf({ status, error, retry, credits, modelCredits }: ScheduleRun): string {
  if (status !== "failed") return error;
  const isToldCost = credits === 0 || error.includes("已花费");
  const facts = [
    !isToldCost && `已花费 ${hundredths(credits + modelCredits)} 积分`,
    retry && "5 分钟后自动重试",
  ].filter(Boolean);
  return facts.length > 0 ? `（${facts.join("，")}）${error}` : error;
}

const noticeOf = (run: ScheduleRun): ScheduleEvent => ({
  ...run,
  error: reasonOf(run),
  replySummary: run.reply,
});

/** A reminder that has come is no call that was made: what went well has no word of its own. */
const ENDS: Partial<Record<ScheduleRun["status"], string>> = { failed: "执行失败", cancelled: "已取消" };

/** Tells the user how a run ended, where the task wants it. Answers what could not be delivered. */
export function createNotices({ notify, open, tellChats, send = sendWebhook }: NoticeOptions) {
  return async (task: ScheduledTask, run: ScheduleRun): Promise<string[]> => {
    const { desktop, webhookEnabled, webhookUrl, webhookType, webhookSecret } = task.notify;
    const failed = run.status === "failed";
    if (desktop === "all" || (desktop === "error" && failed)) {
      notify({
        title: `定时任务「${task.name}」${ENDS[run.status] ?? ""}`,
        // Also a run that was stopped may have posted something by then.
        body: reasonOf(run) || run.reply || run.workspace,
        onClick: () => open(run.workspace),
      });
    }
    const undelivered = await tellChats(task.notify, readableNotice(noticeOf(run), true));
    if (!webhookEnabled) return undelivered;
    const sent = await send({
      url: webhookUrl,
      type: webhookType,
      secret: webhookSecret,
      event: noticeOf(run),
    });
    return sent.ok ? undelivered : [...undelivered, `Webhook 推送失败：${sent.error}`];
  };
}
