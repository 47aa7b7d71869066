import type { ScheduledTask, ScheduleRun, ScheduleTrigger } from "../../common/records/schedules";
import { reasonOf } from "../../common/values";
import type { Clock } from "./clock";
import type { Outcome, RunOrder } from "./run";
import type { TaskList } from "./task-list";

const MAX_RUNS = 200;
/** A monthly task keeps its last runs, however often others have run since. */
const RUNS_OF_EACH = 5;
/** By its id the agent's tools know a scheduled run. */
export const RUN_PREFIX = "sched-run-";

export interface ExecutionOptions {
  run(task: ScheduledTask, order: RunOrder): Promise<Outcome>;
  /** Answers the notices that could not be delivered. */
  tell(task: ScheduledTask, run: ScheduleRun): Promise<string[]>;
  /** The run's prompt and reply belong into its project's conversation. */
  onProjectSync(task: ScheduledTask, run: ScheduleRun): void;
  /** Answers how to let the computer sleep again. */
  keepAwake(): (() => void) | false;
  log(line: string): void;
}

interface Surroundings {
  list: TaskList;
  clock: Pick<Clock, "moveOn" | "isStarted" | "retryLater" | "cancelRetry">;
  changed(): void;
  now(): number;
}

export interface Running {
  run: ScheduleRun;
  /** Stopped by the user, and not by the program's end. */
  stop: AbortController;
  ended: Promise<ScheduleRun>;
}

/** A further try of a run that failed. */
interface Again {
  tries: number;
  failed: ScheduleRun;
  checkpointId: string;
  /** What all tries so far have spent. */
  spent: Pick<Outcome, "credits" | "modelCredits">;
}

const isPlanned = (trigger: ScheduleTrigger) => trigger === "schedule" || trigger === "misfire";
const cents = (credits: number) => Math.max(0, Math.round(credits * 100) / 100);

/** Carries tasks out, notes how they ended, and tries failed ones again. */
export function createExecutions(options: ExecutionOptions & Surroundings) {
  const { list, clock, changed, now, log } = options;
  const { file, runs, find, put, save, saveRuns } = list;
  const running = new Map<string, Running>();
  let release: (() => void) | false = false;

  function allowSleep() {
    if (running.size > 0 || !release) return;
    release();
    release = false;
  }

  function dropOldRuns() {
    const counts = new Map<string, number>();
    const kept = runs.filter(({ taskId }, at) => {
      const count = (counts.get(taskId) ?? 0) + 1;
      counts.set(taskId, count);
      return at < MAX_RUNS || (count <= RUNS_OF_EACH && find(taskId));
    });
    runs.splice(0, runs.length, ...kept);
  }

  function begin(task: ScheduledTask, trigger: ScheduleTrigger, again?: Again): Running {
    clock.cancelRetry(task.id);
    const startedAt = now();
    const run: ScheduleRun = {
      runId:
        again?.checkpointId || `${RUN_PREFIX}${startedAt.toString(36)}-${task.id.replace(/^sched-/, "")}`,
      taskId: task.id,
      taskName: task.name,
      trigger,
      status: "running",
      workspace: again?.failed.workspace ?? "",
      credits: 0,
      modelCredits: 0,
      elapsedMs: 0,
      reply: "",
      error: "",
      startedAt: new Date(startedAt).toISOString(),
      finishedAt: "",
    };
    const entry: Running = { run, stop: new AbortController(), ended: Promise.resolve(run) };
    running.set(task.id, entry);
    release ||= options.keepAwake();
    runs.unshift(run);
    dropOldRuns();
    // Noted before its time is crossed off: whenever the program ends, one of both tells of it.
    saveRuns();
    if (isPlanned(trigger)) {
      clock.moveOn(task);
      save();
    }
    entry.ended = carryOut(task, entry, again);
    changed();
    return entry;
  }

  async function carryOut(task: ScheduledTask, { run, stop }: Running, again?: Again): Promise<ScheduleRun> {
    const { signal } = stop;
    const spent = again?.spent ?? { credits: 0, modelCredits: 0 };
    let outcome: Outcome | undefined;
    try {
      const order = {
        runId: run.runId,
        resumeRunId: again?.checkpointId ?? "",
        workspace: run.workspace,
        signal,
        onWorkspace(name: string) {
          run.workspace = name;
          saveRuns();
          changed();
        },
      };
      outcome = await options.run(task, order);
      const { status, reply, error } = outcome;
      Object.assign(run, { status, reply, error });
      run.workspace = outcome.workspace || run.workspace;
      // A continued run counts from its beginning.
      run.credits = cents(outcome.credits - (again?.checkpointId ? spent.credits : 0));
      run.modelCredits = cents(outcome.modelCredits - (again?.checkpointId ? spent.modelCredits : 0));
    } catch (error) {
      Object.assign(run, { status: "failed", error: reasonOf(error) });
    }
    if (signal.aborted) run.status = "cancelled";
    // The program ends and took the run with it: the next start tells of that.
    else if (run.status === "cancelled" && !clock.isStarted()) {
      run.status = "running";
      return run;
    }
    run.elapsedMs = now() - Date.parse(run.startedAt);
    running.delete(task.id);
    allowSleep();
    const current = find(task.id);
    const tries = again?.tries ?? 0;
    // Without a checkpoint all would be done anew, and paid for again.
    const { checkpointId = "", isFree = true } = outcome ?? {};
    const mayTryAgain = run.status === "failed" && (checkpointId !== "" || isFree);
    if (current && mayTryAgain && tries < current.retryCount && clock.isStarted() && !file.globalPaused) {
      const next = { tries: tries + 1, failed: run, checkpointId, spent: outcome ?? spent };
      const start = () => {
        const latest = find(task.id);
        if (latest && !running.has(task.id)) begin(latest, "retry", next);
      };
      clock.retryLater(task.id, start);
    }
    await settleRun(task, run);
    return run;
  }

  /** What has ended is noted first, and told then. */
  async function settleRun(given: ScheduledTask | undefined, run: ScheduleRun) {
    run.finishedAt = new Date(now()).toISOString();
    const current = find(run.taskId);
    if (current) {
      put({
        ...current,
        lastRunAt: run.finishedAt,
        lastStatus: run.status,
        lastError: run.error,
        lastWorkspace: run.workspace || current.lastWorkspace,
      });
      save();
    }
    saveRuns();
    changed();
    const task = current ?? given;
    if (!task) return;
    options.onProjectSync(task, run);
    const undelivered = await options.tell(task, run).catch((error) => [String(error?.message ?? error)]);
    if (undelivered.length === 0) return;
    run.undelivered = undelivered;
    log(`[schedule] 「${task.name}」${undelivered.join("；")}`);
    saveRuns();
    changed();
  }

  function startPlanned(task: ScheduledTask, trigger: ScheduleTrigger) {
    if (!running.has(task.id)) return void begin(task, trigger);
    clock.moveOn(task);
    save();
    log(`[schedule] 「${task.name}」上一次还没结束，跳过这一次`);
  }

  /** Runs that the program's end took with it. */
  function settleInterrupted() {
    for (const run of runs.filter(({ status }) => status === "running")) {
      const task = find(run.taskId);
      // The program may have ended before the time was crossed off.
      if (isPlanned(run.trigger) && task?.nextRunAt && task.nextRunAt <= run.startedAt) clock.moveOn(task);
      Object.assign(run, { status: "failed", error: "程序退出时任务被中断" });
      void settleRun(undefined, run);
    }
  }

  return { running, begin, startPlanned, settleInterrupted, allowSleep };
}
