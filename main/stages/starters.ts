/*
 * Starts the two parts that let work begin without the user at the window: access for other
 * programs' agents, and scheduled tasks with their tray menu. Each function takes the services of
 * earlier stages, creates its part and then hooks it into the program's life. Agent access reports
 * its running jobs and is closed in the clean-up. The scheduler is also offered to the agent as
 * tools, and it decides whether closing may hide the window in the tray.
 */
import { join } from "node:path";
import { createImageJob } from "../agent/generation/image-job";
import { createVideoSubmission } from "../agent/generation/submit-video";
import { createCloudAddresses } from "../mcp/cloud";
import { registerKelvoMcpDesktop } from "../mcp/desktop";
import { createMediaJobs } from "../mcp/jobs";
import { createSchedules } from "../schedules";
import { createScheduleTools } from "../schedules/tools";
import { createTrayMenu } from "../shell/tray";
import type { AgentStage } from "./agent";
import type { ChatBotsStage } from "./chat-bots";

/** The door for agents of other programs. */
export function startAgentAccess(earlier: AgentStage) {
  const { host, life, mainWindow, settings, userData, log, channels, secrets } = earlier;
  const { gateway, account, projects, generations, canvas, generation } = earlier;
  const agentAccess = registerKelvoMcpDesktop({
    channels,
    mainWindow,
    canvas,
    projects,
    account,
    secrets,
    userData,
    log,
    dialogs: host.dialogs,
    appVersion: settings.appVersion,
    // Given as a factory because the media jobs need a host that is not available here; it arrives
    // as the argument when the factory is called. The same holds for the cloud addresses below.
    createMedia: (jobsHost) =>
      createMediaJobs({
        userData,
        canvas,
        gateway,
        generations,
        account,
        log,
        host: jobsHost,
        tools: {
          image: createImageJob({ gateway }),
          video: generation.video,
          submitVideoNode: createVideoSubmission({ gateway }),
        },
      }),
    // An empty relay setting falls back to the gateway's default base address.
    createCloud: (cloudHost) =>
      createCloudAddresses({
        host: cloudHost,
        account,
        relayUrl: settings.relayUrl || gateway.core.defaultBaseUrl,
      }),
  });
  life.work.agentJobs = agentAccess.runningJobs;
  life.onCleanUp(agentAccess.close);
  return { agentAccess };
}

/** Scheduled tasks, and the tray that keeps them running. The clock starts last: a task may be due at once. */
export function startSchedules(earlier: ChatBotsStage) {
  const { host, life, mainWindow, userData, appRoot, log, channels, secrets } = earlier;
  const { gateway, account, chat, projects, folders, projectMoves, agent, openTarget } = earlier;
  const { browser, knowledge, chatBots, prepareProject } = earlier;
  const { media } = gateway.core;
  const scheduler = createSchedules({
    host,
    life,
    channels,
    userData,
    secrets,
    account,
    agent,
    chat,
    projects,
    folders,
    gateway,
    prepareProject,
    browser,
    knowledge,
    chatBots,
    mediaDir: media.mediaDir,
    openTarget,
    log,
  });
  // Without this the scheduler would not be told when a project it may refer to has moved.
  projectMoves.onMoved(scheduler.projectMoved);
  const scheduleTools = createScheduleTools({ scheduler, mediaDir: media.mediaDir, userDataDir: userData });
  agent.registry.setToolGroup("scheduler", scheduleTools.tools);
  mainWindow.hideWhile(scheduler.shouldMinimizeToTray);

  const tray = createTrayMenu({
    host,
    life,
    assets: join(appRoot, "pages/assets"),
    // Put together at each call from two sources. The bot states are added after the scheduler's
    // fields, so they win where names coincide.
    snapshot() {
      const { qqbot, weixin } = chatBots.snapshot();
      return { ...scheduler.snapshot(), qqbot: qqbot.runtime.state, weixin: weixin.runtime.state };
    },
    showMainWindow: mainWindow.show,
    // The window is brought up first, then told which page to open.
    openSchedules() {
      mainWindow.show();
      openTarget({ route: "schedules" });
    },
    setGlobalPaused: scheduler.setGlobalPaused,
    log,
  });
  tray.setUp();
  life.trust(tray.stands);
  // The menu shows both scheduler and bot state, so a change in either must redraw it; with one
  // subscription missing, that half would go stale.
  scheduler.onChanged(tray.refresh);
  chatBots.onChanged(tray.refresh);
  life.onStop(tray.destroy);
  scheduler.start();
  return { scheduler };
}
