/*
 * Registers the schedule handlers on a plain map and sends one sentence through the
 * words-to-schedule channel, with a fake model that returns a fixed JSON answer. The cases show
 * which answers become a schedule and which are refused.
 */
import { expect, test } from "vitest";
import { channels as table } from "../../common/channels";
import { answerSchedules, type ScheduleChannelOptions } from "./channels";

/**
 * The rules must not know these words, or the model would not be asked.
 */
const WORDS = "逢单数的星期";
const UNREAD = "没看懂这个时间，请只写什么时候执行，例如「每周一早上九点」";

test.each([
  [{ mode: "Weekly", time: "9:00", weekdays: "1,3" }, "每周一、三 09:00"],
  [{ mode: "weekly", time: "9:00", weekdays: ["周一", "星期天"] }, "每周日、一 09:00"],
  [{ mode: "monthly", time: "9:00", day_of_month: 15 }, "每月 15 日 09:00"],
  [{ mode: "weekly", time: "9:00" }, "请至少选择一天（周日到周六）"],
  [{ mode: "hourly", time: "9:00" }, UNREAD],
  [{ mode: "interval", intervalMinutes: 60, weekdays: [1, 2, 3, 4, 5] }, UNREAD],
  [{ mode: "cron", cron: "0 8-20 * * *", missing: "无" }, "Cron · 0 8-20 * * *"],
  [{ mode: "daily", time: "9:00", missing: "下雨就算了" }, "「下雨就算了」没法设成执行时间，请换个说法"],
])("a model's schedule %j reads %s", async (answer, label) => {
  const handlers = new Map<unknown, (request: object) => Promise<any>>();
  const ask = async () => ({ content: JSON.stringify(answer) });
  // The casts allow just the two members that this path uses.
  answerSchedules(
    { handle: (channel: unknown, handler: any) => handlers.set(channel, handler) } as never,
    { ask } as unknown as ScheduleChannelOptions,
  );
  const { data, error } = await handlers.get(table.schedules.nlToCron)!({ text: WORDS });
  // A refusal has no data, so its error text is compared instead.
  expect(data?.label ?? error).toBe(label);
});
