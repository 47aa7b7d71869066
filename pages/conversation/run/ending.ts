import type { AgentRefusal, AgentRunSummary } from "../../../common/records/agent";
import type { Shell } from "../../shell/shell";
import { nameMap } from "../../shell/state";
import type { AssistantEntry } from "../records";

export type Outcome = AgentRunSummary | AgentRefusal;

declare module "../../shell/shell" {
  interface Shell {
    /** Turns the outcome of a run into its last entry and sets the project free. */
    finishRun(runId: string, outcome: Outcome, projectName?: string): void;
    /** Sets the project free; its next message, if one waits, is sent. What it has written stays until the list is drawn again. */
    releaseRun(runId: string): void;
    /** The name by which the user knows a chat model. */
    chatModelName(id: string): string;
  }
}

/** Asks the renderer for a count of what changed on the canvas. */
export const CANVAS_META = "本方案可在画布中继续调整";

const isSummary = (outcome: Outcome): outcome is AgentRunSummary => "reply" in outcome;

export function installRunEnding(shell: Shell): void {
  const { state } = shell;
  const chatModelName = (id: string) =>
    shell.v3Models.find((model) => model.upstreamId === id || model.id === id)?.displayName ?? id;

  function replyOf(runId: string, outcome: Outcome): AssistantEntry {
    const failed = !outcome.ok && (!isSummary(outcome) || outcome.stopReason === "error");
    const error = outcome.error || "未知错误";
    if (!isSummary(outcome)) {
      // Its last step may lie in a checkpoint; trying that costs nothing.
      return { role: "assistant", content: `执行失败：${error}`, failed: true, resumeRunId: runId };
    }
    const { reply, resumable, checkpointId, isStagePause, generatedMedia = [], model } = outcome;
    const entry: AssistantEntry = {
      role: "assistant",
      content: failed ? `执行失败：${error}` : reply,
      meta: CANVAS_META,
      model: chatModelName(model),
      record: outcome.record,
      nodes: outcome.nodes,
      skillId: outcome.skillId,
      failed,
      requestedModel: outcome.requestedModel,
      hasImages: generatedMedia.some(({ tool }) => tool.includes("image")),
    };
    if (!resumable) return entry;
    return Object.assign(entry, {
      canResume: !failed,
      resumeRunId: checkpointId || runId,
      resumeStep: outcome.steps,
      ...(isStagePause && {
        stagePause: true,
        nextStage: outcome.nextStage,
        stageLabel: outcome.stageLabel,
        stageDoneLabel: outcome.stageDoneLabel,
      }),
    });
  }

  /** A continued run reports what it spent before as well, except after a stage. */
  const counted = new Map<string, number>();
  function countCredits(project: string, { runId, credits, isStagePause }: AgentRunSummary): void {
    const spent = (state.agentSpent ??= nameMap());
    spent[project] = (spent[project] ?? 0) + Math.max(0, credits - (counted.get(runId) ?? 0));
    counted.set(runId, isStagePause ? 0 : credits);
  }

  function releaseRun(runId: string): void {
    const project = shell.projectOfRun(runId);
    if (!project) return;
    shell.clearStopTimer(project);
    shell.clearAgentStatus(project);
    // Nobody waits for its answer any more.
    if (shell.getPendingQuestion(project)?.runId === runId) shell.setPendingQuestion(project, null);
    shell.endRun(project, runId);
    shell.syncChatBusyUi();
    requestAnimationFrame(() => shell.dispatchQueuedChat());
  }

  function finishRun(runId: string, outcome: Outcome, project = shell.projectOfRun(runId)): void {
    // Cleared or deleted meanwhile: there is no conversation that it belongs to.
    if (!project) return;
    const entry = replyOf(runId, outcome);
    // A message that changes a film need not name its skill. What ended while nobody was there waits for its user.
    const record = shell.runRecord(project);
    const skillId = record && (entry.skillId || record.skillId);
    if (skillId) entry.stageSkillId = skillId;
    if (skillId && shell.isCanvasDramaSkill(skillId)) entry.canvasSkillId = skillId;
    shell.closeLiveRun(runId);
    if (isSummary(outcome)) {
      if (outcome.workspace && outcome.workspace !== project) entry.workspace = outcome.workspace;
      countCredits(project, outcome);
      if (outcome.notice) shell.showToast(outcome.notice, "alert");
    }
    shell.chatHistoryFor(project).push(entry);
    releaseRun(runId);
    if (entry.stagePause) shell.openStagePause(project, entry, isSummary(outcome) && outcome.waitsForWord);
    shell.renderChatSession(project);
    void shell.persistChatSessionSave(project, "chat");
    if (entry.failed) void explain(outcome.error ?? "");
  }

  /** Some failures are the account's; the user is led to where they are cured. */
  async function explain(message: string): Promise<void> {
    (await shell.handleModelAuthError({ message })) || (await shell.handleQuotaShortfall({ message }));
  }

  Object.assign(shell, { chatModelName, releaseRun, finishRun });
}
