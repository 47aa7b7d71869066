/*
 * Builds the object through which the page and the agent list, edit, run and stop scheduled tasks.
 * The task list, the clock and the executions are made once here and share one in-memory file, its
 * runs and the map of running entries. The clock hands due tasks to the executions, and both
 * report through `changed`, which sends a snapshot to the listener. Creating, updating and
 * toggling all pass through `buildTask` and end in `settle`, while `start` and `stop` bracket the
 * whole life of the scheduler.
 */
import {
  HIDDEN_SECRET,
  type ScheduledTask,
  type ScheduleRun,
  type ScheduleSettings,
  type ScheduleSnapshot,
  type TaskInput,
} from "../../common/records/schedules";
import { reasonOf, trimmedText } from "../../common/values";
import { createClock } from "./clock";
import { createExecutions, type ExecutionOptions, type Running } from "./executions";
import { type createScheduleStore, readSettings } from "./store";
import { createTaskList } from "./task-list";
import { buildTask, isSameOrder } from "./tasks";

/**
 * Milliseconds. Each new change restarts the wait, so changes at 0, 100 and 200 lead to one
 * snapshot at 450.
 */
const REPORT_DELAY = 250;

export interface SchedulerOptions extends ExecutionOptions {
  store: ReturnType<typeof createScheduleStore>;
  onChanged(snapshot: ScheduleSnapshot): void;
  onSettingsChanged(settings: ScheduleSettings): void;
  /** Whether a chat bot waits for messages. */
  hasActiveChannels(): boolean;
  /**
   * Stands in for `Date.now`. The clock, the executions and `rules` all get the same function, so
   * they agree on the time.
   */
  now?: () => number;
  retryWait?: number;
  stagger?: number;
}

/**
 * A failure may still carry data: `executeTask` gives back the run that did not succeed.
 */
export type Answer<Data> = { ok: true; data: Data } | { ok: false; error: string; data?: Data };
export type Scheduler = ReturnType<typeof createScheduler>;

const refuse = (error: string) => ({ ok: false as const, error });
const UNKNOWN = "找不到该定时任务";

/** What the page and the agent can do with scheduled tasks. */
export function createScheduler(options: SchedulerOptions) {
  const { store, log, now = Date.now } = options;
  const list = createTaskList(store);
  const { file, runs, find, put, save } = list;
  const clock = createClock({
    ...options,
    list,
    now,
    // The clock and the executions need each other. `executions` is declared further down, so it
    // may only be read inside this callback, once both exist.
    onDue: (task, trigger) => executions.startPlanned(task, trigger),
    onChanged: () => changed(true),
  });
  const executions = createExecutions({ ...options, list, clock, changed, now });
  const { running, begin } = executions;
  let report: NodeJS.Timeout | undefined;

  // The copy of a task that may leave the scheduler. A secret that is set becomes the placeholder
  // and an unset one stays as it is, so the page can tell the two apart.
  const forPage = (task: ScheduledTask): ScheduledTask => ({
    ...task,
    owner: "",
    nextRunAt: task.enabled ? task.nextRunAt : "",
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
    // An immediate report also replaces a waiting one, which would only repeat the same state.
    clearTimeout(report);
    report = undefined;
    const tell = () => {
      report = undefined;
      try {
        options.onChanged(snapshot());
      } catch (error) {
        // A listener that throws is logged here, so an edit that is already saved still gets its
        // answer.
        log(`[schedule] ${reasonOf(error)}`);
      }
    };
    if (atOnce) tell();
    else report = setTimeout(tell, REPORT_DELAY);
  }

  // The task must be in the list by now, because the snapshot sent from here is read from that
  // list.
  function settle(task: ScheduledTask): Answer<ScheduledTask> {
    save();
    clock.taskChanged(task);
    executions.callOffPosts();
    changed(true);
    return { ok: true, data: forPage(task) };
  }

  // A function rather than a constant, so every build sees the present time, credit default and
  // payer.
  const rules = () => ({
    now: now(),
    defaultMaxCredits: file.settings.defaultMaxCredits,
    owner: options.payer(),
  });

  function stopRun(id: unknown): Answer<ScheduleRun> {
    const entry = running.get(trimmedText(id));
    if (!entry) return refuse("这个任务没有在执行");
    // This only signals the run. The answer holds the run as it stands now, which may not have
    // ended yet.
    entry.stop.abort();
    return { ok: true, data: entry.run };
  }

  // A string is the reason for a refusal, an entry is the run just begun. A task has at most one
  // run at a time by this way, and `enabled` is not asked.
  function startNow(id: unknown): Running | string {
    const task = find(id);
    if (!task) return UNKNOWN;
    if (running.has(task.id)) return `「${task.name}」正在执行，请等它结束`;
    return begin(task, "manual");
  }

  return {
    snapshot,
    runningCount: () => running.size,

    /** The task that is there already and does just what this one would. */
    twinOf(input: TaskInput): ScheduledTask | undefined {
      // Built only to be compared and never stored. Input that `buildTask` refuses has no twin.
      const built = buildTask(input, rules());
      const twin = "task" in built && file.tasks.find((task) => isSameOrder(built.task, task));
      return twin ? forPage(twin) : undefined;
    },

    createTask(input: TaskInput): Answer<ScheduledTask> {
      let built = buildTask(input ?? {}, rules());
      // Of two tasks made in the same millisecond one would take the other's place.
      while ("task" in built && find(built.task.id)) built = buildTask(input, rules());
      if ("error" in built) return refuse(built.error);
      file.tasks.unshift(built.task);
      return settle(built.task);
    },

    updateTask(id: string, patch: TaskInput): Answer<ScheduledTask> {
      const old = find(id);
      if (!old) return refuse(`找不到定时任务 ${id}`);
      // A copy, so that the `delete` below leaves the caller's patch alone.
      const notify = { ...patch.notify };
      // The page only ever saw the placeholder. Sent back untouched, it would otherwise be handed
      // on as the new secret.
      if (notify.webhookSecret === HIDDEN_SECRET) delete notify.webhookSecret;
      const built = buildTask({ ...patch, notify }, rules(), old);
      if ("error" in built) return refuse(built.error);
      put(built.task);
      return settle(built.task);
    },

    /** `by`: the run that wants it. */
    toggleTask(id: string, enabled?: boolean, by = ""): Answer<ScheduledTask> {
      const old = find(id);
      if (!old) return refuse(UNKNOWN);
      const wanted = typeof enabled === "boolean" ? enabled : !old.enabled;
      const built = buildTask({ enabled: wanted }, rules(), old);
      if ("error" in built) return refuse(built.error);
      const current = running.get(old.id);
      // True only when the request comes from the run in progress. A later toggle from elsewhere
      // takes the mark back.
      if (current) current.isLast = current.run.runId === by;
      put(built.task);
      return settle(built.task);
    },

    deleteTask(id: string): Answer<ScheduledTask> {
      const task = find(id);
      if (!task) return refuse(UNKNOWN);
      // A refusal is ignored, as it just means that nothing was running.
      stopRun(task.id);
      clock.calm(task.id);
      // The array is replaced, not changed in place, so other code has to read `file.tasks`
      // afresh.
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

    // A limit of 0 or one that is no number becomes 50, and -5 becomes 1.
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
      // Set before the clock is told, so whatever reads the shared file from then on sees the new
      // state.
      file.globalPaused = paused === true;
      clock.pauseChanged();
      executions.callOffPosts();
      save();
      changed(true);
      return { ok: true, data: snapshot() };
    },

    /** A project has another name now, or none when it was deleted: nobody waits for what would be made for it. */
    projectMoved(from: string, to: string) {
      for (const { run, stop } of running.values()) if (!to && run.workspace === from) stop.abort();
      // After a deletion, tasks and past runs keep the old name; only a rename rewrites them.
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
      // Comes before the clock and the retries, so neither has begun a run yet.
      executions.settleInterrupted();
      clock.start();
      executions.resumeRetries();
      save();
      options.onSettingsChanged({ ...file.settings });
      changed(true);
      return snapshot();
    },

    stop() {
      clock.stop();
      // A waiting report is dropped, while waiting writes are pushed out by `flush`.
      clearTimeout(report);
      store.flush();
      executions.allowSleep();
    },

    onSystemResume: clock.catchUp,

    /** Whether closing the window leaves the program in the tray. */
    shouldMinimizeToTray(): boolean {
      // The setting overrules everything. A run in progress or an active channel counts even while
      // paused, enabled tasks do not.
      if (!file.settings.trayKeepAlive) return false;
      if (running.size > 0 || options.hasActiveChannels()) return true;
      return !file.globalPaused && file.tasks.some((task) => task.enabled);
    },
  };
}
