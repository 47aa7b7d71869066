import {
  type NotifyChannel,
  type ScheduledTask,
  type ScheduleMode,
  type ScheduleSpec,
  scheduleLabel,
  type TaskInput,
} from "../../common/records/schedules";
import { cutTo, isGiven, listOf, trimmedText } from "../../common/values";
import { refusal } from "../base/tools/answers";
import {
  defineTool,
  type ToolArgs,
  type ToolContext,
  type ToolDefinition,
  type ToolResult,
} from "../base/tools/record";
import { collectAttachments } from "./attachments";
import { createTaskConsent, posting, risksOfRun, USUAL_BUDGET } from "./consent";
import { RUN_PREFIX } from "./executions";
import type { Scheduler } from "./scheduler";
import { spends } from "./spending";
import { buildTask, platformsOf } from "./tasks";

const id = { type: "string", required: true, maxLength: 80, desc: "任务 id 或名称" } as const;
const settings = {
  mode: {
    type: "string",
    enum: ["daily", "weekly", "monthly", "interval", "once", "cron"],
    desc: "重复方式，默认 daily。用户说的例外（如“晚上不要”）用 cron 表达，表达不了就先问用户，不能丢",
  },
  time: { type: "string", maxLength: 10, desc: "24 小时制 HH:mm，用于 daily、weekly、monthly" },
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
    desc: "做好后自动发到哪些平台：douyin、xiaohongshu、kuaishou、shipinhao；空数组关闭。只发每次执行新做出的作品，或它从文件夹导入的文件，不发画布上原有的",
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

/** These wait for a yes before they run; what leaves a task working by itself asks through `createTaskConsent`. */
const questionFor = (risks: (args: ToolArgs) => Record<string, string>) => ({
  needsConfirm: (args: ToolArgs) => Object.keys(risks(args)).length > 0,
  confirmEach: true,
  confirmDetails: risks,
});

function channelIn(entry: string): NotifyChannel[] {
  const [, name, key = ""] =
    /^(qq|wx|wechat)$/.exec(entry) ?? /^(qqbot|weixin)(?::(.*))?$/s.exec(entry) ?? [];
  return name ? [{ channel: name.startsWith("qq") ? "qqbot" : "weixin", targetKey: key.trim() }] : [];
}

const parseNotifyChannelsArg = (entries: unknown): NotifyChannel[] | undefined =>
  Array.isArray(entries) ? entries.map(trimmedText).flatMap(channelIn) : undefined;

/** A reminder or a post that goes nowhere was confirmed to its user all the same. */
function dropped({ notify_channels: channels, publish_platforms: platforms }: ToolArgs) {
  const lost = [
    ...listOf(channels).filter((entry) => channelIn(trimmedText(entry)).length === 0),
    ...listOf(platforms).filter((entry) => platformsOf([entry]).length === 0),
  ];
  const notice = `「${lost.join("」「")}」不认识，没有用上，不会通知或发布到那里。写法见参数说明，用 schedule_update 改正；没有对应的就告诉用户`;
  return lost.length > 0 && { notice };
}

function scheduleFrom(args: ToolArgs, fallback: Partial<ScheduleSpec>): Partial<ScheduleSpec> {
  const given = {
    mode: args.mode,
    time: args.time,
    weekdays: Array.isArray(args.weekdays) ? args.weekdays : undefined,
    dayOfMonth: args.day_of_month,
    intervalMinutes: args.interval_minutes,
    runAt: args.run_at,
    cron: args.cron,
    timezone: args.timezone,
  };
  return { ...fallback, ...Object.fromEntries(Object.entries(given).filter(([, value]) => isGiven(value))) };
}

const LIST_CHARS = 16_000;
const UNREAD =
  "指令没有改。prompt 会替换整条指令，而你还没有读过现在的全文，它在 data.prompt 里：在它上面只改用户要改的地方，再把全文写回来";
const lengthOf = (value: unknown) => JSON.stringify(value).length;

/** How long each instruction may be so that all of them fit; short ones leave room to the others. */
function shareOf(prompts: string[], room: number): number {
  const lengths = prompts.map(lengthOf).sort((one, other) => one - other);
  let left = room;
  for (const [at, length] of lengths.entries()) {
    const share = Math.max(0, left) / (lengths.length - at);
    if (length > share) return share;
    left -= length;
  }
  return room;
}

const SCHEDULE_ARGS = [
  "mode",
  "time",
  "weekdays",
  "day_of_month",
  "interval_minutes",
  "run_at",
  "cron",
  "timezone",
] as const;

/** What each way of repeating goes by. */
const GOES_BY: Record<ScheduleMode, string[]> = {
  daily: ["time"],
  weekly: ["time", "weekdays"],
  monthly: ["time", "day_of_month"],
  interval: ["interval_minutes"],
  once: ["run_at"],
  cron: ["cron"],
};

/** Names what was said of the time and would be dropped: an hourly task for working days would run on all. */
function unheard(args: ToolArgs, { mode = "daily" }: Partial<ScheduleSpec>): string {
  // A date that is given, or an expression, says it all.
  if ((mode === "once" && args.run_at) || (mode === "cron" && args.cron)) return "";
  const heard = ["mode", "timezone", ...GOES_BY[mode]];
  const lost = SCHEDULE_ARGS.filter((name) => !heard.includes(name) && String(args[name] || "") !== "");
  return lost.length > 0
    ? `mode 为 ${mode} 时只看 ${GOES_BY[mode].join("、")}，用不上 ${lost.join("、")}：请写进前者；写不进就换 mode，或用 cron 把条件写全`
    : "";
}

/** Each run would do without the pictures that were meant, and a change would take those away that the task has. */
function lacksPictures(args: ToolArgs, { attachments }: ToolContext): string {
  // An address may be that of a picture which the task has.
  const isNamed = listOf(args.attachment_node_ids).length > 0;
  const hasOwn = attachments.some(({ kind }) => kind === "image");
  return args.use_current_attachments && !isNamed && !hasOwn
    ? "这条消息没有带图片，任务没有动。去掉 use_current_attachments 再调用；要用之前的图片，把它的 node_id 写进 attachment_node_ids"
    : "";
}

/** The fields that the arguments name, under the task's own names. */
function patchFrom(args: ToolArgs): TaskInput {
  const fields = {
    name: args.name,
    prompt: args.prompt,
    skillId: args.skill_id,
    canvasMode: args.canvas_mode,
    targetProject: args.target_project,
    projectNameTemplate: args.project_name_template,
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

const summary = ({
  id: taskId,
  name,
  enabled,
  schedule,
  nextRunAt,
  maxCredits,
  attachments,
}: ScheduledTask) => ({
  id: taskId,
  name,
  enabled,
  scheduleLabel: scheduleLabel(schedule),
  nextRunAt,
  maxCredits,
  attachmentCount: attachments.length,
  attachments: attachments.map(({ title, src }) => ({ title, src })),
});

export interface ScheduleToolOptions {
  scheduler: Scheduler;
  mediaDir(): string;
  userDataDir: string;
}

/** Of so many runs it is known what they have read. */
const REMEMBERED = 50;

/** With which the agent looks after scheduled tasks in a conversation. */
export function createScheduleTools({ scheduler, mediaDir, userDataDir }: ScheduleToolOptions) {
  const folders = (context: ToolContext) => ({ mediaDir: context.mediaDir || mediaDir(), userDataDir });

  /** The task that is meant, by id, by name or by a part of its name. */
  function resolveTask(given: unknown): ScheduledTask | string {
    const key = trimmedText(given);
    if (!key) return "缺少任务 id 或名称";
    const { tasks } = scheduler.snapshot();
    const byId = tasks.find((task) => task.id === key);
    if (byId) return byId;
    const named = tasks.filter(({ name }) => name === key);
    if (named.length > 1) {
      return `存在多个名为「${key}」的定时任务，请改传具体 id：${named.map((task) => task.id).join(" / ")}`;
    }
    const similar = named.length
      ? named
      : tasks.filter(({ name }) => name.toLowerCase().includes(key.toLowerCase()));
    if (similar.length > 1) {
      const list = similar.map((task) => `${task.name}[${task.id}]`).join("，");
      return `匹配到多个定时任务（${list}），请指明具体 id`;
    }
    return similar[0] ?? `找不到名为或 ID 为「${key}」的定时任务`;
  }

  /** The instructions that each run has read whole, by their tasks. */
  const read = new Map<string, Map<string, string>>();
  function noteRead({ runId }: ToolContext, { id: taskId, prompt }: Pick<ScheduledTask, "id" | "prompt">) {
    const known = read.get(runId) ?? new Map<string, string>();
    read.delete(runId);
    read.set(runId, known.set(taskId, prompt));
    for (const old of [...read.keys()].slice(0, -REMEMBERED)) read.delete(old);
  }

  const withConsent = createTaskConsent(scheduler, userDataDir);
  /** Stores a change when the user agrees to the task that it makes. */
  async function keep(
    input: TaskInput,
    context: ToolContext,
    store: () => Promise<ToolResult> | ToolResult,
    old?: ScheduledTask,
  ): Promise<ToolResult> {
    const built = buildTask(input, { now: Date.now(), defaultMaxCredits: USUAL_BUDGET }, old);
    return "error" in built ? refusal(built.error) : withConsent(built.task, context, store, old);
  }

  const taskOf = (args: ToolArgs) => {
    const task = resolveTask(args.id);
    return typeof task === "string" ? undefined : task;
  };

  const withTask =
    <Args extends { id: string }>(
      run: (task: ScheduledTask, args: Args, context: ToolContext) => ToolResult | Promise<ToolResult>,
    ) =>
    async (args: Args, context: ToolContext): Promise<ToolResult> => {
      const task = resolveTask(args.id);
      return typeof task === "string" ? refusal(task) : run(task, args, context);
    };

  const tools: ToolDefinition[] = [
    defineTool({
      name: "schedule_list",
      title: "查看定时任务列表",
      description:
        "列出全部定时任务的指令、状态、执行时间、画布方式、付费预算和最近一次结果，以及是否全局暂停。",
      args: {},
      sideEffect: "none",
      resultLimit: LIST_CHARS,
      async run(_, context) {
        const { globalPaused, enabledCount, runningCount, tasks } = scheduler.snapshot();
        const rows = tasks.map((task) => ({
          ...summary(task),
          kind: task.kind,
          skillId: task.skillId,
          schedule: task.schedule,
          canvasMode: task.canvasMode,
          targetProject: task.targetProject,
          confirmPolicy: task.confirmPolicy,
          autoRenderVideo: task.pipeline.autoRenderVideo,
          targetDuration: task.pipeline.targetDuration,
          autoPublishPlatforms: task.autoPublish.enabled ? task.autoPublish.platforms : [],
          lastStatus: task.lastStatus,
          lastRunAt: task.lastRunAt,
          lastWorkspace: task.lastWorkspace,
          running: task.running !== null,
        }));
        const prompts = tasks.map(({ prompt }) => prompt);
        const share = shareOf(prompts, LIST_CHARS - 500 - lengthOf(rows) - 30 * rows.length);
        const told = tasks.map((task, at) => {
          const isWhole = lengthOf(task.prompt) <= share;
          if (isWhole) noteRead(context, task);
          // A line break counts twice.
          return { ...rows[at], prompt: isWhole ? task.prompt : `${cutTo(task.prompt, share / 2)}……` };
        });
        return { ok: true, data: { globalPaused, enabledCount, runningCount, tasks: told } };
      },
    }),
    defineTool({
      name: "schedule_create",
      title: "创建定时任务",
      description:
        "创建一个到点在后台自动执行的任务：按指令使用技能、在画布上创作，每次可以新建项目，结束后通知用户。",
      args: {
        name: { type: "string", required: true, maxLength: 60, desc: "任务名称" },
        prompt: {
          type: "string",
          required: true,
          maxLength: 8000,
          desc: "每次执行时交给 Agent 的指令，可用 {{date}}、{{time}}、{{weekday}}",
        },
        ...settings,
        project_name_template: { type: "string", maxLength: 80, desc: "每次新建项目的名称模板" },
      },
      sideEffect: "external",
      async run(args, context) {
        const schedule = scheduleFrom(args, { mode: "daily", time: "09:00" });
        const lost = unheard(args, schedule) || lacksPictures(args, context);
        if (lost) return refusal(lost);
        const input: TaskInput = {
          canvasMode: "new-project",
          maxCredits: USUAL_BUDGET,
          ...patchFrom(args),
          schedule,
        };
        return keep(input, context, async () => {
          const attachments = await collectAttachments(args, context, folders(context), true);
          const made = scheduler.createTask({ ...input, ...(attachments && { attachments }) });
          if (!made.ok) return refusal(made.error || "创建定时任务失败");
          noteRead(context, made.data);
          const { canvasMode, confirmPolicy } = made.data;
          return {
            ok: true,
            data: { ...summary(made.data), canvasMode, confirmPolicy, ...dropped(args) },
          };
        });
      },
    }),
    defineTool({
      name: "schedule_update",
      title: "修改定时任务",
      description:
        "修改已有任务的指令、时间、预算、目标画布或名称；不传 enabled 就不改变启用状态。prompt 会替换整条指令：先用 schedule_list 读原文，只改用户要改的地方，再把全文写回来。时长、画幅这些也写在指令里的，要在 prompt 里一起改。",
      args: {
        id,
        name: { type: "string", maxLength: 60, desc: "新名称" },
        prompt: { type: "string", maxLength: 8000, desc: "改好的整条指令" },
        ...settings,
      },
      sideEffect: "external",
      resultLimit: LIST_CHARS,
      run: withTask((task, args, context) => {
        const schedule = scheduleFrom(args, task.schedule);
        const lost = unheard(args, schedule) || lacksPictures(args, context);
        if (lost) return refusal(lost);
        const isNew = isGiven(args.prompt) && args.prompt !== task.prompt;
        if (isNew && read.get(context.runId)?.get(task.id) !== task.prompt) {
          noteRead(context, task);
          return { ...refusal(UNREAD), data: { prompt: task.prompt } };
        }
        const hasTime = SCHEDULE_ARGS.some((name) => isGiven(args[name]));
        const patch = { ...patchFrom(args), ...(hasTime && { schedule }) };
        const store = async () => {
          const attachments = await collectAttachments(args, context, folders(context), false);
          // One that stays has its title, by which the instruction may call it.
          const kept = attachments?.map((one) => task.attachments.find(({ src }) => src === one.src) ?? one);
          const changed = scheduler.updateTask(task.id, { ...patch, ...(kept && { attachments: kept }) });
          if (!changed.ok) return refusal(changed.error || "更新定时任务失败");
          if (isGiven(args.prompt)) noteRead(context, changed.data);
          const gone = summary(task).attachments.filter(
            ({ src }) => !changed.data.attachments.some((one) => one.src === src),
          );
          const removed = gone.length > 0 && { removed_attachments: gone };
          return { ok: true, data: { ...summary(changed.data), ...removed, ...dropped(args) } };
        };
        return keep(patch, context, store, task);
      }),
    }),
    defineTool({
      name: "schedule_toggle",
      title: "启用或暂停定时任务",
      description: "按 id 或名称启用或暂停一个定时任务；不传 enabled 就切换。",
      args: { id, enabled: settings.enabled },
      sideEffect: "external",
      run: withTask((task, { enabled = !task.enabled }, context) => {
        const store = () => {
          const changed = scheduler.toggleTask(task.id, enabled, context.runId);
          return changed.ok
            ? { ok: true, data: summary(changed.data) }
            : refusal(changed.error || "切换状态失败");
        };
        return enabled ? keep({ enabled }, context, store, task) : store();
      }),
    }),
    defineTool({
      name: "schedule_delete",
      title: "删除定时任务",
      description:
        "永久删除一个定时任务，无法恢复，执行前由用户在电脑上确认。用户不在电脑前时，用 schedule_toggle 暂停它。",
      args: { id },
      sideEffect: "external",
      ...questionFor((args): Record<string, string> => {
        const task = taskOf(args);
        return task ? { 任务: task.name } : {};
      }),
      whyAsked: () => "永久删除需要你在电脑上确认，暂停不需要",
      run: withTask((task) => {
        const gone = scheduler.deleteTask(task.id);
        return gone.ok
          ? { ok: true, data: { deletedId: task.id, name: task.name } }
          : refusal(gone.error || "删除定时任务失败");
      }),
    }),
    defineTool({
      name: "schedule_run_now",
      title: "立即执行定时任务",
      description: "现在就在后台执行一次任务，不影响原来的时间安排，返回这次执行的结果。",
      args: { id },
      sideEffect: "external",
      ...questionFor((args) => {
        const task = taskOf(args);
        return task ? risksOfRun(task) : {};
      }),
      whyAsked(args) {
        const task = taskOf(args);
        return task && posting(task).发布 ? "它会直接公开发布，需要你在电脑上确认" : "";
      },
      /** Where nobody can agree to the task's budget, it is taken from what the run may spend. */
      async estimateCredits(args, { unattended }) {
        const task = taskOf(args);
        return task && unattended ? spends(task) : null;
      },
      run: withTask(async (task, _, { workspace: current, signal, plannedCredits }) => {
        const budget = typeof plannedCredits === "number" && { credits: plannedCredits };
        if (task.canvasMode === "existing-project" && task.targetProject === current) {
          // It waits until nobody works on its project; waiting for it here, neither would ever go on.
          const begun = scheduler.runNow(task.id);
          if (!begun.ok) return refusal(begun.error);
          const next_step =
            "任务用的就是当前画布，这次对话结束后会自动开始；不要说已经完成，也不要再执行一次";
          return {
            ok: true,
            data: { runId: begun.data.runId, status: begun.data.status, next_step },
            ...budget,
          };
        }
        const stop = () => scheduler.stopRun(task.id);
        const ended = scheduler.executeTask(task.id);
        signal?.addEventListener("abort", stop, { once: true });
        const answer = await ended.finally(() => signal?.removeEventListener("abort", stop));
        if (!answer.data) return refusal(answer.ok ? "执行返回空结果" : answer.error);
        const { runId, status, workspace, credits, elapsedMs, reply, error } = answer.data;
        const data = { runId, status, workspace, credits, elapsedMs, reply, error };
        return { ok: answer.ok, data, ...budget, ...(!answer.ok && error && { error }) };
      }),
    }),
  ];

  /** "Watch the price, and stop once it has fallen." */
  const isPause = ({ name }: ToolDefinition, { enabled }: ToolArgs) =>
    name === "schedule_toggle" && enabled === false;
  /**
   * "Draw a cat every morning" is what such a run reads as its own task: it would make a further task each time, or
   * spend what other tasks may.
   */
  const unlessScheduled = (tool: ToolDefinition): ToolDefinition => ({
    ...tool,
    run: async (args, context) =>
      context.runId.startsWith(RUN_PREFIX) && tool.sideEffect !== "none" && !isPause(tool, args)
        ? refusal(
            "这次就是定时任务在执行：直接完成指令，不要新建、修改或执行定时任务；要停掉它就用 schedule_toggle，enabled 写 false",
          )
        : tool.run(args, context),
  });
  return { tools: tools.map(unlessScheduled) };
}
