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
const WEEK = "(?:周|星期|礼拜)";
const DAY = "[一二三四五六日天]";
const beginsWith = (words: string) => new RegExp(`^(?:请|帮我|在|\\s)*${words}(.*)$`, "s");

/** "30分钟", "两个小时", "半小时", "一个半小时". */
const SPAN = `${NUMBER}?\\s*个?(半)?个?\\s*(分钟|小时)`;
const EVERY = beginsWith(`每(?:隔|过)?\\s*${SPAN}`);
const LATER = beginsWith(`${SPAN}(?:之|以)?后`);

/** How often, or in how many days from today, by how the words begin. */
const DAYS: [RegExp, (first: string, second: string) => Partial<ScheduleSpec> | number][] = [
  [beginsWith("每(?:天|日|(?=[早晚]))"), () => ({ mode: "daily" })],
  [beginsWith("每?个?工作日"), () => weekly([1, 2, 3, 4, 5])],
  [beginsWith("每?个?周末"), () => weekly([0, 6])],
  [
    beginsWith(`每?个?${WEEK}(${DAY})[到至]${WEEK}?(${DAY})`),
    (first, last) => {
      const [from, to] = [DIGITS[first]!, DIGITS[last]! || 7];
      return weekly(Array.from({ length: Math.max(0, to - from + 1) }, (_, index) => (from + index) % 7));
    },
  ],
  [
    beginsWith(`每?个?${WEEK}(${DAY}(?:[、，,和\\s]*${WEEK}?${DAY})*)`),
    (days) => weekly([...days].flatMap((day) => DIGITS[day] ?? [])),
  ],
  [beginsWith(`每个?月\\s*${NUMBER}\\s*[号日]`), (day) => ({ mode: "monthly", dayOfMonth: readNumber(day) })],
  [beginsWith("今(?:天|(?=晚))"), () => 0],
  [beginsWith("明(?:天|(?=[早晚]))"), () => 1],
  [beginsWith("后天"), () => 2],
  [beginsWith("大后天"), () => 3],
];
const weekly = (weekdays: number[]) => ({ mode: "weekly" as const, weekdays });

const MINUTES = `半|一刻|三刻|${NUMBER}\\s*分|(?:\\d{2}|零[一二三四五六七八九]|[二三四五]?十[一二三四五六七八九]?)`;
const TIME = new RegExp(
  `^[的，,\\s]*(凌晨|清晨|早上|早晨|上午|中午|下午|傍晚|晚上|早|晚)?\\s*(?:(\\d{1,2})[:：](\\d{2})|${NUMBER}\\s*[点时](?:钟|整)?\\s*(${MINUTES})?)`,
);
/** Of anything else that follows nobody knows whether it is a condition. */
const NOTHING_MORE = /^[\s，,]*(?:执行|运行|做|跑|来)?(?:[一1]次)?[\s。.！!]*$/;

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

/** Midnight at a day's end is its hour 24; of the small hours nobody knows which day they mean. */
function hourOf(part: string, hour: number): number {
  if (part === "凌晨") return hour % 12;
  if (part.startsWith("晚")) return hour > 12 ? hour : hour > 4 ? hour + 12 : Number.NaN;
  const isLate = part === "中午" ? hour < 3 : /下午|傍晚/.test(part) && hour < 12;
  return isLate ? hour + 12 : hour;
}

function readTime(text: string): { hour: number; minute: number } | undefined {
  const [whole, part = "", clockHour, clockMinute, spokenHour, fraction = ""] = TIME.exec(text) ?? [];
  if (whole === undefined || !NOTHING_MORE.test(text.slice(whole.length))) return undefined;
  const quarters: Record<string, number> = { 半: 30, 一刻: 15, 三刻: 45 };
  const hour = hourOf(part, readNumber(clockHour ?? spokenHour!));
  const minute = clockMinute
    ? Number(clockMinute)
    : (quarters[fraction] ?? (readNumber(fraction.replace(/\s*分$/, "")) || 0));
  return hour <= 24 && minute < 60 ? { hour, minute } : undefined;
}

/**
 * Reads the usual ways to name a time, and nothing beside it. Undefined for all others: half understood, "hourly, but not
 * at night" would run and cost at night.
 */
export function scheduleFromWords(text: string, now = new Date()): Partial<ScheduleSpec> | undefined {
  const span = EVERY.exec(text) ?? LATER.exec(text);
  if (span) {
    if (!NOTHING_MORE.test(span.at(-1)!)) return undefined;
    if (EVERY.test(text)) return { mode: "interval", intervalMinutes: minutesIn(span) };
    // Fields count in whole minutes; the one that has begun would be over too soon.
    const minute = Math.ceil(now.getTime() / 60_000) + minutesIn(span);
    return { mode: "once", runAt: new Date(minute * 60_000).toISOString() };
  }
  const [form, read] = DAYS.find(([words]) => words.test(text)) ?? [];
  const found = form?.exec(text) ?? [];
  const days = read?.(found[1]!, found[2]!) ?? { mode: "daily" };
  const rest = form ? found.at(-1)! : text;
  const time = readTime(rest);
  if (typeof days === "number") {
    if (!time) return undefined;
    const at = new Date(now);
    at.setDate(at.getDate() + days);
    at.setHours(time.hour, time.minute, 0, 0);
    return { mode: "once", runAt: at.toISOString() };
  }
  if (!time) return form && !rest.trim() ? days : undefined;
  if (time.hour === 24 && days.mode !== "daily") return undefined;
  return { ...days, time: `${pad(time.hour % 24)}:${pad(time.minute)}` };
}
