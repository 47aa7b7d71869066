/*
 * Puts the agent together from the services it is given and answers the page's requests to run,
 * cancel or steer it. A request goes to the runs, and its result passes through the missed runs,
 * which can ask whether the page is still there to receive it. Events from the agent, its waits,
 * its runs and its sub-agents leave through one shared emit function. Two links are closed late:
 * the folder locks ask about runs that are created after them, and the panels hand in their
 * services through joinPanels once the agent exists.
 */
import { channels as table } from "../../common/channels";
import type { AgentEvent } from "../../common/records/agent";
import type { Host } from "../../host";
import type { MainChannels } from "../channels";
import type { Sight } from "../media/sight";
import type { Life } from "../shell/life";
import type { MainWindow } from "../shell/main-window";
import { answerSkills } from "../skills";
import type { FolderStore } from "../stores/folder-store";
import type { ProjectMoves } from "../stores/project-moves";
import type { ProjectStore } from "../stores/project-store";
import type { WorkspaceManager } from "../workspace/guard";
import type { CanvasBridge } from "./canvas-bridge";
import { createDesk } from "./desk";
import { createFolderLocks } from "./folder-locks";
import { createMissedRuns } from "./missed-runs";
import * as protocol from "./protocol";
import { createAgent } from "./run/agent";
import { createAgentRunStore } from "./run/run-store";
import type { AgentServices } from "./run/state";
import { createWaits } from "./run/waits";
import { createAgentRuns } from "./runs";
import { readSkillPrompt } from "./skill-prompt";
import { createToolRegistry } from "./tools";
import type { AgentGateway, CodeAgent, SkillStore, ToolServices } from "./types";

/** The panel plugins, which start after the agent. */
type Panels = Pick<AgentServices, "askPlugin" | "editingContext"> & { rules?: string };

/**
 * Required turns services that AgentServices may leave optional into ones that must be passed
 * here. The narrowed types name the parts that are relied on, so using another method means
 * widening its Pick first.
 */
export interface AgentOptions extends Required<Pick<AgentServices, "sheetFor" | "saveMedia" | "flowFor">> {
  channels: MainChannels;
  host: Pick<Host, "notifications">;
  life: Pick<Life, "ending">;
  mainWindow: Pick<MainWindow, "get" | "show">;
  mirabo: AgentGateway;
  canvas: CanvasBridge;
  workspace: WorkspaceManager;
  folders: Pick<FolderStore, "listFolders" | "readPromptContext" | "resolveRoot">;
  projects: Pick<ProjectStore, "list" | "mayChange">;
  projectMoves: ProjectMoves;
  sight: Pick<Sight, "imageFor">;
  skills: SkillStore;
  generation: ToolServices["generation"];
  /** For the system prompt of each step. */
  extraRules(): string;
  /** Further services that tools work with. */
  toolContext: Omit<ToolServices, "generation">;
  /** The sub-agent that works in a folder; one for each run. */
  createCodeAgent(options: { emit(event: AgentEvent): void }): CodeAgent;
  userData: string;
  appRoot: string;
  log(line: string): void;
}

/** Puts the agent together, and answers the page's requests for it. */
export function registerAgentIpc(options: AgentOptions) {
  const { channels, life, mainWindow, mirabo, canvas, workspace, folders, projects, projectMoves, sight } =
    options;
  const { skills, generation, toolContext, createCodeAgent, userData, log } = options;
  const emit = (event: AgentEvent) => channels.send(table.mirabo.onAgentEvent, event);
  const registry = createToolRegistry(log);
  const runStore = createAgentRunStore({ dir: userData, log });
  // Runs once for each registration, before the agent, the runs and the missed runs get hold of
  // the store.
  runStore.prune();
  const { desk, showSystemNotification } = createDesk(options);
  const waits = createWaits({ emit, desk, log });

  /** Runs that name no folder still follow what the user wrote for their project's. */
  async function folderContext(root: string, projectName: string) {
    // A run with its own root skips the project lookup altogether, so the project name does not
    // matter then.
    if (root) return folders.readPromptContext(root);
    const { projects: rows } = await projects.list();
    // The first project of that name decides. An unknown name, a project without a folder, or a
    // folder that is no longer listed all end in an empty context and not in an error.
    const folderId = rows.find(({ name }) => name === projectName)?.folderId;
    const folder = folderId && folders.listFolders().find(({ id }) => id === folderId);
    return folder ? folders.readPromptContext(folder.rootPath) : "";
  }

  // Starts empty and is filled in place by joinPanels. The closures below hold this very object,
  // so it must be changed and never replaced.
  const panels: Panels = {};
  const agent = createAgent({
    mirabo,
    registry,
    canvas,
    protocol,
    generation,
    skills,
    runStore,
    workspace,
    toolContext,
    mediaDir: mirabo.publicConfig().mediaDir,
    listProjects: projects.list,
    mayChange: (projectName) => projects.mayChange({ projectName }),
    projectMoves,
    imageFor: sight.imageFor,
    folderContext,
    sheetFor: options.sheetFor,
    saveMedia: options.saveMedia,
    // A getter, since a plain property would take its value now, while panels is still empty.
    // Spreading these options into another object would read it at once and lose that.
    get askPlugin() {
      return panels.askPlugin;
    },
    // The message passes through unchanged while no panel has joined, and also when the panel
    // answers null or undefined.
    editingContext: (message) => panels.editingContext?.(message) ?? message,
    flowFor: options.flowFor,
    // Both sources are read anew at each call, so rules that join later still count. Empty ones
    // are dropped, which leaves no stray blank lines.
    extraRules: () => [options.extraRules(), panels.rules].filter(Boolean).join("\n\n"),
    emit,
    log,
  });
  // The arrow puts off reading runs, which is declared only in the next statement. Asking isLive
  // while the locks are being created would throw a ReferenceError.
  const lock = createFolderLocks({ workspace, isLive: (runId) => runs.isLive(runId) });
  const runs = createAgentRuns({
    agent,
    runStore,
    workspace: { resolve: folders.resolveRoot },
    projectMoves,
    waits,
    skillPrompt: (skillId) => readSkillPrompt(skillId, skills),
    codeAgentFor(runId, unattended) {
      // An event keeps its own runId if it has one and otherwise gets that of the run it works
      // for. The parent mark comes after the spread, so the event cannot override it.
      const tell = (event: AgentEvent) =>
        emit({ ...event, runId: event.runId || runId, parent: true } as AgentEvent);
      return lock(runId, createCodeAgent({ emit: tell }), unattended);
    },
    emit,
    log,
  });

  const { handle } = channels;
  const missed = createMissedRuns({ runStore, isLive: runs.isLive, projectMoves });
  // Each request has its own abort signal, which fires when its page goes away.
  handle(table.mirabo.runAgent, (request, page) => {
    const gone = new AbortController();
    page.onGone(() => gone.abort());
    return missed.follow(runs.runTask(request, { signal: gone.signal, page }), {
      workspace: request.workspace,
      // A page that is about to go may not save it any more.
      isGone: () => page.gone || life.ending() || mainWindow.get()?.leaving === true,
    });
  });
  handle(table.mirabo.missedRuns, ({ workspace: name }) => missed.take(name));
  handle(table.mirabo.cancelAgent, (request) => runs.cancelRun(request?.runId, request?.forget));
  // The three answers are passed as bare functions, so they must work without their object as
  // this.
  handle(table.mirabo.answerConfirm, waits.answerConfirm);
  handle(table.mirabo.answerQuestion, waits.answerQuestion);
  handle(table.mirabo.extendWait, waits.extendWait);
  answerSkills(channels, skills);

  // The runs are spread first, so that the rejectAll below replaces theirs; it calls theirs and
  // then clears the canvas too.
  return {
    ...runs,
    projectMoved: missed.projectMoved,
    leftBy: missed.leftBy,
    registry,
    canvas,
    generation,
    toolContext,
    showSystemNotification,
    // Merges into what has joined before: a second call replaces only the keys it names.
    joinPanels: (joined: Panels) => void Object.assign(panels, joined),
    rejectAll(reason?: string) {
      runs.rejectAll();
      canvas.rejectAll(reason);
    },
  };
}
