/** Tasks that the agent carries out by itself at set times. */

export const WEEKDAY_NAMES = ["周日", "周一", "周二", "周三", "周四", "周五", "周六"] as const;

/** In place of a secret that a page does not get to see; given back, it leaves the secret as it is. */
export const HIDDEN_SECRET = "••••••••";

export type ScheduleMode = "daily" | "weekly" | "monthly" | "interval" | "once" | "cron";

export interface ScheduleSpec {
  mode: ScheduleMode;
  /** "HH:mm" */
  time: string;
  /** 0 is Sunday. */
  weekdays: number[];
  dayOfMonth: number;
  intervalMinutes: number;
  /** An ISO time; only for "once". */
  runAt: string;
  cron: string;
  timezone: string;
}

export interface ScheduleAttachment {
  id: string;
  kind: "image";
  title: string;
  name: string;
  src: string;
}

export interface SchedulePipeline {
  /** Answers the agent's questions with the first recommended option. */
  autoSelectFirst: boolean;
  /** Seconds; 0 leaves it to the agent. */
  targetDuration: number;
  autoRenderVideo: boolean;
  autoExtractVoices: boolean;
  autoStitchVideo: boolean;
  videoResolution: string;
  aspectRatio: string;
  audioMode: string;
}

export interface AutoPublish {
  enabled: boolean;
  platforms: string[];
  profileId: string;
  submitMode: "preview" | "draft" | "direct";
  aiGenerated: boolean;
  titleTemplate: string;
  contentTemplate: string;
  tags: string[];
}

export interface NotifyChannel {
  channel: "weixin" | "qqbot";
  targetKey: string;
}

export interface ScheduleNotify {
  desktop: "all" | "error" | "none";
  webhookEnabled: boolean;
  webhookType: "auto" | "feishu" | "dingtalk" | "wecom" | "custom";
  webhookUrl: string;
  /** Pages only get to know whether there is one. */
  webhookSecret: string;
  channels: NotifyChannel[];
  autoNotifyConnected: boolean;
}

export type ScheduleTrigger = "schedule" | "manual" | "misfire" | "retry";
export type RunStatus = "running" | "succeeded" | "failed" | "cancelled";

export interface ScheduledTask {
  id: string;
  name: string;
  enabled: boolean;
  /** Its last time has come, and nobody has paused it: a new time switches it on again. */
  isOver: boolean;
  /** It was paused as it is, or with more to spend: it may go on without another yes. */
  isAgreed: boolean;
  kind: "agent" | "code";
  prompt: string;
  skillId: string;
  model: string;
  imageModelId: string;
  videoModelId: string;
  audioModelId: string;
  schedule: ScheduleSpec;
  canvasMode: "new-project" | "existing-project" | "none";
  targetProject: string;
  projectNameTemplate: string;
  /** An authorised local folder; a "code" task works there. */
  workspaceRoot: string;
  maxCredits: number;
  confirmPolicy: "auto-budget" | "skip-paid" | "ask";
  misfirePolicy: "run-once" | "skip";
  retryCount: number;
  attachments: ScheduleAttachment[];
  pipeline: SchedulePipeline;
  autoPublish: AutoPublish;
  notify: ScheduleNotify;
  createdAt: string;
  updatedAt: string;
  /** Empty while nothing is planned. */
  nextRunAt: string;
  lastRunAt: string;
  lastStatus: RunStatus | "";
  lastError: string;
  lastWorkspace: string;
  /** The account that made or last changed it; pages do not get to see it. */
  owner: string;
}

/** Another try of a failed run. */
export interface ScheduleRetry {
  /** Which one it is, after the first run. */
  tries: number;
  /** Empty when nothing was bought and all of it is done anew. */
  checkpointId: string;
  /** For which account the run works; empty when nobody knew. */
  owner?: string;
  /** What the run was told to do by now; one that could not begin was told nothing. */
  prompt: string;
  /** What the runs that led to the checkpoint have spent. */
  credits: number;
  modelCredits: number;
}

export interface ScheduleRun {
  /** Empty for a time that passed without a run. */
  runId: string;
  taskId: string;
  taskName: string;
  trigger: ScheduleTrigger;
  status: RunStatus;
  workspace: string;
  credits: number;
  modelCredits: number;
  elapsedMs: number;
  reply: string;
  error: string;
  startedAt: string;
  finishedAt: string;
  /** While it works: what it has bought and posted, or may have, for whoever asks after the program's end. */
  soFar?: Record<string, string>;
  /** While it waits to be tried again. */
  retry?: ScheduleRetry;
  /** Notices that could not be delivered. */
  undelivered?: string[];
}

export interface ScheduleSettings {
  /** The program stays in the tray while tasks are planned. */
  trayKeepAlive: boolean;
  autoStart: boolean;
  defaultMaxCredits: number;
}

export interface ScheduleSnapshot {
  globalPaused: boolean;
  settings: ScheduleSettings;
  enabledCount: number;
  runningCount: number;
  tasks: (ScheduledTask & { running: ScheduleRun | null })[];
}

/** What a page or the agent gives to make or change a task; everything else takes its default or stays. */
export type TaskInput = Partial<
  Omit<ScheduledTask, "schedule" | "pipeline" | "autoPublish" | "notify" | "attachments">
> & {
  schedule?: Partial<ScheduleSpec>;
  pipeline?: Partial<SchedulePipeline>;
  autoPublish?: Partial<AutoPublish>;
  notify?: Partial<Omit<ScheduleNotify, "channels">> & { channels?: (NotifyChannel | string)[] };
  attachments?: unknown[];
};

const pad = (value: number) => String(value).padStart(2, "0");

interface Repeating {
  name: string;
  /** The fields that count for it, beside the time zone. */
  goesBy: (keyof ScheduleSpec)[];
  /** When such a task runs, in a few words. */
  label(schedule: ScheduleSpec): string;
}

/** The kinds of times that a task can have. */
export const REPEATING: Record<ScheduleMode, Repeating> = {
  daily: { name: "每天", goesBy: ["time"], label: ({ time }) => `每天 ${time}` },
  weekly: {
    name: "每周",
    goesBy: ["time", "weekdays"],
    label: ({ time, weekdays }) =>
      `每周${weekdays.map((day) => WEEKDAY_NAMES[day]!.slice(1)).join("、")} ${time}`,
  },
  monthly: {
    name: "每月",
    goesBy: ["time", "dayOfMonth"],
    label: ({ time, dayOfMonth }) => `每月 ${dayOfMonth} 日 ${time}`,
  },
  interval: {
    name: "每隔一段时间",
    goesBy: ["intervalMinutes"],
    label: ({ intervalMinutes: minutes }) =>
      minutes % 60 === 0 ? `每 ${minutes / 60} 小时` : `每 ${minutes} 分钟`,
  },
  once: {
    name: "只执行一次",
    goesBy: ["runAt"],
    label({ runAt }) {
      const at = new Date(runAt);
      if (!runAt || Number.isNaN(at.getTime())) return "单次（时间待设置）";
      return `单次 · ${pad(at.getMonth() + 1)}-${pad(at.getDate())} ${pad(at.getHours())}:${pad(at.getMinutes())}`;
    },
  },
  cron: { name: "Cron 表达式", goesBy: ["cron"], label: ({ cron }) => `Cron · ${cron}` },
};
export const MODES = Object.keys(REPEATING) as ScheduleMode[];
export const modesBy = (field: keyof ScheduleSpec) =>
  MODES.filter((mode) => REPEATING[mode].goesBy.includes(field));
export const scheduleLabel = (schedule: ScheduleSpec) => REPEATING[schedule.mode].label(schedule);
