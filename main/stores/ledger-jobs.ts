import { randomBytes } from "node:crypto";
import type { GenerationJob } from "../../common/records/generation-jobs";
import { failureOf, trimmedText } from "../../common/values";

/** A job as the ledger keeps it; callers see it without the counters of the patrol. */
export interface LedgerJob extends GenerationJob {
  externalJobId: string;
  /** Failed queries in a row. */
  misses: number;
  /** How long the program has run since the submission: neither a set clock nor a sleep counts. */
  watchedMs?: number;
  recoverTries?: number;
  recoverNextAt?: number;
  /** What its project is called since: another one may have its old name. */
  movedTo?: string;
  /** Its project was deleted. */
  homeless?: boolean;
}

/** A submission as the gateway client reports it, with who waits for the result. */
export interface AttachRequest {
  kind?: "video" | "audio";
  taskKey?: string;
  pollUrl?: string;
  vendor?: string;
  model?: string;
  seconds?: number | null;
  nodeId?: string;
  projectName?: string;
  client?: { nodeId?: string; projectName?: string; externalJobId?: string; [field: string]: unknown } | null;
}

const OK_STATES = new Set(["succeeded", "success", "completed", "done", "finished"]);
const FAIL_STATES = new Set(["failed", "fail", "failure", "cancelled", "canceled", "error"]);

export function normalizeState(state: unknown): GenerationJob["state"] {
  const text = trimmedText(state).toLowerCase();
  return OK_STATES.has(text) ? "succeeded" : FAIL_STATES.has(text) ? "failed" : "pending";
}

/** "429" inside a port or an id is no status. */
const RATE_LIMIT =
  /(?<![\da-f])429(?![\da-f])|速率限制|过于频繁|并发出片任务已满|并发上限|rate[\s_-]*limit|too many requests|请\s*\d+(?:\.\d+)?\s*s\s*后重试/i;

export function isRateLimitError(error: unknown): boolean {
  const { status, message, upstream, hint, code } = failureOf(error);
  if (status === 429) return true;
  return RATE_LIMIT.test([message, upstream, hint, code].filter(Boolean).join(" "));
}

export function newJob(request: AttachRequest, now: number): LedgerJob | null {
  const kind = request.kind || "video";
  const taskKey = trimmedText(request.taskKey);
  const pollUrl = trimmedText(request.pollUrl);
  if (!taskKey && !pollUrl) return null;
  return {
    id: `job-${now.toString(36)}-${randomBytes(3).toString("hex")}`,
    key: `${kind}:${taskKey || pollUrl}`,
    kind,
    nodeId: trimmedText(request.nodeId),
    projectName: trimmedText(request.projectName),
    externalJobId: trimmedText(request.client?.externalJobId),
    runId: trimmedText(request.client?.runId) || undefined,
    taskKey,
    pollUrl,
    vendor: trimmedText(request.vendor),
    model: trimmedText(request.model),
    seconds: Number(request.seconds) || null,
    state: "pending",
    result: null,
    error: null,
    createdAt: now,
    updatedAt: now,
    queries: 0,
    misses: 0,
  };
}

export function publicJob(job: LedgerJob): GenerationJob {
  const { misses, watchedMs, unreached, recoverTries, recoverNextAt, movedTo, homeless, ...rest } = job;
  const { externalJobId, ...shown } = rest;
  return {
    ...shown,
    projectName: movedTo ?? job.projectName,
    ...(externalJobId && { externalJobId }),
    ...(unreached && job.state === "failed" && { unreached }),
    seconds: job.seconds ?? null,
    result: job.result ?? null,
    error: job.error ?? null,
  };
}

/** What the gateway is asked by: an audio job by its poll address, any other by its task id. */
export const queriedBy = ({ kind, taskKey, pollUrl }: LedgerJob) =>
  kind === "audio" ? pollUrl || taskKey : taskKey || pollUrl;
