import type { GenerationJob } from "../../../common/records/generation-jobs";
import type { PublishCopy } from "../../../common/records/viral";
import type { Workshop } from "../workshop";
import type { Desk } from "./desk";
import { acknowledge, askLedger } from "./ledger";
import { sharedList, storedList } from "./stored";

export interface VideoJob {
  id: string;
  /** Empty until the gateway has answered. */
  taskId: string;
  segmentId: string;
  /** What that segment counted as submitted before. */
  previousSignature: string;
  title: string;
  modelLabel: string;
  resolution: string;
  seconds: number;
  /** "succeeded" only with a film; "failed"; else on its way. */
  state: string;
  createdAt: number;
  videoUrl: string;
  publishCopy: PublishCopy | null;
  error?: string;
}

interface Report {
  state: string;
  files?: { mediaUrl: string }[];
  error?: { message?: string } | null;
}

const POLLED_AT_ONCE = 4;
const KEPT_JOBS = 100;
const INTERRUPTED = "提交过程中断了，没有拿到任务号。请先在用量明细里确认是否已扣额度，再重新提交。";

const isSettled = ({ state }: VideoJob) => state === "succeeded" || state === "failed";

export type Jobs = ReturnType<typeof createJobs>;

/** The videos that were sent, from before they leave until their films are there. */
export function createJobs({ bridge, render, toast }: Workshop, desk: Desk) {
  const kept = sharedList("jobs", () => storedList<VideoJob>("jobs"));
  let jobs = kept.read();
  /** Their replies are still to come to this page. */
  const sending = new Set<VideoJob>();
  let isPolling = false;

  function persistJobs(): boolean {
    jobs = jobs.filter((job, at) => at < KEPT_JOBS || !isSettled(job));
    render();
    return kept.write(jobs);
  }

  /** A film is never taken back; a failure gives way only to a film that turned up after all. */
  function report(job: VideoJob, { state, files, error }: Report) {
    const film = state === "succeeded" ? files?.[0]?.mediaUrl : "";
    if (job.videoUrl || (isSettled(job) && !film)) return;
    if (film) Object.assign(job, { state, videoUrl: film, error: undefined });
    else if (state === "succeeded")
      Object.assign(job, { state: "failed", error: "任务已完成但没有取到成片文件" });
    else if (/^(?:failed|error|cancell?ed)$/.test(state)) {
      release(job);
      Object.assign(job, { state: "failed", error: error?.message || "生成失败" });
    } else if (state && state !== "pending") job.state = state;
    const isStored = persistJobs();
    if (!film) return;
    if (isStored) acknowledge(bridge, job.id);
    toast(`爆款视频已生成：${job.title}`);
  }

  function hearLedger({ nodeId, taskKey, state, result, error, unreached }: GenerationJob) {
    const job = jobs.find(({ id }) => id === nodeId);
    if (!job) return;
    job.taskId ||= taskKey;
    if (job.state === "submitting") job.state = "queued";
    // What could not be fetched yet may still come.
    if (!unreached) report(job, { state, files: result?.files, error });
  }

  /** No film comes of it, so its version may be sent again. */
  function release(job: VideoJob) {
    desk.changeSegment(job.segmentId, (segment) => {
      const newest = jobs.find(({ segmentId }) => segmentId === job.segmentId);
      if (newest === job) desk.release(segment, job.previousSignature);
    });
  }

  /** Finds what became of jobs while this page was not there to hear it. */
  async function reconcile() {
    const unheard = jobs.filter((job) => !job.videoUrl && !sending.has(job));
    if (unheard.length === 0) return;
    const known = await askLedger(bridge);
    for (const job of unheard) {
      const found = known(job.id);
      if (typeof found === "object") hearLedger(found);
      else if (!found && !job.taskId && !isSettled(job))
        report(job, { state: "failed", error: { message: INTERRUPTED } });
    }
  }

  /** One pass at a time: an answer that is late must not follow a newer one. */
  async function pollPendingVideoJobs({ atStart = false } = {}) {
    if (isPolling) return;
    isPolling = true;
    try {
      const pending = () => jobs.filter((job) => !isSettled(job));
      if (atStart || pending().some(({ taskId }) => !taskId)) await reconcile().catch(() => undefined);
      for (const job of pending()
        .filter(({ taskId }) => taskId)
        .slice(0, POLLED_AT_ONCE)) {
        const task = await bridge.mirabo.task(job.taskId).catch(() => undefined);
        if (task) report(job, task);
      }
    } finally {
      isPolling = false;
    }
  }

  bridge.generations.onChanged(({ job }) => hearLedger(job));

  return {
    list: () => jobs,
    pollPendingVideoJobs,

    /** Notes a job before it is sent; answers whether it is stored, and so may be. */
    begin(job: VideoJob): boolean {
      jobs = [job, ...jobs];
      sending.add(job);
      return persistJobs();
    },
    accepted(job: VideoJob, { taskId, state }: { taskId: string; state: string }) {
      sending.delete(job);
      job.taskId = taskId;
      // Whatever the reply calls it, only a query brings the film.
      if (!isSettled(job)) job.state = state === "running" ? state : "queued";
      persistJobs();
    },
    /** With a reason it may have been charged, and stays in the list to say so. */
    refused(job: VideoJob, reason = "") {
      sending.delete(job);
      release(job);
      if (reason) Object.assign(job, { state: "failed", error: reason });
      else jobs = jobs.filter((other) => other !== job);
      persistJobs();
    },
    /** The reply never reached the page; the ledger will know. */
    unanswered: (job: VideoJob) => void sending.delete(job),
  };
}
