import { setTimeout as sleep } from "node:timers/promises";
import { channels as table } from "../../common/channels";
import { answerKnowledge, answerProjects, answerWorkspace, overviewOf } from "../stores/channels";
import { createFolderStore } from "../stores/folder-store";
import { createGenerationLedger } from "../stores/generation-ledger";
import { createKnowledgeBase } from "../stores/knowledge-base";
import { createProjectMoves } from "../stores/project-moves";
import { createProjectStore } from "../stores/project-store";
import { createWorkspaceManager } from "../workspace/guard";
import type { MediaStage } from "./media";

export type StoresStage = MediaStage & ReturnType<typeof startStores>;

/** What the user owns: projects, the ledger of paid tasks, bound folders, the knowledge base. */
export function startStores({ host, life, userData, log, channels, gateway, account }: MediaStage) {
  const projects = createProjectStore({ userData, accountOwner: account.getMcpOwnerKey, log });
  void projects.restore();
  host.lifecycle.onExit(projects.settled);
  const projectMoves = createProjectMoves();
  life.work.unsaved = answerProjects(channels, projects, projectMoves.moved);

  const generations = createGenerationLedger({
    userData,
    gateway,
    log,
    onEvent: (change) => channels.send(table.generations.onChanged, change),
  });
  projectMoves.onMoved(generations.projectMoved);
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
  // A picture is kept as soon as it is answered, and fetched at the next start.
  life.onCleanUp(async () => {
    while (gateway.imagesUnderWay() > 0) await sleep(100);
  });
  // A relaunch skips the clean-up.
  host.lifecycle.onExit(submitted);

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
    onChanged: (snapshot) => channels.send(table.knowledge.onChanged, overviewOf(snapshot)),
    log,
  });
  answerKnowledge(channels, knowledge);
  host.lifecycle.onBeforeQuit(() => {
    // What could not be written before has its last chance.
    folders.flush();
    knowledge.flush();
    return false;
  });
  return { projects, projectMoves, generations, workspace, folders, knowledge };
}
