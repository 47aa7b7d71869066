/*
 * Sets up the chat bots on top of the browser stage. The manager gets the agent's task runner, the
 * knowledge base and the generation services; page channels and the agent's tool group "channels"
 * are then attached to it. Project moves are passed on so that the bots can follow them. Starting
 * comes last, once the handlers and both stopping hooks are in place.
 */
import { channels as table } from "../../common/channels";
import { projectPreparer } from "../agent/unattended";
import { answerChatBots } from "../chat-bots/channels";
import { createChannelManager } from "../chat-bots/manager";
import { createChannelTools } from "../chat-bots/tools";
import type { BrowserStage } from "./browser";

export type ChatBotsStage = BrowserStage & ReturnType<typeof startChatBots>;

/** The QQ and WeChat bots, and the agent's tool that sends through them. */
export function startChatBots(earlier: BrowserStage) {
  const { life, settings, userData, log, channels, secrets, gateway, account } = earlier;
  const { projects, projectMoves, workspace, knowledge, agent, generation, canvas } = earlier;
  const { media } = gateway.core;
  // A function, so the workspace roots are listed anew at each call and a folder bound after the
  // start is included.
  const places = () => ({
    mediaDir: media.mediaDir(),
    userDataDir: userData,
    allowedRoots: workspace.listRoots().map(({ root }) => root),
  });
  const prepareProject = projectPreparer(projects, (name, isNew) =>
    channels.send(table.schedules.onProjectPrepare, { workspace: name, isNew }),
  );
  const chatBots = createChannelManager({
    userData,
    secrets,
    canvas,
    prepareProject,
    places,
    knowledge,
    log,
    services: settings.botServices,
    appVersion: settings.appVersion,
    runTask: agent.runTask,
    onlyCosts: (tool) => agent.registry.get(tool)?.sideEffect === "cost",
    payer: account.getMcpOwnerKey,
    arrived: generation.arrived,
    saveMedia: media.saveMedia,
  });
  answerChatBots(channels, chatBots);
  agent.registry.setToolGroup("channels", createChannelTools({ outbox: chatBots.outbox, places }));
  projectMoves.onMoved(chatBots.projectMoved);
  // No further run may begin while the others end.
  let stopped: Promise<void> | undefined;
  // The first call's promise is kept and shared. The stop hook begins the ending without waiting,
  // and the clean-up then awaits that same ending instead of starting a second one.
  const stop = () => (stopped ??= chatBots.stop());
  life.onStop(() => void stop());
  life.onCleanUp(stop);
  chatBots.start();
  return { chatBots, prepareProject };
}
