/*
 * Takes one video job from a draft node on the project's canvas, through the user's approval and a
 * single submission, to the finished film on that node. The job record in the ledger carries the
 * state between these steps: submission leaves a task id on it, and polling turns that into a film
 * and then into a filled node. Steps that can still be called off are recorded before they count,
 * while an accepted task or a finished film is noted even if the disk refuses. Failures are mostly
 * thrown, and leave the job in the status it had last reached.
 */
import type { GenerationClient, MiraboTask } from "../../../common/gateway";
import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_DEFAULT_VIDEO_MODEL } from "../../../common/models/catalogue";
import { canvasVideoModelId, videoCapsOf } from "../../../common/models/catalogue-rules";
import { isRunning } from "../../../common/records/node-status";
import type { NodeView } from "../../../common/records/node-view";
import { isUnknownTask } from "../../../common/task-failures";
import { listOf } from "../../../common/values";
import { mayCome, whyOwed } from "../../agent/generation/film";
import type { ToolResult } from "../../base/tools/record";
import type { Gateway } from "../../gateway";
import type { GenerationLedger } from "../../stores/generation-ledger";
import type { MediaJobsHost, VideoRequest } from "../types";
import { type Access, type ProjectCanvas, readNode, type Scope } from "./access";
import { assertUnchanged, snapshotCanvas, snapshotDraft } from "./drafts";
import type { JobLedger } from "./ledger";
import { localMediaPath } from "./media-address";
import { type GeneratedVideo, type Job, Refusal } from "./records";
import { checkVideoReferences } from "./references";
import type { JobTools } from "./tools";

export interface VideoJobsOptions {
  access: Access;
  ledger: JobLedger;
  tools: Pick<JobTools, "video" | "submitVideoNode">;
  gateway: Pick<Gateway, "listModels" | "resolveVideoModelId" | "quoteVideo" | "getTask">;
  generations: Pick<GenerationLedger, "list" | "beginSubmit" | "endSubmit" | "ack">;
  approveVideo: MediaJobsHost["approveVideo"];
  /**
   * Asked again for each check, so no folder is kept between steps.
   */
  mediaDir(): string;
}

/**
 * Both lists are compared with a state already put in lower case; a state in neither list means
 * that the task is still under way.
 */
const DONE = ["success", "succeeded", "completed", "done"];
const LOST = ["failed", "error", "canceled", "cancelled"];
/** Whatever the gateway sells, an outside agent gets no longer film than this. */
const MAX_SECONDS = 15;
/** A new task may be unknown for a moment. */
const MAX_DENIALS = 36;

/**
 * The common shape of news from the generation ledger, the canvas and the gateway, so that
 * following a task need not know who answered.
 */
type TaskNews = Pick<MiraboTask, "state" | "files" | "durationSec" | "credits"> & {
  error?: MiraboTask["error"];
};

/** Films for outside agents: a draft that the user can see and change, then its one submission. */
export function createVideoJobs(options: VideoJobsOptions) {
  const { access, ledger, tools, gateway, generations, approveVideo, mediaDir } = options;

  // Checks the references before a node is placed, so a refused one leaves no draft behind. The
  // arguments are dropped once the draft stands; the signature stays on the job, so a repeated
  // request is still recognised.
  async function writeDraft(job: Job, scope: Scope) {
    const { project_id, args = {} } = job;
    await access.permission(project_id, "write", scope);
    const canvas = access.canvasOf(project_id, scope, { mutationKey: job.job_id });
    await checkVideoReferences(canvas, listOf(args.reference_node_ids).map(String), mediaDir());
    const modelId = args.model || KELVO_DEFAULT_VIDEO_MODEL;
    const answer = await tools.video({ ...args, modelId }, { canvas, reuseDraft: false });
    if (!answer.ok) throw new Refusal(answer.error || "无法写入视频草稿");
    ledger.update(job, { status: "draft", node_id: answer.node_id ?? undefined, args: undefined });
  }

  // The resolved id must also be in the list just fetched for this scope, because resolving a name
  // does not by itself show that the model is on offer.
  async function chosenModel(wanted: string, scope: Scope): Promise<string> {
    const { video } = await gateway.listModels(false, scope);
    const model = gateway.resolveVideoModelId({ model: wanted }, video);
    if (!video.some(({ id }) => id === model)) {
      throw new Refusal("该视频模型当前不可用，请刷新模型列表");
    }
    return model;
  }

  // Gives the length as a number, or refuses it. With a quoted range of 5 to 20 seconds, 15 passes
  // and 16 is refused, except for the character transfer model, which keeps its full 20. Without a
  // quoted range, 4 to 15 applies.
  async function chosenSeconds(wanted: unknown, model: string, resolution: string, scope: Scope) {
    const seconds = Number(wanted);
    const quote = await gateway.quoteVideo({ model, seconds, resolution }, scope);
    const [shortest, longest] = quote.secondsRange ?? [4, 15];
    const most = model === CHARACTER_TRANSFER_VIDEO_MODEL ? longest : Math.min(longest, MAX_SECONDS);
    // The integer test also turns away text that is no number, since Number makes NaN of it.
    if (!(Number.isInteger(seconds) && seconds >= shortest && seconds <= most)) {
      throw new Refusal(`此模型的 MCP 出片时长为 ${shortest}–${most} 秒，请修改草稿参数`);
    }
    return seconds;
  }

  /** From here on the page shows the draft as being made, and never sends it anew by itself, whatever happens. */
  async function markSubmitting(canvas: ProjectCanvas, id: string) {
    const answer = await canvas.call("canvas_patch_node", { id, status: "generating", awaitingTask: true });
    if (!answer.ok) throw new Refusal("无法标记视频草稿为提交中，已停止提交");
  }

  // Everything that can refuse comes before the approval, so the user is asked only about a film
  // that could be ordered. The snapshot taken here is what the user approves, what is compared
  // again before sending, and what the submission reads.
  async function perform(job: Job, scope: Scope) {
    const { project_id } = job;
    const args = job.args as unknown as VideoRequest;
    const id = args.node_id;
    await access.permission(project_id, "generate", scope);
    const canvas = access.canvasOf(project_id, scope);
    const snapshot = await snapshotDraft(canvas, args, mediaDir());
    const draft = snapshot.draft.node;
    const wanted = args.model || draft.modelId || KELVO_DEFAULT_VIDEO_MODEL;
    const model = await chosenModel(wanted, scope);
    const resolution = String(args.resolution || draft.resolution || "768P").toUpperCase();
    const wish = await chosenSeconds(args.seconds || draft.seconds || 5, model, resolution, scope);
    // Unless the call names a length, the film gets the one that its card would order.
    const seconds = args.seconds ? wish : Number(draft.videoInput?.seconds) || wish;
    const followed = { gateway, generations };
    const owed = await whyOwed({ node: draft, request: { seconds } }, followed);
    if (owed) throw new Refusal(owed);
    // Both lists keep the same order, so an index in one fits the other: if the answers are false,
    // true, the dialog names the title of the second task.
    const same = draft.late?.filter(({ isSame }) => isSame) ?? [];
    const comes = await Promise.all(same.map(({ task }) => mayCome(task, seconds, followed)));

    // The calls above take time, in which the permission may have been withdrawn.
    await access.permission(project_id, "generate", scope);
    const project = await access.project(project_id, scope);
    ledger.update(job, { model, node_id: id, requested_seconds: seconds });
    const { title = "" } = draft;
    const isApproved = await approveVideo({
      projectName: project.name,
      title,
      prompt: draft.videoInput?.prompt ?? "",
      seconds,
      model: videoCapsOf(canvasVideoModelId(model))?.label ?? model,
      late: same.find((_, index) => comes[index])?.title,
    });
    // Anything but a plain true counts as a refusal, and nothing has been marked or sent by then.
    if (isApproved !== true) return ledger.update(job, { status: "declined", args: undefined });

    // One object serves the start and the end of the submission, and its project name is refreshed
    // in between.
    const client: GenerationClient = {
      nodeId: id,
      projectName: project.name,
      externalJobId: job.job_id,
    };

    // The approval may have taken long, so permission, draft and project name are looked at again.
    // The job becomes "submitting" last: after a restart only that status leads the ledger to look
    // for an accepted task.
    async function beforeSubmit() {
      await access.permission(project_id, "generate", scope);
      await assertUnchanged(canvas, args, snapshot, mediaDir());
      client.projectName = (await access.project(project_id, scope)).name;
      generations.beginSubmit(client);
      try {
        await markSubmitting(canvas, id);
        await access.permission(project_id, "generate", scope);
        ledger.update(job, { status: "submitting" });
      } catch (error) {
        // Nothing has been sent yet, so the draft is opened again. A failure to do so is
        // swallowed, to let the first error reach the caller.
        const unmark = { id, status: "empty", awaitingTask: false };
        await canvas.call("canvas_patch_node", unmark).catch(() => undefined);
        throw error;
      }
    }

    let answer: ToolResult;
    try {
      // The settled model, length and resolution come after the spread, so they win over what the
      // call named.
      answer = await tools.submitVideoNode(
        { ...args, model, seconds, resolution, wait: false },
        {
          canvas: snapshotCanvas(canvas, id, snapshot),
          callId: job.job_id,
          generationClient: client,
          billingScope: scope,
          beforeSubmit,
          // The task is accepted and may be charged, hence a note instead of an update: its id
          // must stay on the job even if the disk refuses.
          onSubmitted({ taskId, credits }) {
            ledger.note(job, {
              status: "running",
              task_id: taskId,
              credits: credits ?? undefined,
              args: undefined,
            });
          },
        },
      );
    } finally {
      generations.endSubmit(client);
    }
    // The callback above sets the id on this same object, so an id means acceptance, whatever the
    // answer says.
    if (job.task_id) return;
    const { error = "上游未返回视频任务号", code, status, noRetrySameRequest } = answer;
    throw Object.assign(new Refusal(error), { code, status, noRetrySameRequest });
  }

  /** The page follows tasks too, and may have been faster. */
  const isShown = (job: Job, node: NodeView) =>
    node.remoteTaskId === job.task_id && node.status === "ready" && Boolean(node.src);

  // Puts a film that the page has already placed into the form of a gateway answer; undefined
  // means the node does not show this task's film.
  async function fromCanvas(job: Job, canvas: ProjectCanvas): Promise<TaskNews | undefined> {
    const { node } = await readNode(canvas, job.node_id!);
    if (!isShown(job, node)) return undefined;
    const files = [{ mediaUrl: node.src }] as MiraboTask["files"];
    return {
      state: "succeeded",
      files,
      durationSec: node.durationSec ?? null,
      credits: node.credits ?? null,
    };
  }

  /** How often in a row the gateway has said that it does not know a job's task. */
  const denials = new WeakMap<Job, number>();

  // Without a scope the generation ledger is asked first, then the canvas if the ledger does not
  // know the task, and the gateway last. With a scope only the gateway is asked.
  async function news(job: Job, scope: Scope, canvas: ProjectCanvas): Promise<TaskNews> {
    const taskId = job.task_id!;
    if (!scope) {
      const known = generations.list().jobs.find((one) => one.kind === "video" && one.taskKey === taskId);
      // A failure may only mean that the ledger could not reach the gateway.
      if (known && known.state !== "failed") {
        const { files = [], durationSec = null, credits = null } = known.result ?? {};
        return { state: known.state, files: files as MiraboTask["files"], durationSec, credits };
      }
      const shown = known ? undefined : await fromCanvas(job, canvas).catch(() => undefined);
      if (shown) return shown;
    }
    return gateway.getTask(taskId, { source: "watch", billingScope: scope });
  }

  /** Its page does not follow the task of an account's agent, and would go on showing the node as being made. */
  async function showFailure(job: Job, canvas: ProjectCanvas, error: string) {
    const { node } = await readNode(canvas, job.node_id!);
    // The node may have moved on to another task or been finished since, and must then be left
    // alone.
    const isWaiting = node.remoteTaskId === job.task_id && isRunning(node);
    if (isWaiting) await canvas.call("canvas_patch_node", { id: job.node_id, status: "error", error });
  }

  /** Asks what became of the task; answers whether there is a film to be saved. */
  async function follow(job: Job, scope: Scope, canvas: ProjectCanvas): Promise<boolean> {
    // The job gets the general error, the node the task's own reason if there is one. A node that
    // cannot be patched does not keep the job from being settled.
    async function fail(error: string, reason = error) {
      if (scope) await showFailure(job, canvas, reason).catch(() => undefined);
      ledger.update(job, { status: "failed", error });
      return false;
    }
    let task: TaskNews;
    try {
      task = await news(job, scope, canvas);
    } catch (error) {
      // The film is paid for: only the gateway can say that it will not come.
      const denied = isUnknownTask(error) ? (denials.get(job) ?? 0) + 1 : 0;
      // Counts denials in a row: 35 are thrown on and leave the job running, the 36th fails it.
      // Any other error sets the count back to 0.
      denials.set(job, denied);
      if (denied < MAX_DENIALS) throw error;
      return fail("等待生成超时，请在 Kelvo 中查看视频任务");
    }
    denials.delete(job);
    scope?.assertCurrent();
    const state = String(task.state ?? "").toLowerCase();
    const [file] = task.files ?? [];
    if (DONE.includes(state) && file) {
      // Throws before anything is noted if the file is not in the library, so the job stays
      // running and the next poll asks again.
      localMediaPath(file.mediaUrl, mediaDir());
      const generated: GeneratedVideo = { src: file.mediaUrl, durationSec: task.durationSec ?? null };
      // From "saving" on, a later poll goes straight to the canvas and no longer asks for the
      // task.
      ledger.note(job, { status: "saving", generated, credits: task.credits ?? job.credits });
      return true;
    }
    if (LOST.includes(state)) {
      return fail("视频任务未返回成片，请在 Kelvo 中查看详情。", task.error?.message);
    }
    return false;
  }

  // Can be repeated: the film stays on the job until the node has it. If the last update fails,
  // the next poll finds the film shown and skips the patch.
  async function save(job: Job, scope: Scope, canvas: ProjectCanvas) {
    const { node_id, task_id, credits } = job;
    const { src, durationSec } = job.generated as GeneratedVideo;
    const { node } = await readNode(canvas, node_id!);
    // After a failure the user may have put a film of their own there.
    if (node.remoteTaskId ? node.remoteTaskId !== task_id : node.imported) {
      const error = "视频已生成，但画布节点显示另一项任务，请在 Kelvo 中查看。";
      return ledger.update(job, { status: "failed", error });
    }
    const film = { id: node_id, status: "ready", task_id, remoteTaskId: task_id, src, durationSec, credits };
    const answer = isShown(job, node) ? { ok: true } : await canvas.call("canvas_patch_node", film);
    if (!answer.ok) throw new Refusal("视频已生成，等待项目可用后保存");
    ledger.update(job, { status: "succeeded", generated: undefined });
    // Acknowledged only after the job is recorded as succeeded.
    if (!scope) generations.ack({ taskKey: task_id });
  }

  /** Only saving needs the project: one that was deleted must not keep its agent from the next film. */
  async function poll(job: Job, scope: Scope) {
    // Expects a job that is "running" with a task id, or "saving" with its film.
    const canvas = access.canvasOf(job.project_id, scope);
    if (job.status === "running" && !(await follow(job, scope, canvas))) return;
    await save(job, scope, canvas);
  }

  return { writeDraft, perform, poll };
}
