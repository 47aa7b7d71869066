/*
 * Runs the scheduler over a real temporary folder and a fake clock, with a mock in place of the
 * work of a run. A test makes its tasks through one scheduler, moves the clock and then reads the
 * calls of the mock, the run records or the task snapshot. Advancing the timers lets planned times
 * arrive, while setting the system time alone moves the date without firing a timer, as a sleeping
 * computer does. A second start over the same folder plays a restart: with a stop before it, the
 * program ended in order, and without one it crashed. What passes from one start to the next goes
 * through the files in that folder.
 */
import crypto from "node:crypto";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { syncBuiltinESMExports } from "node:module";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, describe, expect, it, vi } from "vitest";
import { HIDDEN_SECRET, type TaskInput } from "../../common/records/schedules";
import type { Outcome } from "./run";
import type { SchedulerOptions } from "./scheduler";
import { schedulerOver } from "./scheduler.fixture";
import { createScheduleStore } from "./store";
import { storedTask } from "./tasks";

const MINUTE = 60_000;
const MISSED = "到点时程序没有运行，已错过";
/**
 * Its spending counts in sums further down: 2 credits and 1 model credit, which `failed` takes
 * over as well.
 */
const done: Outcome = {
  status: "succeeded",
  workspace: "早报",
  credits: 2,
  modelCredits: 1,
  reply: "画好了",
  error: "",
  checkpointId: "",
  isFree: false,
};
/**
 * The checkpoint is what makes a retry possible here. `isFree` stays false from `done`, so without
 * a checkpoint a second try would have to buy everything again.
 */
const failed: Outcome = {
  ...done,
  status: "failed",
  reply: "",
  error: "模型没有回答",
  checkpointId: "run-7",
};

let userData: string;
// The clock stands one minute before nine in Shanghai, so a daily task for 09:00 falls due after a
// single minute. The folder is new for each test, since tasks and runs on the disk would otherwise
// reach the next one.
beforeEach(() => {
  userData = mkdtempSync(join(tmpdir(), "schedules-"));
  vi.useFakeTimers({ now: new Date("2026-12-26T08:59:00+08:00") });
});
afterEach(() => {
  vi.useRealTimers();
  rmSync(userData, { recursive: true, force: true });
});

/** A start of the program over the same folder. */
function start(given: Partial<SchedulerOptions> = {}) {
  // Because `given` is spread after this default, a test's own `run` wins, and that one is handed
  // back. The cast only promises that it is a mock: a test that passes a plain function must not
  // read its calls.
  const run = vi.fn<SchedulerOptions["run"]>(async () => done);
  const scheduler = schedulerOver(userData, { run, ...given });
  scheduler.start();
  return { scheduler, run: (given.run as typeof run) ?? run };
}

type Started = ReturnType<typeof start>["scheduler"];

/**
 * The zone is named so that nine o'clock means the same moment on a machine in any zone.
 */
const daily: TaskInput = {
  name: "早报",
  prompt: "画一张今天的早报",
  schedule: { mode: "daily", time: "09:00", timezone: "Asia/Shanghai" },
};

/**
 * Throws on a refusal, so that a test with bad input ends here with the scheduler's own message
 * and not later on an undefined id.
 */
function create(scheduler: Started, input: TaskInput = daily) {
  const made = scheduler.createTask(input);
  if (!made.ok) throw new Error(made.error);
  return made.data;
}

// The fake clock stands still between the two tasks, so only the random part can tell them apart.
// The first takes "aaaa"; the second draws "aaaa" too, finds it taken and draws "bbbb". There is
// no fourth draw to give.
it("tasks that are made in the same millisecond have ids of their own", () => {
  const { scheduler } = start();
  const draws = ["aaaa", "aaaa", "bbbb"];
  vi.spyOn(crypto, "randomBytes").mockImplementation(() => Buffer.from(draws.shift()!, "hex"));
  // A spy replaces the function on the module object only; named ESM imports of it keep the old
  // one until the exports are synced. For the same reason the restored function needs a second
  // sync.
  syncBuiltinESMExports();
  const ids = [create(scheduler), create(scheduler)].map(({ id }) => id.slice(-4));
  vi.restoreAllMocks();
  syncBuiltinESMExports();
  expect(ids).toEqual(["aaaa", "bbbb"]);
});

// The file lists the newest runs first. With the run made here the hourly task has 201, of which
// 200 stay; the monthly one keeps its newest 5 of 7, although all of them lie behind those 200.
// The runs of a task that no longer exists go.
it("keeps the last runs of a rare task, however often others have run since", async () => {
  const { scheduler } = start();
  const [monthly, hourly] = [create(scheduler), create(scheduler, { ...daily, name: "整点" })];
  const runOf = ({ id }: typeof monthly, index: number) => ({ runId: `${id}-${index}`, taskId: id });
  const runs = [
    ...Array.from({ length: 200 }, (_, index) => runOf(hourly, index)),
    ...Array.from({ length: 7 }, (_, index) => runOf(monthly, index)),
    runOf({ ...monthly, id: "deleted" }, 0),
  ];
  // The old scheduler is stopped and the file replaced before the next start, which has to read
  // these runs from the disk.
  scheduler.stop();
  writeFileSync(join(userData, "schedule-runs.json"), JSON.stringify({ runs }));
  const again = start().scheduler;
  await again.executeTask(hourly.id);
  expect(again.runs(monthly.id, 500).map(({ runId }) => runId)).toEqual(
    runs.slice(200, 205).map(({ runId }) => runId),
  );
  expect(again.runs(hourly.id, 500)).toHaveLength(200);
  expect(again.runs("deleted", 500)).toEqual([]);
});

describe("times", () => {
  // Every run fails, so each one brings a retry. The task is made while no payer is known and its
  // first planned run works for anna; the retry stays hers although bert pays by then. A run by
  // hand takes bert, and so does its retry. After bert's update the next day's planned run is his
  // as well.
  it("a planned run and its retry work for whoever has changed the task last, one started by hand for whoever does so", async () => {
    let payer: string | null = null;
    const { scheduler, run } = start({ payer: () => payer, run: vi.fn(async () => failed) });
    const { id } = create(scheduler, { ...daily, retryCount: 1 });
    // Taking the calls out with `splice` leaves the mock empty, so each check sees only the runs
    // since the one before.
    const owners = () => run.mock.calls.splice(0).map(([, { owner }]) => owner);
    payer = "anna";
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    payer = "bert";
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    expect(owners()).toEqual(["anna", "anna"]);
    await scheduler.executeTask(id);
    payer = "anna";
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    expect(owners()).toEqual(["bert", "bert"]);
    payer = "bert";
    scheduler.updateTask(id, { name: "晚报" });
    expect(JSON.stringify(scheduler.snapshot())).not.toContain("bert");
    await vi.advanceTimersByTimeAsync(24 * 60 * MINUTE);
    expect(owners()).toEqual(["bert", "bert"]);
  });

  // The first time comes after one minute, and the clock is then at 09:04. A new time 60 minutes
  // on revives a task that had ended by itself, but not one that the user had paused, nor one
  // whose update says `enabled: false`.
  it.each([
    ["runs again with a new time", false, {}, 1],
    ["that was paused before its time stays paused", true, {}, 0],
    ["stays off when that is said", false, { enabled: false }, 0],
  ])("a one-time task %s", async (_, isPaused, more, times) => {
    const { scheduler, run } = start();
    const once = (minutes: number) => ({
      schedule: { mode: "once" as const, runAt: new Date(Date.now() + minutes * MINUTE).toISOString() },
    });
    const { id } = create(scheduler, { ...daily, ...once(1) });
    if (isPaused) scheduler.toggleTask(id, false);
    await vi.advanceTimersByTimeAsync(5 * MINUTE);
    run.mockClear();
    // A change of name alone comes in between: it must not make the task forget whether it had
    // ended or been paused.
    scheduler.updateTask(id, { name: "开会" });
    scheduler.updateTask(id, { ...once(60), ...more });
    await vi.advanceTimersByTimeAsync(90 * MINUTE);
    expect(run).toHaveBeenCalledTimes(times);
  });

  // A one-time task that is off may have run or may have been paused. A last run after its time,
  // here 30 seconds after, means that it is over; with no last run it was paused.
  it.each([
    ["2025-03-01T09:00:30Z", true],
    ["", false],
  ])("an older one-time task that is off and last ran at '%s' is over: %s", (lastRunAt, isOver) => {
    const schedule = { mode: "once", runAt: "2025-03-01T09:00:00Z" };
    expect(storedTask({ enabled: false, schedule, lastRunAt }, 10).isOver).toBe(isOver);
  });

  it("runs a task once at its time and plans the next day", async () => {
    const { scheduler, run } = start();
    create(scheduler);
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    expect(run).toHaveBeenCalledTimes(1);
    const [task] = scheduler.snapshot().tasks;
    expect(task).toMatchObject({ lastStatus: "succeeded", lastWorkspace: "早报", running: null });
    // 01:00 UTC is nine in the morning in Shanghai, eight hours ahead.
    expect(task!.nextRunAt).toBe("2026-12-27T01:00:00.000Z");
  });

  // The first scheduler is never stopped and its run never ends, as in a crash. Although the
  // policy is to make up for missed times, the next start must only mark the run as failed:
  // running it again could pay twice.
  it.each([false, true])(
    "does not start a run again that a crash broke off, in its first moment: %s",
    async (isFirst) => {
      const first = start({ run: vi.fn(() => new Promise<Outcome>(() => {})) });
      create(first.scheduler, { ...daily, misfirePolicy: "run-once" });
      const path = join(userData, "schedules.json");
      // Putting this older copy back makes nine o'clock look as if it were still to come, while
      // the run already has its record. That record alone must then prevent a second run.
      const before = readFileSync(path);
      await vi.advanceTimersByTimeAsync(2 * MINUTE);
      expect(first.run).toHaveBeenCalledTimes(1);
      // Its time had not been crossed off yet.
      if (isFirst) writeFileSync(path, before);

      const second = start();
      await vi.advanceTimersByTimeAsync(10 * MINUTE);
      expect(second.run).not.toHaveBeenCalled();
      expect(second.scheduler.runs()[0]).toMatchObject({ status: "failed", error: "程序退出时任务被中断" });
    },
  );

  // The cron time comes once a year, so just one time can be missed. With a daily task the 30
  // hours would also pass the next day's nine o'clock, only about six hours late, and that one
  // would be made up for. Three hours late still counts; thirty is too old even for 'run-once'.
  it.each([
    ["run-once", 3, 1],
    ["skip", 3, 0],
    ["run-once", 30, 0],
  ] as const)("with '%s', a time missed %i hours ago runs %i times", async (misfirePolicy, hours, times) => {
    const off = start();
    create(off.scheduler, {
      ...daily,
      misfirePolicy,
      schedule: { mode: "cron", cron: "0 9 26 12 *", timezone: "Asia/Shanghai" },
    });
    off.scheduler.stop();
    vi.setSystemTime(Date.now() + hours * 60 * MINUTE);
    const { run, scheduler } = start();
    await vi.advanceTimersByTimeAsync(MINUTE);
    expect(run).toHaveBeenCalledTimes(times);
    expect(scheduler.runs().map(({ error }) => error)).toEqual([times ? "" : MISSED]);
  });

  // From 2 to 31 March 2027 there are 22 working days, each with the computer on from 09:07 to
  // 10:07. The two-day interval counts from 1 March at ten, so it falls on odd days; of the 15
  // from the 3rd to the 31st, four lie on a weekend, which leaves 11. Counting anew from each
  // start would never reach ten o'clock.
  it.each<[string, TaskInput, number]>([
    ["every day at nine, with 补做", { misfirePolicy: "run-once" }, 22],
    ["every two days at ten", { schedule: { mode: "interval", intervalMinutes: 2880 } }, 11],
    ["every 12 hours", { schedule: { mode: "interval", intervalMinutes: 720 } }, 22],
    ["every 24 hours at ten", { schedule: { mode: "interval", intervalMinutes: 1440 } }, 22],
  ])(
    "in a month with a computer that is on from some minutes past nine on working days, a task runs as often as it can: %s",
    async (_, input, times) => {
      const on = (day: number, time: string) =>
        new Date(`2027-03-${String(day).padStart(2, "0")}T${time}+08:00`);
      vi.setSystemTime(on(1, "10:00:00"));
      let { scheduler, run } = start();
      create(scheduler, { ...daily, ...input });
      scheduler.stop();
      let count = 0;
      for (let day = 2; day <= 31; day += 1) {
        const morning = new Date(on(1, "09:07:00").getTime() + (day - 1) * 24 * 60 * MINUTE);
        // 09:07 in Shanghai is 01:07 UTC on the same date, so the UTC weekday is the right one on
        // any machine.
        if ([0, 6].includes(morning.getUTCDay())) continue;
        vi.setSystemTime(morning);
        ({ scheduler, run } = start());
        await vi.advanceTimersByTimeAsync(60 * MINUTE);
        scheduler.stop();
        count += run.mock.calls.length;
      }
      expect(count).toBe(times);
    },
  );

  // Waking up does not start the run at once: nothing has begun after 15 seconds, and one run has
  // after 45. That holds for a time that is barely 20 seconds late as well as for one that is an
  // hour late.
  it.each([20_000, 60 * MINUTE])(
    "after a sleep the network gets time before a run begins: %i ms late",
    async (late) => {
      const { scheduler, run } = start();
      create(scheduler, { ...daily, misfirePolicy: "run-once" });
      vi.setSystemTime(Date.now() + MINUTE + late);
      scheduler.onSystemResume();
      await vi.advanceTimersByTimeAsync(MINUTE / 4);
      expect(run).not.toHaveBeenCalled();
      await vi.advanceTimersByTimeAsync(MINUTE / 2);
      expect(run).toHaveBeenCalledTimes(1);
    },
  );

  // Ten hourly times pass during the sleep but give one record. Its run id is empty because
  // nothing was started.
  it("a gap leaves one entry, however many times lay in it, and the card says what can be done", async () => {
    const { scheduler } = start();
    create(scheduler, { ...daily, schedule: { mode: "interval", intervalMinutes: 60 } });
    vi.setSystemTime(Date.now() + 10 * 60 * MINUTE);
    scheduler.onSystemResume();
    expect(scheduler.runs()).toMatchObject([{ status: "failed", error: MISSED, runId: "" }]);
    expect(scheduler.snapshot().tasks[0]!.lastError).toMatch(/已错过.*更多设置/);
  });

  // The run begins at 09:59 and is still open when the program stops at ten. The next start
  // records both the broken run and the missed times; the newer entry is the missed one, yet the
  // card must go on showing the failure.
  it("a time that was missed hides no failed run", async () => {
    const { scheduler } = start({ run: () => new Promise(() => {}) });
    create(scheduler, { ...daily, schedule: { mode: "interval", intervalMinutes: 60 } });
    await vi.advanceTimersByTimeAsync(61 * MINUTE);
    scheduler.stop();
    vi.setSystemTime(Date.now() + 5 * 60 * MINUTE);
    const next = start().scheduler;
    expect(next.runs().map(({ error }) => error)).toEqual([MISSED, "程序退出时任务被中断"]);
    expect(next.snapshot().tasks[0]!.lastError).toBe("程序退出时任务被中断");
  });

  // The run of 09:00 never ends, and the times from 09:01 to 09:04 all find it at work. Four skips
  // become one entry above the run's own, whose error is still empty.
  it("times that pass while the last run is still at work leave one entry", async () => {
    const { scheduler } = start({ run: () => new Promise(() => {}) });
    create(scheduler, { ...daily, schedule: { mode: "interval", intervalMinutes: 1 } });
    await vi.advanceTimersByTimeAsync(5 * MINUTE);
    expect(scheduler.runs().map(({ error }) => error)).toEqual(["到点时上一次还没结束，已跳过", ""]);
  });

  // The task switches itself off when its only time is used up. Switching it on again is refused
  // because its time lies in the past.
  it("a one-time task is over after its run and cannot be switched on again", async () => {
    const { scheduler, run } = start();
    const runAt = new Date(Date.now() + MINUTE).toISOString();
    const { id } = create(scheduler, { ...daily, schedule: { mode: "once", runAt } });
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    expect(run).toHaveBeenCalledTimes(1);
    expect(scheduler.snapshot().tasks[0]).toMatchObject({ enabled: false, nextRunAt: "" });
    expect(scheduler.toggleTask(id, true)).toMatchObject({
      ok: false,
      // An agent can only mend what it knows.
      error: expect.stringContaining(`现在是 ${new Date().getFullYear()}`),
    });
  });

  // The task is planned at five for nine, four hours ahead. One long timer would fire far too late
  // after a sleep, so the scheduler has to look at the clock in between. When the clock is set
  // back a week, the planned time must be worked out again too, or the task would stay silent for
  // seven days.
  it.each([
    ["slept until shortly before", "2026-12-26T08:59:50+08:00", 1],
    ["was a week ahead when the task was made", "2026-12-19T08:59:00+08:00", 1],
    ["slept until long after", "2026-12-26T10:00:00+08:00", 0],
  ])("a clock that %s", async (_, clock, times) => {
    vi.setSystemTime(new Date("2026-12-26T05:00:00+08:00"));
    const { scheduler, run } = start();
    create(scheduler);
    // Timers stand still meanwhile.
    vi.setSystemTime(new Date(clock));
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    expect(run).toHaveBeenCalledTimes(times);
  });

  // One task in the file gets a cron expression and a time zone that cannot be read. It comes back
  // switched off with an error to show, and the healthy one beside it still runs at nine.
  it("a time that no calendar knows does not keep the others from running", async () => {
    const first = start();
    create(first.scheduler);
    create(first.scheduler, { ...daily, name: "坏了" });
    first.scheduler.stop();
    const path = join(userData, "schedules.json");
    const file = JSON.parse(readFileSync(path, "utf8"));
    file.tasks[0] = {
      id: "old",
      name: "坏了",
      enabled: true,
      schedule: { mode: "cron", cron: "x", timezone: "月球" },
    };
    writeFileSync(path, JSON.stringify(file));

    const { scheduler, run } = start();
    expect(scheduler.snapshot().tasks[0]).toMatchObject({
      enabled: false,
      lastError: "执行时间无效，请重新设置",
    });
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    expect(run).toHaveBeenCalledTimes(1);
  });

  // The change comes ten seconds after the start, while the made-up run is still waiting to begin.
  // A new schedule or a pause drops it without leaving a record; a change that has nothing to do
  // with time lets it go ahead.
  it.each<[string, (scheduler: Started, id: string) => void, string[]]>([
    [
      "another notice is kept",
      (scheduler, id) => scheduler.updateTask(id, { notify: { desktop: "none" } }),
      ["misfire"],
    ],
    ["another time is not", (scheduler, id) => scheduler.updateTask(id, { schedule: { time: "18:00" } }), []],
    ["a pause is not", (scheduler, id) => scheduler.toggleTask(id, false), []],
  ])("a missed run that waits for its turn while its task gets %s", async (_, change, triggers) => {
    const off = start().scheduler;
    const { id } = create(off, { ...daily, misfirePolicy: "run-once" });
    off.stop();
    vi.setSystemTime(Date.now() + 60 * MINUTE);
    const { scheduler } = start();
    await vi.advanceTimersByTimeAsync(MINUTE / 6);
    change(scheduler, id);
    await vi.advanceTimersByTimeAsync(5 * MINUTE);
    expect(scheduler.runs().map(({ trigger }) => trigger)).toEqual(triggers);
  });

  // The first pause lasts from minute 300 to 310 and leaves the planned time at minute 2880, not
  // 310 + 2880. The second goes on until minute 3190, past that time, so the next one is 5760: a
  // whole interval after the planned one, with nothing made up for.
  it.each<[string, (scheduler: Started, id: string, isOn: boolean) => void]>([
    ["a pause of all", (scheduler, _, isOn) => scheduler.setGlobalPaused(!isOn)],
    ["its own pause", (scheduler, id, isOn) => scheduler.toggleTask(id, isOn)],
  ])("an interval keeps its rhythm over %s", async (_, turn) => {
    const { scheduler, run } = start();
    const { id } = create(scheduler, { ...daily, schedule: { mode: "interval", intervalMinutes: 2880 } });
    const next = () => scheduler.snapshot().tasks[0]!.nextRunAt;
    const planned = next();
    await vi.advanceTimersByTimeAsync(300 * MINUTE);
    turn(scheduler, id, false);
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    turn(scheduler, id, true);
    expect(next()).toBe(planned);
    turn(scheduler, id, false);
    await vi.advanceTimersByTimeAsync(2880 * MINUTE);
    turn(scheduler, id, true);
    expect(Date.parse(next()) - Date.parse(planned)).toBe(2880 * MINUTE);
    expect(run).not.toHaveBeenCalled();
  });

  // Nine o'clock passes during the pause. Lifting the pause at 09:04 must not make up for it.
  it("a global pause holds every task back, also over its end", async () => {
    const { scheduler, run } = start();
    create(scheduler);
    scheduler.setGlobalPaused(true);
    await vi.advanceTimersByTimeAsync(5 * MINUTE);
    scheduler.setGlobalPaused(false);
    await vi.advanceTimersByTimeAsync(5 * MINUTE);
    expect(run).not.toHaveBeenCalled();
  });
});

describe("runs", () => {
  // The id to go on from is the `checkpointId` of the failed outcome, not the id of the run's
  // record. The records come newest first, so the retry stands above the run that failed.
  it("a retry goes on from the checkpoint, so that paid steps are not done again", async () => {
    const run = vi.fn<SchedulerOptions["run"]>().mockResolvedValueOnce(failed).mockResolvedValue(done);
    const { scheduler } = start({ run });
    create(scheduler, { ...daily, retryCount: 1 });
    await vi.advanceTimersByTimeAsync(10 * MINUTE);
    expect(run.mock.calls.map(([, { resumeRunId }]) => resumeRunId)).toEqual(["", "run-7"]);
    expect(scheduler.runs().map(({ trigger, status }) => [trigger, status])).toEqual([
      ["retry", "succeeded"],
      ["schedule", "failed"],
    ]);
  });

  // The waiting retry lives on the disk and goes on after three minutes off. After 25 hours it is
  // dropped, and the failed run's own record says so. A pause forgets it for good, even when the
  // task is switched on again at once.
  it.each([
    ["goes on", 3 * MINUTE, ["", "run-7"], "模型没有回答"],
    ["is given up after a day, which its record says", 25 * 60 * MINUTE, [""], /没有再重试/],
    ["is forgotten when it was paused", 3 * MINUTE, [""], "模型没有回答"],
  ])("a retry that waits when the program ends %s", async (how, off, resumed, error) => {
    const run = vi.fn<SchedulerOptions["run"]>().mockResolvedValueOnce(failed).mockResolvedValue(done);
    const first = start({ run }).scheduler;
    const { id } = create(first, { ...daily, retryCount: 1 });
    await first.executeTask(id);
    // The case's title decides this step, so a new title without the word "paused" would also take
    // the toggling away.
    if (how.includes("paused")) for (const enabled of [false, true]) first.toggleTask(id, enabled);
    first.stop();
    vi.setSystemTime(Date.now() + off);
    const { scheduler } = start({ run });
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    expect(run.mock.calls.map(([, { resumeRunId }]) => resumeRunId)).toEqual(resumed);
    expect(scheduler.runs().find(({ trigger }) => trigger === "manual")!.error).toMatch(error);
  });

  // Only new words for the agent count as rewording; a higher credit limit does not. The hourly
  // interval keeps planned runs out of the six minutes, where a daily task would fall due at nine.
  it.each([false, true])("a retry knows whether its task was reworded: %s", async (isReworded) => {
    const run = vi.fn<SchedulerOptions["run"]>().mockResolvedValueOnce(failed).mockResolvedValue(done);
    const { scheduler } = start({ run });
    const schedule = { mode: "interval" as const, intervalMinutes: 60 };
    const { id } = create(scheduler, { ...daily, schedule, retryCount: 1 });
    await scheduler.executeTask(id);
    scheduler.updateTask(id, isReworded ? { prompt: "画一只狗" } : { maxCredits: 20 });
    await vi.advanceTimersByTimeAsync(6 * MINUTE);
    expect(run.mock.calls[1]).toMatchObject([{}, { resumeRunId: "run-7", isReworded }]);
  });

  // The second try throws before it begins, so the agent has not heard the new words yet. The
  // third must therefore still be told of them.
  it("new words wait for the first retry that can begin", async () => {
    const run = vi.fn<SchedulerOptions["run"]>().mockResolvedValue(done);
    run.mockResolvedValueOnce(failed).mockRejectedValueOnce(new Error("画布没有打开"));
    const { scheduler } = start({ run });
    const schedule = { mode: "interval" as const, intervalMinutes: 60 };
    const { id } = create(scheduler, { ...daily, schedule, retryCount: 2 });
    await scheduler.executeTask(id);
    scheduler.updateTask(id, { prompt: "画一只狗" });
    await vi.advanceTimersByTimeAsync(20 * MINUTE);
    expect(run.mock.calls.map(([, { isReworded }]) => isReworded)).toEqual([false, true, true]);
  });

  // An outcome counts its spending from the beginning of the work, while a record holds only its
  // own part. The run spent 2, the try that threw spent 0, and the last one reports 3 in all, so
  // its record gets 3 - 2 = 1.
  it("a retry that cannot begin leaves the checkpoint to the next one, and what was spent is counted once", async () => {
    const run = vi
      .fn<SchedulerOptions["run"]>()
      .mockResolvedValueOnce(failed)
      .mockRejectedValueOnce(new Error("画布没有打开"))
      .mockResolvedValueOnce({ ...done, credits: 3 });
    const { scheduler } = start({ run });
    create(scheduler, { ...daily, retryCount: 2 });
    await vi.advanceTimersByTimeAsync(20 * MINUTE);
    expect(run.mock.calls.map(([, { resumeRunId }]) => resumeRunId)).toEqual(["", "run-7", "run-7"]);
    expect(scheduler.runs().map(({ credits }) => credits)).toEqual([1, 0, 2]);
  });

  // The run fails at nine and the change comes a minute later, before the retry is due. The last
  // two cases need no change: one has neither a checkpoint nor `isFree`, the other is forbidden
  // although it has a checkpoint and cost nothing.
  it.each([
    [
      "the task is paused",
      failed,
      (scheduler: Started) => scheduler.toggleTask(scheduler.snapshot().tasks[0]!.id),
    ],
    ["all is paused", failed, (scheduler: Started) => scheduler.setGlobalPaused(true)],
    ["it would buy everything anew", { ...failed, checkpointId: "" }, () => {}],
    ["the next try must end the same way", { ...failed, isFree: true, isForbidden: true }, () => {}],
  ])("a failed run is not tried again when %s", async (_, outcome, change) => {
    const run = vi.fn<SchedulerOptions["run"]>(async () => outcome);
    const { scheduler } = start({ run });
    create(scheduler, { ...daily, retryCount: 2 });
    await vi.advanceTimersByTimeAsync(2 * MINUTE);
    change(scheduler);
    await vi.advanceTimersByTimeAsync(20 * MINUTE);
    expect(run).toHaveBeenCalledTimes(1);
  });

  // Here the pause comes while the run is at work, so there is no waiting retry yet that it could
  // remove. The scheduler has to look at the task again when the run fails.
  it("a run that fails after its task was paused is not tried again, and so posts nothing later", async () => {
    const run = vi.fn<SchedulerOptions["run"]>(async ({ id }) => {
      scheduler.toggleTask(id, false);
      return failed;
    });
    const { scheduler } = start({ run });
    create(scheduler, { ...daily, retryCount: 2 });
    await vi.advanceTimersByTimeAsync(20 * MINUTE);
    expect(run).toHaveBeenCalledTimes(1);
  });

  it("a run that the program's end cut off is told as failed at the next start, and not as stopped", async () => {
    let end = (_: Outcome) => {};
    const first = start({ run: () => new Promise((resolve) => (end = resolve)) });
    const runAt = new Date(Date.now() + MINUTE).toISOString();
    create(first.scheduler, { ...daily, schedule: { mode: "once", runAt } });
    await vi.advanceTimersByTimeAsync(MINUTE);
    first.scheduler.stop();
    // The run answers only after the stop. If that answer were still written down, the next start
    // would find a cancelled run and have no failure to tell.
    end({ ...done, credits: 0, status: "cancelled" });
    await vi.advanceTimersByTimeAsync(0);

    const tell = vi.fn(async () => []);
    const { scheduler } = start({ tell });
    const broken = { status: "failed", error: "程序退出时任务被中断" };
    expect(tell).toHaveBeenCalledExactlyOnceWith(expect.anything(), expect.objectContaining(broken));
    expect(scheduler.snapshot().tasks[0]).toMatchObject({ lastStatus: "failed", lastError: broken.error });
  });

  it.each<[string, Partial<SchedulerOptions>, number, string[]]>([
    [
      "while it was posting",
      {
        // Lines are kept by platform, and a later one replaces the earlier: the first goes from
        // "may be posted" to "posted", while the second stays open. The credits to be told are 1 +
        // 0.5 = 1.5.
        async run(_, { onWorkspace, onStep }) {
          onWorkspace("早报");
          onStep({ credits: 1, modelCredits: 0.4 });
          onStep({ credits: 1, modelCredits: 0.5 }, { 抖音: "可能已经发布" });
          onStep({ credits: 1, modelCredits: 0.5 }, { 抖音: "已发布" });
          onStep({ credits: 1, modelCredits: 0.5 }, { 小红书: "可能已经发布" });
          return new Promise(() => {});
        },
      },
      1,
      ["已花费 1.5 积分", "抖音：已发布", "小红书：可能已经发布", "先看看项目「早报」"],
    ],
    [
      "while the agent was at work",
      { leftBy: () => ({ credits: 2, modelCredits: 0.5, record: "「生成图片」结果不明，可能已经计费" }) },
      2,
      ["已花费 2.5 积分", "「生成图片」结果不明", "先看看"],
    ],
  ])("a run that was cut off %s tells what it has bought and posted", async (_, rest, credits, words) => {
    const first = start({ run: () => new Promise(() => {}), ...rest });
    // Nothing is awaited between this run and the next start, so whatever the run reports in its
    // first moment must be on the disk by the time the call returns.
    first.scheduler.runNow(create(first.scheduler).id);
    const [run] = start(rest).scheduler.runs();
    expect(run).toMatchObject({ status: "failed", credits, modelCredits: 0.5 });
    for (const word of words) expect(run!.error).toContain(word);
    expect(run!.error).not.toContain("抖音：可能");
  });

  // A run works with the task as it was at its beginning, and what is told afterwards shows that
  // prompt. `publishing()` reads the task as it stands at the moment of the call, and so already
  // knows the platform.
  it("a run that its task's change has overtaken tells of the words that it has carried out, and posts as the task says now", async () => {
    const onProjectSync = vi.fn();
    const { scheduler } = start({
      onProjectSync,
      async run(task, { publishing }) {
        const autoPublish = { enabled: true, platforms: ["douyin"] };
        scheduler.updateTask(task.id, { prompt: "画一只长颈鹿", autoPublish });
        return { ...done, reply: publishing().platforms.join() };
      },
    });
    const { id } = create(scheduler, { ...daily, prompt: "画一只熊猫" });
    await scheduler.executeTask(id);
    expect(onProjectSync.mock.lastCall).toMatchObject([{ prompt: "画一只熊猫" }, { reply: "douyin" }]);
  });

  // A pause stops the posts only when it comes after the start; whoever starts a paused task by
  // hand wants its posts. A one-time task that has switched itself off after its time is not
  // paused, so it posts unless someone stops it.
  type Change = (scheduler: Started, id: string) => void;
  const pause: Change = (scheduler, id) => scheduler.toggleTask(id, false);
  const pauseAll: Change = (scheduler) => scheduler.setGlobalPaused(true);
  const leave: Change = () => {};
  const once = { mode: "once" as const, runAt: "2026-12-26T09:00:00+08:00" };
  it.each<[string, Change, Change, boolean, TaskInput["schedule"]?]>([
    ["is paused while it works posts nothing", leave, pause, false],
    ["runs when all are paused posts nothing", leave, pauseAll, false],
    ["was started by hand while paused posts", pause, leave, true],
    ["was started by hand while all are paused posts", pauseAll, leave, true],
    ["was started by hand while all are paused, and is paused itself, posts nothing", pauseAll, pause, false],
    ["has no further time posts", leave, leave, true, once],
    ["has no further time, and is stopped, posts nothing", leave, pause, false, once],
  ])("a task that %s", async (_, before, during, isPosted, schedule = daily.schedule) => {
    const posts: boolean[] = [];
    const { scheduler } = start({
      async run({ id }, { publishing }) {
        during(scheduler, id);
        posts.push(publishing().enabled);
        return done;
      },
    });
    const autoPublish = { enabled: true, platforms: ["douyin"] };
    const { id } = create(scheduler, { ...daily, schedule, autoPublish });
    before(scheduler, id);
    // `leave` is compared by identity: with no change beforehand the task waits for nine o'clock,
    // otherwise it is started by hand, since a paused task has no planned run.
    if (before === leave) await vi.advanceTimersByTimeAsync(2 * MINUTE);
    else await scheduler.executeTask(id);
    expect(posts).toEqual([isPosted]);
  });

  // In the first round the signal is taken while the task is paused, and switching the task on
  // leaves it alone. In the second the task is on and is paused afterwards, which aborts the
  // signal. A signal thus reacts only to what happens after it was handed out.
  it("a post that is being filled in ends when its task is paused; one that was only paused for a moment before is made", async () => {
    const posts: boolean[] = [];
    const { scheduler } = start({
      async run({ id }, { postSignal }) {
        for (const isOn of [true, false]) {
          scheduler.toggleTask(id, !isOn);
          const signal = postSignal();
          scheduler.toggleTask(id, isOn);
          posts.push(!signal.aborted);
        }
        return done;
      },
    });
    const { id } = create(scheduler, { ...daily, autoPublish: { enabled: true, platforms: ["douyin"] } });
    await scheduler.executeTask(id);
    expect(posts).toEqual([true, false]);
  });

  // The rename has to reach the running work as well as the stored task, or the later deletion
  // would not be matched to the run. An empty new name means that the project is gone, and this
  // aborts the run.
  it("follows a project to its new name, and stops working for one that was deleted", async () => {
    const signals: AbortSignal[] = [];
    const run: SchedulerOptions["run"] = (task, { signal, onWorkspace }) => {
      signals.push(signal);
      onWorkspace(task.targetProject);
      return new Promise(() => {});
    };
    const { scheduler } = start({ run });
    const { id } = create(scheduler, { ...daily, canvasMode: "existing-project", targetProject: "旧名" });
    scheduler.runNow(id);
    scheduler.projectMoved("旧名", "新名");
    const [task] = scheduler.snapshot().tasks;
    expect([task!.targetProject, task!.running!.workspace]).toEqual(["新名", "新名"]);
    scheduler.projectMoved("新名", "");
    expect(signals[0]!.aborted).toBe(true);
  });

  // The date goes back an hour while the run is at work. A difference of two dates would give 5
  // seconds minus an hour, a negative length.
  it("how long a run took does not hang on the date", async () => {
    let end = (_: Outcome) => {};
    const { scheduler } = start({ run: () => new Promise((resolve) => (end = resolve)) });
    scheduler.runNow(create(scheduler).id);
    await vi.advanceTimersByTimeAsync(5000);
    vi.setSystemTime(Date.now() - 60 * MINUTE);
    end(done);
    await vi.advanceTimersByTimeAsync(0);
    expect(scheduler.runs()[0]!.elapsedMs).toBe(5000);
  });

  // The mock rejects with the reason of the abort, as work does that is stopped early. That reason
  // must not show up as an error on the card.
  it("a run that is stopped before it has begun tells of no error", async () => {
    const { scheduler } = start({
      run: (_, { signal }) =>
        new Promise((_, reject) => signal.addEventListener("abort", () => reject(signal.reason))),
    });
    const { id } = create(scheduler);
    scheduler.runNow(id);
    scheduler.stopRun(id);
    await vi.advanceTimersByTimeAsync(0);
    expect(scheduler.snapshot().tasks[0]).toMatchObject({ lastStatus: "cancelled", lastError: "" });
  });

  // The run reports a failure after it was stopped, and the stop wins: the task ends as cancelled.
  it("one run of a task at a time; a stopped one ends as cancelled", async () => {
    let end = (_: Outcome) => {};
    const { scheduler } = start({ run: () => new Promise((resolve) => (end = resolve)) });
    const { id } = create(scheduler);
    expect(scheduler.runNow(id).ok).toBe(true);
    expect(scheduler.runNow(id).ok).toBe(false);
    expect(scheduler.shouldMinimizeToTray()).toBe(true);
    scheduler.stopRun(id);
    end(failed);
    await vi.advanceTimersByTimeAsync(0);
    expect(scheduler.snapshot().tasks[0]).toMatchObject({ lastStatus: "cancelled", running: null });
  });
});

// Pages see only the mask and send it back with their next change. Taken literally, it would
// overwrite the real secret, so an incoming mask has to mean "unchanged".
it("keeps a webhook's secret from pages and the disk, also when its mask comes back", () => {
  const { scheduler } = start();
  const notify = {
    webhookEnabled: true,
    webhookUrl: "https://oapi.dingtalk.com/robot/send",
    webhookSecret: "geheim",
  };
  const { id } = create(scheduler, { ...daily, notify });
  expect(JSON.stringify(scheduler.snapshot())).not.toContain("geheim");
  expect(readFileSync(join(userData, "schedules.json"), "utf8")).toContain("sealed:geheim");
  scheduler.updateTask(id, { notify: { webhookSecret: HIDDEN_SECRET } });
  expect(scheduler.webhookSecret(id)).toBe("geheim");
});

// The second start cannot open the sealed secret, yet its change of name writes the tasks again.
// The sealed text must survive that write as it was, for the third start to open.
it("a start without the system's keychain leaves a webhook's secret to the next one", () => {
  const { id } = create(start().scheduler, { ...daily, notify: { webhookSecret: "geheim" } });
  const secrets = { seal: String, open: () => "" };
  const { scheduler } = start({ store: createScheduleStore({ userData, secrets, log: () => {} }) });
  scheduler.updateTask(id, { name: "晚报" });
  expect(start().scheduler.webhookSecret(id)).toBe("geheim");
});

it.each([
  [{ ...daily, name: " " }, "请填写任务名称"],
  [{ ...daily, prompt: "" }, "请填写任务指令（Prompt）"],
  [{ ...daily, schedule: { mode: "daily", time: "25:00" } }, "每天执行时间格式无效，请使用 HH:mm"],
  [{ ...daily, schedule: { mode: "weekly", weekdays: [] } }, "请至少选择一天（周日到周六）"],
  [
    { ...daily, schedule: { mode: "cron", cron: "0 9 * *" } },
    "Cron 表达式必须为 5 段或 6 段空格分隔格式（例如：0 9 * * *）",
  ],
  [{ ...daily, canvasMode: "existing-project" }, "选择「追加到指定项目」时请指定目标项目"],
  [
    { ...daily, notify: { webhookEnabled: true, webhookUrl: "ftp://x" } },
    "Webhook 仅支持 HTTPS 地址（本地调试允许 localhost / 127.0.0.1）",
  ],
] as [TaskInput, string][])("refuses what cannot run: %#", (input, error) => {
  // The whole answer is compared, so the wording that the user reads is fixed here along with the
  // refusal.
  expect(start().scheduler.createTask(input)).toEqual({ ok: false, error });
});

// A pause of all tasks does not count against a running bot, but the user's setting stands above
// both.
it("a running chat bot keeps the program in the tray, also while all tasks are paused", () => {
  const { scheduler } = start({ hasActiveChannels: () => true });
  scheduler.setGlobalPaused(true);
  expect(scheduler.shouldMinimizeToTray()).toBe(true);
  scheduler.updateSettings({ trayKeepAlive: false });
  expect(scheduler.shouldMinimizeToTray()).toBe(false);
});
