/*
 * Turns requests of outside agents into jobs in the ledger and works on them beside the answer.
 * The submit methods check the project, enter the job and answer at once, while run does the work
 * and hands errors to settleFailure; a draft is waited for. What settleFailure leaves at running
 * or saving is taken up again by a timer, with the running map keeping two runs off one job.
 * Status decides the rest: an order at submitting is not sent again, because nobody can tell
 * whether it was taken.
 */
import { failureOf } from "../../../common/values";
import type { AuthService } from "../../account/auth-service";
import type { CanvasBridge } from "../../agent/canvas-bridge";
import { failed, isUnclear } from "../../agent/failures";
import type { Gateway } from "../../gateway";
import type { GenerationLedger } from "../../stores/generation-ledger";
import type { GrantContext, MediaJobs, MediaJobsHost, PublicJob } from "../types";
import { createAccess, type Scope } from "./access";
import { createExport } from "./export";
import { createImageJobs } from "./images";
import { createJobLedger } from "./ledger";
import { type Job, publicJob, Refusal } from "./records";
import type { JobTools } from "./tools";
import { createVideoJobs } from "./videos";

export interface MediaJobsOptions {
  host: MediaJobsHost;
  userData: string;
  canvas: Pick<CanvasBridge, "call">;
  tools: JobTools;
  gateway: Pick<
    Gateway,
    | "listModels"
    | "resolveVideoModelId"
    | "quoteVideo"
    | "getTask"
    | "recoverImageDownload"
    | "holdsImages"
    | "imagesLanded"
    | "publicConfig"
  >;
  generations: Pick<GenerationLedger, "list" | "beginSubmit" | "endSubmit" | "ack">;
  account: Pick<AuthService, "getMcpOwnerKey" | "captureMcpSession">;
  log(line: string): void;
  now?(): number;
  /** How often unfinished jobs are looked at. */
  tickMs?: number;
}

const MAX_IMAGE_JOBS = 2;
const MAX_VIDEO_JOBS = 1;

const GENERAL = "Kelvo 无法完成此操作，请在应用中检查登录、模型或本机存储";
const UNCERTAIN = "上游提交结果无法确认。请先在 Kelvo 检查结果和账户用量；相同请求不会自动重投。";

const PROJECT_GONE = "已生成，但目标项目已被删除，成品留在 Kelvo 媒体库。";

const EARLIER = "这是之前那次请求的结果；要重新提交，请换用新的 request_id";

/** Whether the gateway surely took nothing. One that broke down does not say so, and the agent would order again. */
function isRefused(error: unknown) {
  // A missing status counts as 0, so the code and isUnclear decide then. A coded 429 can pass as a
  // refusal, while 500 and 504 do not, and neither does an error without a code.
  const { code, status = 0 } = failureOf(error);
  return Boolean(code) && status < 500 && !isUnclear(error);
}

const isLost = ({ status }: Job) => ["failed", "interrupted", "declined"].includes(status);
const isSettled = (job: Job) => isLost(job) || ["succeeded", "draft"].includes(job.status);

/** What went wrong back then may have long been put right, and the agent cannot see that it is old. */
const earlierError = ({ error }: Job) => (error ? `${error}（${EARLIER}）` : EARLIER);

function answerTo({ job, isNew }: { job: Job; isNew: boolean }): PublicJob {
  const answer = publicJob(job);
  return isNew || !isLost(job) ? answer : { ...answer, error: earlierError(job) };
}

/**
 * What outside agents have made at the user's expense. Every request becomes a job on disk before anything is sent:
 * sent once, never again by itself, and what was paid for is followed until it stands on the canvas.
 */
export function createMediaJobs(options: MediaJobsOptions): MediaJobs {
  const { host, generations, account, gateway, log } = options;
  const mediaDir = () => gateway.publicConfig().mediaDir;
  let closed = false;
  const running = new Map<string, Promise<void>>();
  // Jobs whose delay has been logged, so that the ticks do not repeat the line. Being weak, the
  // set keeps no job in memory.
  const waiting = new WeakSet<Job>();

  const ledger = createJobLedger({
    ...options,
    holdsImages: (jobId) => gateway.holdsImages(jobId),
    acceptedTask: (jobId) =>
      generations.list().jobs.find((job) => job.externalJobId === jobId && job.taskKey)?.taskKey,
  });
  const access = createAccess({ ...options, isClosed: () => closed });
  const images = createImageJobs({ ...options, access, ledger, mediaDir });
  const videos = createVideoJobs({ ...options, ...host, access, ledger, mediaDir });
  const exportFile = createExport({ access, mediaDir });

  function settleFailure(job: Job, error: unknown) {
    if (isSettled(job)) return;
    // Must come before the retry below, or a job whose project is gone would be tried again at
    // tick after tick.
    if (job.status === "saving" && failureOf(error).code === "PROJECT_NOT_FOUND") {
      const what = job.kind === "image" ? "图片" : "视频";
      return ledger.note(job, { status: "failed", error: what + PROJECT_GONE, args: undefined });
    }
    if (job.status === "running" || job.status === "saving") {
      // The next tick tries again, and may do so for days.
      if (!waiting.has(job)) log(`[kelvo-mcp] 任务 ${job.kind} ${job.job_id.slice(0, 10)} 尚待回写`);
      waiting.add(job);
      return;
    }
    const wasSent = job.status === "submitting";
    // Sent but without a clear refusal, the order may have been taken and paid for, so the job
    // ends here and is not tried again.
    if (wasSent && !isRefused(error)) {
      return ledger.note(job, { status: "interrupted", error: UNCERTAIN, args: undefined });
    }
    // The error's own words are shown for a refusal or for the answer to a sent order; other
    // errors from before the sending get the general text.
    const text = wasSent || error instanceof Refusal ? failed(error, GENERAL).error : GENERAL;
    ledger.note(job, { status: "failed", error: text, args: undefined });
  }

  /** One at a time for each job; whoever comes second waits for the first. */
  function run(job: Job, work: () => Promise<void>): Promise<void> {
    const current = running.get(job.job_id);
    if (current) return current;
    // The work starts in a later microtask, after the map has its entry, so a second call finds
    // it. Failures end in settleFailure, so callers read the outcome from the job rather than from
    // a rejection.
    const done = Promise.resolve()
      .then(work)
      .catch((error) => settleFailure(job, error))
      .finally(() => running.delete(job.job_id));
    running.set(job.job_id, done);
    return done;
  }

  async function begin(request: Parameters<typeof ledger.begin>[0], scope: Scope) {
    // Checked first, so that a project out of reach leaves no job behind.
    await access.project(request.args.project_id, scope);
    return ledger.begin({ ...request, ownerKey: scope?.ownerKey });
  }

  /** Takes up what is paid for and not on its canvas yet. */
  function resume() {
    try {
      ledger.flush();
      ledger.watch();
      for (const job of ledger.all()) {
        // A job of another account waits until that account is signed in again; one without an
        // owner goes on whoever is signed in.
        if (job.owner_key && job.owner_key !== account.getMcpOwnerKey()) continue;
        const isImage = job.kind === "image";
        // Jobs at submitting are not taken up here, since a new run could send the order twice.
        if (job.status !== "saving" && !(job.status === "running" && !isImage)) continue;
        const work = isImage ? images.perform : videos.poll;
        // The async wrapper turns an error thrown by scopeOf into one for settleFailure; thrown
        // here, it would end the loop for the jobs that follow.
        void run(job, async () => work(job, access.scopeOf(job.owner_key)));
      }
    } catch (error) {
      log(`[kelvo-mcp] ${(error as Error).message}`);
    }
  }
  const timer = setInterval(resume, options.tickMs ?? 5000).unref();

  const scopeOf = ({ ownerKey }: GrantContext) => access.scopeOf(ownerKey);

  return {
    async submitImage(args, grant) {
      const scope = scopeOf(grant);
      const wish = { kind: "image", args, status: "queued", limit: MAX_IMAGE_JOBS } as const;
      const begun = await begin(wish, scope);
      const { job, isNew } = begun;
      const answer = answerTo(begun);
      if (isNew) void run(job, () => images.perform(job, scope));
      return answer;
    },

    async createVideoDraft(args, grant) {
      const scope = scopeOf(grant);
      const { job } = await begin({ kind: "video_draft", args, status: "drafting" }, scope);
      if (isLost(job)) throw new Refusal(earlierError(job));
      // A failed draft does not make run reject, so the error is read from the job below. A repeat
      // during drafting waits for the same work.
      if (job.status === "drafting") await run(job, () => videos.writeDraft(job, scope));
      if (job.error) throw new Refusal(job.error);
      return publicJob(job);
    },

    async submitVideo(args, grant) {
      const scope = scopeOf(grant);
      const wish = { kind: "video", args, status: "waiting_approval", limit: MAX_VIDEO_JOBS } as const;
      const begun = await begin(wish, scope);
      const { job, isNew } = begun;
      const answer = answerTo(begun);
      if (isNew) void run(job, () => videos.perform(job, scope));
      return answer;
    },

    async getJob({ project_id, job_id }, grant) {
      const scope = scopeOf(grant);
      const job = ledger.get(job_id);
      // An unknown job, another project and another owner get the same text, so the answer does
      // not tell which it was.
      if (!job || job.project_id !== project_id || job.owner_key !== scope?.ownerKey) {
        throw new Refusal("此项目没有该外部任务");
      }
      if (scope) await access.project(project_id, scope);
      return publicJob(job);
    },

    exportAsset: async (request, grant) => exportFile(request, scopeOf(grant)),

    activeCount: () => running.size,
    async close() {
      // Set before the waiting begins, as access reads it through isClosed.
      closed = true;
      clearInterval(timer);
      // What has just been sent is paid for, and nobody finds it again without the answer.
      const isSent = (id: string) => ledger.get(id)?.status === "submitting";
      await Promise.all([...running].filter(([id]) => isSent(id)).map(([, work]) => work));
    },
  };
}
