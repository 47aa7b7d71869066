import type {
  ScheduledTask,
  ScheduleRun,
  ScheduleSettings,
  ScheduleSnapshot,
  ScheduleTrigger,
  TaskInput,
} from "../../common/records/schedules";
import { reasonOf, trimmedText } from "../../common/values";
import type { Outcome, RunOrder } from "./run";
import { type createScheduleStore, readSettings } from "./store";
import { buildTask, plan } from "./tasks";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** Timers stand still while the computer sleeps and do not hear of a clock that is set, so they look again soon. */
const LONGEST_TIMER = MINUTE / 2;
const REPORT_DELAY = 250;
const MAX_RUNS = 200;
/** By its id the agent's tools know a scheduled run. */
export const RUN_PREFIX = "sched-run-";
/** In place of a secret that a page does not get to see; given back, it leaves the secret as it is. */
export const HIDDEN_SECRET = "••••••••";

export interface SchedulerOptions {
  store: ReturnType<typeof createScheduleStore>;
  run(task: ScheduledTask, order: RunOrder): Promise<Outcome>;
  /** Answers the notices that could not be delivered. */
  tell(task: ScheduledTask, run: ScheduleRun): Promise<string[]>;
  onChanged(snapshot: ScheduleSnapshot): void;
  onSettingsChanged(settings: ScheduleSettings): void;
  /** The run's prompt and reply belong into its project's conversation. */
  onProjectSync(task: ScheduledTask, run: ScheduleRun): void;
  /** Answers how to let the computer sleep again. */
  keepAwake(): (() => void) | false;
  log(line: string): void;
  now?: () => number;
  retryWait?: number;
  stagger?: number;
}

interface Running {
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

export type Answer<Data> = { ok: true; data: Data } | { ok: false; error: string; data?: Data };
export type Scheduler = ReturnType<typeof createScheduler>;

const refuse = (error: string) => ({ ok: false as const, error });
const UNKNOWN = "找不到该定时任务";
const cents = (credits: number) => Math.max(0, Math.round(credits * 100) / 100);

/** Starts tasks at their times, once each, also over restarts, sleep and a changed clock. */
export function createScheduler(options: SchedulerOptions) {
  const { store, log, now = Date.now, retryWait = 5 * MINUTE, stagger = 1500 } = options;
  const { file, runs } = store.read();
  const timers = new Map<string, NodeJS.Timeout>();
  /** Failed runs that get another try, and missed ones that wait for their turn. */
  const retries = new Map<string, NodeJS.Timeout>();
  const missed = new Map<string, NodeJS.Timeout>();
  const running = new Map<string, Running>();
  let report: NodeJS.Timeout | undefined;
  let release: (() => void) | false = false;
  let started = false;

  const find = (id: unknown) => file.tasks.find((task) => task.id === trimmedText(id));
  const forPage = (task: ScheduledTask): ScheduledTask => ({
    ...task,
    notify: { ...task.notify, webhookSecret: task.notify.webhookSecret && HIDDEN_SECRET },
  });

  const snapshot = (): ScheduleSnapshot => ({
    globalPaused: file.globalPaused,
    settings: { ...file.settings },
    enabledCount: file.tasks.filter((task) => task.enabled).length,
    runningCount: running.size,
    tasks: file.tasks.map((task) => ({ ...forPage(task), running: running.get(task.id)?.run ?? null })),
  });

  function changed(atOnce = false) {
    clearTimeout(report);
    report = undefined;
    const tell = () => {
      report = undefined;
      try {
        options.onChanged(snapshot());
      } catch (error) {
        log(`[schedule] ${reasonOf(error)}`);
      }
    };
    if (atOnce) tell();
    else report = setTimeout(tell, REPORT_DELAY);
  }

  const save = () => store.saveTasks(file);

  /** The caller saves, once for all its changes. */
  function put(task: ScheduledTask) {
    file.tasks = file.tasks.map((one) => (one.id === task.id ? task : one));
  }

  function cancel(waiting: Map<string, NodeJS.Timeout>, id: string) {
    clearTimeout(waiting.get(id));
    waiting.delete(id);
  }

  /** Whoever pauses a task also means what it would do in a moment. */
  function calm(id: string) {
    for (const waiting of [timers, retries, missed]) cancel(waiting, id);
  }

  function arm(task: ScheduledTask) {
    cancel(timers, task.id);
    if (!started || file.globalPaused || !task.enabled || !task.nextRunAt) return;
    const wait = Math.max(0, Date.parse(task.nextRunAt) - now());
    timers.set(
      task.id,
      setTimeout(() => due(task.id), Math.min(wait, LONGEST_TIMER)),
    );
  }

  /** Moves the task on to its next time, so that this one cannot start it twice. */
  function moveOn(task: ScheduledTask): ScheduledTask {
    const next = plan(task, Math.max(now(), Date.parse(task.nextRunAt) || 0));
    put(next);
    arm(next);
    return next;
  }

  /** When the clock was ahead as the task was planned, its time lies too far away. */
  function isTooFar(task: ScheduledTask): boolean {
    if (task.schedule.mode === "once") return false;
    const soon = plan(task, now()).nextRunAt;
    return soon !== "" && task.nextRunAt > plan(task, Date.parse(soon)).nextRunAt;
  }

  function due(id: string) {
    const task = find(id);
    if (!task?.nextRunAt) return;
    const late = now() - Date.parse(task.nextRunAt);
    if (late > MINUTE) return void catchUp();
    if (late >= 0) return startPlanned(task, "schedule");
    if (!isTooFar(task)) return arm(task);
    moveOn({ ...task, nextRunAt: "" });
    save();
    changed(true);
  }

  function startPlanned(task: ScheduledTask, trigger: ScheduleTrigger) {
    if (!running.has(task.id)) return void begin(task, trigger);
    moveOn(task);
    save();
    log(`[schedule] 「${task.name}」上一次还没结束，跳过这一次`);
  }

  /** Times that passed while the program was off or the computer slept. */
  function catchUp(): { checked: number; triggered: string[] } {
    if (!started || file.globalPaused) return { checked: 0, triggered: [] };
    const triggered: string[] = [];
    let checked = 0;
    for (const task of [...file.tasks]) {
      const late = task.enabled && task.nextRunAt ? now() - Date.parse(task.nextRunAt) : -1;
      if (late < 0 || missed.has(task.id)) continue;
      checked += 1;
      const isDue = late <= MINUTE;
      if (!isDue && (task.misfirePolicy !== "run-once" || late > DAY)) {
        noteOver(moveOn(task), "到点时程序没有运行，已错过");
        continue;
      }
      // It stays due until its turn: should the program end before, the next start finds it.
      cancel(timers, task.id);
      const start = () => {
        missed.delete(task.id);
        const current = find(task.id);
        if (current?.enabled) startPlanned(current, isDue ? "schedule" : "misfire");
      };
      missed.set(task.id, setTimeout(start, triggered.length * stagger));
      triggered.push(task.id);
    }
    if (checked > 0) {
      save();
      changed(true);
    }
    return { checked, triggered };
  }

  /** A task without a further time that never ran would look as if it had been done. */
  function noteOver(task: ScheduledTask, lastError: string) {
    if (!task.enabled) put({ ...task, lastStatus: "failed", lastError });
  }

  function begin(task: ScheduledTask, trigger: ScheduleTrigger, again?: Again): Running {
    cancel(retries, task.id);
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
    runs.splice(MAX_RUNS);
    // Noted before its time is crossed off: whenever the program ends, one of both tells of it.
    store.saveRuns(runs);
    if (trigger === "schedule" || trigger === "misfire") {
      moveOn(task);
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
          store.saveRuns(runs);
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
    else if (run.status === "cancelled" && !started) {
      run.status = "running";
      return run;
    }
    run.elapsedMs = now() - Date.parse(run.startedAt);
    running.delete(task.id);
    if (running.size === 0 && release) {
      release();
      release = false;
    }
    const current = find(task.id);
    const tries = again?.tries ?? 0;
    // Without a checkpoint all would be done anew, and paid for again.
    const { checkpointId = "", isFree = true } = outcome ?? {};
    const mayTryAgain = run.status === "failed" && (checkpointId !== "" || isFree);
    if (current && mayTryAgain && tries < current.retryCount && started && !file.globalPaused) {
      const next = { tries: tries + 1, failed: run, checkpointId, spent: outcome ?? spent };
      const start = () => {
        const latest = find(task.id);
        if (latest && !running.has(task.id)) begin(latest, "retry", next);
      };
      retries.set(task.id, setTimeout(start, retryWait));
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
    store.saveRuns(runs);
    changed();
    const task = current ?? given;
    if (!task) return;
    options.onProjectSync(task, run);
    const undelivered = await options.tell(task, run).catch((error) => [String(error?.message ?? error)]);
    if (undelivered.length === 0) return;
    run.undelivered = undelivered;
    log(`[schedule] 「${task.name}」${undelivered.join("；")}`);
    store.saveRuns(runs);
    changed();
  }

  /** What runs at this moment is left alone; the change counts from the next time on. */
  function settle(task: ScheduledTask): Answer<ScheduledTask> {
    save();
    if (task.enabled) cancel(missed, task.id);
    else calm(task.id);
    arm(task);
    changed(true);
    return { ok: true, data: forPage(task) };
  }

  const rules = () => ({
    now: now(),
    defaultMaxCredits: file.settings.defaultMaxCredits,
  });

  function stopRun(id: unknown): Answer<ScheduleRun> {
    const entry = running.get(trimmedText(id));
    if (!entry) return refuse("这个任务没有在执行");
    entry.stop.abort();
    return { ok: true, data: entry.run };
  }

  function startNow(id: unknown): Running | string {
    const task = find(id);
    if (!task) return UNKNOWN;
    if (running.has(task.id)) return `「${task.name}」正在执行，请等它结束`;
    return begin(task, "manual");
  }

  return {
    snapshot,
    runningCount: () => running.size,

    createTask(input: TaskInput): Answer<ScheduledTask> {
      const built = buildTask(input ?? {}, rules());
      if ("error" in built) return refuse(built.error);
      file.tasks.unshift(built.task);
      return settle(built.task);
    },

    updateTask(id: string, patch: TaskInput): Answer<ScheduledTask> {
      const old = find(id);
      if (!old) return refuse(`找不到定时任务 ${id}`);
      const notify = { ...patch.notify };
      if (notify.webhookSecret === HIDDEN_SECRET) delete notify.webhookSecret;
      const built = buildTask({ ...patch, notify }, rules(), old);
      if ("error" in built) return refuse(built.error);
      put(built.task);
      return settle(built.task);
    },

    toggleTask(id: string, enabled?: boolean): Answer<ScheduledTask> {
      const old = find(id);
      if (!old) return refuse(UNKNOWN);
      const wanted = typeof enabled === "boolean" ? enabled : !old.enabled;
      const built = buildTask({ enabled: wanted }, rules(), old);
      if ("error" in built) return refuse(built.error);
      put(built.task);
      return settle(built.task);
    },

    deleteTask(id: string): Answer<ScheduledTask> {
      const task = find(id);
      if (!task) return refuse(UNKNOWN);
      stopRun(task.id);
      calm(task.id);
      file.tasks = file.tasks.filter((one) => one.id !== task.id);
      save();
      changed(true);
      return { ok: true, data: forPage(task) };
    },

    /** Runs the task once now and answers when it has ended. */
    async executeTask(id: string): Promise<Answer<ScheduleRun>> {
      const entry = startNow(id);
      if (typeof entry === "string") return refuse(entry);
      const run = await entry.ended;
      return run.status === "succeeded"
        ? { ok: true, data: run }
        : { ok: false, error: run.error, data: run };
    },

    /** As `executeTask`, answered at the start. */
    runNow(id: string): Answer<ScheduleRun> {
      const entry = startNow(id);
      return typeof entry === "string" ? refuse(entry) : { ok: true, data: entry.run };
    },

    stopRun,

    runs: (id = "", limit = 50): ScheduleRun[] =>
      runs.filter((run) => !id || run.taskId === id).slice(0, Math.max(1, Number(limit) || 50)),

    settings: () => ({ ...file.settings }),

    updateSettings(patch: Partial<ScheduleSettings>): Answer<ScheduleSettings> {
      file.settings = readSettings(patch, file.settings);
      save();
      options.onSettingsChanged({ ...file.settings });
      changed(true);
      return { ok: true, data: { ...file.settings } };
    },

    setGlobalPaused(paused: boolean): Answer<ScheduleSnapshot> {
      file.globalPaused = paused === true;
      for (const task of file.tasks) {
        if (file.globalPaused) calm(task.id);
        else if (task.enabled)
          noteOver(moveOn({ ...task, nextRunAt: "" }), "到点时定时任务已全部暂停，已错过");
      }
      save();
      changed(true);
      return { ok: true, data: snapshot() };
    },

    /** A project has another name now, or none when it was deleted: nobody waits for what would be made for it. */
    projectMoved(from: string, to: string) {
      for (const { run, stop } of running.values()) if (!to && run.workspace === from) stop.abort();
      if (!to) return;
      for (const run of runs) if (run.workspace === from) run.workspace = to;
      const follow = (name: string) => (name === from ? to : name);
      file.tasks = file.tasks.map((task) => ({
        ...task,
        targetProject: follow(task.targetProject),
        lastWorkspace: follow(task.lastWorkspace),
      }));
      save();
      changed();
    },

    /** The secret of a task's webhook, for a test notice. */
    webhookSecret: (id: unknown) => find(id)?.notify.webhookSecret ?? "",

    start(): ScheduleSnapshot {
      started = true;
      for (const run of runs.filter(({ status }) => status === "running")) {
        Object.assign(run, { status: "failed", error: "程序退出时任务被中断" });
        void settleRun(undefined, run);
      }
      catchUp();
      for (const task of file.tasks) {
        if (missed.has(task.id)) continue;
        if (task.nextRunAt) arm(task);
        else if (task.enabled) noteOver(moveOn(task), "执行时间无效，请重新设置");
      }
      save();
      options.onSettingsChanged({ ...file.settings });
      changed(true);
      return snapshot();
    },

    stop() {
      started = false;
      for (const task of file.tasks) calm(task.id);
      clearTimeout(report);
      store.flush();
      if (running.size === 0 && release) {
        release();
        release = false;
      }
    },

    onSystemResume: catchUp,

    /** Whether closing the window leaves the program in the tray. */
    shouldMinimizeToTray(): boolean {
      if (!file.settings.trayKeepAlive) return false;
      if (running.size > 0) return true;
      return !file.globalPaused && file.tasks.some((task) => task.enabled);
    },
  };
}
