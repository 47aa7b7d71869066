import type { AgentHistoryEntry, AgentRunRequest } from "../../../common/records/agent";
import type { Shell } from "../../shell/shell";
import type { ChatEntry, SendOptions, UserEntry } from "../records";

/** The agent reads no more of the conversation, and pictures travel with it. */
const HISTORY = 16;

export const spokenHistory = (history: ChatEntry[]): AgentHistoryEntry[] =>
  history
    .filter((entry) => !entry.kind && (entry.content || (entry as UserEntry).attachments))
    .slice(-HISTORY)
    .map((entry) => {
      const { role, content, attachments, record } = entry as UserEntry & { record?: string };
      return { role, content, ...(attachments && { attachments }), ...(record && { record }) };
    });

/** The folder that the run's code agent may work in. */
function workspaceRootOf(shell: Shell, project: string): string {
  if (project === shell.currentChatProject()) return shell.agentWorkspaceRoot() ?? "";
  return shell.activeFolderForProject(project)?.rootPath ?? "";
}

/** How a run works: everything but what is said. */
export function runSettings(shell: Shell, project: string, options: SendOptions): AgentRunRequest {
  const { state } = shell;
  const { resumeRunId, resumeModel } = options;
  // What a stopped run leaves open comes from where it stopped.
  const model = resumeModel ?? (resumeRunId ? undefined : shell.selectedV3Model());
  return {
    model: model?.upstreamId || model?.id || "",
    skillId: options.skillId ?? (resumeRunId ? "" : state.skillId),
    workspace: project,
    workspaceRoot: workspaceRootOf(shell, project),
    stream: true,
    stepByStep: shell.isStepByStepMode(),
    reasoningEffort: state.thinkingLevel,
    imageModelId: state.imageModelId,
    videoModelId: options.videoModelId ?? state.videoModelId,
    audioModelId: state.audioModelId,
  };
}
