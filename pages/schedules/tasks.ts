/*
 * Turns scheduled tasks into markup and short Chinese texts for times, zones and states.
 * taskMarkup builds a task's card from the smaller helpers, and emptyMarkup offers the starters
 * instead when there is no task. Nothing here binds listeners or keeps state: buttons only carry
 * data attributes that name their action or starter. timeText, statusBadge and CREDITS also serve
 * the dialogs for runs and settings.
 */
import {
  type ScheduleSnapshot,
  type ScheduleSpec,
  scheduleLabel,
  type TaskInput,
  WEEKDAY_NAMES,
} from "../../common/records/schedules";
import { escapeHtml, type IconName, icon } from "../markup";

type Task = ScheduleSnapshot["tasks"][number];

const DAY = 24 * 60 * 60_000;

/** "今天 09:00", "明天 09:00" or "12-29 周二 09:00". */
export function timeText(iso: string, now = new Date()): string {
  const at = new Date(iso);
  // An empty or unreadable time gives an empty text, where formatting it would print "Invalid
  // Date".
  if (!iso || Number.isNaN(at.getTime())) return "";
  const clock = at.toLocaleTimeString("zh-CN", { hour: "2-digit", minute: "2-digit", hour12: false });
  // setHours changes the date it is called on, hence the copy; it returns the local midnight in
  // milliseconds.
  const midnight = (day: Date) => new Date(day).setHours(0, 0, 0, 0);
  // When the clocks change, a day has 23 or 25 hours.
  const days = Math.round((midnight(at) - midnight(now)) / DAY);
  const near: Record<number, string> = { [-1]: "昨天", 0: "今天", 1: "明天" };
  const date = `${at.getMonth() + 1}月${at.getDate()}日 ${WEEKDAY_NAMES[at.getDay()]}`;
  // Any distance other than -1, 0 or 1 finds nothing in near and falls back to the full date.
  return `${near[days] ?? date} ${clock}`;
}

/**
 * Without an argument, Intl uses the machine's own zone, which zoneNote compares against.
 */
const zoneName = (timeZone?: string) =>
  new Intl.DateTimeFormat("zh-CN", { timeZone, timeZoneName: "long" })
    .formatToParts()
    .find(({ type }) => type === "timeZoneName")?.value ?? "";

/** Whoever has travelled sees whose clock a task goes by; empty when it is the one on the wall. */
export function zoneNote({ mode, timezone }: Partial<ScheduleSpec> = {}): string {
  // These two modes get no note, whatever zone they carry.
  if (!timezone || mode === "interval" || mode === "once") return "";
  try {
    const name = zoneName(timezone);
    // Compares the long names and not the identifiers, so two zones with the same name, such as
    // Europe/Paris and Europe/Berlin, need no note.
    return name === zoneName() ? "" : name;
  } catch {
    // Intl throws a RangeError for a zone it does not know; the raw identifier is shown then.
    return timezone;
  }
}

const STATUS: Record<string, [word: string, style: string]> = {
  running: ["执行中", "accent"],
  succeeded: ["成功", ""],
  failed: ["失败", "danger"],
  cancelled: ["已取消", "warning"],
};

/** Prices speak of 点, limits of 积分. */
export const CREDITS = "1 积分就是价格里写的 1 点；对话另计，不受它限制";

export const statusBadge = (status: string) => {
  // A status missing from the table is shown as its own word without a style, which is why the
  // word gets escaped.
  const [word, style] = STATUS[status] ?? [status, ""];
  return `<span class="badge ${style}">${escapeHtml(word)}</span>`;
};

const button = (action: string, label: string, iconName: IconName) =>
  `<button class="icon-button" type="button" data-schedule="${action}" aria-label="${label}" title="${label}">${icon(iconName)}</button>`;

/** `projects`: what can be opened; a task outlives the projects that it has made. */
export function taskMarkup(task: Task, paused: boolean, projects: ReadonlySet<string>): string {
  const { id, name, enabled, schedule, nextRunAt, running, lastStatus, lastRunAt, lastError } = task;
  // The order decides: a disabled task that is still running reads "正在执行", and a disabled one
  // reads "已停用" even while everything is paused.
  const next = running ? "正在执行" : !enabled ? "已停用" : paused ? "已暂停" : `下次 ${timeText(nextRunAt)}`;
  const last = lastStatus
    ? `${statusBadge(lastStatus)}<span>${escapeHtml(lastRunAt ? timeText(lastRunAt) : "")}</span>`
    : `<span>还没有执行过</span>`;
  // Empty when no zone needs naming; the template then drops the brackets as well.
  const place = zoneNote(schedule);
  // The workspace of the current run goes first; while that is empty or nothing runs, the last one
  // counts.
  const canOpen = projects.has(running?.workspace || task.lastWorkspace);
  return `<article class="card schedule-task${enabled ? "" : " is-off"}" data-task="${escapeHtml(id)}">
    <button class="switch" type="button" role="switch" data-schedule="toggle" aria-checked="${enabled}" aria-label="启用「${escapeHtml(name)}」"></button>
    <div class="schedule-about">
      <h2>${escapeHtml(name)}${running ? statusBadge("running") : ""}</h2>
      <p class="schedule-when"><span>${icon("clock")}${escapeHtml(scheduleLabel(schedule))}${place && `（${escapeHtml(place)}）`}</span><span>${escapeHtml(next)}</span></p>
      <p class="schedule-prompt" title="${escapeHtml(task.prompt)}">${escapeHtml(task.prompt)}</p>
      <p class="schedule-last">${last}${lastError ? `<span class="schedule-error" title="${escapeHtml(lastError)}">${escapeHtml(lastError)}</span>` : ""}</p>
    </div>
    <div class="schedule-actions">
      ${canOpen ? button("open", "打开项目", "arrow-up-right") : ""}
      ${running ? button("stop", "停止执行", "stop") : button("run", "立即执行", "play")}
      ${button("runs", "执行记录", "history")}
      ${button("edit", "编辑", "pencil")}
      ${button("delete", "删除", "trash")}
    </div>
  </article>`;
}

/**
 * emptyMarkup writes each entry's position into data-starter, so whoever reads that number must
 * index this same array. In weekdays, 1 is Monday.
 */
export const STARTERS: { title: string; note: string; preset: TaskInput }[] = [
  {
    title: "每日灵感图",
    note: "每天早上画一张新的灵感图",
    preset: {
      name: "每日灵感图",
      prompt: "今天是 {{date}} {{weekday}}。想一个适合今天的画面，生成一张 16:9 的灵感图，并写下构思。",
      schedule: { mode: "daily", time: "09:00" },
    },
  },
  {
    title: "每周分镜练习",
    note: "每周一写一个短片分镜",
    preset: {
      name: "每周分镜练习",
      prompt: "想一个 30 秒短片的故事，在画布上写成分镜表格：镜号、画面、动作、台词、时长。",
      schedule: { mode: "weekly", weekdays: [1], time: "10:00" },
      maxCredits: 0,
    },
  },
];

/**
 * Built once when the module loads. The starters' texts go in unescaped, so they must stay free of
 * markup characters.
 */
export const emptyMarkup = `<div class="empty schedule-empty">
  <strong>还没有定时任务</strong>
  <span>写下要做的事和时间，到点由 Agent 自动完成。可以从这里开始：</span>
  <div class="schedule-starters">${STARTERS.map(
    ({ title, note }, index) =>
      `<button class="card" type="button" data-starter="${index}"><strong>${title}</strong><span>${note}</span></button>`,
  ).join("")}</div>
</div>`;
