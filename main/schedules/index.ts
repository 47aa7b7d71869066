/*
 * Puts the parts of scheduled tasks together and ties them to the rest of the program. The task
 * runner gets the agent, the film maker, the publisher and a way to ask the user; the scheduler
 * gets that runner, the store and the callbacks for what happens around a run. How a run ended
 * leaves here by two ways: as a notice to the user, and as a report for its project. Runner, films
 * and publisher share one tool registry and one canvas. The caller gets the scheduler's own
 * methods back, with two of them widened to reach listeners and reports as well.
 */
import { channels as table } from "../../common/channels";
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import type { Host } from "../../host";
import type { AuthService } from "../account/auth-service";
import type { CanvasBridge } from "../agent/canvas-bridge";
import type { ToolRegistry, ToolServices } from "../agent/types";
import type { PrepareProject } from "../agent/unattended";
import type { SecretStore } from "../base/secret-store";
import type { MainChannels } from "../channels";
import type { ChatServices } from "../chat";
import type { Gateway } from "../gateway";
import type { Life } from "../shell/life";
import { applyAutoStart } from "../shell/tray";
import type { FolderStore } from "../stores/folder-store";
import type { ProjectStore } from "../stores/project-store";
import { answerSchedules } from "./channels";
import type { ExecutionOptions } from "./executions";
import { createFilmMaker } from "./films";
import { createNotices, type NoticeOptions } from "./notices";
import { createPublisher, type PublisherOptions } from "./publish";
import { createReports } from "./reports";
import { createTaskRunner, type TaskAgent } from "./run";
import { createScheduler } from "./scheduler";
import { createScheduleStore } from "./store";
import { fillTemplate } from "./words";

export interface SchedulesOptions {
  host: Pick<Host, "dialogs" | "loginItems" | "power">;
  life: Life;
  channels: MainChannels;
  userData: string;
  secrets: Pick<SecretStore, "seal" | "open">;
  account: Pick<AuthService, "getMcpOwnerKey">;
  /**
   * The tool context comes without its generation part, which is handed over beside it; the film
   * maker's services join the two again.
   */
  agent: TaskAgent & {
    registry: Pick<ToolRegistry, "get">;
    canvas: Pick<CanvasBridge, "call">;
    /** What its tools work with. */
    generation: ToolServices["generation"];
    toolContext: Omit<ToolServices, "generation">;
    leftBy: ExecutionOptions["leftBy"];
    showSystemNotification: NoticeOptions["notify"];
  };
  chat: Pick<ChatServices, "planChat">;
  projects: ProjectStore;
  folders: Pick<FolderStore, "resolveRoot">;
  gateway: Pick<Gateway, "videoSecondsLeft">;
  prepareProject: PrepareProject;
  browser: Pick<PublisherOptions, "publishSocialPost">;
  knowledge: PublisherOptions["knowledge"];
  chatBots: { outbox: { notify: NoticeOptions["tellChats"] }; hasActiveChannels(): boolean };
  mediaDir(): string;
  /** Shows a project or a route in the window. */
  openTarget(target: { workspace?: string; route?: string }): void;
  log(line: string): void;
}

/** Scheduled tasks, joined with the agent that carries them out. */
export function createSchedules(options: SchedulesOptions) {
  const { host, life, channels, account, agent, projects, prepareProject, knowledge, chatBots, log } =
    options;
  const { schedules } = table;
  const { registry, canvas } = agent;
  const reports = createReports({
    ...options,
    send: (page, report) => channels.sendTo(page, schedules.onProjectSync, report),
    // The projects are listed at each question and not remembered here, so the answer follows
    // renames and deletions.
    isKnown: async (project) => (await projects.list()).projects.some(({ name }) => name === project),
  });

  const run = createTaskRunner({
    agent,
    canvas,
    prepareProject,
    dropProject: (workspace) => channels.send(schedules.onProjectDropped, { workspace }),
    resolveFolder: options.folders.resolveRoot,
    mediaDir: options.mediaDir,
    // A tool that the registry does not have yields undefined and so counts as false, like one
    // with any other side effect.
    onlyCosts: (tool) => registry.get(tool)?.sideEffect === "cost",
    payer: account.getMcpOwnerKey,
    makeFilms: createFilmMaker({
      registry,
      canvas,
      log,
      videoSecondsLeft: options.gateway.videoSecondsLeft,
      services: { ...agent.toolContext, generation: agent.generation, mediaDir: options.mediaDir },
    }),
    publish: createPublisher({
      registry,
      canvas,
      knowledge,
      publishSocialPost: options.browser.publishSocialPost,
      ask: options.chat.planChat,
    }),
    // Using the tool takes a click on the second button. Index 0 is both the default and the
    // cancel answer, so a dialog that is dismissed refuses. The time limit in the text is not kept
    // here: whoever passes the signal has to end the wait.
    async askUser(task, { title, credits }, signal) {
      // Only null means an unknown price; 0 is still shown as a number.
      const price = credits === null ? "费用未知" : `约 ${credits} 积分`;
      const answer = await host.dialogs.message({
        type: "question",
        title: `定时任务「${task.name}」`,
        message: `要使用「${title}」吗？`,
        detail: `${price}。不同意或 10 分钟内没有回答时，任务会跳过这一步。`,
        buttons: ["不使用", "使用"],
        defaultId: 0,
        cancelId: 0,
        signal,
      });
      return answer === 1;
    },
  });

  // Hands a finished run on as a report, with its prompt filled in for the moment the run started,
  // in the task's own time zone.
  function report({ name, prompt: template, schedule }: ScheduledTask, ended: ScheduleRun) {
    const { workspace, trigger, reply, error, status, elapsedMs, startedAt } = ended;
    // As the agent has read it.
    const words = { taskName: name, at: new Date(startedAt), timeZone: schedule.timezone };
    const prompt = fillTemplate(template, words);
    // The failure is added only to a reply that exists. Without a reply the error travels in its
    // own field alone.
    const said = reply && error ? `${reply}\n\n执行失败：${error}` : reply;
    const told = { workspace, taskName: name, trigger, prompt, reply: said, error, status, elapsedMs };
    // A run without a workspace has no project to report to. Nobody waits for the report, so a
    // rejection has to be caught here.
    if (workspace) reports.add(told).catch((reason) => log(`[schedule] ${reason}`));
  }

  const listeners: (() => void)[] = [];
  const scheduler = createScheduler({
    store: createScheduleStore(options),
    run,
    leftBy: agent.leftBy,
    payer: account.getMcpOwnerKey,
    tell: createNotices({
      notify: agent.showSystemNotification,
      tellChats: chatBots.outbox.notify,
      open: (workspace) => options.openTarget(workspace ? { workspace } : { route: "schedules" }),
    }),
    // The page is told before the listeners, and the listeners get no snapshot, only the call.
    onChanged(snapshot) {
      channels.send(schedules.onChanged, snapshot);
      for (const listener of listeners) listener();
    },
    // Not awaited: applying the setting must not hold the scheduler up.
    onSettingsChanged: ({ autoStart }) => void applyAutoStart(host, autoStart, log),
    onProjectSync: report,
    hasActiveChannels: chatBots.hasActiveChannels,
    keepAwake: () => host.power.keepAwake("定时任务正在执行"),
    log,
  });
  answerSchedules(channels, { scheduler, ask: options.chat.planChat, heard: reports.hear });
  life.work.schedules = scheduler.runningCount;
  // Both handlers are passed without their object, so they must work without "this".
  life.onStop(scheduler.stop);
  host.power.onResume(scheduler.onSystemResume);
  // The spread has to come first: the two members below replace the scheduler's own of the same
  // name.
  return {
    ...scheduler,
    /** Hears of every change, when the page has been told. */
    onChanged: (listener: () => void) => void listeners.push(listener),
    // Reports and scheduler each know projects by name, so a move must reach both.
    projectMoved(from: string, to: string) {
      reports.projectMoved(from, to);
      scheduler.projectMoved(from, to);
    },
  };
}
