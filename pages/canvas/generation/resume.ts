import type { GenerationJob } from "../../../common/records/generation-jobs";
import { isRunning } from "../../../common/records/node-status";
import { startWatch } from "../../../common/steady-time";
import { NO_TASK } from "../../../common/task-failures";
import { failureOf } from "../../../common/values";
import { friendlyMessage } from "../../friendly-message";
import { type Canvas, extend } from "../core/canvas";
import { setFields } from "../core/set-fields";
import type { CanvasNode } from "../core/types";
import { followAudioTask } from "./audio-run";
import { NEVER_ANSWERED, wasNeverAnswered } from "./buy-picture";
import { isCutOff, RECONNECT_MS } from "./failures";
import { recoveryIdOf } from "./image-recovery";
import { runImageGeneration, ticketOf } from "./image-run";
import { inner } from "./inner";
import { isLastTask } from "./ledger";
import type { Run } from "./runs";
import { followVideoTask } from "./video-run";

const INFLIGHT_WAIT_MS = 90_000;
const INFLIGHT_POLL_MS = 1500;

const INTERRUPTED = "这次生成中断了";

const sourceOf = ({ id }: CanvasNode, { state }: Canvas) =>
  state.nodes.findLast(({ derivedFor }) => derivedFor === id);

/** Ends a run with words of its own. */
class Interrupted extends Error {
  constructor(
    readonly note: string | undefined,
    detail: string,
  ) {
    super(detail);
  }
}

/** The job of the node's last submission; a finished one first, then the newest. */
function jobOf(run: Run, jobs: GenerationJob[]): GenerationJob | undefined {
  const node = run.node();
  if (!node) return undefined;
  const isDone = (job: GenerationJob) => Number(job.state === "succeeded");
  return jobs
    .filter((job) => job.nodeId === node.id && isLastTask(node, job))
    .sort((a, b) => isDone(b) - isDone(a) || b.updatedAt - a.updatedAt)[0];
}

export function installResumption(canvas: Canvas) {
  const { state } = canvas;

  async function resume(run: Run, jobs: GenerationJob[]) {
    const job = jobOf(run, jobs);
    const node = run.node();
    if (!node) return;
    const { remoteTaskId, remotePollUrl } = node;
    const known = job ? `${job.state}/${job.taskKey || job.pollUrl}` : "none";
    canvas.traceResume("resume:node", `${node.id} job=${known} nodeTask=${remoteTaskId || "-"}`);
    if (node.type === "image") {
      // The agent's pictures come to their nodes by themselves.
      if (await isUnderWay(run.nodeId)) return canvas.followElsewhere(run.nodeId);
      return bringPicture(run, ticketOf(node));
    }
    if (job || remoteTaskId || remotePollUrl) return takeUp(run, job);
    if (node.type !== "video" && node.type !== "audio") return awaitSource(run);
    return lastResort(run);
  }

  /** Another node makes what this one will show, and is taken up by itself. */
  async function awaitSource(run: Run) {
    let source = await run.read(sourceOf);
    while (source && isRunning(source)) {
      if (!(await run.wait(INFLIGHT_POLL_MS))) return;
      source = await run.read(sourceOf);
    }
    const error = source?.error;
    if (source?.status === "ready") return;
    if (!error) throw new Error("这个节点不支持自动重投");
    await run.land("generation-error", (node) => setFields(node, { status: "error", progress: 0, error }));
  }

  async function bringPicture(run: Run, ticket: string) {
    run.show({ resumed: true, error: "" });
    await runImageGeneration(canvas, run, ticket).catch((error) => {
      if (!wasNeverAnswered(error)) throw error;
      throw new Interrupted(NEVER_ANSWERED, failureOf(error).hint ?? "");
    });
  }

  async function takeUp(run: Run, job: GenerationJob | undefined) {
    const node = run.node();
    // The answer to its submission never came here.
    if (node?.awaitingTask) canvas.hooks.taskTaken.run(node);
    if (job && job.state !== "pending") return inner(canvas).settleGenerationJob(run.project, job);
    if (!node) return;
    // The node's own key may be that of an older task.
    const taskKey = job?.taskKey || node.remoteTaskId;
    const pollUrl = job?.pollUrl || node.remotePollUrl;
    if (!(node.type === "audio" ? pollUrl : taskKey)) throw new Error("任务号缺失");
    canvas.traceResume("adopt", `${node.id} key=${taskKey || pollUrl}`);
    run.show({
      status: node.status === "queued" ? "queued" : "generating",
      progress: Math.max(node.progress ?? 0, 4),
      remoteTaskId: taskKey,
      remotePollUrl: pollUrl,
      awaitingTask: false,
      error: "",
      resumed: true,
    });
    canvas.toast("已接回上次没跑完的任务，后台继续等成片（不会重新生成）");
    await inner(canvas).inPool(run, inner(canvas).enterGenerationPool(node), () =>
      node.type === "audio"
        ? followAudioTask(canvas, run, pollUrl ?? "")
        : followVideoTask(canvas, run, taskKey ?? "", node.videoSeconds),
    );
  }

  async function isUnderWay(nodeId: string): Promise<boolean> {
    const inflight = await canvas.bridge?.generations?.inflight().catch(() => undefined);
    return inflight?.nodes.some((one) => one.nodeId === nodeId) === true;
  }

  const beside = () =>
    new Interrupted("这个节点正在另一个窗口里生成", "到那个窗口等结果，再点生成会重复扣费");

  /** A window that waits for a busy gateway submits again and again, and has no task in between. */
  const withoutTask = async (run: Run) =>
    (await run.isOnlyOne()) ? new Interrupted(INTERRUPTED, `${NO_TASK}，先确认一下再点生成`) : beside();

  /** Whether an agent, who tells the node itself what came of its submission, has done so. */
  function wasTold(run: Run): boolean {
    const node = run.node();
    return Boolean(node && (node.remoteTaskId || !isRunning(node)));
  }

  /** There is neither a job nor a recorded task. */
  async function lastResort(run: Run) {
    if (await isUnderWay(run.nodeId)) {
      canvas.traceResume("inflight:wait", run.nodeId);
      run.show({ resumed: true, error: "" });
      canvas.toast("上次的提交还在进行，正在等它返回任务号（不会重新生成）");
      const job = await waitForGenerationJob(run);
      if (job) return takeUp(run, job);
      if (run.isCurrent() && !wasTold(run)) throw await withoutTask(run);
      return;
    }
    const node = run.node();
    if (!node) return;
    if (node.awaitingTask) {
      // The answer may have come since the jobs were listed.
      const job = jobOf(run, await inner(canvas).generationJobs(run.nodeId));
      if (job) return takeUp(run, job);
      // The request had left when the program ended: the gateway may have taken it, and charged it.
      throw await withoutTask(run);
    }
    if ((node.autoResumeCount ?? 0) >= 1) {
      canvas.traceResume("auto:skip", `${node.id} already retried`);
      throw new Interrupted(INTERRUPTED, "上次自动补投也中断了，先确认一下再点生成");
    }
    await resubmit(run);
  }

  async function waitForGenerationJob(run: Run): Promise<GenerationJob | undefined> {
    for (const waited = startWatch(); waited() < INFLIGHT_WAIT_MS; ) {
      const job = jobOf(run, await inner(canvas).generationJobs(run.nodeId));
      if (job || wasTold(run) || !(await run.wait(INFLIGHT_POLL_MS))) return job;
    }
    return undefined;
  }

  /** Nothing was ever sent, so it is sent now: once, which is on disk before it happens. */
  async function resubmit(run: Run) {
    if (!(await run.isOnlyOne())) throw beside();
    let isCounted = false;
    const landed = await run.land(
      "auto-resume",
      (node) => {
        canvas.traceResume("auto:submit", `${node.id} type=${node.type}`);
        setFields(node, {
          autoResumeCount: (node.autoResumeCount ?? 0) + 1,
          autoResumedAt: new Date().toISOString(),
          status: "queued",
          progress: 0,
          error: "",
          resumed: true,
        });
      },
      () => {
        isCounted = true;
      },
    );
    if (!landed) return;
    if (!isCounted) throw new Interrupted("自动重投失败", "项目没能保存");
    canvas.toast("接着上次没跑完的生成，已在后台自动重新提交");
    await inner(canvas)
      .generate(run)
      .catch((error) => {
        throw isCutOff(error) ? error : new Interrupted("自动重投失败", friendlyMessage(error));
      });
  }

  async function settle(run: Run, jobs: GenerationJob[]) {
    try {
      await resume(run, jobs);
    } catch (error) {
      if (isCutOff(error)) return await takeUpAgain(run);
      const note = error instanceof Interrupted ? error.note : undefined;
      await run
        .land("generation-error", (node) => {
          canvas.failInterruptedNode(node, error, note, { background: true });
          if (node.type === "image") node.recoveryId = recoveryIdOf(error);
        })
        .catch(console.error);
    } finally {
      run.end();
    }
  }

  /** The way to the program broke off in the middle of the run; once it stands again, this is like a reload. */
  async function takeUpAgain(run: Run): Promise<void> {
    while (await run.wait(RECONNECT_MS)) {
      // Its result has nowhere to land until an undo brings the card back.
      if (!run.node()) continue;
      const answer = await canvas.bridge?.generations.list({ nodeId: run.nodeId }).catch(() => undefined);
      if (answer) return settle(run, answer.jobs);
    }
  }
  extend(inner(canvas), { takeUpAgain });

  /**
   * Takes up the generations of the shown project that nobody follows since the page was loaded: what has a task is
   * only ever asked about, never submitted again. Answers how many it took.
   */
  async function resumeInterruptedGenerations(): Promise<number> {
    const project = state.projectName;
    const pending = () => state.nodes.filter((node) => node.resumePending && isRunning(node));
    canvas.traceResume("resume:start", `pending=${pending().length} project=${project}`);
    if (pending().length === 0) return 0;
    const hasGateway = Boolean(canvas.bridge?.mirabo);
    const jobs = hasGateway ? await inner(canvas).generationJobs() : [];
    const runs = await canvas.workIn(project, () => {
      const free = pending().filter((node) => !canvas.generationTasks.has(node.id));
      for (const node of pending()) node.resumePending = false;
      if (hasGateway) return free.map((node) => inner(canvas).startRun("resume", node.id, project));
      for (const node of free) canvas.failInterruptedNode(node, "桌面端接口不可用");
      return [];
    });
    for (const run of runs ?? []) void settle(run, jobs);
    return runs?.length ?? 0;
  }

  /** The page knows nothing of what happened while it was away, in whichever project: others may wait for that, too. */
  async function catchUp() {
    await canvas.whenProjectLoaded();
    for (const node of state.nodes) {
      if (isRunning(node) && !canvas.isFollowed(node)) node.resumePending = true;
    }
    await resumeInterruptedGenerations();
    for (const job of await inner(canvas).generationJobs()) {
      if (job.state === "pending") continue;
      // A project that cannot be read keeps no film from the others.
      await inner(canvas).onGenerationWatchEvent({ type: job.state, job }).catch(console.error);
    }
  }

  let isCatchingUp = false;
  function scheduleCatchUp() {
    if (isCatchingUp) return;
    isCatchingUp = true;
    setTimeout(() => {
      isCatchingUp = false;
      void catchUp().catch(console.error);
    });
  }

  canvas.hooks.interrupted.add(scheduleCatchUp);
  canvas.hooks.projectShown.add(scheduleCatchUp);
  // At a start there may be none to show.
  scheduleCatchUp();
}
