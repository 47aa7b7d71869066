import { expect, it, vi } from "vitest";
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import { createNotices } from "./notices";

it("the notice of a stopped run says what it had posted by then", async () => {
  const notify = vi.fn();
  const tell = createNotices({ notify, open: () => {}, tellChats: async () => [] });
  const run = { status: "cancelled", reply: "画好了", error: "抖音：已发布" } as ScheduleRun;
  await tell({ name: "早报", notify: { desktop: "all" } } as ScheduledTask, run);
  expect(notify).toHaveBeenCalledWith(expect.objectContaining({ body: "抖音：已发布" }));
});
