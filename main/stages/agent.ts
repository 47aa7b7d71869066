/*
 * Builds the agent out of the services that earlier stages made and ties it to the life of the app
 * and its window. Connectors, the canvas bridge and the generation tools come first, because the
 * agent takes them as parts. Once it is registered, what needs its registry follows: the
 * connectors join it and three more tool groups are set. Later stages receive the result together
 * with all that was there before.
 */
import { channels as table } from "../../common/channels";
import { registerAgentIpc } from "../agent";
import { createCanvasBridge } from "../agent/canvas-bridge";
import { createCodeAgent } from "../agent/code";
import { createCommandRunner } from "../agent/code/command-runner";
import { createGenerationTools } from "../agent/generation";
import { createImageAgentTools } from "../agent/images";
import { createMediaAgentTools, createVideoAgentOps } from "../agent/media";
import { createGalleryOp } from "../agent/media/people";
import { createVoiceOp } from "../agent/media/voices";
import { filmFlows } from "../agent/run/film-flows";
import { createConnectors } from "../connectors";
import { createDramaFlows, dramaAudits } from "../drama";
import { createIdeaFlows } from "../ideas";
import { answerGenerations } from "../stores/channels";
import { createFolderTools } from "../stores/folder-tools";
import { createKnowledgeTools } from "../stores/knowledge-tools";
import { createProjectTools } from "../stores/project-tools";
import type { StoresStage } from "./stores";

/** A web page is written in one reply, which takes a model some minutes. */
const CODE_SETTINGS = { maxTokens: 16_000, chatTimeoutMs: 300_000, timeoutMs: 900_000 };

/**
 * What startAgent returns is laid over the earlier stage, so a new field in its return value
 * reaches later stages without a change here.
 */
export type AgentStage = StoresStage & ReturnType<typeof startAgent>;

/** The agent, with its way to the canvas and the tools of all services so far. */
export function startAgent(earlier: StoresStage) {
  const { host, life, mainWindow, settings, userData, appRoot, log, channels, runtimes, gateway } = earlier;
  const { materials, gallery, documents, mediaTools, videoTools, videoSplit, sight, skills, chat } = earlier;
  const { projects, projectMoves, generations, workspace, folders, knowledge } = earlier;
  const connectors = createConnectors({ channels, openUrl: host.open.external, userData, log });
  life.onCleanUp(connectors.closeAll);
  // A relaunch skips the clean-up.
  host.lifecycle.onExit(connectors.closeAll);

  const canvas = createCanvasBridge({ channels, log });
  // The getter is handed over, not a window, so the bridge can ask for the current one when it
  // needs it.
  canvas.bindWindow(mainWindow.get);
  const generation = createGenerationTools({
    gateway,
    canvas,
    projects,
    projectMoves,
    generations,
    videoTools,
    userData,
    log,
  });
  // Comes after the canvas is bound to its window, as generation was given that same canvas.
  generation.resume();
  answerGenerations(channels, generations, generation.paidPictures.awaited);
  const commandRunner = createCommandRunner({ runtimes });
  const dramaFlow = createDramaFlows({ saveMedia: mediaTools.save });
  const ideaFlow = createIdeaFlows({ userData, ideaModel: settings.ideaModel, log });
  const agent = registerAgentIpc({
    channels,
    host,
    life,
    mainWindow,
    mirabo: { ...gateway, ...chat },
    canvas,
    workspace,
    folders,
    projects,
    projectMoves,
    sight,
    skills,
    generation,
    // Runs per address: withMaterial gets the address and calls contactSheet with what it finds.
    sheetFor: (address) => materials.withMaterial(address, sight.contactSheet),
    saveMedia: mediaTools.save,
    toolContext: {
      audits: dramaAudits,
      userFolder: host.userFolder,
      videoOps: {
        ...createVideoAgentOps({ videoTools, videoSplit }),
        ...createVoiceOp(gateway, videoTools),
        ...createGalleryOp(gallery),
        submitVideoNode: generation.submitVideoNode,
      },
      mediaToolOps: createMediaAgentTools(mediaTools, videoTools),
      imageTools: createImageAgentTools({
        ...generation,
        ...videoTools,
        gateway,
        chat,
        encodeLivePhoto: mediaTools.encodeLivePhoto,
      }),
    },
    flowFor: filmFlows(ideaFlow, dramaFlow),
    // A function, so the rules are put together at each call and can follow later changes. An
    // empty part is dropped, so no blank lines are left in its place.
    extraRules: () => [connectors.rules(), knowledge.standing()].filter(Boolean).join("\n\n"),
    createCodeAgent: ({ emit }) =>
      createCodeAgent({ mirabo: chat, workspace, commandRunner, settings: CODE_SETTINGS, emit, log }),
    userData,
    appRoot,
    log,
  });
  // Has to wait for the registry, while the connectors themselves had to exist earlier, because
  // extraRules reads their rules.
  connectors.join(agent.registry);
  projectMoves.onMoved(agent.projectMoved);
  life.work.agentRuns = agent.count;
  // Nobody is left who could answer; each run notes where it stopped.
  mainWindow.onClosed(agent.rejectAll);
  // The same rejection serves a closed window and a stopping app, so it may be called twice in one
  // shutdown. Waiting for the runs to settle is left to the clean-up.
  life.onStop(agent.rejectAll);
  life.onCleanUp(agent.settled);

  const { schedules } = table;
  // Shared by the project tools below and, through the return value, by later stages, so both send
  // on the same channel.
  const openTarget = (target: { workspace?: string; route?: string }) =>
    channels.send(schedules.onOpenTarget, target);
  const projectTools = createProjectTools({
    projects,
    // Here workspace is the argument the tool passes in and hides the service of the same name
    // from above.
    prepareProject: (workspace, isNew) => channels.send(schedules.onProjectPrepare, { workspace, isNew }),
    openProject: (workspace) => openTarget({ workspace, route: "canvas" }),
  });
  // These groups are set on the finished registry under fixed names, separately from the tools
  // handed over in toolContext.
  agent.registry.setToolGroup("projects", projectTools.tools);
  agent.registry.setToolGroup("folder", createFolderTools({ workspace, documents, log }).tools);
  agent.registry.setToolGroup("knowledge", createKnowledgeTools({ knowledgeBase: knowledge }).tools);
  return { connectors, canvas, generation, commandRunner, agent, openTarget };
}
