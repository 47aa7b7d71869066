import { type ScheduleSpec, WEEKDAY_NAMES } from "../../common/records/schedules";
import { knownZone } from "./times";

const pad = (value: number) => String(value).padStart(2, "0");

/** The parts of a time as a clock on the wall in that zone shows them. */
function wallClock(at: Date, timeZone: string) {
  const parts = new Intl.DateTimeFormat("en-CA", {
    // A stored name may be one that this system does not know.
    timeZone: knownZone(timeZone) ? timeZone : undefined,
    hourCycle: "h23",
    year: "numeric",
    month: "2-digit",
    day: "2-digit",
    hour: "2-digit",
    minute: "2-digit",
  }).formatToParts(at);
  return Object.fromEntries(parts.map(({ type, value }) => [type, value]));
}

/** Fills in "{{date}}", "{{time}}", "{{MM-DD HH:mm}}", "{{weekday}}" and "{{taskName}}". */
export function fillTemplate(
  template: string,
  { taskName, at, timeZone }: { taskName: string; at: Date; timeZone: string },
): string {
  const { year, month, day, hour, minute } = wallClock(at, timeZone);
  const values: Record<string, string> = {
    date: `${year}-${month}-${day}`,
    time: `${hour}:${minute}`,
    "mm-ddhh:mm": `${month}-${day} ${hour}:${minute}`,
    weekday: WEEKDAY_NAMES[new Date(Date.UTC(Number(year), Number(month) - 1, Number(day))).getUTCDay()]!,
    taskname: taskName || "定时任务",
  };
  return template.replace(/\{\{([^{}]+)\}\}/g, (whole, given: string) => {
    const name = given.replace(/\s+/g, "").toLowerCase();
    return Object.hasOwn(values, name) ? values[name]! : whole;
  });
}

const DIGITS: Record<string, number> = {
  零: 0,
  〇: 0,
  一: 1,
  二: 2,
  两: 2,
  三: 3,
  四: 4,
  五: 5,
  六: 6,
  七: 7,
  八: 8,
  九: 9,
  日: 0,
  天: 0,
};
const NUMBER = "(\\d+|[零〇一二两三四五六七八九十]+)";
/** "30分钟", "两个小时", "半小时", "一个半小时". */
const SPAN = `${NUMBER}?\\s*个?(半)?个?\\s*(分钟|小时)`;
const EVERY = new RegExp(`每(?:隔|过)?\\s*${SPAN}`);
const LATER = new RegExp(`${SPAN}(?:之|以)?后`);

function readNumber(text: string): number {
  if (/^\d+$/.test(text)) return Number(text);
  const [tens, ones] = text.split("十");
  if (ones === undefined) return [...text].reduce((sum, digit) => sum * 10 + DIGITS[digit]!, 0);
  return (tens ? DIGITS[tens]! : 1) * 10 + (ones ? DIGITS[ones]! : 0);
}

function minutesIn([, amount, half, unit]: RegExpExecArray): number {
  const whole = amount ? readNumber(amount) : half ? 0 : 1;
  return Math.ceil((whole + (half ? 0.5 : 0)) * (unit === "小时" ? 60 : 1));
}

function readTime(text: string): string | undefined {
  const clock = /(\d{1,2})[:：](\d{2})/.exec(text);
  const spoken = new RegExp(`${NUMBER}\\s*[点时](?:\\s*(半|一刻|三刻|${NUMBER}\\s*分?))?`).exec(text);
  if (!clock && !spoken) return undefined;
  let hours = clock ? Number(clock[1]) : readNumber(spoken![1]!);
  const fraction = spoken?.[2] ?? "";
  const quarters: Record<string, number> = { 半: 30, 一刻: 15, 三刻: 45 };
  const minutes = clock
    ? Number(clock[2])
    : (quarters[fraction] ?? (spoken?.[3] ? readNumber(spoken[3]) : 0));
  if (/下午|晚上|傍晚|今晚|明晚/.test(text) && hours < 12) hours += 12;
  if (/中午/.test(text) && hours < 3) hours += 12;
  return hours < 24 && minutes < 60 ? `${pad(hours)}:${pad(minutes)}` : undefined;
}

/** Reads the usual ways to name a time; undefined for words that it does not know. */
export function scheduleFromWords(text: string, now = new Date()): Partial<ScheduleSpec> | undefined {
  const every = EVERY.exec(text);
  if (every) return { mode: "interval", intervalMinutes: minutesIn(every) };
  const later = LATER.exec(text);
  if (later) {
    // Fields count in whole minutes; the one that has begun would be over too soon.
    const minute = Math.ceil(now.getTime() / 60_000) + minutesIn(later);
    return { mode: "once", runAt: new Date(minute * 60_000).toISOString() };
  }
  // Of several times one would be kept, and nobody told.
  if ((text.match(/\d[:：]\d|[\d零〇一二两三四五六七八九十]\s*[点时]/g) ?? []).length > 1) return undefined;
  const time = readTime(text);
  if (/工作日/.test(text)) return { mode: "weekly", weekdays: [1, 2, 3, 4, 5], time };
  if (/周末/.test(text)) return { mode: "weekly", weekdays: [0, 6], time };
  const range = /(?:周|星期|礼拜)([一二三四五六日天])(?:到|至)(?:周|星期|礼拜)?([一二三四五六日天])/.exec(
    text,
  );
  if (range) {
    const [from, to] = [DIGITS[range[1]!]!, DIGITS[range[2]!]! || 7];
    const weekdays = Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => (from + index) % 7);
    return { mode: "weekly", weekdays, time };
  }
  const days = /(?:周|星期|礼拜)([一二三四五六日天、，,和\s]+)/.exec(text);
  if (days) return { mode: "weekly", weekdays: [...days[1]!].flatMap((day) => DIGITS[day] ?? []), time };
  const month = new RegExp(`每个?月\\s*${NUMBER}\\s*[号日]`).exec(text);
  if (month) return { mode: "monthly", dayOfMonth: readNumber(month[1]!), time };
  const ahead = /后天/.test(text)
    ? /大后天/.test(text)
      ? 3
      : 2
    : /明天|明早|明晚/.test(text)
      ? 1
      : /今天|今晚/.test(text)
        ? 0
        : undefined;
  if (ahead !== undefined && time) {
    const at = new Date(now);
    const [hours, minutes] = time.split(":").map(Number);
    at.setDate(at.getDate() + ahead);
    at.setHours(hours!, minutes!, 0, 0);
    return { mode: "once", runAt: at.toISOString() };
  }
  return /每天|每日|每早|每晚/.test(text) || time ? { mode: "daily", time } : undefined;
}
