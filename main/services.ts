import { dirname, join } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { channels as table } from "../common/channels";
import { reasonOf } from "../common/values";
import type { Host } from "../host";
import { createAuthService } from "./account/auth-service";
import { registerAuthChannels, registerPointsChannels } from "./account/channels";
import { migrateSessionSecrets } from "./account/cookie-jar";
import { createPointsService } from "./account/points-service";
import { siteOrigin } from "./account/site";
import { registerAgentIpc } from "./agent";
import { createCanvasBridge } from "./agent/canvas-bridge";
import { createCodeAgent } from "./agent/code";
import { createCommandRunner } from "./agent/code/command-runner";
import { createGenerationTools } from "./agent/generation";
import { createImageJob } from "./agent/generation/image-job";
import { createVideoSubmission } from "./agent/generation/submit-video";
import { createImageAgentTools } from "./agent/images";
import { createMediaAgentTools, createVideoAgentOps } from "./agent/media";
import { createGalleryOp } from "./agent/media/people";
import { createVoiceOp } from "./agent/media/voices";
import { createSecretStore } from "./base/secret-store";
import { createMainChannels } from "./channels";
import { createChat } from "./chat";
import { registerChatChannels } from "./chat/channels";
import { createConnectors } from "./connectors";
import { createDocumentReader } from "./documents/reader";
import { createCharacterGallery } from "./gallery";
import { createGateway } from "./gateway";
import { createCloudAddresses } from "./mcp/cloud";
import { registerKelvoMcpDesktop } from "./mcp/desktop";
import { createMediaJobs } from "./mcp/jobs";
import { createMediaTools } from "./media";
import { registerMediaChannels } from "./media/channels";
import { createFfmpeg } from "./media/ffmpeg";
import { createLinkService } from "./media/links/settings";
import { createMaterials } from "./media/material";
import { createSight } from "./media/sight";
import { createSchedules } from "./schedules";
import { createScheduleTools } from "./schedules/tools";
import type { Settings } from "./settings";
import { answerApp } from "./shell/app-channels";
import { APP_SCHEME, serveAppFiles } from "./shell/app-files";
import { createLegalService } from "./shell/legal";
import type { Life } from "./shell/life";
import { answerWindowActions, type MainWindow } from "./shell/main-window";
import { createPreferences } from "./shell/preferences";
import { createRuntimes } from "./shell/runtimes";
import { sealStoredSecrets } from "./shell/seal-secrets";
import { createTrayMenu } from "./shell/tray";
import { createUpdater } from "./shell/updater";
import { createSkillStore } from "./skills";
import { answerGenerations, answerKnowledge, answerProjects, answerWorkspace } from "./stores/channels";
import { createFolderStore } from "./stores/folder-store";
import { createFolderTools } from "./stores/folder-tools";
import { createGenerationLedger } from "./stores/generation-ledger";
import { createKnowledgeBase } from "./stores/knowledge-base";
import { createKnowledgeTools } from "./stores/knowledge-tools";
import { createProjectMoves } from "./stores/project-moves";
import { createProjectStore } from "./stores/project-store";
import { createProjectTools } from "./stores/project-tools";
import { createVideoTools } from "./video";
import { registerVideoChannels } from "./video/channels";
import { createWorkspaceManager } from "./workspace/guard";

export interface Surroundings {
  host: Host;
  life: Life;
  mainWindow: MainWindow;
  settings: Settings;
  /** The folder of all stores. */
  userData: string;
  /** The folder that holds the application's own files. */
  appRoot: string;
  log: (line: string) => void;
}

/** Nobody answers here, so without a gateway projects still open and every request says what is missing. */
const NO_GATEWAY = "http://127.0.0.1:9";

/** Creates every service once, in the order in which they need each other; read from top to bottom. */
export function startServices(surroundings: Surroundings) {
  const { host, life, mainWindow, settings, userData, appRoot, log } = surroundings;
  const channels = createMainChannels(host);
  answerApp({ channels, host, life, name: settings.appName, version: settings.appVersion });
  answerWindowActions(channels, host);
  const secrets = createSecretStore(host.secrets);
  const preferences = createPreferences({ dir: userData, log });
  const legal = createLegalService({ preferences, contact: settings.contactEmail, log });
  legal.register(channels);

  const hasGateway = /^https?:\/\/./i.test(settings.gatewayUrl);
  if (!hasGateway) log(`[kelvo] 没有可用的网关地址，账号和生成暂不可用：${settings.gatewayUrl || "（空）"}`);
  const updater = createUpdater({
    ...settings,
    userData,
    helper: join(appRoot, "main/update-apply-helper.cjs"),
    defaultFeed:
      settings.updateFeedUrl ||
      `${siteOrigin(hasGateway ? settings.gatewayUrl : NO_GATEWAY)}/downloads/desktop/latest.json`,
    quit: host.lifecycle.quit,
    channels,
    preferences,
    log,
  });
  updater.start();
  const runtimes = createRuntimes({
    appRoot,
    resourcesDir: settings.archive && dirname(settings.archive),
    installer: { urls: settings.pythonInstallerUrls, sha256: settings.pythonInstallerSha256 },
    pipIndexUrl: settings.pipIndexUrl,
  });
  const gallery = createCharacterGallery({
    userData,
    hosts: settings.galleryHosts,
    fetch: (address, init) => gateway.core.requests.resilientFetch(address, init),
    pictures: host.pictures,
    materials: () => materials,
    media: () => gateway.core.media,
  });
  const galleryFile = gallery.ensureCachedFile;
  const gateway = createGateway({
    host,
    userData,
    settings,
    secrets,
    gatewayUrl: hasGateway ? settings.gatewayUrl : NO_GATEWAY,
    account: () => account,
    points: () => points,
    appDir: appRoot,
    ffmpegPath: runtimes.ffmpegPath,
    galleryFile,
  });
  const { defaultBaseUrl } = gateway.core;
  const linkService = createLinkService({ userData, secrets, lines: settings.linkServiceLines });
  // Before anything reads them: what an older version stored plain is sealed first.
  sealStoredSecrets(
    {
      mirabo: gateway.migrateSecrets,
      session: () => migrateSessionSecrets(userData, secrets),
      providers: gateway.migrateProviders,
    },
    log,
  );
  try {
    if (linkService.migrate().migrated) log("[kelvo] tikhub 明文 Key 已加密落盘");
  } catch (error) {
    log(`[kelvo] tikhub 迁移异常 ${reasonOf(error)}`);
  }
  gateway.registerProtocol();
  host.server.handleScheme(APP_SCHEME, serveAppFiles(appRoot));
  host.server.handleScheme("kelvo-gallery", gallery.serve);
  gateway.registerIpc(channels);

  const account = createAuthService({
    dataDir: userData,
    secrets,
    baseUrl: () => gateway.readConfig().baseUrl,
    defaultBaseUrl,
    timeout: settings.accountTimeout,
  });
  const points = createPointsService({
    auth: account,
    config: gateway,
    defaultBaseUrl,
    debug: settings.debugPoints ? console.error : undefined,
  });
  registerAuthChannels(channels, account);
  registerPointsChannels(channels, points);

  const { media, requests } = gateway.core;
  const materials = createMaterials({
    ...media,
    galleryFile,
    fetch: requests.resilientFetch,
    appDir: appRoot,
  });
  gallery.registerIpc(channels);
  const documents = createDocumentReader({ script: join(appRoot, "main/documents-worker.js") });
  const ffmpeg = createFfmpeg(runtimes);
  const mediaTools = createMediaTools({
    core: gateway.core,
    host,
    runtimes,
    ffmpeg,
    linkService,
    settings,
    userData,
    galleryFile,
    appDir: appRoot,
    extractDocumentText: documents.extractDocumentText,
  });
  const videoTools = createVideoTools({ folder: media, materials, ffmpeg, ...gateway });
  registerMediaChannels(channels, mediaTools);
  registerVideoChannels(channels, videoTools);
  const tikhub = linkService.status().keySource === "none" ? "off" : "on";
  log(
    `[media] ipc ready · mediaDir=${media.mediaDir()} · binDir=${join(userData, "bin")} · tikhub=${tikhub}`,
  );
  const sight = createSight({ materials, ...runtimes });
  const skillsDir = join(appRoot, "skills");
  const chat = createChat({
    core: gateway.core,
    account,
    materials,
    sight,
    settings,
    skillsDir,
    log,
  });
  registerChatChannels(channels, chat);
  life.onCleanUp(chat.refundUnfinished);

  const projects = createProjectStore({ userData, accountOwner: account.getMcpOwnerKey, log });
  void projects.restore();
  host.lifecycle.onExit(projects.settled);
  const projectMoves = createProjectMoves();
  life.work.unsaved = answerProjects(channels, projects, (from, to) => {
    projectMoves.moved(from, to);
    agent.projectMoved(from, to);
    scheduler.projectMoved(from, to);
  });
  const generations = createGenerationLedger({
    userData,
    gateway,
    log,
    onEvent: (change) => channels.send(table.generations.onChanged, change),
  });
  gateway.setGenerationHooks({
    onSubmitting: generations.beginSubmit,
    onSubmitEnd: generations.endSubmit,
    onSubmitted(submission) {
      // Whoever has submitted asks first: two who ask at once would both fetch the result.
      gateway.markTaskTouch(submission.pollUrl || submission.taskKey);
      const { nodeId, projectName } = submission.client ?? {};
      generations.attach({ ...submission, nodeId, projectName });
    },
  });
  answerGenerations(channels, generations, () => generation.paidPictures.awaited());
  const isPending = ({ state }: { state: string }) => state !== "succeeded" && state !== "failed";
  life.work.pictures = gateway.imagesUnderWay;
  life.work.generations = () =>
    generations.debugState().jobs.filter(isPending).length + gateway.imagesUnderWay();
  generations.start();
  const submitted = async () => {
    // What has just been sent is paid for, and nobody finds it again without its task.
    while (generations.listInflight().nodes.length > 0) await sleep(100);
  };
  life.onCleanUp(submitted);
  // A relaunch skips the clean-up.
  host.lifecycle.onExit(submitted);

  const connectors = createConnectors({ channels, openUrl: host.open.external, userData, log });
  life.onCleanUp(connectors.closeAll);
  // A relaunch skips the clean-up.
  host.lifecycle.onExit(connectors.closeAll);

  const canvas = createCanvasBridge({ channels, log });
  canvas.bindWindow(mainWindow.get);
  const skills = createSkillStore({ skillsDir });
  const workspace = createWorkspaceManager({ log });
  const folders = createFolderStore({
    userData,
    mediaDir: gateway.publicConfig().mediaDir,
    workspace,
    projects,
    dialogs: host.dialogs,
    openPath: host.screen ? host.open.path : undefined,
    pictures: host.pictures,
    log,
  });
  folders.syncWorkspaceRegistration();
  answerWorkspace(channels, folders, workspace);

  const knowledge = createKnowledgeBase({
    userData,
    onChanged: (snapshot) => channels.send(table.knowledge.onChanged, snapshot),
    log,
  });
  answerKnowledge(channels, knowledge);
  const generation = createGenerationTools({
    ...{ gateway, canvas, projects, projectMoves, generations, videoTools, userData, log },
  });
  generation.resume();
  const commandRunner = createCommandRunner({ runtimes });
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
    materials,
    sight,
    skills,
    generation,
    sheetFor: (address) => materials.withMaterial(address, sight.contactSheet),
    toolContext: {
      videoOps: {
        ...createVideoAgentOps({ videoTools, ...chat }),
        ...createVoiceOp(gateway),
        ...createGalleryOp(gallery),
        submitVideoNode: generation.submitVideoNode,
      },
      mediaToolOps: createMediaAgentTools(mediaTools, videoTools),
      imageTools: createImageAgentTools({
        ...{ ...generation, ...videoTools, gateway, chat },
        encodeLivePhoto: mediaTools.encodeLivePhoto,
      }),
    },
    extraRules: connectors.rules,
    createCodeAgent: ({ emit }) => createCodeAgent({ mirabo: chat, workspace, commandRunner, emit, log }),
    userData,
    appRoot,
    log,
  });
  connectors.join(agent.registry);
  life.work.agentRuns = agent.count;
  // Nobody is left who could answer; each run notes where it stopped.
  mainWindow.onClosed(agent.rejectAll);
  life.onStop(agent.rejectAll);
  life.onCleanUp(agent.settled);
  host.lifecycle.onBeforeQuit(() => {
    // What could not be written before has its last chance.
    folders.flush();
    knowledge.flush();
    return false;
  });

  const agentAccess = registerKelvoMcpDesktop({
    ...{ channels, mainWindow, canvas, projects, account, secrets, userData, log },
    dialogs: host.dialogs,
    appVersion: settings.appVersion,
    createMedia: (jobsHost) =>
      createMediaJobs({
        ...{ userData, canvas, gateway, generations, account, log },
        host: jobsHost,
        tools: {
          image: createImageJob({ gateway }),
          video: generation.video,
          submitVideoNode: createVideoSubmission({ gateway }),
        },
      }),
    createCloud: (cloudHost) =>
      createCloudAddresses({
        host: cloudHost,
        account,
        relayUrl: settings.relayUrl || defaultBaseUrl,
      }),
  });
  life.work.agentJobs = agentAccess.runningJobs;
  life.onCleanUp(agentAccess.close);

  const { schedules } = table;
  const openTarget = (target: { workspace?: string; route?: string }) =>
    channels.send(schedules.onOpenTarget, target);
  const projectTools = createProjectTools({
    projects,
    prepareProject: (workspace, isNew) => channels.send(schedules.onProjectPrepare, { workspace, isNew }),
    openProject: (workspace) => openTarget({ workspace, route: "canvas" }),
  });
  agent.registry.setToolGroup("projects", projectTools.tools);
  agent.registry.setToolGroup("folder", createFolderTools({ workspace, documents, log }).tools);
  agent.registry.setToolGroup("knowledge", createKnowledgeTools({ knowledgeBase: knowledge }).tools);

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
    mediaDir: media.mediaDir,
    openTarget,
    onChanged: () => tray.refresh(),
    log,
  });
  const scheduleTools = createScheduleTools({ scheduler, mediaDir: media.mediaDir, userDataDir: userData });
  agent.registry.setToolGroup("scheduler", scheduleTools.tools);
  mainWindow.hideWhile(scheduler.shouldMinimizeToTray);

  const tray = createTrayMenu({
    host,
    life,
    assets: join(appRoot, "pages/assets"),
    snapshot: scheduler.snapshot,
    showMainWindow: mainWindow.show,
    openSchedules() {
      mainWindow.show();
      openTarget({ route: "schedules" });
    },
    setGlobalPaused: scheduler.setGlobalPaused,
    log,
  });
  tray.setUp();
  life.onStop(tray.destroy);
  scheduler.start();
  return {
    channels,
    secrets,
    preferences,
    legal,
    runtimes,
    gateway,
    account,
    points,
    materials,
    documents,
    mediaTools,
    sight,
    chat,
    projects,
    generations,
    canvas,
    skills,
    workspace,
    folders,
    knowledge,
    agent,
  };
}
