import type {
  AgentRefusal,
  AgentRunRequest,
  AgentRunSummary,
  ConfirmRequest,
} from "../../common/records/agent";
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import type { AskConfirm, AskQuestion } from "../agent/types";
import { pickFirstRecommendedAnswer } from "./answers";
import { fillTemplate } from "./words";

/** The agent as a scheduled task uses it. */
export interface TaskAgent {
  runTask(
    request: AgentRunRequest,
    overrides: { unattended: true; confirm: AskConfirm; askQuestion: AskQuestion },
  ): Promise<AgentRunSummary | AgentRefusal>;
  cancelRun(runId: string): unknown;
}

export interface TaskRunnerOptions {
  agent: TaskAgent;
  listExistingProjects(): Promise<string[]> | string[];
  /** Makes sure that the project is there before anything is written into it. */
  prepareProject(name: string): Promise<void> | void;
  /** Only asked by tasks that want it. */
  askUser(task: ScheduledTask, request: ConfirmRequest): Promise<boolean>;
  /** Whether a tool's only effect outside the canvas is that it costs credits. */
  onlyCosts(tool: string): boolean;
  now?: () => number;
}

export interface Outcome {
  status: ScheduleRun["status"];
  workspace: string;
  credits: number;
  modelCredits: number;
  reply: string;
  error: string;
  /** From where a retry goes on, so that nothing that is paid for is done again. */
  checkpointId: string;
}

function freeName(wanted: string, taken: string[]): string {
  let name = wanted;
  for (let number = 2; taken.includes(name); number += 1) name = `${wanted} ${number}`;
  return name;
}

/** Carries out one run of a task with nobody at the window. */
export function createTaskRunner(options: TaskRunnerOptions) {
  const { agent, now = Date.now } = options;

  async function projectFor(task: ScheduledTask): Promise<string> {
    if (task.canvasMode === "none") return "";
    if (task.canvasMode === "existing-project") return task.targetProject;
    const name = fillTemplate(task.projectNameTemplate, words(task)).trim();
    return freeName(name.replace(/[\\/:*?"<>|]+/g, "-") || task.name, await options.listExistingProjects());
  }

  const words = (task: ScheduledTask) => ({
    taskName: task.name,
    at: new Date(now()),
    timeZone: task.schedule.timezone,
  });

  /** Nobody watches, so a tool may spend within the task's budget and do nothing else that needs a yes. */
  const confirmFor =
    (task: ScheduledTask): AskConfirm =>
    async (request) => {
      if (task.confirmPolicy === "ask") return options.askUser(task, request);
      return (
        task.confirmPolicy === "auto-budget" && request.credits !== null && options.onlyCosts(request.tool)
      );
    };

  return async (task: ScheduledTask, runId: string, resumeRunId = ""): Promise<Outcome> => {
    const workspace = resumeRunId ? "" : await projectFor(task);
    if (workspace) await options.prepareProject(workspace);
    const { pipeline } = task;
    const fresh: AgentRunRequest = {
      runId,
      message: fillTemplate(task.prompt, words(task)),
      attachments: task.attachments,
      workspace,
      workspaceRoot: task.workspaceRoot,
      skillId: task.skillId,
      model: task.model,
      imageModelId: task.imageModelId,
      videoModelId: task.videoModelId,
      audioModelId: task.audioModelId,
    };
    const result = await agent.runTask(
      {
        ...(resumeRunId ? { resumeRunId } : fresh),
        stream: false,
        maxCredits: task.confirmPolicy === "skip-paid" ? 0 : task.maxCredits,
      },
      {
        unattended: true,
        confirm: confirmFor(task),
        askQuestion: async (card) =>
          pipeline.autoSelectFirst ? pickFirstRecommendedAnswer(card, pipeline) : null,
      },
    );
    if (!("steps" in result)) {
      return {
        status: "failed",
        workspace,
        credits: 0,
        modelCredits: 0,
        reply: "",
        error: result.error,
        checkpointId: resumeRunId,
      };
    }
    const stopped = result.stopReason === "cancelled";
    const unfinished = result.stopReason !== "reply" && !stopped;
    return {
      status: stopped ? "cancelled" : result.ok && !unfinished ? "succeeded" : "failed",
      workspace: result.workspace || workspace,
      credits: result.credits,
      modelCredits: result.modelCredits,
      reply: result.reply,
      error: result.error ?? (unfinished ? result.reply : ""),
      checkpointId: result.checkpointId,
    };
  };
}
