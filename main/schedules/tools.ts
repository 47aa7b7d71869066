/*
 * Gives the agent in a conversation its tools to list, create, change, switch, delete and run
 * scheduled tasks, all on one scheduler. A call that names a task resolves it first; a create, an
 * update or a switch-on is then built as a whole task, put before the user's consent, and only
 * afterwards stored. Deleting and running ask through `questionFor` instead. The tools share a
 * memory of which instructions each run has read, and an update may replace an instruction only if
 * its current text is in there. At the end each tool is wrapped, so that a run which is itself a
 * scheduled task can only look and pause.
 */
import { type ScheduledTask, scheduleLabel, type TaskInput } from "../../common/records/schedules";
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
import { buildTask } from "./tasks";
import { dropped, lacksWork, patchFrom, scheduleFrom, settings, unheard } from "./tool-arguments";

const id = { type: "string", required: true, maxLength: 80, desc: "任务 id 或名称" } as const;
/** These wait for a yes before they run; what leaves a task working by itself asks through `createTaskConsent`. */
const questionFor = (risks: (args: ToolArgs) => Record<string, string>) => ({
  // An empty record means that there is nothing to ask. A name that fits no task gives one too, so
  // the call goes on and `withTask` refuses it with the reason.
  needsConfirm: (args: ToolArgs) => Object.keys(risks(args)).length > 0,
  confirmEach: true,
  confirmDetails: risks,
});

/**
 * Both the result limit of the list and the room that its instructions are fitted into; the two
 * must stay equal, or the list is cut after it was measured.
 */
const LIST_CHARS = 16_000;
const UNREAD =
  "指令没有改。prompt 会替换整条指令，而你还没有读过现在的全文，它在 data.prompt 里：在它上面只改用户要改的地方，再把全文写回来";
const KNOWN = "已经有一个完全一样的任务，没有再建。用户要两个的话，换个名称再建";
const NEEDS_COMPUTER = "到点时电脑要开着、Kelvo Design 要在运行，否则不会执行：在回复里告诉用户";
/**
 * Measured as JSON, since quotes and escapes take room as well: a, line break, b is 3 characters
 * but counts 6.
 */
const lengthOf = (value: unknown) => JSON.stringify(value).length;

/** How long each instruction may be so that all of them fit; short ones leave room to the others. */
function shareOf(prompts: string[], room: number): number {
  // Shortest first, so that what a short one leaves over raises the share of the longer ones.
  // Lengths 100, 400 and 900 in a room of 1000: the shares are 333, then 900 / 2 = 450, then 500.
  // The first two fit, the third does not, and 500 is returned: 100 + 400 + 500 fills the room.
  const lengths = prompts.map(lengthOf).sort((one, other) => one - other);
  let left = room;
  for (const [at, length] of lengths.entries()) {
    // The room is negative when the rows alone are too long. The share is then 0 and every
    // instruction is cut, as even an empty one has the length 2 of its quotes.
    const share = Math.max(0, left) / (lengths.length - at);
    if (length > share) return share;
    left -= length;
  }
  // Reached when all of them fit, or there are none; no length is above the room then.
  return room;
}

/** Each run would do without the pictures that were meant, and a change would take those away that the task has. */
function lacksPictures(args: ToolArgs, { attachments }: ToolContext): string {
  // An address may be that of a picture which the task has.
  const isNamed = listOf(args.attachment_node_ids).length > 0;
  // Only images count: a message that brings nothing but another kind of file is refused like one
  // without attachments.
  const hasOwn = attachments.some(({ kind }) => kind === "image");
  return args.use_current_attachments && !isNamed && !hasOwn
    ? "这条消息没有带图片，任务没有动。去掉 use_current_attachments 再调用；要用之前的图片，把它的 node_id 写进 attachment_node_ids"
    : "";
}

/** Whoever has said 发到小红书 takes a form that is only filled for a post. */
const PUBLISH_LABELS = {
  preview: "只填好发布页，不会发布",
  draft: "只存为草稿，不会发布",
  direct: "直接公开发布",
};

const summary = ({
  id: taskId,
  name,
  enabled,
  schedule,
  nextRunAt,
  maxCredits,
  attachments,
  autoPublish,
  workspaceRoot,
}: ScheduledTask) => ({
  id: taskId,
  name,
  enabled,
  scheduleLabel: scheduleLabel(schedule),
  nextRunAt,
  maxCredits,
  attachmentCount: attachments.length,
  attachments: attachments.map(({ title, src }) => ({ title, src })),
  ...(autoPublish.enabled && {
    publish_work: workspaceRoot ? "folder" : "new",
    // Under an argument's name the words would be copied into the next call, which refuses them.
    publishLabel: PUBLISH_LABELS[autoPublish.submitMode],
  }),
});

export interface ScheduleToolOptions {
  scheduler: Scheduler;
  /**
   * Asked at each call that needs it, and only when the context brings no folder of its own.
   */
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
    // A string as the result is the refusal to show, a task is the match. The order decides: an id
    // wins over a name that reads the same, and a whole name over a part. With tasks "Cat" and
    // "Cat video", "Cat" finds the first, while "cat" is no exact name, fits both as a part and is
    // answered with both ids.
    const key = trimmedText(given);
    // Without this, an empty key would be part of every name, and a lone task would be taken
    // though nobody named it.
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
  // Keeps the text itself and not just a mark, so that an instruction changed since then no longer
  // counts as read.
  function noteRead({ runId }: ToolContext, { id: taskId, prompt }: Pick<ScheduledTask, "id" | "prompt">) {
    const known = read.get(runId) ?? new Map<string, string>();
    // A Map keeps the order of insertion. Taking the run out and putting it back makes it the
    // newest, so the ones dropped below are those that have gone longest without reading.
    read.delete(runId);
    read.set(runId, known.set(taskId, prompt));
    // The slice is empty up to 50 runs; with 51 it holds the one at the front.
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
    // An input that makes no valid task is refused before the user is asked anything. The built
    // task serves the question only: `store` hands its own input to the scheduler.
    const built = buildTask(input, { now: Date.now(), defaultMaxCredits: USUAL_BUDGET }, old);
    return "error" in built ? refusal(built.error) : withConsent(built.task, context, store, old);
  }

  // For the steps before the run, which have no way to refuse. They drop the message, and
  // `withTask` resolves the name again and gives it.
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
        // Without the instructions at first, because their room depends on how long everything
        // else is.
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
        // Ten tasks whose rows take 4,000 characters leave 16,000 - 500 - 4,000 - 300 = 11,200 for
        // the instructions.
        const share = shareOf(prompts, LIST_CHARS - 500 - lengthOf(rows) - 30 * rows.length);
        const told = tasks.map((task, at) => {
          const isWhole = lengthOf(task.prompt) <= share;
          // A shortened instruction is not noted. Otherwise the agent could write back the cut
          // text as the whole one, and the rest would be lost.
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
        const { workspaceRoot: folder, channelContext: chat } = context;
        // Each check answers with a message or an empty string, and the first message is the one
        // told.
        const lost =
          unheard(args, schedule) ||
          lacksPictures(args, context) ||
          lacksWork(args, { folder, mode: schedule.mode });
        if (lost) return refusal(lost);
        const given = patchFrom(args, folder);
        const attachments = await collectAttachments(args, context, folders(context), true);
        // Later entries win: the canvas mode and the budget are defaults that the arguments
        // replace. The same holds within `notify`, where the current chat gives way to channels
        // that were given.
        const input: TaskInput = {
          canvasMode: "new-project",
          maxCredits: USUAL_BUDGET,
          ...given,
          ...(attachments && { attachments }),
          schedule,
          // Whoever has set it from the phone may not see the desktop for days.
          notify: { ...(chat && { channels: [chat] }), ...given.notify },
        };
        // Looked up before the consent, so a repeated call neither asks again nor makes a second
        // task.
        const twin = scheduler.twinOf(input);
        if (twin) {
          noteRead(context, twin);
          return { ok: true, data: { ...summary(twin), notice: KNOWN } };
        }
        return keep(input, context, () => {
          // Runs only from within `keep`, so a refused consent leaves no task behind. The
          // scheduler can still decline here, and its reason is passed on.
          const made = scheduler.createTask(input);
          if (!made.ok) return refusal(made.error || "创建定时任务失败");
          // The run wrote this text itself, so it may change it later without listing the tasks
          // first.
          noteRead(context, made.data);
          const { canvasMode, confirmPolicy } = made.data;
          return {
            ok: true,
            data: {
              ...summary(made.data),
              canvasMode,
              confirmPolicy,
              note: NEEDS_COMPUTER,
              ...dropped(args),
            },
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
        // Starts from the task's own schedule, so the checks below see a complete one even if the
        // call changes only the hour or no time at all.
        const schedule = scheduleFrom(args, task.schedule);
        // It may be changed from another project's conversation.
        const folder = task.workspaceRoot || context.workspaceRoot;
        const posts = task.autoPublish.enabled;
        const lost =
          unheard(args, schedule) ||
          lacksPictures(args, context) ||
          lacksWork(args, { folder, mode: schedule.mode, posts });
        if (lost) return refusal(lost);
        // Sending the stored text back unchanged replaces nothing, and needs no reading before.
        const isNew = isGiven(args.prompt) && args.prompt !== task.prompt;
        if (isNew && read.get(context.runId)?.get(task.id) !== task.prompt) {
          // The refusal carries the full text, which counts as read from here on: the same call
          // made again passes, unless the instruction has changed in between.
          noteRead(context, task);
          return { ...refusal(UNREAD), data: { prompt: task.prompt } };
        }
        // On an empty base only what the arguments say remains. A call that just renames the task
        // thus gets no schedule into its patch.
        const hasTime = Object.keys(scheduleFrom(args, {})).length > 0;
        const patch = { ...patchFrom(args, folder), ...(hasTime && { schedule }) };
        const store = async () => {
          // Collected only once the change may be stored. Without a result the patch has no
          // `attachments` key, and the task's own are not touched.
          const attachments = await collectAttachments(args, context, folders(context), false);
          // One that stays has its title, by which the instruction may call it.
          const kept = attachments?.map((one) => task.attachments.find(({ src }) => src === one.src) ?? one);
          const changed = scheduler.updateTask(task.id, { ...patch, ...(kept && { attachments: kept }) });
          if (!changed.ok) return refusal(changed.error || "更新定时任务失败");
          // The stored text is now the one to compare with; without this, a second change in the
          // same run would be refused as unread.
          if (isGiven(args.prompt)) noteRead(context, changed.data);
          // Compared by `src` with the task as it was resolved: if it had a and b and now has b
          // and c, a is reported as removed.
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
        // Passes the run's id along with the new state, unlike the other changes, which give the
        // scheduler only the task and its data.
        const store = () => {
          const changed = scheduler.toggleTask(task.id, enabled, context.runId);
          return changed.ok
            ? { ok: true, data: summary(changed.data) }
            : refusal(changed.error || "切换状态失败");
        };
        // Only switching on lets a task work by itself, so only that goes through the consent. A
        // pause is stored at once.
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
        // A null stands for no estimate: either the task was not found, or somebody is there to
        // agree to the budget.
        const task = taskOf(args);
        return task && unattended ? spends(task) : null;
      },
      run: withTask(async (task, _, { workspace: current, signal, plannedCredits }) => {
        // Present only if credits were planned for this call; spreading `false` into the results
        // below adds nothing.
        const budget = typeof plannedCredits === "number" && { credits: plannedCredits };
        if (task.canvasMode === "existing-project" && task.targetProject === current) {
          // It waits until nobody works on its project; waiting for it here, neither would ever go on.
          const begun = scheduler.runNow(task.id);
          // Tells only how the run began, as its outcome comes after this conversation; hence the
          // status and the words on what to do next.
          if (!begun.ok) return refusal(begun.error);
          const next_step =
            "任务用的就是当前画布，这次对话结束后会自动开始；不要说已经完成，也不要再执行一次";
          return {
            ok: true,
            data: { runId: begun.data.runId, status: begun.data.status, next_step },
            ...budget,
          };
        }
        // Aborting the conversation's run also stops the task that it waits for.
        const stop = () => scheduler.stopRun(task.id);
        const ended = scheduler.executeTask(task.id);
        signal?.addEventListener("abort", stop, { once: true });
        // The listener has to go however the run ends. `stopRun` goes by the task's id, so a late
        // abort would otherwise hit a later run of the same task.
        const answer = await ended.finally(() => signal?.removeEventListener("abort", stop));
        // Without data there is no run to describe. A run that failed but has data goes on below,
        // so its id, credits and error still reach the agent.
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
    // A scheduled run is known by the prefix of its id. Listing passes as it has no side effect,
    // and so does a toggle with `enabled` written as false; left out, it would switch to the
    // opposite and could turn a task on, so it is refused.
    run: async (args, context) =>
      context.runId.startsWith(RUN_PREFIX) && tool.sideEffect !== "none" && !isPause(tool, args)
        ? refusal(
            "这次就是定时任务在执行：直接完成指令，不要新建、修改或执行定时任务；要停掉它就用 schedule_toggle，enabled 写 false",
          )
        : tool.run(args, context),
  });
  // Wrapped here in one place, so a tool added to the list above comes under the same rule.
  return { tools: tools.map(unlessScheduled) };
}
