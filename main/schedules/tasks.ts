/*
 * Makes whole task records out of loose input and works out when each is due next. `buildTask`
 * lays what was given over the old task, lets `shaped` bring every field into range, asks
 * `problemOf` for a reason to refuse, and only then hands over to `plan`. `storedTask` uses the
 * same shaping without the check, so that a task which could not run is still read. Shaping has to
 * come first, as the checks rely on trimmed and normalized values. Nothing is kept between calls.
 */
import { randomBytes } from "node:crypto";
import { isDeepStrictEqual } from "node:util";
import type {
  AutoPublish,
  NotifyChannel,
  ScheduleAttachment,
  ScheduledTask,
  ScheduleNotify,
  SchedulePipeline,
  TaskInput,
} from "../../common/records/schedules";
import { asText, isRecord, trimmedText } from "../../common/values";
import { validateWebhookUrl } from "../shell/webhook";
import { doesNoMore } from "./spending";
import { checkSchedule, nextRun, normalizeSchedule } from "./times";

const oneOf = <Value>(value: unknown, allowed: readonly Value[], fallback: Value): Value =>
  allowed.includes(value as Value) ? (value as Value) : fallback;
const cut = (value: unknown, length: number) => trimmedText(value).slice(0, length);
const clamp = (value: unknown, min: number, max: number, fallback: number) => {
  // Number() makes 0 of "" and null, so a budget left out would become a budget of nothing. With
  // limits 0 and 10000 and a fallback of 10, "" gives 10, 0 stays 0 and 20000 gives 10000.
  const number = value === "" || value === null || value === undefined ? Number.NaN : Number(value);
  return Number.isFinite(number) ? Math.min(max, Math.max(min, number)) : fallback;
};

const PLATFORMS: Record<string, string[]> = {
  douyin: ["douyin", "dy", "抖音"],
  xiaohongshu: ["xiaohongshu", "xhs", "red", "小红书"],
  kuaishou: ["kuaishou", "ks", "快手"],
  shipinhao: ["shipinhao", "sph", "wechat", "weixin", "channels", "视频号", "微信视频号"],
};

/**
 * Unknown names fall away silently, and the order is that in which the platforms were first given:
 * ["抖音", "DY", "xhs"] gives ["douyin", "xiaohongshu"].
 */
export function platformsOf(given: unknown): string[] {
  const names = (Array.isArray(given) ? given : []).map((name) => trimmedText(name).toLowerCase());
  const known = names.flatMap((name) => Object.keys(PLATFORMS).filter((id) => PLATFORMS[id]!.includes(name)));
  return [...new Set(known)];
}

function attachmentsOf(given: unknown): ScheduleAttachment[] {
  const taken = new Map<string, ScheduleAttachment>();
  for (const one of Array.isArray(given) ? given.filter(isRecord) : []) {
    const fileName = trimmedText(one.fileName);
    const named = fileName && `kelvo-media://media/${encodeURIComponent(fileName)}`;
    const src = trimmedText(one.src || one.url || one.mediaUrl || named);
    // The source is the key, so the first of two equal ones wins, and at most six get in. Skipped
    // entries take no number: after a duplicate in second place, the third entry becomes att-2 if
    // it has no id.
    if (!src || src.length > 2048 || taken.has(src) || taken.size === 6) continue;
    const number = taken.size + 1;
    taken.set(src, {
      id: trimmedText(one.id) || `att-${number}`,
      kind: "image",
      title: cut(asText(one.title).replace(/[\r\n]+/g, " "), 80) || `产品图${number}`,
      name: cut(one.name, 80),
      src,
    });
  }
  return [...taken.values()];
}

/**
 * Comparing with false leaves a missing switch on, comparing with true leaves it off, as for
 * rendering. A duration has to match exactly: 20 becomes 0, not 15.
 */
const pipelineOf = (given: Partial<SchedulePipeline> = {}): SchedulePipeline => ({
  autoSelectFirst: given.autoSelectFirst !== false,
  targetDuration: oneOf(Number(given.targetDuration), [0, 15, 30, 45, 60, 90], 0),
  autoRenderVideo: given.autoRenderVideo === true,
  autoExtractVoices: given.autoExtractVoices !== false,
  autoStitchVideo: given.autoStitchVideo !== false,
  videoResolution: oneOf(asText(given.videoResolution).toUpperCase(), ["480P", "720P", "768P", "1080P"], ""),
  aspectRatio: oneOf(asText(given.aspectRatio), ["9:16", "16:9"], ""),
  audioMode: oneOf(asText(given.audioMode), ["voice", "music"], ""),
});

/**
 * An unknown submit mode falls back to preview, so a misspelt one never posts directly. Empty tags
 * are gone before the cut to eight and take no place.
 */
const publishOf = (given: Partial<AutoPublish> = {}): AutoPublish => ({
  enabled: given.enabled === true,
  platforms: platformsOf(given.platforms),
  profileId: cut(given.profileId, 60),
  submitMode: oneOf(given.submitMode, ["preview", "draft", "direct"], "preview"),
  aiGenerated: given.aiGenerated === true,
  titleTemplate: cut(given.titleTemplate, 120),
  contentTemplate: cut(given.contentTemplate, 1500),
  tags: (Array.isArray(given.tags) ? given.tags : [])
    .map((tag) => cut(tag, 24))
    .filter(Boolean)
    .slice(0, 8),
});

function channelsOf(given: unknown): NotifyChannel[] {
  const found = new Map<string, NotifyChannel>();
  for (const one of Array.isArray(given) ? given : []) {
    // Only the first colon divides, so a target may hold more of them: "qqbot:a:b" gives qqbot and
    // "a:b".
    const [name, key] = isRecord(one)
      ? [one.channel, one.targetKey]
      : [asText(one).split(":", 1)[0], asText(one).split(":").slice(1).join(":")];
    const word = trimmedText(name).toLowerCase();
    const channel = word.startsWith("weixin") ? "weixin" : word.startsWith("qq") ? "qqbot" : undefined;
    if (!channel) continue;
    const entry: NotifyChannel = { channel, targetKey: cut(key, 160) };
    found.set(`${entry.channel}:${entry.targetKey}`, entry);
  }
  return [...found.values()].slice(0, 6);
}

/** The address as it will be asked; what is none stays as it is, so that the check can refuse it. */
function webhookAddress(given: unknown): string {
  const checked = validateWebhookUrl(trimmedText(given));
  return checked.ok ? checked.url : trimmedText(given);
}

const notifyOf = (given: TaskInput["notify"] = {}): ScheduleNotify => ({
  desktop: oneOf(given.desktop, ["all", "error", "none"], "all"),
  webhookEnabled: given.webhookEnabled === true,
  webhookType: oneOf(given.webhookType, ["auto", "feishu", "dingtalk", "wecom", "custom"], "auto"),
  webhookUrl: webhookAddress(given.webhookUrl),
  webhookSecret: trimmedText(given.webhookSecret),
  channels: channelsOf(given.channels),
  autoNotifyConnected: given.autoNotifyConnected === true,
});

export interface TaskRules {
  now: number;
  defaultMaxCredits: number;
  /** Who makes or changes it. */
  owner?: string | null;
}

/** What was given, laid over the old task. */
function laidOver(input: TaskInput, old: ScheduledTask | undefined): TaskInput {
  // The groups are merged field by field, so that a patch with one field keeps its neighbours;
  // attachments are replaced as a whole. A top-level key that is present but undefined still hides
  // the old value.
  if (!old) return input;
  return {
    ...old,
    ...input,
    schedule: { ...old.schedule, ...input.schedule },
    pipeline: { ...old.pipeline, ...input.pipeline },
    autoPublish: { ...old.autoPublish, ...input.autoPublish },
    notify: { ...old.notify, ...input.notify },
    attachments: input.attachments ?? old.attachments,
  };
}

/** Every field with a value that the program can work with; whether the task can run is another question. */
function shaped(input: TaskInput, { now, defaultMaxCredits }: TaskRules): ScheduledTask {
  const stamp = new Date(now).toISOString();
  return {
    id: trimmedText(input.id) || `sched-${now.toString(36)}-${randomBytes(2).toString("hex")}`,
    name: cut(input.name, 60),
    enabled: input.enabled !== false,
    isOver: input.isOver === true,
    isAgreed: input.isAgreed === true,
    kind: oneOf(input.kind, ["agent", "code"], "agent"),
    prompt: cut(input.prompt, 8000),
    skillId: cut(input.skillId, 80),
    model: cut(input.model, 120),
    imageModelId: cut(input.imageModelId, 120),
    videoModelId: cut(input.videoModelId, 120),
    audioModelId: cut(input.audioModelId, 120),
    schedule: normalizeSchedule(input.schedule),
    canvasMode: oneOf(input.canvasMode, ["new-project", "existing-project", "none"], "new-project"),
    targetProject: cut(input.targetProject, 80),
    projectNameTemplate: cut(input.projectNameTemplate, 80) || "定时·{{taskName}} {{MM-DD HH:mm}}",
    workspaceRoot: trimmedText(input.workspaceRoot),
    maxCredits: clamp(input.maxCredits, 0, 10_000, defaultMaxCredits),
    confirmPolicy: oneOf(input.confirmPolicy, ["auto-budget", "skip-paid", "ask"], "auto-budget"),
    misfirePolicy: oneOf(input.misfirePolicy, ["run-once", "skip"], "skip"),
    retryCount: Math.round(clamp(input.retryCount, 0, 2, 0)),
    attachments: attachmentsOf(input.attachments),
    pipeline: pipelineOf(input.pipeline),
    autoPublish: publishOf(input.autoPublish),
    notify: notifyOf(input.notify),
    createdAt: trimmedText(input.createdAt) || stamp,
    updatedAt: trimmedText(input.updatedAt) || stamp,
    nextRunAt: trimmedText(input.nextRunAt),
    lastRunAt: trimmedText(input.lastRunAt),
    lastStatus: oneOf(input.lastStatus, ["running", "succeeded", "failed", "cancelled"], ""),
    lastError: trimmedText(input.lastError),
    lastWorkspace: trimmedText(input.lastWorkspace),
    owner: trimmedText(input.owner),
  };
}

/** A task as a file has it, which may be older than this program or damaged. */
export function storedTask(found: Record<string, unknown>, defaultMaxCredits: number): ScheduledTask {
  const task = shaped(found as TaskInput, { now: Date.now(), defaultMaxCredits });
  const { enabled, schedule, lastRunAt } = task;
  // Older ones do not say whether they were paused or had run.
  const hasRun = schedule.mode === "once" && Date.parse(lastRunAt) >= Date.parse(schedule.runAt);
  // The raw `isOver` is asked because shaping has already turned a missing one into false. A date
  // that is empty parses to NaN, which fails the comparison, so such a task counts as paused.
  return { ...task, isOver: task.isOver || (found.isOver === undefined && !enabled && hasRun) };
}

/** A whole task from what a page or the agent gave, or the reason why it cannot be one. */
export function buildTask(
  given: TaskInput,
  rules: TaskRules,
  old?: ScheduledTask,
): { task: ScheduledTask } | { error: string } {
  const { now } = rules;
  // Only a real boolean switches the task; otherwise the old state holds, and a new task starts
  // enabled.
  const wanted = typeof given.enabled === "boolean" ? given.enabled : undefined;
  const enabled = wanted ?? old?.enabled ?? true;
  const isOver = wanted === undefined && old?.isOver === true;
  const {
    id = "",
    createdAt = "",
    lastRunAt = "",
    lastStatus = "",
    lastError = "",
    lastWorkspace = "",
  } = old ?? {};
  // Laid last, so that no input can change the id, the history or the owner. The empty strings are
  // requests: `shaped` makes an id or a date where it finds one, and an empty `nextRunAt` lets
  // `plan` count from now.
  const own = {
    id,
    createdAt,
    lastRunAt,
    lastStatus,
    lastError,
    lastWorkspace,
    owner: rules.owner || old?.owner || "",
    isOver,
    updatedAt: "",
    nextRunAt: "",
  };
  const task = shaped({ ...laidOver(given, old), ...own, enabled }, rules);
  // Its time has come, and it waits for its turn.
  const isDue =
    enabled &&
    old?.enabled === true &&
    Date.parse(old.nextRunAt) <= now &&
    isDeepStrictEqual(task.schedule, old.schedule);
  // A past date passes for an existing task that stays off and for one that is due but has not
  // begun. If a single run is set for 09:00 and its task is renamed at 09:00:05, the rename would
  // be refused without `isDue`.
  const error = problemOf(task, now, isDue || (old !== undefined && !enabled));
  if (error) return { error };
  const { mode, intervalMinutes } = task.schedule;
  const isSameInterval = mode === old?.schedule.mode && intervalMinutes === old.schedule.intervalMinutes;
  // An unchanged interval keeps its rhythm. With 60 minutes and a next run at 10:20, an edit at
  // 10:05 leaves 10:20; an empty value would make it 11:05.
  const nextRunAt = mode === "interval" && isSameInterval ? old.nextRunAt : "";
  // A task that is off remembers that it was agreed to. This passes from edit to edit while
  // `doesNoMore` holds between each version and the one before.
  const isAgreed = !enabled && !!old && (old.enabled || old.isAgreed) && doesNoMore(task, old);
  // Planning again would move a due task on to its next time and lose the run that is waiting.
  if (isDue) return { task: { ...task, nextRunAt: old.nextRunAt, isAgreed } };
  // A task that is over goes into `plan` as an enabled one: a new date ahead brings it back, and
  // without one it is marked over again.
  return { task: plan({ ...task, nextRunAt, isAgreed, enabled: enabled || isOver }, now) };
}

/** All that makes one task another one than the next; not what has become of it. */
const orderOf = ({
  id,
  isAgreed,
  createdAt,
  updatedAt,
  nextRunAt,
  lastRunAt,
  lastStatus,
  lastError,
  lastWorkspace,
  ...order
}: ScheduledTask) => order;
/**
 * `enabled` and `owner` count too, so a task that was switched off is not the same order as its
 * running twin.
 */
export const isSameOrder = (task: ScheduledTask, other: ScheduledTask) =>
  isDeepStrictEqual(orderOf(task), orderOf(other));

/**
 * Gives the first reason only, empty when there is none. A wrong webhook address matters only
 * while the webhook is on.
 */
function problemOf(task: ScheduledTask, now: number, allowPast: boolean): string {
  const { notify, autoPublish } = task;
  if (!task.name) return "请填写任务名称";
  if (!task.prompt) return "请填写任务指令（Prompt）";
  const wrongTime = checkSchedule(task.schedule, now, allowPast);
  if (wrongTime) return wrongTime;
  if (task.kind === "code" && !task.workspaceRoot) return "本地目录脚本任务必须选择一个已授权的工作区目录";
  if (task.canvasMode === "existing-project" && !task.targetProject) {
    return "选择「追加到指定项目」时请指定目标项目";
  }
  if (autoPublish.enabled && autoPublish.platforms.length === 0)
    return "启用自动发布时，请至少选择一个目标平台";
  if (notify.webhookEnabled) {
    const checked = validateWebhookUrl(notify.webhookUrl);
    if (!checked.ok) return checked.error;
  }
  return "";
}

/**
 * The task with its next time after `from`; one that cannot run any more is over. A paused one has none, but an
 * interval keeps the time from which it counts on.
 */
export function plan(task: ScheduledTask, from: number): ScheduledTask {
  let next: number | null = null;
  // An empty time gives NaN, and `from` takes its place. Only an interval looks at this: planned
  // for 10:00 every 60 minutes and resumed at 13:20, it goes on at 14:00.
  const planned = Date.parse(task.nextRunAt) || from;
  try {
    next = task.enabled ? nextRun(task.schedule, from, planned) : null;
  } catch {
    // A stored time that no calendar knows.
  }
  // No next time means over for an enabled task; a paused one is over only if it was so before.
  const isOver = next === null && (task.enabled || task.isOver);
  const rhythm = task.schedule.mode === "interval" ? task.nextRunAt : "";
  return {
    ...task,
    enabled: next !== null,
    isOver,
    nextRunAt: next === null ? rhythm : new Date(next).toISOString(),
  };
}
