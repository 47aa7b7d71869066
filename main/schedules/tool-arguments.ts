import {
  MODES,
  modesBy,
  type NotifyChannel,
  REPEATING,
  type ScheduleMode,
  type ScheduleSpec,
  type TaskInput,
} from "../../common/records/schedules";
import { isGiven, listOf, trimmedText } from "../../common/values";
import type { ToolArgs } from "../base/tools/record";
import { platformsOf } from "./tasks";

/* How the agent speaks of a scheduled task. */

export const settings = {
  mode: {
    type: "string",
    enum: MODES,
    desc: "重复方式，默认 daily。用户说的例外（如“晚上不要”）用 cron 表达，表达不了就先问用户，不能丢",
  },
  time: { type: "string", maxLength: 10, desc: `24 小时制 HH:mm，用于 ${modesBy("time").join("、")}` },
  weekdays: { type: "array", items: "number", desc: "0=周日 … 6=周六，用于 weekly" },
  day_of_month: { type: "number", min: 1, max: 31, desc: "几号，用于 monthly" },
  interval_minutes: { type: "number", min: 1, max: 43_200, desc: "间隔分钟数，用于 interval" },
  run_at: { type: "string", maxLength: 64, desc: "ISO 8601 时间，用于 once" },
  cron: { type: "string", maxLength: 100, desc: "五段 Cron 表达式，用于 cron" },
  timezone: { type: "string", maxLength: 64, desc: "IANA 时区名，默认系统时区" },
  skill_id: { type: "string", maxLength: 80, desc: "执行时使用的技能 id" },
  canvas_mode: {
    type: "string",
    enum: ["new-project", "existing-project", "none"],
    desc: "每次新建项目、追加到 target_project，或不用画布；提醒这类只说一段话的任务写 none",
  },
  target_project: { type: "string", maxLength: 80, desc: "existing-project 的项目名" },
  max_credits: {
    type: "number",
    min: 0,
    max: 10_000,
    desc: "每次执行付费工具的积分上限，新建时默认 10；提醒等不买东西的任务写 0",
  },
  confirm_policy: {
    type: "string",
    enum: ["auto-budget", "skip-paid", "ask"],
    desc: "预算内自动使用付费工具、不使用，或弹窗询问用户",
  },
  auto_select_first: { type: "boolean", desc: "无人时自动选第一个推荐方案" },
  auto_render_video: {
    type: "boolean",
    desc: "视频节点建好后自动生成并拼成一部，默认 false；按视频计费，max_credits 要够",
  },
  target_duration: { type: "number", min: 0, max: 90, desc: "目标秒数：0、15、30、45、60、90" },
  publish_platforms: {
    type: "array",
    items: "string",
    desc: "做好后自动发到哪些平台：douyin、xiaohongshu、kuaishou、shipinhao；空数组关闭",
  },
  publish_work: {
    type: "string",
    enum: ["new", "folder", "canvas"],
    desc: "开启发布时必填，要发的是什么：new 每次执行新做的，folder 项目文件夹里的文件（要用户确认），canvas 画布上已有的作品（定时发不了）",
  },
  publish_submit_mode: {
    type: "string",
    enum: ["preview", "draft", "direct"],
    desc: "只填好不发布（默认）、存草稿，或直接发布（要用户确认）",
  },
  publish_ai_generated: { type: "boolean", desc: "勾选平台的 AI 生成内容声明" },
  notify_channels: {
    type: "array",
    items: "string",
    desc: "结束后通知：qq、weixin，或 qqbot:<接收人>、weixin:<接收人>；空数组关闭",
  },
  auto_notify_connected: { type: "boolean", desc: "结束后通过已连接的微信或 QQ 提醒" },
  attachment_urls: {
    type: "array",
    items: "string",
    desc: "参考图的地址或本地路径；空数组清除。修改时，这次给的图会替换原有的全部参考图：要留下的，把 schedule_list 的 attachments 里它的 src 也写进来",
  },
  attachment_node_ids: { type: "array", items: "string", desc: "作为参考图的画布图片节点 id" },
  use_current_attachments: {
    type: "boolean",
    desc: "绑定用户这条消息里带的图片；更早发来的写进 attachment_node_ids。修改时同样会替换原有的参考图",
  },
  enabled: { type: "boolean", desc: "是否启用" },
} as const;

/** What is said of the time, and under what name the task keeps it. */
const SCHEDULE_FIELDS = {
  mode: "mode",
  time: "time",
  weekdays: "weekdays",
  day_of_month: "dayOfMonth",
  interval_minutes: "intervalMinutes",
  run_at: "runAt",
  cron: "cron",
  timezone: "timezone",
} satisfies Record<string, keyof ScheduleSpec>;

export function scheduleFrom(args: ToolArgs, fallback: Partial<ScheduleSpec>): Partial<ScheduleSpec> {
  const given = Object.entries(SCHEDULE_FIELDS).filter(([name]) => isGiven(args[name]));
  return { ...fallback, ...Object.fromEntries(given.map(([name, field]) => [field, args[name]])) };
}

/** Names what was said of the time and would be dropped: an hourly task for working days would run on all. */
export function unheard(args: ToolArgs, { mode = "daily" }: Partial<ScheduleSpec>): string {
  // A date that is given, or an expression, says it all.
  if ((mode === "once" && args.run_at) || (mode === "cron" && args.cron)) return "";
  const goesBy = Object.entries(SCHEDULE_FIELDS).flatMap(([name, field]) =>
    REPEATING[mode].goesBy.includes(field) ? [name] : [],
  );
  const heard = ["mode", "timezone", ...goesBy];
  const lost = Object.keys(SCHEDULE_FIELDS).filter(
    (name) => !heard.includes(name) && String(args[name] || "") !== "",
  );
  return lost.length > 0
    ? `mode 为 ${mode} 时只看 ${goesBy.join("、")}，用不上 ${lost.join("、")}：请写进前者；写不进就换 mode，或用 cron 把条件写全`
    : "";
}

/** A message from the phone brings no folder, whatever its canvas has. */
const BIND_FIRST =
  "这次对话没有绑定项目文件夹，不要设这个任务：如实告诉用户，请他在电脑上给画布绑定文件夹，再从那里设";
const SAVE_FIRST =
  "先用 canvas_export_media 把它存进项目文件夹（写 target_path），再设任务：指令里写明这个文件，publish_work 写 folder";

/**
 * Why a task would find nothing to post: when it runs, nobody is there to hear it. Only the model knows what is to be
 * posted. Where it does not say, a single post may be of what is there already, unless a film is made for it.
 */
export function lacksWork(
  { publish_platforms: platforms, publish_work: work, auto_render_video: makesFilm }: ToolArgs,
  { folder, mode, posts = false }: { folder: string; mode?: ScheduleMode; posts?: boolean },
): string {
  const willPost = Array.isArray(platforms) ? platforms.length > 0 : posts;
  if (!willPost) return "";
  if (work === "canvas")
    return `任务没有动：画布上已有的作品，到点发不出去。${folder ? SAVE_FIRST : BIND_FIRST}`;
  if (work === "folder" && !folder) return `任务没有动：${BIND_FIRST}`;
  return !work && !posts && !makesFilm && mode === "once"
    ? "任务没有动：要写明 publish_work，发的是每次新做的、文件夹里的，还是画布上已有的作品"
    : "";
}

/** The fields that the arguments name, under the task's own names; `folder` is the one that is posted from. */
export function patchFrom(args: ToolArgs, folder: string): TaskInput {
  const fields = {
    name: args.name,
    prompt: args.prompt,
    skillId: args.skill_id,
    canvasMode: args.canvas_mode,
    targetProject: args.target_project,
    projectNameTemplate: args.project_name_template,
    workspaceRoot: args.publish_work === "folder" ? folder : undefined,
    maxCredits: args.max_credits,
    confirmPolicy: args.confirm_policy,
    enabled: typeof args.enabled === "boolean" ? args.enabled : undefined,
  };
  const pipeline = {
    autoSelectFirst: args.auto_select_first,
    autoRenderVideo: args.auto_render_video,
    targetDuration: args.target_duration,
  };
  const platforms = Array.isArray(args.publish_platforms) ? args.publish_platforms : undefined;
  const autoPublish = {
    platforms,
    enabled: platforms && platforms.length > 0,
    submitMode: args.publish_submit_mode,
    aiGenerated: args.publish_ai_generated,
  };
  const notify = {
    channels: parseNotifyChannelsArg(args.notify_channels),
    autoNotifyConnected: args.auto_notify_connected,
  };
  const given = (record: object) =>
    Object.fromEntries(Object.entries(record).filter(([, value]) => isGiven(value)));
  return {
    ...given(fields),
    pipeline: given(pipeline),
    autoPublish: given(autoPublish),
    notify: given(notify),
  };
}

function channelIn(entry: string): NotifyChannel[] {
  const [, name, key = ""] =
    /^(qq|wx|wechat|微信)$/i.exec(entry) ?? /^(qqbot|weixin)(?::(.*))?$/s.exec(entry) ?? [];
  return name ? [{ channel: /^qq/i.test(name) ? "qqbot" : "weixin", targetKey: key.trim() }] : [];
}

const parseNotifyChannelsArg = (entries: unknown): NotifyChannel[] | undefined =>
  Array.isArray(entries) ? entries.map(trimmedText).flatMap(channelIn) : undefined;

/** A reminder or a post that goes nowhere was confirmed to its user all the same. */
export function dropped({ notify_channels: channels, publish_platforms: platforms }: ToolArgs) {
  const lost = [
    ...listOf(channels).filter((entry) => channelIn(trimmedText(entry)).length === 0),
    ...listOf(platforms).filter((entry) => platformsOf([entry]).length === 0),
  ];
  const notice = `「${lost.join("」「")}」不认识，没有用上，不会通知或发布到那里。写法见参数说明，用 schedule_update 改正；没有对应的就告诉用户`;
  return lost.length > 0 && { notice };
}
