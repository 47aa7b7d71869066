import type { GenerationChange, GenerationJob } from "../../../common/records/generation-jobs";
import { isRunning } from "../../../common/records/node-status";
import { asText } from "../../../common/values";
import { type Canvas, extend } from "../core/canvas";
import type { CanvasNode } from "../core/types";
import { promisesResult, unansweredTask } from "./failures";
import { inner } from "./inner";
import { saysSomething, showResult, videoResultTitle } from "./landing";

/** When the node was last submitted; its run is named after that. */
const submittedAtOf = ({ taskId }: CanvasNode) => Number.parseInt(taskId?.split("-").at(-1) ?? "", 36);

/**
 * Whether a task belongs to the node's last submission. An older one that timed out here may still finish, and its
 * result must not replace a newer one, nor be taken for that of a submission that has no task yet.
 */
export function isLastTask(node: CanvasNode, job: GenerationJob): boolean {
  if (node.remoteTaskId && job.taskKey) return node.remoteTaskId === job.taskKey;
  if (node.remotePollUrl && job.pollUrl) return node.remotePollUrl === job.pollUrl;
  // Between the submission and its task somebody may have set the clock.
  if (job.runId && job.runId === node.taskId) return true;
  return !(job.createdAt < submittedAtOf(node));
}

/** Whether the node still waits for what has failed now. */
const isAwaited = (node: CanvasNode, job: GenerationJob) =>
  (isRunning(node) || (!job.unreached && promisesResult(node))) && isLastTask(node, job);

/** What became of a job: on the node, beside it, failed there, of no use to it, or the node is not to be touched now. */
type Outcome = "landed" | "beside" | "failed" | "useless" | "ignored";

export function installLedger(canvas: Canvas) {
  const ledger = () => canvas.bridge?.generations;

  function take(node: CanvasNode, job: GenerationJob): Outcome {
    // A moving still is a video made for an image node; whoever asked for it follows it.
    if (node.type !== job.kind) return "useless";
    if (job.state === "failed") {
      const { error, unreached } = job;
      if (!isAwaited(node, job)) return "ignored";
      return fail(node, unreached ? unansweredTask(error) : error?.message || "上游判定这次任务失败");
    }
    if (!isLastTask(node, job) && node.status !== "error") return layBeside(node, job);
    const { status, src = "", lateOver, lateTaskId, remoteTaskId, remotePollUrl } = node;
    const isGivenUp = lateTaskId && [job.taskKey, job.pollUrl].includes(lateTaskId);
    // What was put there since is the user's choice, also when a newer order has failed over it.
    if (isGivenUp && lateOver !== undefined && src !== lateOver) return layBeside(node, job);
    // So is any film that is there, unless this one was given up over it.
    if (status === "ready" && src && (src !== lateOver || remoteTaskId || remotePollUrl))
      return layBeside(node, job);

    const file = job.result?.files?.[0];
    if (!file?.mediaUrl) return fail(node, "任务已完成但没有取到成片文件");
    const name = asText(file.name);
    const title = node.type === "video" ? videoResultTitle(node, name) : name || node.title;
    const { durationSec, credits, voiceId } = job.result ?? {};
    showResult(canvas, node, {
      src: file.mediaUrl,
      mediaKind: job.kind,
      title,
      durationSec: durationSec ?? node.durationSec,
      credits: credits ?? node.credits,
      ...(voiceId && { generatedVoiceId: voiceId }),
    });
    return "landed";
  }

  /** The card has something else by now, and this is paid for. */
  function layBeside(node: CanvasNode, { result, kind, taskKey, pollUrl }: GenerationJob): Outcome {
    const src = result?.files?.[0]?.mediaUrl;
    if (!src || canvas.state.nodes.some((one) => one.src === src)) return "useless";
    const { width, height } = canvas.kinds.get(kind);
    canvas.inStep(undefined, () => {
      canvas.addNode(kind, {
        ...canvas.derivedPlacement(node, width, height),
        title: saysSomething(canvas, node) ? node.title : asText(result.files[0]?.name),
        src,
        mediaKind: kind,
        durationSec: result.durationSec ?? undefined,
        credits: result.credits ?? undefined,
        generatedVoiceId: result.voiceId,
        within: true,
      });
      // Whoever orders the same now wants another one.
      if ([taskKey, pollUrl].includes(node.lateTaskId ?? "")) node.lateTaskId = "";
    });
    return "beside";
  }

  function fail(node: CanvasNode, detail: unknown): Outcome {
    canvas.failInterruptedNode(node, detail, undefined, { background: true });
    return "failed";
  }

  async function settleGenerationJob(project: string, job: GenerationJob) {
    const outcome = await canvas.landIn(
      project,
      "generation-watch",
      (): Outcome => {
        const node = canvas.nodeById(job.nodeId);
        return node ? take(node, job) : "ignored";
      },
      (settled) => {
        // Forgotten there, a film that may still be fetched would be lost.
        if (settled !== "ignored" && !job.unreached) inner(canvas).ackGenerationJob(job);
      },
    );
    if (outcome === "landed") canvas.toast("后台任务已完成，成片已接回");
    if (outcome === "beside") canvas.toast("之前那次生成也完成了，已放在原来那张卡旁边");
  }

  async function onGenerationWatchEvent({ job }: GenerationChange) {
    if (!job?.nodeId) return;
    canvas.traceResume("watch:event", `${job.state} ${job.nodeId} project=${job.projectName}`);
    const project = canvas.projectOfNode(job.projectName, job.nodeId) || canvas.state.projectName;
    const isOurs = await canvas.workIn(project, () => {
      // Our own query gets the result, or the resume pass takes the node.
      const node = canvas.nodeById(job.nodeId);
      if (!node || canvas.generationTasks.has(node.id) || node.resumePending) return false;
      // Failures stay in the ledger for days: those that change nothing save no project.
      return job.state !== "failed" || isAwaited(node, job);
    });
    if (isOurs) await settleGenerationJob(project, job);
  }

  extend(inner(canvas), {
    ackGenerationJob({ key, taskKey, pollUrl, nodeId }) {
      const selector = key ? { key } : taskKey ? { taskKey } : pollUrl ? { pollUrl } : { nodeId };
      void ledger()
        ?.ack(selector)
        .catch(() => undefined);
    },
    async generationJobs(nodeId) {
      const answer = await ledger()
        ?.list(nodeId ? { nodeId } : {})
        .catch(() => undefined);
      return answer?.jobs ?? [];
    },
    onGenerationWatchEvent,
    settleGenerationJob,
  });
  canvas.hooks.followed.add((node) => (promisesResult(node) ? true : undefined));
  ledger()?.onChanged((change) => void onGenerationWatchEvent(change).catch(console.error));
}
