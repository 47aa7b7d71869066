import { createHash } from "node:crypto";
import { readFileSync } from "node:fs";
import { join } from "node:path";
import { LATEST_TASK_MS } from "../../../common/records/generation-jobs";
import { startWatch } from "../../../common/steady-time";
import { failureOf, isRecord } from "../../../common/values";
import { writeFileAtomic } from "../../base/json-files";
import type { PublicJob } from "../types";
import { type Job, type JobStatus, Refusal } from "./records";

export interface JobLedgerOptions {
  userData: string;
  /** The gateway's task of a local video whose submission the program did not outlive. */
  acceptedTask(jobId: string): string | undefined;
  /** Whether pictures were paid for under a job's id, and can still be fetched. */
  holdsImages(jobId: string): boolean;
  log(line: string): void;
  now?(): number;
}

export interface NewJob {
  kind: PublicJob["kind"];
  args: { project_id: string; request_id: string };
  status: JobStatus;
  ownerKey?: string;
  /** How many jobs of this kind an owner may have under way. */
  limit?: number;
}

export type JobLedger = ReturnType<typeof createJobLedger>;

const BUSY: Record<PublicJob["kind"], JobStatus[]> = {
  image: ["queued", "submitting"],
  video_draft: [],
  video: ["waiting_approval", "submitting", "running"],
};
/** What the last run of the program may have left in the middle of a submission. */
const UNCERTAIN: JobStatus[] = ["queued", "waiting_approval", "submitting"];
const LOST = "Kelvo 已中断此次操作。上游提交结果可能未知，相同请求不会自动重投。";

const digest = (value: unknown) => createHash("sha256").update(JSON.stringify(value)).digest("hex");

function signatureOf(args: object): string {
  const given = Object.entries(args).filter(([, value]) => value !== undefined);
  return digest(given.sort(([a], [b]) => (a < b ? -1 : 1)));
}

/**
 * The jobs of outside agents. A change is on disk before it counts, so whatever happens to the program, a repeated
 * request finds its job and is not paid for twice. Settled jobs stay for the same reason.
 */
export function createJobLedger({
  userData,
  acceptedTask,
  holdsImages,
  log,
  now = Date.now,
}: JobLedgerOptions) {
  const file = join(userData, "external-agent-jobs.json");
  const watch = startWatch();
  let watched = 0;
  let loaded: Map<string, Job> | undefined;
  /** Something that has happened is only in memory, because the disk refused it. */
  let unsaved = false;

  function write(jobs: Job[]) {
    try {
      writeFileAtomic(file, JSON.stringify({ version: 1, jobs }), 0o600);
      unsaved = false;
    } catch {
      throw new Refusal("Kelvo 无法保存外部任务记录，请检查本机存储");
    }
  }

  function read(): Job[] {
    let text: string;
    try {
      text = readFileSync(file, "utf8");
    } catch (error) {
      if (failureOf(error).code === "ENOENT") return [];
      throw error;
    }
    const { version, jobs } = JSON.parse(text);
    if (version !== 1 || !Array.isArray(jobs) || !jobs.every(isRecord)) throw new Error("unknown form");
    return jobs as unknown as Job[];
  }

  /** Nothing is sent again: either the gateway's task is known, or the user has to look. */
  function afterRestart(job: Job): Job {
    if (!UNCERTAIN.includes(job.status) || job.task_id || job.generated) return job;
    if (holdsImages(job.job_id))
      return { ...job, status: "saving", recovery_id: job.job_id, updated_at: now() };
    const { args, ...rest } = job;
    const couldBeAccepted = job.kind === "video" && job.status === "submitting" && !job.owner_key;
    const task_id = couldBeAccepted ? acceptedTask(job.job_id) : undefined;
    if (task_id) return { ...rest, status: "running", task_id, updated_at: now() };
    return { ...rest, status: "interrupted", error: LOST, updated_at: now() };
  }

  function jobs(): Map<string, Job> {
    if (loaded) return loaded;
    let stored: Job[];
    try {
      stored = read();
    } catch {
      // Starting with an empty list would pay for old requests again.
      throw new Refusal("Kelvo 的外部任务记录不可读取，请检查本机存储。");
    }
    const repaired = stored.map(afterRestart);
    if (repaired.some((job, index) => job !== stored[index])) write(repaired);
    loaded = new Map(repaired.map((job) => [job.job_id, job]));
    return loaded;
  }

  const all = () => [...jobs().values()];

  const isBusy = ({ kind, status, watched_ms = 0 }: Job) =>
    BUSY[kind].includes(status) && (status !== "running" || watched_ms < LATEST_TASK_MS);

  function apply(job: Job, changes: Partial<Job>) {
    Object.assign(job, changes, { updated_at: now() });
  }

  return {
    all,
    get: (id: string) => jobs().get(id),

    /** The job of this request: a new one, or the one that an earlier copy of the request made. */
    begin({ kind, args, status, ownerKey, limit = Infinity }: NewJob): { job: Job; isNew: boolean } {
      const job_id = digest([...(ownerKey ? [ownerKey] : []), args.project_id, kind, args.request_id]);
      const signature = signatureOf(args);
      const known = jobs().get(job_id);
      if (known) {
        if (known.owner_key !== ownerKey) throw new Refusal("此项目没有该外部任务");
        if (known.signature !== signature) throw new Refusal("同一个 request_id 已用于不同参数");
        return { job: known, isNew: false };
      }
      const rivals = all().filter((job) => job.kind === kind && job.owner_key === ownerKey && isBusy(job));
      if (rivals.length >= limit) throw new Refusal("Kelvo 外部生成队列已满，请先查看已有任务");
      const at = now();
      const job: Job = {
        job_id,
        kind,
        signature,
        project_id: args.project_id,
        status,
        created_at: at,
        updated_at: at,
        args,
        ...(ownerKey && { owner_key: ownerKey }),
      };
      write([...all(), job]);
      jobs().set(job_id, job);
      return { job, isNew: true };
    },

    /** A step that is about to be taken: without its record it is not taken. */
    update(job: Job, changes: Partial<Job>) {
      const changed = { ...job };
      apply(changed, changes);
      write(all().map((other) => (other === job ? changed : other)));
      apply(job, changes);
    },

    /** Something that has happened and was paid for: it counts even while the disk refuses it. */
    note(job: Job, changes: Partial<Job>) {
      apply(job, changes);
      try {
        write(all());
      } catch {
        unsaved = true;
        log("[kelvo-mcp] 写入外部任务状态失败");
      }
    },

    /** Called often, as long as the program runs. */
    watch() {
      const passed = watch() - watched;
      watched += passed;
      for (const job of all()) if (job.status === "running") job.watched_ms = (job.watched_ms ?? 0) + passed;
    },

    /** Writes what the disk refused before. */
    flush() {
      if (unsaved) write(all());
    },
  };
}
