import { join } from "node:path";
import {
  type GenerationChange,
  type GenerationFile,
  type GenerationFilter,
  type GenerationJob,
  type GenerationResult,
  type GenerationSelector,
  type InflightNode,
  LATEST_TASK_MS,
} from "../../common/records/generation-jobs";
import { startWatch, steadyNow } from "../../common/steady-time";
import { isUnknownTask, taskStatusOf } from "../../common/task-failures";
import { failureOf, trimmedText } from "../../common/values";
import { readJson, writeFileAtomic } from "../base/json-files";
import {
  type AttachRequest,
  isRateLimitError,
  type LedgerJob,
  newJob,
  normalizeState,
  publicJob,
  queriedBy,
} from "./ledger-jobs";

const SCHEMA_VERSION = 1;
const TICK_MS = 5000;
const FIRST_TICK_MS = 1200;
/** The page asks for its own tasks every three seconds; as long as it does, the ledger stays away. */
const RENDERER_QUIET_MS = 8000;
const MAX_MISSES = 36;
const UNREACHED_RETRY_MS = 60_000;
const KEEP_FAILED_MS = 7 * 86_400_000;
const SUBMITTING_STALE_MS = 600_000;
const RECOVER_MAX_TRIES = 3;
const RECOVER_RETRY_MS = 60_000;
const PAUSE_MS = 15_000;
const MAX_JOBS = 40;
const INFLIGHT_MS = 300_000;

/** Nobody is signed in, or the finished clip does not fit on the disk: the paid task must not fail for that. */
const OWN_TROUBLE = ["NO_KEY", "MEDIA_WRITE_FAILED"];

interface TaskReport {
  state: string;
  files: GenerationFile[];
  durationSec?: number | null;
  credits?: number | null;
  budget?: unknown;
  voiceId?: string | null;
  error?: { message?: string; hint?: string } | null;
}

/** What the ledger needs of the gateway client; finished media are in the media folder when it answers. */
export interface TaskClient {
  getTask(taskId: string, options: { source: string }): Promise<TaskReport>;
  getAudioTask(pollUrl: string, options: { source: string }): Promise<TaskReport>;
  recoverTask(taskId: string): Promise<TaskReport>;
  lastTaskTouch(key: string): { at: number; source: string } | null;
}

export interface GenerationLedgerOptions {
  userData: string;
  gateway: TaskClient;
  log?: (line: string) => void;
  onEvent?: (change: GenerationChange) => void;
  /** The date, for what is written down. */
  now?: () => number;
  /** For everything that is waited for. */
  steady?: () => number;
}

export type GenerationLedger = ReturnType<typeof createGenerationLedger>;

const isUnreached = (job: LedgerJob) => job.state === "failed" && job.unreached === true;
/** Of no use to anybody; a result is paid for, and waits for its page however long that stays away. */
const isLost = (job: LedgerJob) => job.state === "failed" && !isUnreached(job);
/** Nothing more is to be heard of it. */
const isOver = (job: LedgerJob) => job.state === "succeeded" || isLost(job);
const messageOf = (error: unknown) => String(failureOf(error).message ?? error);
const resultOf = ({ files, durationSec, credits, budget, voiceId }: TaskReport): GenerationResult => ({
  files,
  durationSec: durationSec ?? null,
  credits: credits ?? null,
  budget: budget ?? null,
  ...(voiceId && { voiceId }),
});

/**
 * Remembers every submitted video and speech generation until the page has its result. A task that exists is paid
 * for: it is only ever asked about, never submitted again.
 */
export function createGenerationLedger(options: GenerationLedgerOptions) {
  const { userData, gateway, log = () => undefined, onEvent, now = Date.now, steady = steadyNow } = options;
  const ledgerPath = join(userData, "generation-watch.json");
  const inflight = new Map<string, InflightNode>();
  const pausedUntil = new Map<string, number>();
  const polling = new Set<string>();
  const watch = startWatch(steady);
  let watched = 0;
  let loaded: LedgerJob[] | undefined;
  let patrolling = false;
  /** The last write failed; the next patrol tries again. */
  let unsaved = false;
  let timer: NodeJS.Timeout | undefined;

  function jobs(): LedgerJob[] {
    if (loaded) return loaded;
    const stored = readJson(ledgerPath) as { jobs?: unknown } | undefined;
    const known = (Array.isArray(stored?.jobs) ? stored.jobs : []).filter(
      (job) => typeof job?.key === "string" && /:\s*\S/.test(job.key),
    ) as LedgerJob[];
    const isFresh = (job: LedgerJob) =>
      !(isLost(job) || (job.state === "succeeded" && job.homeless)) ||
      now() - (job.updatedAt || job.createdAt || 0) < KEEP_FAILED_MS;
    loaded = known.filter(isFresh);
    const dropped = known.length - loaded.length;
    if (dropped > 0) log(`[gen-watch] 清理过期记录 ${dropped} 条`);
    return loaded;
  }

  function save() {
    try {
      writeFileAtomic(ledgerPath, JSON.stringify({ schemaVersion: SCHEMA_VERSION, jobs: jobs() }));
      unsaved = false;
    } catch (error) {
      unsaved = true;
      log(`[gen-watch] 台账未能写入，先记在内存里：${messageOf(error)}`);
    }
  }

  function attach(request: AttachRequest): GenerationJob | null {
    inflight.delete(trimmedText(request.client?.nodeId));
    const job = newJob(request, now());
    if (!job) return null;
    const known = jobs().find((other) => other.key === job.key);
    if (known) {
      for (const field of ["nodeId", "projectName", "externalJobId", "pollUrl"] as const) {
        known[field] ||= job[field];
      }
      known.updatedAt = now();
      save();
      return publicJob(known);
    }
    jobs().push(job);
    for (const old of jobs()
      .filter(isLost)
      .slice(0, Math.max(0, jobs().length - MAX_JOBS))) {
      jobs().splice(jobs().indexOf(old), 1);
    }
    save();
    log(`[gen-watch] 登记任务 ${job.key}（节点 ${job.nodeId || "?"} / 项目 ${job.projectName || "?"}）`);
    return publicJob(job);
  }

  function ack(selector: GenerationSelector = {}) {
    const wanted = (["key", "id", "taskKey", "pollUrl"] as const)
      .map((field) => [field, trimmedText(selector[field])] as const)
      .filter(([, value]) => value);
    const nodeId = trimmedText(selector.nodeId);
    const matches = (job: LedgerJob) =>
      wanted.length > 0
        ? wanted.some(([field, value]) => job[field] === value)
        : nodeId !== "" && job.nodeId === nodeId;
    const kept = jobs().filter((job) => !matches(job));
    const removed = jobs().length - kept.length;
    if (removed > 0) {
      loaded = kept;
      save();
    }
    return { ok: true as const, removed };
  }

  function settle(
    job: LedgerJob,
    outcome: { result: GenerationResult } | { error: string; status?: number },
    unreached = false,
  ) {
    job.unreached = unreached;
    job.state = "result" in outcome ? "succeeded" : "failed";
    job.updatedAt = now();
    if ("result" in outcome) job.result = outcome.result;
    job.error = null;
    if ("error" in outcome) {
      const { error: message, status } = outcome;
      job.error = { message, ...(status && { status, isGatewaysWord: true }) };
    }
    pausedUntil.delete(job.key);
    save();
    try {
      onEvent?.({ type: job.state, job: publicJob(job) });
    } catch (error) {
      log(`[gen-watch] 事件回调失败：${messageOf(error)}`);
    }
  }

  /** While an answer was awaited the page may have taken the result and acknowledged the job. */
  const isFollowed = (job: LedgerJob) => jobs().includes(job) && !isOver(job);

  /** Whoever waits is told so. Unless it is certain that nothing comes, the ledger goes on asking, less often. */
  function stopWaiting(job: LedgerJob, error: string, isCertain: boolean, status?: number) {
    if (isCertain || !isUnreached(job)) settle(job, { error, status }, !isCertain);
  }

  /** Upstream may have finished and charged a clip whose query timed out, so a failure is asked about again. */
  async function tryRecover(job: LedgerJob, detail: string) {
    const tries = job.recoverTries ?? 0;
    if (job.kind !== "video" || !job.taskKey || tries >= RECOVER_MAX_TRIES) {
      settle(job, { error: detail });
      return;
    }
    const rest = (job.recoverNextAt ?? 0) - steady();
    // A longer one was written before somebody set the clock.
    if (rest > 0 && rest <= RECOVER_RETRY_MS) return;
    job.recoverTries = tries + 1;
    job.recoverNextAt = steady() + RECOVER_RETRY_MS;
    save();
    log(`[gen-watch] 上游报失败，尝试补捞 ${job.key}（第 ${tries + 1}/${RECOVER_MAX_TRIES} 次）`);
    let final = tries + 1 >= RECOVER_MAX_TRIES;
    try {
      const task = await gateway.recoverTask(job.taskKey);
      if (!isFollowed(job)) return;
      if (task.state === "succeeded" && task.files.length > 0) {
        settle(job, { result: resultOf(task) });
        log(`[gen-watch] 补捞成功 ${job.key}：上游其实已经出片，省下一次重复生成`);
        return;
      }
    } catch (error) {
      const { code = "" } = failureOf(error);
      log(`[gen-watch] 补捞未成功 ${job.key}：${messageOf(error)}`);
      // The clip is there after all, and only its download failed.
      if (OWN_TROUBLE.includes(code) || code === "DOWNLOAD_FAILED") {
        job.recoverTries = tries;
        return;
      }
      final ||= ["not_recoverable", "upstream_failed"].includes(code) || taskStatusOf(error) === 404;
    }
    if (final && isFollowed(job)) settle(job, { error: detail });
  }

  const query = (job: LedgerJob) =>
    (job.kind === "audio" ? gateway.getAudioTask : gateway.getTask)(queriedBy(job), { source: "watch" });

  async function pollOne(job: LedgerJob) {
    const key = queriedBy(job);
    const watchedMs = job.watchedMs ?? 0;
    if (!key) {
      const lost = "这次提交没有拿到任务号（提交过程中断了），上游是否已建任务无法确认";
      if (watchedMs > SUBMITTING_STALE_MS) settle(job, { error: lost });
      return;
    }
    const touch = gateway.lastTaskTouch(key);
    if (touch?.source === "renderer" && steady() - touch.at < RENDERER_QUIET_MS) return;
    if ((pausedUntil.get(job.key) ?? 0) > steady()) return;
    const pause = (ms: number) => void pausedUntil.set(job.key, steady() + ms);
    pause(isUnreached(job) ? UNREACHED_RETRY_MS : 0);

    job.queries += 1;
    job.updatedAt = now();
    let task: TaskReport;
    try {
      task = await query(job);
    } catch (error) {
      if (!isFollowed(job)) return;
      if (isRateLimitError(error) || OWN_TROUBLE.includes(failureOf(error).code ?? "")) {
        return pause(PAUSE_MS);
      }
      job.misses += 1;
      if (job.misses < MAX_MISSES) return save();
      const detail = `后台查不到这个任务：${messageOf(error)}`;
      return stopWaiting(job, detail, isUnknownTask(error), taskStatusOf(error));
    }
    if (!isFollowed(job)) return;
    const state = normalizeState(task.state);
    const hasFiles = task.files?.length > 0;
    // A link may be there some minutes later than the word of it.
    job.misses = state === "succeeded" && !hasFiles ? job.misses + 1 : 0;
    if (state === "succeeded") {
      if (hasFiles) settle(job, { result: resultOf(task) });
      else if (job.misses >= MAX_MISSES) settle(job, { error: "任务已完成但没有取到成片文件" });
    } else if (state === "failed") {
      await tryRecover(job, task.error?.message || task.error?.hint || "上游返回失败");
    } else if (watchedMs > LATEST_TASK_MS) {
      stopWaiting(job, "任务超过 3 小时仍未完成", false);
    }
  }

  async function tick() {
    if (patrolling) return;
    patrolling = true;
    if (unsaved) save();
    const passed = watch() - watched;
    watched += passed;
    try {
      const followed = jobs().filter((job) => !isOver(job));
      for (const job of followed) job.watchedMs = (job.watchedMs ?? 0) + passed;
      for (const job of followed) {
        if (polling.has(job.key) || !isFollowed(job)) continue;
        polling.add(job.key);
        try {
          await pollOne(job);
        } catch (error) {
          log(`[gen-watch] 巡检异常 ${job.key}：${messageOf(error)}`);
        } finally {
          polling.delete(job.key);
        }
      }
    } finally {
      patrolling = false;
    }
  }

  return {
    attach,
    ack,
    tick,
    ledgerPath,

    /** Marks a node whose submission is on its way, so that a reloaded page waits instead of submitting again. */
    beginSubmit(client: { nodeId?: string; projectName?: string } | null | undefined) {
      const nodeId = trimmedText(client?.nodeId);
      if (nodeId)
        inflight.set(nodeId, { nodeId, projectName: trimmedText(client?.projectName), at: steady() });
    },
    endSubmit: (client: { nodeId?: string } | null | undefined) =>
      void inflight.delete(trimmedText(client?.nodeId)),
    listInflight() {
      for (const [nodeId, { at }] of inflight) if (steady() - at > INFLIGHT_MS) inflight.delete(nodeId);
      return { ok: true as const, nodes: [...inflight.values()] };
    },

    list(filter: GenerationFilter = {}) {
      const projectName = trimmedText(filter.projectName);
      const nodeId = trimmedText(filter.nodeId);
      const wanted = (job: LedgerJob) =>
        (!projectName || job.projectName === projectName) && (!nodeId || job.nodeId === nodeId);
      return { ok: true as const, jobs: jobs().filter(wanted).map(publicJob) };
    },
    /**
     * A project has another name now; an empty one when it was deleted. Nobody will come for what was made for that; its
     * files are in the media folder.
     */
    projectMoved(from: string, to: string) {
      const its = jobs().filter((job) => (job.movedTo ?? job.projectName) === from);
      for (const job of its) Object.assign(job, to ? { movedTo: to } : { homeless: true });
      if (its.length > 0) save();
    },
    debugState: () => ({ jobs: jobs().map(publicJob), tickMs: TICK_MS, polling: [...polling] }),

    start() {
      if (timer) return;
      const pending = jobs().filter((job) => !isOver(job)).length;
      timer = setInterval(tick, TICK_MS).unref();
      setTimeout(tick, FIRST_TICK_MS).unref();
      log(`[gen-watch] 启动巡检，台账 ${jobs().length} 条（待接回 ${pending} 条）`);
    },
    stop() {
      clearInterval(timer);
      timer = undefined;
    },
  };
}
