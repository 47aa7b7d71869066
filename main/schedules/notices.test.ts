import { expect, it, vi } from "vitest";
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import { createNotices } from "./notices";

it.each([
  [
    "what a stopped run had posted",
    { status: "cancelled", reply: "画好了", error: "抖音：已发布" },
    "抖音：已发布",
  ],
  [
    "that a failed run is tried again",
    { status: "failed", error: "内容被拒绝", retry: { tries: 1 } },
    "（5 分钟后自动重试）内容被拒绝",
  ],
])("a notice says %s", async (_, run, body) => {
  const notify = vi.fn();
  const tellChats = vi.fn(async () => []);
  const tell = createNotices({ notify, open: () => {}, tellChats });
  await tell({ name: "早报", notify: { desktop: "all" } } as ScheduledTask, run as ScheduleRun);
  expect(notify).toHaveBeenCalledWith(expect.objectContaining({ body }));
  expect(tellChats).toHaveBeenCalledWith(expect.anything(), expect.stringContaining(body));
});
