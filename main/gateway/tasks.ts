import { at, type Fields, fieldsOf, numberOrNull, textOrNull } from "../../common/values";
import { billingOf } from "./billing";
import { MiraboError, taskErrorOf } from "./errors";
import type {
  BillingScope,
  GatewayConfig,
  GatewayRequests,
  MediaFolder,
  MiraboRequestOptions,
  MiraboTask,
  TaskFile,
} from "./types";

/** What the video providers answer about a task of theirs. */
export interface ProviderTask {
  state: string;
  urls: string[];
  durationSec: number | null;
  credits: number | null;
  error?: { message: string; code: string | null };
}

export interface TasksOptions {
  config: GatewayConfig;
  requests: GatewayRequests;
  media: MediaFolder;
  /** Without a gateway the providers use the one of their own settings. */
  queryProvider(taskKey: string, gateway?: { baseUrl: string; token: string }): Promise<ProviderTask>;
}

const QUERY_TIMEOUT = 60_000;
/** The gateway fetches a long clip from upstream while the request waits. */
const RECOVER_TIMEOUT = 420_000;
const VIDEO_TIMEOUT = 300_000;

const isText = (value: unknown): value is string => typeof value === "string" && value !== "";

function requiredId(taskId: unknown): string {
  const id = String(taskId ?? "").trim();
  if (!id) throw new MiraboError("缺少任务 ID", { code: "BAD_REQUEST" });
  return id;
}

/** Follows submitted tasks; whoever asks for a finished one gets its files already in the media folder. */
export function createTasks({ config, requests, media, queryProvider }: TasksOptions) {
  /** Failed tasks whose result upstream was asked for. */
  const recovered = new Set<string>();

  /** The ledger and a page may both learn of a success, one after the other. */
  async function download(taskId: string, output: Fields): Promise<TaskFile[]> {
    const files: TaskFile[] = [];
    async function add(kind: TaskFile["kind"], address: string, extension: string, timeout?: number) {
      const key = [config.readConfig().baseUrl, taskId, files.length].join(" ");
      const file = await media.saveOnce(key, kind, (prefix) =>
        media.downloadToMedia(address, prefix, extension, timeout),
      );
      files.push({ ...file, kind });
    }
    if (isText(output.video_url)) await add("video", output.video_url, ".mp4", VIDEO_TIMEOUT);
    const images = [output.urls, output.images].find(Array.isArray) ?? [];
    for (const address of images.filter(isText)) await add("image", address, ".png");
    if (!files.length && isText(output.url)) await add("asset", output.url, ".png");
    return files;
  }

  async function getProviderTask(taskKey: string): Promise<MiraboTask> {
    const { baseUrl, apiKey } = config.readConfig();
    const token = config.boundTaskKey(taskKey) ?? apiKey;
    const answer = await queryProvider(taskKey, { baseUrl: baseUrl.replace(/\/v1$/, ""), token }).catch(
      (error) => {
        // Older tasks were submitted with the providers' own token.
        if ([401, 403, 404].includes(error?.status)) return queryProvider(taskKey);
        throw error;
      },
    );
    const [address] = answer.state === "succeeded" ? answer.urls : [];
    return {
      taskId: taskKey,
      state: answer.state || "running",
      model: null,
      seconds: null,
      durationSec: answer.durationSec ?? null,
      credits: answer.credits ?? null,
      budget: null,
      elapsedMs: null,
      error: answer.error ?? null,
      // Result links are signed; a key beside the signature would make the storage refuse them.
      files: address ? await download(taskKey, { video_url: address }) : [],
    };
  }

  async function getTaskUncached(taskId: string, scope?: BillingScope | null): Promise<MiraboTask> {
    const id = requiredId(taskId);
    if (id.includes("|")) {
      if (!scope) return getProviderTask(id);
      throw new MiraboError("外部任务不属于当前 Kelvo 账号", { code: "TASK_NOT_FOUND" });
    }
    const path = `/v1/tasks/${encodeURIComponent(id)}`;
    const credential = await requests.captureMcpCredential(scope);
    const ask = (address: string, options: MiraboRequestOptions) =>
      credential
        ? requests.apiRequest(address, { ...credential, ...options })
        : requests.apiRequestForTask(address, id, options);
    const reply = await ask(path, { timeout: QUERY_TIMEOUT });

    const task = fieldsOf(at(reply, "task") ?? reply);
    const output = fieldsOf(task.output);
    const state = String(task.state || task.status || "running");
    const failed = /^(?:failed|fail|error)$/i.test(state);
    // Upstream may have made it all the same, and charged it; whoever hears of a failure buys it anew.
    if (failed && !recovered.has(id)) {
      recovered.add(id);
      const recover = ask(`${path}/recover`, { method: "POST", timeout: RECOVER_TIMEOUT });
      const isFetched = await recover.then(
        () => true,
        () => false,
      );
      if (isFetched) return getTaskUncached(id, scope);
    }
    return {
      taskId: id,
      state,
      model: textOrNull(task.model),
      seconds: numberOrNull(task.seconds),
      durationSec: numberOrNull(output.duration_sec ?? task.duration_sec),
      credits: billingOf(task).credits ?? numberOrNull(at(task.mirabo, "credits")),
      budget: billingOf(task).budget,
      elapsedMs: numberOrNull(output.elapsed_ms),
      error: taskErrorOf(task, failed, "任务失败"),
      files: state === "succeeded" ? await download(id, output) : [],
    };
  }

  /** Whoever asks for one task at the same time shares the request and its downloads. */
  async function getTask(
    taskId: string,
    { source, billingScope }: { source?: string; billingScope?: BillingScope | null } = {},
  ): Promise<MiraboTask> {
    if (billingScope) return getTaskUncached(taskId, billingScope);
    const id = requiredId(taskId);
    return config.withTaskQuery(`task:${id}`, source, () => getTaskUncached(id));
  }

  /** Has the gateway fetch a failed task's result from upstream again. */
  async function recoverTask(taskId: string): Promise<MiraboTask> {
    const id = requiredId(taskId);
    recovered.add(id);
    await requests.apiRequestForTask(`/v1/tasks/${encodeURIComponent(id)}/recover`, id, {
      method: "POST",
      timeout: RECOVER_TIMEOUT,
    });
    return getTaskUncached(id);
  }

  return { getTask, recoverTask };
}
