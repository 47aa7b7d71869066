import type {
  ScheduledTask,
  ScheduleRun,
  ScheduleSettings,
  ScheduleSnapshot,
  ScheduleTrigger,
  TaskInput,
} from "../../common/records/schedules";
import { trimmedText } from "../../common/values";
import type { Outcome } from "./run";
import { type createScheduleStore, readSettings } from "./store";
import { buildTask, plan } from "./tasks";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** A timer cannot count longer; it looks at the clock again by then. */
const LONGEST_TIMER = 12 * 60 * MINUTE;
const REPORT_DELAY = 250;
/** In place of a secret that a page does not get to see; given back, it leaves the secret as it is. */
export const HIDDEN_SECRET = "••••••••";

export interface SchedulerOptions {
  store: ReturnType<typeof createScheduleStore>;
  run(task: ScheduledTask, runId: string, resumeRunId?: string): Promise<Outcome>;
  cancelRun(runId: string): unknown;
  /** Answers the notices that could not be delivered. */
  tell(task: ScheduledTask, run: ScheduleRun): Promise<string[]>;
  onChanged(snapshot: ScheduleSnapshot): void;
  onSettingsChanged(settings: ScheduleSettings): void;
  /** The run's prompt and reply belong into its project's conversation. */
  onProjectSync(task: ScheduledTask, run: ScheduleRun): void;
  hasActiveChannels?(): boolean;
  /** Answers how to let the computer sleep again. */
  keepAwake(): (() => void) | false;
  canPublish?: boolean;
  log(line: string): void;
  now?: () => number;
  retryWait?: number;
  stagger?: number;
}

interface Running {
  run: ScheduleRun;
  cancelled: boolean;
  ended: Promise<ScheduleRun>;
}

export type Answer<Data> = { ok: true; data: Data } | { ok: false; error: string; data?: Data };
export type Scheduler = ReturnType<typeof createScheduler>;

const refuse = (error: string) => ({ ok: false as const, error });
const UNKNOWN = "找不到该定时任务";

/** Starts tasks at their times, once each, also over restarts, sleep and a changed clock. */
export function createScheduler(options: SchedulerOptions) {
  const { store, log, now = Date.now, retryWait = 5 * MINUTE, stagger = 1500 } = options;
  const { file, runs } = store.read();
  const timers = new Map<string, NodeJS.Timeout>();
  const retries = new Map<string, NodeJS.Timeout>();
  const running = new Map<string, Running>();
  let catchUps: NodeJS.Timeout[] = [];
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
        log(`[schedule] ${error instanceof Error ? error.message : error}`);
      }
    };
    if (atOnce) tell();
    else report = setTimeout(tell, REPORT_DELAY);
  }

  function replace(task: ScheduledTask) {
    file.tasks = file.tasks.map((one) => (one.id === task.id ? task : one));
    store.saveTasks(file);
  }

  function disarm(id: string) {
    clearTimeout(timers.get(id));
    timers.delete(id);
  }

  function arm(task: ScheduledTask) {
    disarm(task.id);
    if (!started || file.globalPaused || !task.enabled || !task.nextRunAt) return;
    const wait = Math.max(0, Date.parse(task.nextRunAt) - now());
    timers.set(
      task.id,
      setTimeout(() => due(task.id), Math.min(wait, LONGEST_TIMER)),
    );
  }

  /** Moves the task on to its next time before anything runs, so that a crash cannot start this one twice. */
  function moveOn(task: ScheduledTask): ScheduledTask {
    const planned = plan(task, Math.max(now(), Date.parse(task.nextRunAt) || 0));
    const next = planned.nextRunAt ? planned : { ...planned, enabled: false };
    replace(next);
    arm(next);
    return next;
  }

  function due(id: string) {
    const task = find(id);
    if (!task?.nextRunAt) return;
    const late = now() - Date.parse(task.nextRunAt);
    if (late < 0) return arm(task);
    if (late > MINUTE) return void catchUp();
    const next = moveOn(task);
    if (running.has(id)) log(`[schedule] 「${task.name}」上一次还没结束，跳过这一次`);
    else void begin(next, "schedule");
  }

  /** Times that passed while the program was off or the computer slept. */
  function catchUp(): { checked: number; triggered: string[] } {
    if (!started || file.globalPaused) return { checked: 0, triggered: [] };
    const triggered: string[] = [];
    let checked = 0;
    for (const task of [...file.tasks]) {
      const late = task.enabled && task.nextRunAt ? now() - Date.parse(task.nextRunAt) : -1;
      if (late < 0) continue;
      checked += 1;
      const next = moveOn(task);
      const isDue = late <= MINUTE;
      if (!isDue && (task.misfirePolicy !== "run-once" || late > DAY)) {
        if (!next.enabled)
          replace({ ...next, lastStatus: "failed", lastError: "到点时程序没有运行，已错过" });
        continue;
      }
      const trigger: ScheduleTrigger = isDue ? "schedule" : "misfire";
      const start = () => {
        const current = find(task.id);
        if (current && !running.has(task.id)) void begin(current, trigger);
      };
      catchUps.push(setTimeout(start, triggered.length * stagger));
      triggered.push(task.id);
    }
    if (checked > 0) changed(true);
    return { checked, triggered };
  }

  function begin(task: ScheduledTask, trigger: ScheduleTrigger, tries = 0, resumeRunId = ""): Running {
    clearTimeout(retries.get(task.id));
    retries.delete(task.id);
    const startedAt = now();
    const runId = resumeRunId || `sched-run-${startedAt.toString(36)}-${task.id.slice(-4)}`;
    const run: ScheduleRun = {
      runId,
      taskId: task.id,
      taskName: task.name,
      trigger,
      status: "running",
      workspace: "",
      credits: 0,
      modelCredits: 0,
      elapsedMs: 0,
      reply: "",
      error: "",
      startedAt: new Date(startedAt).toISOString(),
      finishedAt: "",
    };
    const entry: Running = { run, cancelled: false, ended: Promise.resolve(run) };
    running.set(task.id, entry);
    release ||= options.keepAwake();
    runs.unshift(run);
    store.saveRuns(runs);
    entry.ended = carryOut(task, entry, tries, resumeRunId);
    changed();
    return entry;
  }

  async function carryOut(task: ScheduledTask, entry: Running, tries: number, resumeRunId: string) {
    const { run } = entry;
    let checkpointId = "";
    try {
      const { checkpointId: kept, ...outcome } = await options.run(task, run.runId, resumeRunId);
      checkpointId = kept;
      Object.assign(run, outcome);
    } catch (error) {
      Object.assign(run, { status: "failed", error: error instanceof Error ? error.message : String(error) });
    }
    if (entry.cancelled) run.status = "cancelled";
    run.finishedAt = new Date(now()).toISOString();
    run.elapsedMs = now() - Date.parse(run.startedAt);
    running.delete(task.id);
    if (running.size === 0 && release) {
      release();
      release = false;
    }
    const current = find(task.id);
    if (current) {
      replace({
        ...current,
        lastRunAt: run.finishedAt,
        lastStatus: run.status,
        lastError: run.error,
        lastWorkspace: run.workspace || current.lastWorkspace,
      });
      if (run.status === "failed" && tries < current.retryCount && started && !file.globalPaused) {
        const again = () => {
          const latest = find(task.id);
          if (latest && !running.has(task.id)) begin(latest, "retry", tries + 1, checkpointId);
        };
        retries.set(task.id, setTimeout(again, retryWait));
      }
    }
    store.saveRuns(runs);
    changed();
    options.onProjectSync(task, run);
    const undelivered = await options
      .tell(current ?? task, run)
      .catch((error) => [String(error?.message ?? error)]);
    if (undelivered.length > 0) {
      run.undelivered = undelivered;
      log(`[schedule] 「${task.name}」${undelivered.join("；")}`);
      store.saveRuns(runs);
      changed();
    }
    return run;
  }

  /** What runs at this moment is left alone; the change counts from the next time on. */
  function settle(task: ScheduledTask): Answer<ScheduledTask> {
    arm(task);
    changed(true);
    return { ok: true, data: forPage(task) };
  }

  const rules = () => ({
    now: now(),
    defaultMaxCredits: file.settings.defaultMaxCredits,
    canPublish: options.canPublish === true,
  });

  function stopRun(id: unknown): Answer<ScheduleRun> {
    const entry = running.get(trimmedText(id));
    if (!entry) return refuse("这个任务没有在执行");
    entry.cancelled = true;
    options.cancelRun(entry.run.runId);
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
      store.saveTasks(file);
      return settle(built.task);
    },

    updateTask(id: string, patch: TaskInput): Answer<ScheduledTask> {
      const old = find(id);
      if (!old) return refuse(`找不到定时任务 ${id}`);
      const notify = { ...patch.notify };
      if (notify.webhookSecret === HIDDEN_SECRET) delete notify.webhookSecret;
      const built = buildTask({ ...patch, notify }, rules(), old);
      if ("error" in built) return refuse(built.error);
      replace(built.task);
      return settle(built.task);
    },

    toggleTask(id: string, enabled?: boolean): Answer<ScheduledTask> {
      const old = find(id);
      if (!old) return refuse(UNKNOWN);
      const wanted = typeof enabled === "boolean" ? enabled : !old.enabled;
      const built = buildTask({ enabled: wanted }, rules(), old);
      if ("error" in built) return refuse(built.error);
      replace(built.task);
      return settle(built.task);
    },

    deleteTask(id: string): Answer<ScheduledTask> {
      const task = find(id);
      if (!task) return refuse(UNKNOWN);
      stopRun(task.id);
      clearTimeout(retries.get(task.id));
      retries.delete(task.id);
      disarm(task.id);
      file.tasks = file.tasks.filter((one) => one.id !== task.id);
      store.saveTasks(file);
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
      store.saveTasks(file);
      options.onSettingsChanged({ ...file.settings });
      changed(true);
      return { ok: true, data: { ...file.settings } };
    },

    setGlobalPaused(paused: boolean): Answer<ScheduleSnapshot> {
      file.globalPaused = paused === true;
      file.tasks = file.tasks.map((task) => (file.globalPaused ? task : plan(task, now())));
      store.saveTasks(file);
      for (const task of file.tasks) arm(task);
      changed(true);
      return { ok: true, data: snapshot() };
    },

    /** The secret of a task's webhook, for a test notice. */
    webhookSecret: (id: unknown) => find(id)?.notify.webhookSecret ?? "",

    start(): ScheduleSnapshot {
      started = true;
      for (const run of runs.filter(({ status }) => status === "running")) {
        Object.assign(run, {
          status: "failed",
          error: "程序退出时任务被中断",
          finishedAt: new Date(now()).toISOString(),
        });
      }
      store.saveRuns(runs);
      catchUp();
      file.tasks = file.tasks.map((task) => (task.nextRunAt ? task : plan(task, now())));
      for (const task of file.tasks) arm(task);
      store.saveTasks(file);
      options.onSettingsChanged({ ...file.settings });
      changed(true);
      return snapshot();
    },

    stop() {
      started = false;
      for (const timer of [...timers.values(), ...retries.values(), ...catchUps]) clearTimeout(timer);
      timers.clear();
      retries.clear();
      catchUps = [];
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
      if (running.size > 0 || options.hasActiveChannels?.()) return true;
      return !file.globalPaused && file.tasks.some((task) => task.enabled);
    },
  };
}
