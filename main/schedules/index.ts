import { channels as table } from "../../common/channels";
import type { Host } from "../../host";
import type { ToolRegistry } from "../agent/types";
import type { MainChannels } from "../channels";
import type { ChatServices } from "../chat";
import type { Life } from "../shell/life";
import type { SecretStore } from "../shell/secret-store";
import { applyAutoStart } from "../shell/tray";
import type { ProjectStore } from "../stores/project-store";
import { answerSchedules } from "./channels";
import { createNotices } from "./notices";
import { createTaskRunner, type TaskAgent } from "./run";
import { createScheduler } from "./scheduler";
import { createScheduleStore } from "./store";

export interface SchedulesOptions {
  host: Pick<Host, "dialogs" | "loginItems" | "power">;
  life: Life;
  channels: MainChannels;
  userData: string;
  secrets: Pick<SecretStore, "seal" | "open">;
  agent: TaskAgent & {
    registry: Pick<ToolRegistry, "get">;
    showSystemNotification(notice: { title: string; body: string }): unknown;
  };
  chat: Pick<ChatServices, "planChat">;
  projects: ProjectStore;
  /** Called after every change, when the page has been told. */
  onChanged(): void;
  log(line: string): void;
}

export type Schedules = ReturnType<typeof createSchedules>;

/** Scheduled tasks, joined with the agent that carries them out. */
export function createSchedules(options: SchedulesOptions) {
  const { host, life, channels, agent, projects, log } = options;
  const { schedules } = table;

  const run = createTaskRunner({
    agent,
    listExistingProjects: async () => (await projects.list()).projects.map(({ name }) => name),
    async prepareProject(workspace) {
      const empty = {
        projectName: workspace,
        reason: "schedule",
        createOnly: true,
        doc: { nodes: [], edges: [] },
      };
      // Refused when it exists already, which is as good.
      await projects.save(empty);
      channels.send(schedules.onProjectPrepare, { workspace });
    },
    onlyCosts: (tool) => agent.registry.get(tool)?.sideEffect === "cost",
    async askUser(task, { title, credits }) {
      const price = credits === null ? "费用未知" : `约 ${credits} 积分`;
      const answer = await host.dialogs.message({
        type: "question",
        title: `定时任务「${task.name}」`,
        message: `要使用「${title}」吗？`,
        detail: `${price}。不同意时任务会跳过这一步。`,
        buttons: ["不使用", "使用"],
        defaultId: 0,
        cancelId: 0,
      });
      return answer === 1;
    },
  });

  const scheduler = createScheduler({
    store: createScheduleStore(options),
    run,
    cancelRun: agent.cancelRun,
    tell: createNotices({ notify: agent.showSystemNotification }),
    onChanged(snapshot) {
      channels.send(schedules.onChanged, snapshot);
      options.onChanged();
    },
    onSettingsChanged: ({ autoStart }) => void applyAutoStart(host, autoStart, log),
    onProjectSync({ name, prompt }, { workspace, trigger, reply, error, status, elapsedMs }) {
      if (!workspace) return;
      const report = { workspace, taskName: name, trigger, prompt, reply, error, status, elapsedMs };
      channels.send(schedules.onProjectSync, report);
    },
    keepAwake: () => host.power.keepAwake("定时任务正在执行"),
    log,
  });
  answerSchedules(channels, { scheduler, ask: options.chat.planChat });
  life.work.schedules = scheduler.runningCount;
  life.onStop(scheduler.stop);
  host.power.onResume(scheduler.onSystemResume);
  return scheduler;
}
