import type {
  ScheduledTask,
  ScheduleRun,
  ScheduleSettings,
  ScheduleSnapshot,
  ScheduleSpec,
  TaskInput,
} from "../records/schedules";
import { call, event } from "./define";

/** What a finished task leaves in its project's conversation. */
export interface ScheduledChat {
  workspace: string;
  taskName?: string;
  trigger?: string;
  prompt?: string;
  reply?: string;
  error?: string;
  status?: string;
  elapsedMs?: number;
}

/** A refusal carries a plain text. */
export type ScheduleReply<Data> = { ok: true; data: Data } | { ok: false; error: string; data?: Data };

/** The next times of a schedule, for the editor. */
export interface SchedulePreview {
  label: string;
  /** ISO times, the next one first. */
  times: string[];
}

/** Scheduled tasks; the events also carry the wishes of agents that work on projects. */
export const schedules = {
  list: call<void, ScheduleReply<ScheduleSnapshot>>("kelvo:schedule:list"),
  create: call<TaskInput, ScheduleReply<ScheduledTask>>("kelvo:schedule:create"),
  update: call<TaskInput & { id: string }, ScheduleReply<ScheduledTask>>("kelvo:schedule:update"),
  delete: call<{ id: string }, ScheduleReply<ScheduledTask>>("kelvo:schedule:delete"),
  toggle: call<{ id: string; enabled?: boolean }, ScheduleReply<ScheduledTask>>("kelvo:schedule:toggle"),
  /** Answers as soon as the run has begun. */
  runNow: call<{ id: string }, ScheduleReply<ScheduleRun>>("kelvo:schedule:run-now"),
  stopRun: call<{ id: string }, ScheduleReply<ScheduleRun>>("kelvo:schedule:stop-run"),
  /** Newest first; without an id those of all tasks. */
  runs: call<{ id?: string; limit?: number } | undefined, ScheduleReply<ScheduleRun[]>>(
    "kelvo:schedule:runs",
  ),
  previewCron: call<Partial<ScheduleSpec>, ScheduleReply<SchedulePreview>>("kelvo:schedule:preview-cron"),
  /** Reads a schedule out of words such as "每周一早上九点". */
  nlToCron: call<{ text: string }, ScheduleReply<SchedulePreview & { schedule: ScheduleSpec }>>(
    "kelvo:schedule:nl-to-cron",
  ),
  /** With the id of a task whose secret the page does not know. */
  testWebhook: call<
    { url: string; type?: string; secret?: string; id?: string },
    ScheduleReply<{ type: string; status: number }>
  >("kelvo:schedule:test-webhook"),
  getSettings: call<void, ScheduleReply<ScheduleSettings>>("kelvo:schedule:settings-get"),
  updateSettings: call<Partial<ScheduleSettings>, ScheduleReply<ScheduleSettings>>(
    "kelvo:schedule:settings-update",
  ),
  setGlobalPaused: call<{ paused: boolean }, ScheduleReply<ScheduleSnapshot>>(
    "kelvo:schedule:set-global-paused",
  ),
  onChanged: event<ScheduleSnapshot>("kelvo:schedule:changed"),
  /** `isNew`: whatever the name meant before is over. */
  onProjectPrepare: event<{ workspace: string; isNew?: boolean }>("kelvo:schedule:ensure-project"),
  /** A run has made this project and put nothing there. */
  onProjectDropped: event<{ workspace: string }>("kelvo:schedule:drop-project"),
  onProjectSync: event<ScheduledChat>("kelvo:schedule:append-chat"),
  onOpenTarget: event<{ workspace?: string; route?: string }>("kelvo:schedule:open-target"),
};
