import { call, event } from "./define";

export interface ScheduleSnapshot {
  globalPaused: boolean;
  settings: Record<string, any>;
  enabledCount: number;
  runningCount: number;
  tasks: any[];
}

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

/** Scheduled tasks; the events also carry the wishes of agents that work on projects. */
export const schedules = {
  list: call<void, any>("kelvo:schedule:list"),
  onChanged: event<ScheduleSnapshot>("kelvo:schedule:changed"),
  onProjectPrepare: event<{ workspace: string }>("kelvo:schedule:ensure-project"),
  onProjectSync: event<ScheduledChat>("kelvo:schedule:append-chat"),
  onOpenTarget: event<{ workspace?: string; route?: string }>("kelvo:schedule:open-target"),
};
