import { existsSync } from "node:fs";
import { setTimeout as sleep } from "node:timers/promises";
import type {
  AgentRefusal,
  AgentRunRequest,
  AgentRunSummary,
  ConfirmRequest,
} from "../../common/records/agent";
import type { ScheduledTask, ScheduleRun } from "../../common/records/schedules";
import { fieldsOf, reasonOf } from "../../common/values";
import type { AskConfirm, AskQuestion } from "../agent/types";
import {
  answerUnasked,
  FILMS_FOLLOW,
  isSignedIn,
  numberedProject,
  type PrepareProject,
  startWhenFree,
  watchPayer,
  whenCanvasAnswers,
  wishesLine,
  withRecord,
} from "../agent/unattended";
import type { RunCanvas } from "../base/tools/record";
import { mediaFile } from "../gateway/local-paths";
import { isDirectory } from "../stores/folder-list";
import { UNNAMED } from "../stores/project-names";
import { pickFirstRecommendedAnswer } from "./answers";
import type { Films, MakeFilms } from "./films";
import type { Publish, Publishing } from "./publish";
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
  /** Takes a project out of the library again that nobody has used. */
  dropProject(name: string): void;
  /** The folder of a task as it is on the disk now; `root` is empty while it is away. */
  resolveFolder(path: string): { ok: true; root: string } | { ok: false; error: string };
  mediaDir(): string;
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

export interface Spent {
  credits: number;
  modelCredits: number;
}

export interface RunOrder {
  runId: string;
  /** The account that pays; empty when nobody knows it. */
  owner: string;
  /** A failed run that goes on from where it was. */
  resumeRunId: string;
  /** The task has got other words since. */
  isReworded: boolean;
  /** The project of an earlier try. */
  workspace: string;
  /** Should this one fail, there may be another. */
  hasRetries: boolean;
  signal: AbortSignal;
  /** What the task says of publishing at this moment: a post cannot be taken back. */
  publishing(): Publishing;
  /** For the next post: it ends when the task says otherwise while the post is being filled in. */
  postSignal(): AbortSignal;
  /** The project is there, and the run works on it from now on. */
  onWorkspace(name: string): void;
  /** What the run has spent by now, and what became, or may have become, of each thing that it buys or posts. */
  onStep(spent: Spent, lines?: Record<string, string>): void;
}

/** What a continued run has spent counts from its beginning. */
export interface Outcome extends Spent {
  status: ScheduleRun["status"];
  workspace: string;
  reply: string;
  error: string;
  /** From where a retry goes on, so that nothing that is paid for is done again. */
  checkpointId: string;
  /** Nothing was bought, so all of it may be done again. */
  isFree: boolean;
  /** The task's limit, an empty account or the user said no: another try would only end the same way. */
  isForbidden?: boolean;
}

const MINUTE = 60_000;
const ASK_WAIT = 10 * MINUTE;

const OTHERS_TASK = "现在登录的不是设置这个任务的账号，没有执行，也没有花费积分";

const RULES = `这是定时任务的一次执行。指令里的时间和重复（例如“每天早上”）已经由定时任务负责：现在就把这一次做完，不要新建、修改或执行定时任务；指令要求停掉时才暂停它。`;
const POSTS = `作品做好后，程序会自动写文案并发到平台，不要自己打开浏览器发布。结束时在 reply 旁边再写 "post_nodes"：选定要发的作品的节点 id，按先后写成数组，从文件夹导入的也可以选；落选的、有错的和只当素材的不写。不写这一项，这次新做的图片会全部发出。`;
/** The program does so only when the run is over. */
const WORKED_ON = `只有你还要拿成片做别的事（例如加水印、发到微信）时例外：自己用 submit_video_node 提交，几段拼成一部，再接着做。`;
const ONE_FILM = `一次只发一条视频：几段要先拼成一条，否则不会发布。`;

function rulesOf({ pipeline, autoPublish }: ScheduledTask): string {
  const { targetDuration, aspectRatio, audioMode, videoResolution, autoRenderVideo } = pipeline;
  const sound: Record<string, string> = { voice: "保留原声或旁白", music: "只用音乐，不开口" };
  const wishes = [
    targetDuration > 0 && `成片 ${targetDuration} 秒`,
    aspectRatio && `画幅 ${aspectRatio}`,
    videoResolution && `视频清晰度 ${videoResolution}`,
    sound[audioMode],
  ].flatMap((wish) => wish || []);
  return [
    RULES,
    wishesLine(wishes),
    autoRenderVideo && FILMS_FOLLOW + WORKED_ON,
    autoPublish.enabled && POSTS,
    autoPublish.enabled && !autoRenderVideo && ONE_FILM,
  ]
    .filter(Boolean)
    .join("\n");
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

  /** Also for a task without a canvas: what it makes would land in whatever the window shows. */
  async function projectFor(task: ScheduledTask, { workspace: earlier, signal }: RunOrder): Promise<string> {
    if (task.canvasMode === "none") {
      // A text or a script needs no window.
      const hasWindow = await whenCanvasAnswers(canvas, "", signal, wait).then(
        () => true,
        () => false,
      );
      if (!hasWindow) return "";
    }
    const name = earlier || (task.canvasMode === "existing-project" ? task.targetProject : "");
    if (!name) return newProject(task);
    if (!(await prepareProject(name, true))) throw new Error(`项目「${name}」属于另一个账号，不能写入`);
    return name;
  }

  const confirmFor =
    (task: ScheduledTask, mayGoOn: () => boolean, signal: AbortSignal): AskConfirm =>
    async (request) => {
      if (!mayGoOn()) return false;
      if (request.whyAsked === "") return true;
      if (task.confirmPolicy === "ask") {
        const answered = AbortSignal.any([signal, AbortSignal.timeout(ASK_WAIT)]);
        return (await options.askUser(task, request, answered)) && mayGoOn();
      }
      if (task.confirmPolicy === "skip-paid" && options.onlyCosts(request.tool))
        return { approve: false, reason: "任务设为不使用付费工具" };
      return answerUnasked(request, options.onlyCosts);
    };

  /**
   * At the window a project can do without its folder, and a message without its picture; a task that names them is
   * about what is there.
   */
  function checkMaterial({ workspaceRoot, attachments }: ScheduledTask) {
    for (const { src, title } of attachments) {
      const isHere = !src.startsWith("kelvo-media:") || existsSync(mediaFile(src, options.mediaDir()));
      if (!isHere) throw new Error(`参考图「${title}」的文件已不存在，请重新添加`);
    }
    if (!workspaceRoot) return;
    const folder = options.resolveFolder(workspaceRoot);
    if (!folder.ok) throw new Error(folder.error);
    if (!isDirectory(folder.root)) throw new Error(`目录不存在：${workspaceRoot}`);
  }

  /** An hourly task would leave an empty project for every hour without a network, or every time it only answers. */
  async function withoutEmptyProject(
    task: ScheduledTask,
    order: RunOrder,
    outcome: Outcome,
  ): Promise<Outcome> {
    const { workspace, status, checkpointId, isForbidden } = outcome;
    const isOwn = task.canvasMode !== "existing-project" && workspace !== "";
    const isWanted = task.canvasMode === "new-project" && status !== "failed";
    const goesOn = status === "failed" && checkpointId !== "" && order.hasRetries && !isForbidden;
    if (!isOwn || isWanted || goesOn) return outcome;
    const listed = await canvas.call("canvas_list_nodes", { limit: 1 }, { workspace });
    if (!listed.ok || fieldsOf(listed.data).count !== 0) return outcome;
    options.dropProject(workspace);
    return { ...outcome, workspace: "" };
  }

  async function carryOut(task: ScheduledTask, order: RunOrder): Promise<Outcome> {
    const { runId, resumeRunId, isReworded } = order;
    const workspace = await projectFor(task, order);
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

    const { signal, mayGoOn, hasChanged } = watchPayer(payer, order.signal, order.owner);
    const confirm = confirmFor(task, mayGoOn, signal);
    const { message, attachments } = fresh;
    const further = { resumeRunId, attachments, ...(isReworded && { message }) };
    const start = () =>
      agent.runTask(
        { ...(resumeRunId ? further : fresh), workspace, stream: false, maxCredits },
        {
          unattended: true,
          confirm,
          askQuestion: async (card) =>
            pipeline.autoSelectFirst ? pickFirstRecommendedAnswer(card, pipeline) : null,
          extraSystemRules: rulesOf(task),
          signal,
        },
      );
    const result = await startWhenFree(start, mayGoOn, wait);

    if (!("steps" in result)) {
      const { error, stopReason } = result;
      if (stopReason === "busy") throw new Error(error);
      // What broke off may have bought something; its checkpoint knows.
      const brokeOff = stopReason === "error";
      return {
        status: order.signal.aborted ? "cancelled" : "failed",
        workspace,
        credits: 0,
        modelCredits: 0,
        reply: "",
        error,
        checkpointId: brokeOff ? runId : "",
        isFree: !brokeOff && !resumeRunId,
      };
    }
    const { stopReason, credits, modelCredits, checkpointId } = result;
    // A shot or picture whose call was refused is missing, too.
    const toolCalls = [...result.toolCalls, ...result.refusedCalls];
    // An answer that leaves the work half done says what went wrong, and nothing of it may be published.
    const isDone = stopReason === "reply" && !result.resumable && !result.inVain;
    const reply = withRecord(result.reply, result.record);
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
      isFree: result.isFree,
      isForbidden: result.isForbidden,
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

    order.onStep(outcome);
    const rest = {
      runId,
      workspace: outcome.workspace,
      signal,
      mayGoOn,
      confirm,
      left: maxCredits - credits,
    };
    let filmCredits = 0;
    function onStep(spent: number, line: string) {
      filmCredits = spent;
      order.onStep({ credits: credits + spent, modelCredits }, { 视频: line });
    }
    // From here on something is bought: whatever breaks must not pass for a run that never began.
    const films: Films | undefined = pipeline.autoRenderVideo
      ? await makeFilms(task, toolCalls, { ...rest, onStep }).catch((error) => ({
          credits: filmCredits,
          report: "",
          error: reasonOf(error),
        }))
      : undefined;
    const spent = { credits: credits + (films?.credits ?? 0), modelCredits };
    const posts =
      task.autoPublish.enabled && !films?.error
        ? await options
            .publish(task, {
              run: { ...result, toolCalls },
              workspace: outcome.workspace,
              films,
              mayGoOn,
              publishing: order.publishing,
              get signal() {
                return AbortSignal.any([signal, order.postSignal()]);
              },
              onStep(copyCredits, lines) {
                spent.modelCredits = modelCredits + copyCredits;
                order.onStep(spent, lines);
              },
            })
            .catch((error) => ({ report: "", error: reasonOf(error) }))
        : undefined;
    const error = films?.error || posts?.error || "";
    return {
      ...outcome,
      status: error ? "failed" : "succeeded",
      ...spent,
      reply: [reply, films?.report, posts?.error ? "" : posts?.report].filter(Boolean).join("\n\n"),
      error,
      // A second try would buy the film again, or post it twice, unless there was none.
      checkpointId: "",
      isFree: result.isFree && films?.isFree === true,
    };
  }

  return async (task: ScheduledTask, order: RunOrder): Promise<Outcome> => {
    if (!(await isSignedIn(order.owner, payer, order.signal, wait))) {
      return {
        status: "failed",
        workspace: order.workspace,
        credits: 0,
        modelCredits: 0,
        reply: "",
        error: OTHERS_TASK,
        checkpointId: "",
        isFree: true,
        isForbidden: true,
      };
    }
    checkMaterial(task);
    let project = "";
    const onWorkspace = (name: string) => {
      project = name;
      order.onWorkspace(name);
    };
    const outcome = await carryOut(task, { ...order, onWorkspace });
    // The agent may have gone over to a project of the user's.
    return outcome.workspace === project ? withoutEmptyProject(task, order, outcome) : outcome;
  };
}
