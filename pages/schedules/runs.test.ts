// @vitest-environment happy-dom
import { afterEach, expect, it, vi } from "vitest";
import type { ScheduleRun } from "../../common/records/schedules";
import { openRuns, runMarkup } from "./runs";
import { taskMarkup, timeText } from "./tasks";

// The last test sets a time zone, which must not leak into others.
afterEach(() => vi.unstubAllEnvs());

it("a run says all that the account paid for it", () => {
  const run = { runId: "run", status: "succeeded", trigger: "schedule", elapsedMs: 9000 } as ScheduleRun;
  // The conversation's cost is counted apart from the rest, so 1 and 0.3 must be told as 1.3.
  const told = (credits: number, modelCredits: number) =>
    runMarkup({ ...run, credits, modelCredits, startedAt: "", reply: "", error: "" }, false);
  expect(told(1, 0.3)).toContain("1.3 积分（其中对话 0.3）");
  expect(told(0, 0)).not.toContain("积分");
});

it("whoever looks at a run that is under way sees its end", async () => {
  const dialog = document.body.appendChild(document.createElement("div"));
  const openModal = (markup: string) => Object.assign(dialog, { innerHTML: markup });
  const run = { runId: "run", status: "running", startedAt: "", error: "" };
  let change = () => {};
  const schedules = {
    // Hands out a copy each time, so the later change to `run` reaches the dialog only if it asks
    // again.
    runs: async () => ({ ok: true, data: [{ ...run }] }),
    onChanged(listener: () => void) {
      // Keeps the listener that `openRuns` registers; calling `change` then plays the program's
      // notice.
      change = listener;
      return () => {};
    },
  };
  const shell = { openModal, state: { projects: [] } };
  await openRuns({ shell, schedules, task: { id: "task", name: "早餐海报" } } as any);
  expect(dialog.textContent).toContain("执行中");
  Object.assign(run, { status: "failed", error: "小红书没有登录" });
  change();
  // Reading the runs again is asynchronous, so the text is polled for.
  await expect.poll(() => dialog.textContent).toContain("小红书没有登录");
});

it("the card of a stopped task says what it had posted by then", () => {
  // The run was cancelled and has not failed, yet `lastError` must still be shown.
  const task = { schedule: { mode: "daily" }, lastStatus: "cancelled", lastError: "抖音：已发布" };
  expect(taskMarkup(task as Parameters<typeof taskMarkup>[0], false, new Set())).toContain(
    "抖音：已发布</span>",
  );
});

it.each([
  ["2027-03-28T12:00:00+02:00", "2027-03-29T00:30:00+02:00", "明天 00:30"],
  ["2027-03-28T12:00:00+02:00", "2027-03-27T23:30:00+01:00", "昨天 23:30"],
  ["2027-10-31T12:00:00+01:00", "2027-10-31T23:30:00+01:00", "今天 23:30"],
  ["2027-10-31T12:00:00+01:00", "2027-11-01T00:30:00+01:00", "明天 00:30"],
])("on a day when the clocks change (%s), %s is %s", (now, at, text) => {
  vi.stubEnv("TZ", "Europe/Berlin");
  // The present moment is passed in, so the result does not depend on when the test runs.
  expect(timeText(at, new Date(now))).toBe(text);
});
