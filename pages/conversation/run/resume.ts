/*
 * Continues a stopped run from its checkpoint, at most once per entry unless the attempt is
 * refused. The assistant entry that carries the run's id holds the state: it is marked as used and
 * repainted, then the run goes out through the ordinary send, and a send that answers false puts
 * the former marks back.
 */
import type { Shell } from "../../shell/shell";
import type { AssistantEntry } from "../records";

declare module "../../shell/shell" {
  interface Shell {
    /** Goes on with a run that stopped; answers what the send answers, or false when it was refused. */
    resumeChatRun(runId: string, modelId?: string, projectName?: string): Promise<boolean | "queued">;
  }
}

export function installResume(shell: Shell): void {
  async function resumeChatRun(givenRun: string, givenModel = "", projectName = "") {
    const runId = String(givenRun ?? "").trim();
    if (!runId) return false;
    const project = projectName.trim() || shell.currentChatProject();
    shell.clearStagePauseAutoTimer(project, { clearBadge: true });
    const refuse = (message: string) => {
      shell.showToast(message, "alert");
      return false;
    };
    if (shell.isChatBusy(project)) return refuse("这个对话还在生成，请稍候");
    const entry = shell
      .chatHistoryFor(project)
      .findLast(
        (one): one is AssistantEntry => !one.kind && one.role === "assistant" && one.resumeRunId === runId,
      );
    if (!entry) return refuse("这条断点已经用过了，重新发一条指令即可");
    if (entry.resumedAt) return refuse("这条断点已经续过一次了，失败的话请重新发一条指令");

    // Kept from before the marking, so that a refused attempt can restore just what the entry
    // offered.
    const { failed, canResume, stagePause } = entry;
    const repaint = () => {
      shell.renderChatSession(project);
      shell.renderRecentProjects();
    };
    // Marked first: a double click must not send one checkpoint twice.
    const used = { failed: false, canResume: false, stagePause: false, autoResumeDeadline: 0 };
    Object.assign(entry, used, { resumedAt: Date.now() });
    if (stagePause) shell.syncDramaStage(project, entry, false);
    repaint();

    const modelId = givenModel.trim();
    // An empty id must match nothing, hence the check before the comparison. An unknown id gives a
    // notice, and the run goes on without a model of its own being named.
    const model = shell.v3Models.find(({ id, upstreamId }) => modelId && [id, upstreamId].includes(modelId));
    if (modelId && !model) shell.showToast(`模型列表里没有 ${modelId}，已沿用当前模型`, "alert");
    const sent = await shell.sendChatMessage("", {
      projectName: project,
      resumeRunId: runId,
      resumeStep: Number(entry.resumeStep) || 0,
      ...(stagePause && entry.stageLabel && { stageLabel: entry.stageLabel }),
      ...(model && { resumeModel: model, modelId: model.upstreamId || model.id }),
    });
    if (sent) return sent;
    // The checkpoint is still there, so it can be tried again.
    Object.assign(entry, { failed, canResume, stagePause });
    // While this stamp is there, the check above turns a further attempt away.
    delete entry.resumedAt;
    if (stagePause) shell.syncDramaStage(project, entry, true);
    repaint();
    return sent;
  }

  Object.assign(shell, { resumeChatRun });
}
