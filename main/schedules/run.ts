import { setTimeout as sleep } from "node:timers/promises";
import type {
  AgentRefusal,
  AgentRunRequest,
  AgentRunSummary,
  ConfirmRequest,
  ToolCallRecord,
} from "../../common/records/agent";
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import { reasonOf } from "../../common/values";
import type { AskConfirm, AskQuestion } from "../agent/types";
import {
  FILMS_FOLLOW,
  LOOK_AGAIN,
  mayRunUnasked,
  numberedProject,
  type PrepareProject,
  watchPayer,
  whenCanvasAnswers,
  wishesLine,
} from "../agent/unattended";
import type { RunCanvas } from "../base/tools/record";
import { UNNAMED } from "../stores/project-names";
import { pickFirstRecommendedAnswer } from "./answers";
import type { MakeFilms } from "./films";
import type { Publish } from "./publish";
import { fillTemplate } from "./words";

/** The agent as a scheduled task uses it. */
export interface TaskAgent {
  runTask(
    request: AgentRunRequest,
    overrides: {
      unattended: true;
      confirm: AskConfirm;
      askQuestion: AskQuestion;
      extraSystemRules: string;
      signal: AbortSignal;
    },
  ): Promise<AgentRunSummary | AgentRefusal>;
}

export interface TaskRunnerOptions {
  agent: TaskAgent;
  canvas: RunCanvas;
  prepareProject: PrepareProject;
  /** Only asked by tasks that want it. */
  askUser(task: ScheduledTask, request: ConfirmRequest, signal: AbortSignal): Promise<boolean>;
  /** Whether a tool's only effect outside the canvas is that it costs credits. */
  onlyCosts(tool: string): boolean;
  /** Who pays at this moment. */
  payer(): string | null;
  makeFilms: MakeFilms;
  publish: Publish;
  now?: () => number;
  wait?(ms: number): Promise<unknown>;
}

export interface RunOrder {
  runId: string;
  /** A failed run that goes on from where it was. */
  resumeRunId: string;
  /** The project of an earlier try. */
  workspace: string;
  signal: AbortSignal;
  /** The project is there, and the run works on it from now on. */
  onWorkspace(name: string): void;
}

export interface Outcome {
  status: ScheduleRun["status"];
  workspace: string;
  /** Of a continued run, from its beginning. */
  credits: number;
  modelCredits: number;
  reply: string;
  error: string;
  /** From where a retry goes on, so that nothing that is paid for is done again. */
  checkpointId: string;
  /** Nothing was bought, so all of it may be done again. */
  isFree: boolean;
}

const MINUTE = 60_000;
/** Somebody else works on the project: the user, or another task. */
const BUSY_WAIT = 30 * MINUTE;
const ASK_WAIT = 10 * MINUTE;

const RULES = `这是定时任务的一次执行。指令里的时间和重复（例如“每天早上”）已经由定时任务负责：现在就把这一次做完，不要新建、修改或执行定时任务。`;
const POSTS = `作品做好后，程序会自动写文案并发到平台，不要自己打开浏览器发布。`;

function rulesOf({ pipeline, autoPublish }: ScheduledTask): string {
  const { targetDuration, aspectRatio, audioMode, videoResolution, autoRenderVideo } = pipeline;
  const sound: Record<string, string> = { voice: "保留原声或旁白", music: "只用音乐，不开口" };
  const wishes = [
    targetDuration > 0 && `成片 ${targetDuration} 秒`,
    aspectRatio && `画幅 ${aspectRatio}`,
    videoResolution && `视频清晰度 ${videoResolution}`,
    sound[audioMode],
  ].flatMap((wish) => wish || []);
  return [RULES, wishesLine(wishes), autoRenderVideo && FILMS_FOLLOW, autoPublish.enabled && POSTS]
    .filter(Boolean)
    .join("\n");
}

/** Whether all failed that was to be paid for, whatever the reply makes of it. */
function wasInVain(calls: ToolCallRecord[]): boolean {
  const paid = calls.filter(({ sideEffect }) => sideEffect === "cost");
  return paid.length > 0 && paid.every(({ ok }) => !ok);
}

/** Carries out one run of a task with nobody at the window. */
export function createTaskRunner(options: TaskRunnerOptions) {
  const { agent, canvas, prepareProject, payer, makeFilms, now = Date.now, wait = sleep } = options;

  const words = (task: ScheduledTask) => ({
    taskName: task.name,
    at: new Date(now()),
    timeZone: task.schedule.timezone,
  });

  function newProject(task: ScheduledTask): Promise<string> {
    const filled = fillTemplate(task.projectNameTemplate, words(task)).replace(/[\\/:*?"<>|\p{Cc}]+/gu, "-");
    return numberedProject(prepareProject, filled.trim() === UNNAMED ? "定时任务" : filled.trim());
  }

  async function projectFor(task: ScheduledTask, earlier: string): Promise<string> {
    if (task.canvasMode === "none") return "";
    const name = earlier || (task.canvasMode === "existing-project" ? task.targetProject : "");
    if (!name) return newProject(task);
    await prepareProject(name, true);
    return name;
  }

  const confirmFor =
    (task: ScheduledTask, mayGoOn: () => boolean, signal: AbortSignal): AskConfirm =>
    async (request) => {
      if (!mayGoOn()) return false;
      if (task.confirmPolicy === "ask") {
        const answered = AbortSignal.any([signal, AbortSignal.timeout(ASK_WAIT)]);
        return (await options.askUser(task, request, answered)) && mayGoOn();
      }
      return task.confirmPolicy === "auto-budget" && mayRunUnasked(request, options.onlyCosts);
    };

  return async (task: ScheduledTask, order: RunOrder): Promise<Outcome> => {
    const { runId, resumeRunId } = order;
    const workspace = await projectFor(task, order.workspace);
    if (workspace) {
      order.onWorkspace(workspace);
      await whenCanvasAnswers(canvas, workspace, order.signal, wait);
    }
    order.signal.throwIfAborted();
    const { pipeline } = task;
    const maxCredits = task.confirmPolicy === "skip-paid" ? 0 : task.maxCredits;
    const fresh: AgentRunRequest = {
      runId,
      message: fillTemplate(task.prompt, words(task)),
      // With its id a picture would pass for a node of the canvas.
      attachments: task.attachments.map(({ id: _, ...picture }) => picture),
      workspaceRoot: task.workspaceRoot,
      skillId: task.skillId,
      model: task.model,
      imageModelId: task.imageModelId,
      videoModelId: task.videoModelId,
      audioModelId: task.audioModelId,
    };

    const { signal, mayGoOn, hasChanged } = watchPayer(payer, order.signal);
    const confirm = confirmFor(task, mayGoOn, signal);
    const start = () =>
      agent.runTask(
        { ...(resumeRunId ? { resumeRunId } : fresh), workspace, stream: false, maxCredits },
        {
          unattended: true,
          confirm,
          askQuestion: async (card) =>
            pipeline.autoSelectFirst ? pickFirstRecommendedAnswer(card, pipeline) : null,
          extraSystemRules: rulesOf(task),
          signal,
        },
      );
    let result = await start();
    for (let left = BUSY_WAIT; result.stopReason === "busy" && left > 0 && mayGoOn(); left -= LOOK_AGAIN) {
      await wait(LOOK_AGAIN);
      result = await start();
    }

    if (!("steps" in result)) {
      const { error, stopReason } = result;
      // What broke off may have bought something; its checkpoint knows.
      const brokeOff = stopReason === "error";
      return {
        status: order.signal.aborted ? "cancelled" : "failed",
        workspace,
        credits: 0,
        modelCredits: 0,
        reply: "",
        error,
        checkpointId: brokeOff ? runId : stopReason === "busy" ? resumeRunId : "",
        isFree: !brokeOff && !resumeRunId,
      };
    }
    const { stopReason, credits, modelCredits, reply, checkpointId, toolCalls } = result;
    // An answer that leaves the work half done says what went wrong, and nothing of it may be published.
    const isDone = stopReason === "reply" && !result.resumable && !wasInVain(toolCalls);
    const status = isDone ? "succeeded" : stopReason === "cancelled" ? "cancelled" : "failed";
    const outcome: Outcome = {
      status,
      workspace: result.workspace || workspace,
      credits,
      modelCredits,
      checkpointId,
      // What is said in place of an answer is no result.
      reply: status === "failed" ? "" : reply,
      error: status === "failed" ? result.error || reply : "",
      isFree: !toolCalls.some(({ sideEffect }) => sideEffect === "cost" || sideEffect === "external"),
    };
    if (hasChanged()) {
      return {
        ...outcome,
        status: "failed",
        error: "执行期间换了账号，任务已停止",
        checkpointId: "",
        isFree: false,
      };
    }
    if (outcome.status !== "succeeded" || !(pipeline.autoRenderVideo || task.autoPublish.enabled))
      return outcome;

    const rest = {
      runId,
      workspace: outcome.workspace,
      signal,
      mayGoOn,
      confirm,
      left: maxCredits - credits,
    };
    const films = pipeline.autoRenderVideo ? await makeFilms(task, toolCalls, rest) : undefined;
    const posts =
      task.autoPublish.enabled && !films?.error
        ? await options
            .publish(task, { run: result, workspace: outcome.workspace, films, mayGoOn, signal })
            .catch((error) => ({ report: "", error: reasonOf(error) }))
        : undefined;
    const error = films?.error || posts?.error || "";
    return {
      ...outcome,
      status: error ? "failed" : "succeeded",
      credits: credits + (films?.credits ?? 0),
      reply: [reply, films?.report, films?.error, posts?.report || posts?.error].filter(Boolean).join("\n\n"),
      error,
      // A second try would buy the film again, or post it twice.
      checkpointId: "",
      isFree: false,
    };
  };
}
