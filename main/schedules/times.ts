import { Cron } from "croner";
import { MODES, REPEATING, type ScheduleMode, type ScheduleSpec } from "../../common/records/schedules";
import { isGiven, reasonOf, trimmedText } from "../../common/values";

type GoesByOwnFields = "interval" | "once" | "cron";
type Days = (schedule: ScheduleSpec) => string;
/** The days on which each other mode runs, in the words of cron. */
const DAYS: Record<Exclude<ScheduleMode, GoesByOwnFields>, Days> & Partial<Record<GoesByOwnFields, never>> = {
  daily: () => "* * *",
  weekly: ({ weekdays }) => `* * ${weekdays.join(",")}`,
  monthly: ({ dayOfMonth }) => `${dayOfMonth} * *`,
};
const CHINA = "Asia/Shanghai";
const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;
const MAX_INTERVAL = 43_200;

const systemZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone || CHINA;

export function knownZone(name: string): boolean {
  try {
    new Intl.DateTimeFormat("en", { timeZone: name });
    return true;
  } catch {
    return false;
  }
}

function clockTime(value: unknown): string {
  if (!isGiven(value)) return "09:00";
  const [, hours, minutes] = /^(\d{1,2}):(\d{1,2})$/.exec(trimmedText(value)) ?? [];
  const valid = hours !== undefined && Number(hours) < 24 && Number(minutes) < 60;
  // What is no time stays as it is, so that the check can refuse it.
  return valid ? `${hours.padStart(2, "0")}:${minutes!.padStart(2, "0")}` : trimmedText(value);
}

const numberOr = (value: unknown, fallback: number) => (isGiven(value) ? Number(value) : fallback);

/** Every field filled in; wrong values stay for `checkSchedule`. */
export function normalizeSchedule(input: Partial<ScheduleSpec> | undefined): ScheduleSpec {
  const given = input ?? {};
  const days = Array.isArray(given.weekdays) ? given.weekdays.map(Number) : [1, 2, 3, 4, 5];
  return {
    mode: MODES.find((mode) => mode === given.mode) ?? "daily",
    time: clockTime(given.time),
    weekdays: [...new Set(days)].filter((day) => Number.isInteger(day) && day >= 0 && day <= 6).sort(),
    dayOfMonth: numberOr(given.dayOfMonth, 1),
    intervalMinutes: numberOr(given.intervalMinutes, 60),
    runAt: trimmedText(given.runAt),
    cron: trimmedText(given.cron) || "0 9 * * *",
    timezone: trimmedText(given.timezone) || systemZone(),
  };
}

/** The cron expression of a mode that repeats by the calendar. */
function expression(schedule: ScheduleSpec): string {
  const days = DAYS[schedule.mode];
  if (!days) return schedule.cron;
  const [hours, minutes] = schedule.time.split(":").map(Number);
  return `${minutes} ${hours} ${days(schedule)}`;
}

/**
 * The first time after `from`, or null when it never runs again. An interval counts from `planned`, one of its times:
 * from a late start each miss would move all that follow.
 */
export function nextRun(schedule: ScheduleSpec, from: number, planned = from): number | null {
  if (schedule.mode === "interval") {
    const interval = schedule.intervalMinutes * MINUTE;
    return planned + (Math.floor((from - planned) / interval) + 1) * interval;
  }
  if (schedule.mode === "once") {
    const at = Date.parse(schedule.runAt);
    return at > from ? at : null;
  }
  const cron = new Cron(expression(schedule), { timezone: schedule.timezone, paused: true });
  return cron.nextRun(new Date(from))?.getTime() ?? null;
}

function nextRuns(schedule: ScheduleSpec, from: number): number[] {
  const cron = new Cron(expression(schedule), { timezone: schedule.timezone, paused: true });
  return cron.nextRuns(100, new Date(from)).map((time) => time.getTime());
}

/** How often it runs within a day at most; for a dense one, a figure that is never too low. */
export function mostRunsADay(schedule: ScheduleSpec, from: number): number {
  if (schedule.mode === "interval") return Math.ceil(DAY / (schedule.intervalMinutes * MINUTE));
  if (schedule.mode !== "cron") return 1;
  const times = nextRuns(schedule, from);
  const counts = times.map((first) => times.filter((time) => time >= first && time < first + DAY).length);
  const most = Math.max(1, ...counts);
  if (most < 100) return most;
  return Math.ceil(DAY / Math.min(...times.slice(1).map((time, index) => time - times[index]!)));
}

/** On average. */
export function runsAWeek(schedule: ScheduleSpec, from: number): number {
  if (schedule.mode === "interval") return (7 * DAY) / (schedule.intervalMinutes * MINUTE);
  if (schedule.mode === "once") return 0;
  const times = nextRuns(schedule, from);
  return ((times.length - 1) * 7 * DAY) / (times.at(-1)! - times[0]!);
}

const isWholeWithin = (value: number, max: number) => Number.isInteger(value) && value >= 1 && value <= max;

/** Why the schedule cannot run; empty when it can. `allowPast`: a paused one-time task may be over. */
export function checkSchedule(schedule: ScheduleSpec, now: number, allowPast = false): string {
  const { mode, time, weekdays, dayOfMonth, intervalMinutes, runAt, cron, timezone } = schedule;
  if (DAYS[mode] && !/^([01]\d|2[0-3]):[0-5]\d$/.test(time))
    return `${REPEATING[mode].name}执行时间格式无效，请使用 HH:mm`;
  if (mode === "weekly" && weekdays.length === 0) return "请至少选择一天（周日到周六）";
  if (mode === "monthly" && !isWholeWithin(dayOfMonth, 31)) return "每月几号应在 1 到 31 之间";
  if (mode === "interval") {
    const fits = isWholeWithin(intervalMinutes, MAX_INTERVAL);
    return fits ? "" : "间隔分钟数必须在 1 到 43200（30 天）之间";
  }
  if (mode === "once") {
    const at = Date.parse(runAt);
    if (Number.isNaN(at)) return "单次执行时间无效，请选择有效的日期与时间";
    return at < now && !allowPast
      ? `单次执行时间不能早于当前时间，现在是 ${new Date(now).toLocaleString("zh-CN")}`
      : "";
  }
  if (!knownZone(timezone)) return `不认识的时区：${timezone}`;
  if (mode === "cron" && ![5, 6].includes(cron.split(/\s+/).length)) {
    return "Cron 表达式必须为 5 段或 6 段空格分隔格式（例如：0 9 * * *）";
  }
  try {
    return nextRun(schedule, now) === null ? "该 Cron 表达式在未来不会再触发" : "";
  } catch (error) {
    return `Cron 表达式语法有误：${reasonOf(error)}`;
  }
}

/** The next few times, for a preview. */
export function comingRuns(schedule: ScheduleSpec, from: number, count = 5): string[] {
  const times: string[] = [];
  for (let at: number | null = from; times.length < count; ) {
    at = nextRun(schedule, at);
    if (at === null) break;
    times.push(new Date(at).toISOString());
  }
  return times;
}
