import type { AgentRunSummary } from "../../common/records/agent";
import type {
  ScheduledTask,
  ScheduleRetry,
  ScheduleRun,
  ScheduleTrigger,
} from "../../common/records/schedules";
import { steadyNow } from "../../common/steady-time";
import { hundredths, reasonOf, sum } from "../../common/values";
import { NOTHING_DONE } from "../agent/run/truth";
import type { Clock } from "./clock";
import type { Outcome, RunOrder, Spent } from "./run";
import type { TaskList } from "./task-list";

const MAX_RUNS = 200;
/** A monthly task keeps its last runs, however often others have run since. */
const RUNS_OF_EACH = 5;
/** By its id the agent's tools know a scheduled run. */
export const RUN_PREFIX = "sched-run-";

export interface ExecutionOptions {
  run(task: ScheduledTask, order: RunOrder): Promise<Outcome>;
  /** Who pays at this moment. */
  payer(): string | null;
  /** What the agent had spent and done in a run that was cut off. */
  leftBy(runId: string): Pick<AgentRunSummary, "credits" | "modelCredits" | "record"> | undefined;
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
  /** It has paused its task itself, as the task told it to: what it has made is still posted. */
  isLast: boolean;
  /** Ends a post that is not wanted any more. */
  callOffPost(): void;
  ended: Promise<ScheduleRun>;
}

const SKIPPED = "到点时上一次还没结束，已跳过";
const DAY = 24 * 3_600_000;

const isPlanned = (trigger: ScheduleTrigger) => trigger === "schedule" || trigger === "misfire";
const cents = (credits: number) => Math.max(0, hundredths(credits));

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

  /** What is off; a task without a further time is not paused. */
  const pauses = ({ enabled, isOver }: ScheduledTask) => ({
    all: file.globalPaused,
    own: !enabled && !isOver,
  });

  /** `failed`: the run of which this is another try. */
  function begin(task: ScheduledTask, trigger: ScheduleTrigger, failed?: ScheduleRun): Running {
    const again = failed?.retry;
    clock.cancelRetry(task.id);
    const present = options.payer() ?? "";
    // Whoever starts it by hand has agreed to pay for it.
    const owner = trigger === "manual" ? present : again?.owner || task.owner || present;
    const startedAt = now();
    const run: ScheduleRun = {
      runId:
        again?.checkpointId || `${RUN_PREFIX}${startedAt.toString(36)}-${task.id.replace(/^sched-/, "")}`,
      taskId: task.id,
      taskName: task.name,
      trigger,
      status: "running",
      workspace: failed?.workspace ?? "",
      credits: 0,
      modelCredits: 0,
      elapsedMs: 0,
      reply: "",
      error: "",
      startedAt: new Date(startedAt).toISOString(),
      finishedAt: "",
    };
    const stop = new AbortController();
    const entry: Running = { run, stop, isLast: false, callOffPost() {}, ended: Promise.resolve(run) };
    running.set(task.id, entry);
    release ||= options.keepAwake();
    runs.unshift(run);
    dropOldRuns();
    // Noted before its time is crossed off: whenever the program ends, one of both tells of it.
    saveRuns();
    if (!task.owner) put({ ...task, owner });
    if (isPlanned(trigger)) clock.moveOn(find(task.id) ?? task);
    save();
    entry.ended = carryOut(task, entry, owner, again);
    changed();
    return entry;
  }

  async function carryOut(
    task: ScheduledTask,
    entry: Running,
    owner: string,
    again?: ScheduleRetry,
  ): Promise<ScheduleRun> {
    const { run, stop } = entry;
    const { signal } = stop;
    const atStart = pauses(task);
    const begunAt = steadyNow();
    const tries = again?.tries ?? 0;
    // A continued run counts from its beginning.
    const before = again?.checkpointId ? again : { credits: 0, modelCredits: 0 };
    let outcome: Outcome | undefined;
    /** Whoever has started a paused task by hand wants its post. */
    function isPaused() {
      const { all, own } = pauses(find(task.id) ?? task);
      return (all && !atStart.all) || (own && !atStart.own && !entry.isLast);
    }
    function publishing() {
      const { autoPublish } = find(task.id) ?? task;
      return isPaused() ? { ...autoPublish, enabled: false, isPaused: true } : autoPublish;
    }
    function noteSpent({ credits, modelCredits }: Spent) {
      run.credits = cents(credits - before.credits);
      run.modelCredits = cents(modelCredits - before.modelCredits);
    }
    try {
      const order = {
        runId: run.runId,
        owner,
        resumeRunId: again?.checkpointId ?? "",
        isReworded: again !== undefined && again.prompt !== task.prompt,
        workspace: run.workspace,
        hasRetries: tries < task.retryCount,
        signal,
        publishing,
        postSignal() {
          const post = new AbortController();
          entry.callOffPost = () => publishing().enabled || post.abort();
          return post.signal;
        },
        onWorkspace(name: string) {
          run.workspace = name;
          saveRuns();
          changed();
        },
        onStep({ credits, modelCredits }: Spent, lines: Record<string, string> = {}) {
          noteSpent({ credits, modelCredits });
          run.soFar = { ...run.soFar, ...lines };
          saveRuns();
        },
      };
      outcome = await options.run(task, order);
      const { status, reply, error } = outcome;
      Object.assign(run, { status, reply, error });
      run.workspace = outcome.workspace;
      noteSpent(outcome);
    } catch (error) {
      // What a stop throws is no news to whoever has pressed it.
      Object.assign(run, { status: "failed", error: signal.aborted ? "" : reasonOf(error) });
    }
    if (signal.aborted) run.status = "cancelled";
    // The program ends and took the run with it: the next start tells of that.
    else if (run.status === "cancelled" && !clock.isStarted()) {
      Object.assign(run, { status: "running", reply: "", error: "" });
      saveRuns();
      return run;
    }
    delete run.soFar;
    run.elapsedMs = Math.round(steadyNow() - begunAt);
    running.delete(task.id);
    allowSleep();
    const current = find(task.id);
    // Without a checkpoint all would be done anew, and paid for again. What could not even begin leaves it as it was.
    const { checkpointId, isFree, isForbidden } = outcome ?? {
      checkpointId: again?.checkpointId ?? "",
      isFree: true,
    };
    const mayTryAgain = run.status === "failed" && !isForbidden && (checkpointId !== "" || isFree);
    if (current && mayTryAgain && tries < current.retryCount && !file.globalPaused && !isPaused()) {
      run.retry = {
        tries: tries + 1,
        checkpointId,
        owner,
        prompt: (!outcome && again?.prompt) || task.prompt,
        credits: before.credits + run.credits,
        modelCredits: before.modelCredits + run.modelCredits,
      };
      planRetry(run, now());
    }
    await settleRun(task, run);
    return run;
  }

  function planRetry(failed: ScheduleRun, failedAt: number) {
    clock.retryLater(failed.taskId, failedAt, () => {
      const task = find(failed.taskId);
      if (task && !running.has(task.id)) begin(task, "retry", failed);
    });
  }

  /** What was to be tried again when the program ended. */
  function resumeRetries() {
    for (const run of runs.filter(({ retry }) => retry)) {
      const failedAt = Date.parse(run.finishedAt);
      if (now() - failedAt <= DAY) planRetry(run, failedAt);
      else {
        clock.cancelRetry(run.taskId);
        run.error += "\n程序没有运行，没有再重试";
        saveRuns();
      }
    }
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
    // Its words may have changed since: the conversation has those that were carried out.
    options.onProjectSync(given ?? task, run);
    const undelivered = await options.tell(task, run).catch((error) => [String(error?.message ?? error)]);
    if (undelivered.length === 0) return;
    run.undelivered = undelivered;
    log(`[schedule] 「${task.name}」${undelivered.join("；")}`);
    saveRuns();
    changed();
  }

  function startPlanned(task: ScheduledTask, trigger: ScheduleTrigger) {
    const current = running.get(task.id)?.run;
    if (!current) return void begin(task, trigger);
    // A run of many hours skips many times, and one entry tells of them all.
    const isTold = runs
      .slice(0, runs.indexOf(current))
      .some(({ taskId, error }) => taskId === task.id && error === SKIPPED);
    if (!isTold) list.noteMissed(task, SKIPPED);
    clock.moveOn(task);
    save();
  }

  /** Whoever would run it again must know what there is already. */
  function tellCutOff(run: ScheduleRun): string {
    const left = options.leftBy(run.runId);
    // The checkpoint of a run that was tried again counts from its beginning.
    const earlier = runs.filter((one) => one !== run && one.runId === run.runId);
    const own = (field: keyof Spent) =>
      Math.max(run[field], cents((left?.[field] ?? 0) - sum(earlier.map((one) => one[field]))));
    Object.assign(run, { credits: own("credits"), modelCredits: own("modelCredits") });
    const lines = Object.entries(run.soFar ?? {}).map(([what, outcome]) => `${what}：${outcome}`);
    const record = left?.record === NOTHING_DONE ? "" : left?.record;
    const { credits, modelCredits, workspace } = run;
    const spent = `，已花费 ${hundredths(credits + modelCredits)} 积分`;
    const head = `程序退出时任务被中断${credits > 0 ? spent : ""}`;
    if (credits === 0 && !record && lines.length === 0) return head;
    const where = [workspace && `项目「${workspace}」`, lines.length > 0 && "上面列出的内容"].filter(Boolean);
    return [head, record, ...lines, `先看看${where.join("和") || "有没有结果"}，再决定要不要重新执行`]
      .filter(Boolean)
      .join("\n");
  }

  /** Runs that the program's end took with it. */
  function settleInterrupted() {
    for (const run of runs.filter(({ status }) => status === "running")) {
      const task = find(run.taskId);
      // The program may have ended before the time was crossed off.
      if (isPlanned(run.trigger) && task?.nextRunAt && task.nextRunAt <= run.startedAt) clock.moveOn(task);
      Object.assign(run, { status: "failed", error: tellCutOff(run) });
      delete run.soFar;
      void settleRun(undefined, run);
    }
  }

  /** Tasks, or the pause of all, have changed. */
  function callOffPosts() {
    for (const entry of running.values()) entry.callOffPost();
  }

  return { running, begin, callOffPosts, startPlanned, settleInterrupted, resumeRetries, allowSleep };
}
