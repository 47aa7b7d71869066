import type { ScheduledTask, ScheduleTrigger } from "../../common/records/schedules";
import type { TaskList } from "./task-list";
import { plan } from "./tasks";

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
/** Timers stand still while the computer sleeps and do not hear of a clock that is set, so they look again soon. */
const LONGEST_TIMER = MINUTE / 2;
/** A timer that is later than this has slept with the computer. */
const LATE = 5000;
/** After a sleep or a start of the computer the network takes a while. */
const NETWORK_WAIT = MINUTE / 2;

const MISSED = "到点时程序没有运行，已错过";

export interface ClockOptions {
  list: TaskList;
  /** A task's time has come. Whoever hears of it moves the task on. */
  onDue(task: ScheduledTask, trigger: ScheduleTrigger): void;
  /** Next times have changed by themselves. */
  onChanged(): void;
  now(): number;
  stagger?: number;
  retryWait?: number;
}

export type Clock = ReturnType<typeof createClock>;

/** Tells when a task is due, once for each time, also over restarts, sleep and a changed clock. */
export function createClock({
  list,
  onDue,
  onChanged,
  now,
  stagger = 1500,
  retryWait = 5 * MINUTE,
}: ClockOptions) {
  const { file, find, put, save } = list;
  const timers = new Map<string, NodeJS.Timeout>();
  /** Failed runs that get another try, and missed ones that wait for their turn. */
  const retries = new Map<string, NodeJS.Timeout>();
  const missed = new Map<string, NodeJS.Timeout>();
  let started = false;

  function cancel(waiting: Map<string, NodeJS.Timeout>, id: string) {
    clearTimeout(waiting.get(id));
    waiting.delete(id);
  }

  /** For good: also the next start does not take it up again. */
  function cancelRetry(id: string) {
    cancel(retries, id);
    list.forgetRetry(id);
  }

  /** Whoever pauses a task also means what it would do in a moment. */
  function calm(id: string) {
    for (const waiting of [timers, missed]) cancel(waiting, id);
    cancelRetry(id);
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

  function moveTo(next: ScheduledTask): ScheduledTask {
    put(next);
    arm(next);
    return next;
  }

  /** Moves the task on to its next time, so that this one cannot start it twice. */
  const moveOn = (task: ScheduledTask) =>
    moveTo(plan(task, Math.max(now(), Date.parse(task.nextRunAt) || 0)));

  /** When the clock was ahead as the task was planned, its time lies too far away. */
  function isTooFar(task: ScheduledTask): boolean {
    if (task.schedule.mode === "once") return false;
    const soon = plan(task, now()).nextRunAt;
    return soon !== "" && task.nextRunAt > plan(task, Date.parse(soon)).nextRunAt;
  }

  /** Of a task that is made up for the latest time counts, and not the one before a weekend. */
  function lateBy(task: ScheduledTask): number {
    const late = now() - Date.parse(task.nextRunAt);
    if (late <= DAY || task.misfirePolicy !== "run-once") return late;
    const latest = Date.parse(plan(task, now() - DAY).nextRunAt);
    return latest <= now() ? now() - latest : late;
  }

  function due(id: string) {
    const task = find(id);
    if (!task?.nextRunAt) return;
    const late = now() - Date.parse(task.nextRunAt);
    if (late > LATE) return void catchUp();
    if (late >= 0) return onDue(task, "schedule");
    if (!isTooFar(task)) return arm(task);
    moveOn({ ...task, nextRunAt: "" });
    save();
    onChanged();
  }

  /** Times that passed while the program was off or the computer slept. */
  function catchUp(): { checked: number; triggered: string[] } {
    if (!started || file.globalPaused) return { checked: 0, triggered: [] };
    const triggered: string[] = [];
    let checked = 0;
    for (const task of [...file.tasks]) {
      const late = task.enabled && task.nextRunAt ? lateBy(task) : -1;
      if (late < 0 || missed.has(task.id)) continue;
      checked += 1;
      const isDue = late <= MINUTE;
      if (!isDue && (task.misfirePolicy !== "run-once" || late > DAY)) {
        list.noteMissed(task, MISSED);
        const next = moveOn(task);
        // It cost nothing, and must not hide a failure that may have.
        if (next.enabled && task.lastStatus === "failed" && !task.lastError.startsWith(MISSED)) continue;
        const canMakeUp = next.enabled && task.misfirePolicy === "skip";
        put({
          ...next,
          lastStatus: "failed",
          lastError: canMakeUp ? `${MISSED}，「更多设置」可补做` : MISSED,
          lastRunAt: task.nextRunAt,
        });
        continue;
      }
      // It stays due until its turn: should the program end before, the next start finds it.
      cancel(timers, task.id);
      const start = () => {
        missed.delete(task.id);
        const current = find(task.id);
        if (current?.enabled) onDue(current, isDue ? "schedule" : "misfire");
      };
      missed.set(task.id, setTimeout(start, NETWORK_WAIT + triggered.length * stagger));
      triggered.push(task.id);
    }
    if (checked > 0) {
      save();
      onChanged();
    }
    return { checked, triggered };
  }

  /** A task without a further time that never ran would look as if it had been done. */
  function noteOver(task: ScheduledTask, lastError: string) {
    if (!task.enabled) put({ ...task, lastStatus: "failed", lastError });
  }

  return {
    moveOn,
    calm,
    catchUp,
    isStarted: () => started,

    /** What runs at this moment is left alone; the change counts from the next time on. */
    taskChanged(task: ScheduledTask) {
      if (!task.enabled) calm(task.id);
      // One that is still due keeps its turn.
      else if (Date.parse(task.nextRunAt) > now()) cancel(missed, task.id);
      if (!missed.has(task.id)) arm(task);
    },

    /** Follows the switch for all tasks; times that passed during the pause are not made up for. */
    pauseChanged() {
      for (const task of file.tasks) {
        if (file.globalPaused) calm(task.id);
        else if (task.enabled) noteOver(moveTo(plan(task, now())), "到点时定时任务已全部暂停，已错过");
      }
    },

    retryLater(id: string, failedAt: number, start: () => void) {
      if (!started) return;
      const wait = failedAt + retryWait - now();
      retries.set(id, setTimeout(start, Math.min(retryWait, Math.max(NETWORK_WAIT, wait))));
    },
    cancelRetry,

    start() {
      started = true;
      catchUp();
      for (const task of file.tasks) {
        if (missed.has(task.id)) continue;
        if (task.nextRunAt) arm(task);
        else if (task.enabled) noteOver(moveOn(task), "执行时间无效，请重新设置");
      }
    },

    stop() {
      started = false;
      for (const waiting of [timers, retries, missed]) for (const id of waiting.keys()) cancel(waiting, id);
    },
  };
}
