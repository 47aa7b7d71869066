import type { AgentEvent, AgentRefusal, AgentRunRequest, AgentRunSummary } from "../../common/records/agent";
import { reasonOf, trimmedText } from "../../common/values";
import type { ChatOrigin } from "../base/tools/record";
import type { Page } from "../channels";
import { createProjectMoves, type ProjectMoves } from "../stores/project-moves";
import type { WorkspaceManager } from "../workspace/guard";
import type { Agent, Checkpoint, RunStore } from "./run/state";
import type { Waits } from "./run/waits";
import type { AskConfirm, AskQuestion, CodeAgent } from "./types";

/** What callers inside the main process may add to a request. */
export interface AgentRunOverrides extends ChatOrigin {
  /** Where the user sits who has ordered the run. */
  page?: Page;
  /** Nobody is at the window. */
  unattended?: boolean;
  /** The window hears nothing of the run. */
  suppressGlobalEmit?: boolean;
  onEvent?: (event: AgentEvent) => void;
  confirm?: AskConfirm;
  askQuestion?: AskQuestion;
  extraSystemRules?: string;
  /** Whoever asked for the run is gone, and it ends. */
  signal?: AbortSignal;
}

interface LiveRun extends Pick<AgentRunOverrides, "onEvent" | "suppressGlobalEmit"> {
  controller: AbortController;
  /** What its project is called now. */
  project(): string;
  unattended: boolean;
  ended: Promise<unknown>;
  /** Its conversation is gone. */
  forgotten?: boolean;
}

export interface AgentRunsOptions {
  agent: Agent;
  runStore: RunStore;
  workspace: Pick<WorkspaceManager, "resolve">;
  projectMoves?: ProjectMoves;
  waits: Waits;
  skillPrompt(skillId: string): string;
  /** The sub-agent for a run that has a folder. */
  codeAgentFor?: (runId: string, unattended: boolean) => CodeAgent;
  emit(event: AgentEvent): void;
  log(line: string): void;
}

const refuse = (stopReason: AgentRefusal["stopReason"], error: string): AgentRefusal => ({
  ok: false,
  error,
  stopReason,
});

/** The one door through which runs start: one at a time in each project. */
export function createAgentRuns(options: AgentRunsOptions) {
  const { agent, runStore, workspace: folders, waits, skillPrompt, codeAgentFor, emit, log } = options;
  const { projectMoves = createProjectMoves() } = options;
  const live = new Map<string, LiveRun>();

  const isBusy = (runId: string, workspace: string, unattended: boolean) =>
    live.has(runId) ||
    [...live.values()].some((other) =>
      workspace ? other.project() === workspace : !other.project() && !other.unattended && !unattended,
    );

  function tell({ onEvent, suppressGlobalEmit }: AgentRunOverrides, event: AgentEvent) {
    for (const listener of [suppressGlobalEmit ? undefined : emit, onEvent]) {
      try {
        listener?.(event);
      } catch {
        // Who cannot listen does not hold up the run.
      }
    }
  }

  async function runTask(
    request: AgentRunRequest = {},
    overrides: AgentRunOverrides = {},
  ): Promise<AgentRunSummary | AgentRefusal> {
    const resumeRunId = trimmedText(request.resumeRunId);
    const resume = resumeRunId ? runStore.load(resumeRunId) : null;
    if (resumeRunId && !resume) {
      return refuse("no_checkpoint", "断点已过期（只保留最近 20 条 / 7 天），请重新发起这条指令");
    }
    const runId = resume?.runId || trimmedText(request.runId) || `run-${Date.now().toString(36)}`;
    /** What the request leaves out comes from where the run stopped. */
    const pick = (field: keyof AgentRunRequest & keyof Checkpoint) =>
      trimmedText(request[field]) || trimmedText(resume?.[field]);
    const workspace = pick("workspace");
    let workspaceRoot = pick("workspaceRoot");
    const unattended = overrides.unattended === true;
    if (workspaceRoot) {
      const resolved = folders.resolve(workspaceRoot);
      if (!resolved.ok) return refuse("workspace_denied", resolved.error);
      workspaceRoot = resolved.root;
    }
    if (isBusy(runId, workspace, unattended)) {
      return refuse("busy", `${workspace ? `「${workspace}」` : ""}上一条指令还在执行，请稍候`);
    }

    const controller = new AbortController();
    let end = () => {};
    const ended = new Promise<void>((resolve) => (end = resolve));
    const project = projectMoves.follow(workspace);
    live.set(runId, { ...overrides, controller, project, unattended, ended });
    const leave = () => void cancelRun(runId);
    overrides.signal?.addEventListener("abort", leave);
    try {
      if (!unattended) waits.closeStageNotice();
      const skillId = pick("skillId");
      const result = await agent.run({
        ...overrides,
        runId,
        resume,
        message: request.message || resume?.message || "",
        attachments: request.attachments,
        history: request.history,
        pressed: request.pressed,
        model: pick("model"),
        skillId,
        skillPrompt: skillPrompt(skillId),
        workspace,
        workspaceRoot,
        codeAgent: workspaceRoot ? codeAgentFor?.(runId, unattended) : null,
        stream: request.stream !== false,
        stepByStep: request.stepByStep ?? resume?.stepByStep ?? false,
        autoStagePipeline: request.autoStagePipeline ?? resume?.autoStagePipeline ?? false,
        maxSteps: request.maxSteps,
        maxCredits: request.maxCredits,
        reasoningEffort: pick("reasoningEffort"),
        imageModelId: pick("imageModelId"),
        videoModelId: pick("videoModelId"),
        audioModelId: pick("audioModelId"),
        confirm: overrides.confirm ?? waits.askConfirm,
        askQuestion: overrides.askQuestion ?? waits.askQuestion,
        signal: controller.signal,
      });
      if (!unattended) waits.notifyStagePause(result);
      return result;
    } catch (error) {
      const message = reasonOf(error);
      log(`[agent] run failed: ${(error as Error)?.stack || message}`);
      tell(overrides, { type: "agent:error", runId, message });
      return { ok: false, runId, error: message, stopReason: "error" };
    } finally {
      overrides.signal?.removeEventListener("abort", leave);
      // Nobody could continue it. Only now: a stopped run still notes where it was.
      if (live.get(runId)?.forgotten || (workspace && !project())) runStore.drop(runId);
      live.delete(runId);
      waits.release(runId);
      end();
    }
  }

  /** Stops a run, or without an id the oldest one. It ends a little later, with all that it has done. */
  function cancelRun(id?: string, forget = false) {
    const runId = trimmedText(id) || [...live.keys()][0];
    const run = live.get(runId);
    if (!run) return { ok: false, error: "没有正在执行的 Agent 任务" };
    run.forgotten ||= forget;
    run.controller.abort();
    waits.release(runId);
    tell(run, { type: "agent:cancelling", runId });
    return { ok: true, runId };
  }

  return {
    runTask,
    cancelRun,

    /** Nobody can answer any more: what waits is declined, and every run stops. */
    rejectAll() {
      for (const { controller } of live.values()) controller.abort();
      waits.release();
    },

    isLive: (runId: string) => live.has(runId),
    /** When a run is over; at once when it is. */
    ended: async (runId: string) => void (await live.get(runId)?.ended),
    /** The user's own runs; those that were told to stop end by themselves. */
    count: () =>
      [...live.values()].filter(({ controller, unattended }) => !controller.signal.aborted && !unattended)
        .length,
    /** When the runs of this moment have written where they stopped. */
    settled: () => Promise.all([...live.values()].map(({ ended }) => ended)),
  };
}
