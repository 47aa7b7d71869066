import { randomUUID } from "node:crypto";
import type { MiraboImageFile, MiraboImageRequest, MiraboImageResult } from "../../common/gateway";
import { DEFAULT_IMAGE_MODEL } from "../../common/models/catalogue";
import {
  asText,
  at,
  type Fields,
  failureOf,
  fieldsOf,
  isRecord,
  listOf,
  textOrNull,
} from "../../common/values";
import { readJson, writeFileAtomic } from "../base/json-files";
import { withModelRetry } from "../base/model-retry";
import { billingOf } from "./billing";
import { cancelled, isUnknownModelError, MiraboError } from "./errors";
import { withGenerationKeys } from "./generation-keys";
import type { Pace } from "./pacing";
import type { References } from "./references";
import type { BillingScope, GatewayConfig, GatewayRequests, MediaFolder } from "./types";

const SEEDREAM_MODEL = "doubao-seedream-5-5-261028";

/** References only guide the model, which scales them down to this itself. */
const REFERENCE_LIMITS = { compressLarge: true, maxBytes: 800 * 1024, maxSide: 1536 };
const MAX_REFERENCES = 16;

const PENDING_IMAGE_RECOVERY_TTL_MS = 24 * 3600_000;
const PENDING_IMAGE_RECOVERY_MAX = 24;

/** What a link answers that will never lead to its picture again. */
const GONE = [403, 404, 410];

interface PendingDownload {
  data: unknown;
  parameters: ImageParameters;
  createdAt: number;
}

interface ImageParameters {
  layerDecomposition: boolean;
  model: string;
  size: string;
  quality: string;
}

export interface ImagesOptions {
  config: GatewayConfig;
  requests: GatewayRequests;
  media: MediaFolder;
  /** Where paid pictures that are still to be fetched outlive the program. */
  pendingFile: string;
  references: Pick<References, "resolveReferenceImages">;
  /** Spaces the submissions. */
  pace: Pace;
  /** The deadline of one request. */
  timeout: number;
  now?: () => number;
  /** The pause before a retry. */
  wait?: (ms: number) => Promise<unknown>;
}

export type Images = ReturnType<typeof createImages>;

const entriesOf = (answer: unknown) => listOf(at(answer, "data")).map(fieldsOf);
const emptyResult = () => new MiraboError("服务端没有返回图片", { code: "EMPTY_RESULT" });
const clamp = (value: unknown) => Math.min(4, Math.max(1, Math.trunc(Number(value)) || 1));

export function createImages(options: ImagesOptions) {
  const { config, requests, media, references, pace, now = Date.now, wait } = options;

  let underWay = 0;
  const stored = readJson(options.pendingFile);
  /** Answers that were paid for and could not be saved, oldest first. */
  const pending = new Map<string, PendingDownload>(
    Array.isArray(stored) ? stored.filter((entry) => isRecord(entry?.[1])) : [],
  );

  function storePending() {
    // A picture that came within the answer could not be written itself.
    const linked = [...pending].filter(([, { data }]) => !entriesOf(data).some((entry) => entry.b64_json));
    try {
      writeFileAtomic(options.pendingFile, JSON.stringify(linked), 0o600);
    } catch {
      // They can be fetched as long as the program runs.
    }
  }

  function forgetPending(id: string) {
    pending.delete(id);
    storePending();
  }

  function prunePendingImageDownloads(at = now()) {
    for (const [id, { createdAt }] of pending) {
      if (at - createdAt > PENDING_IMAGE_RECOVERY_TTL_MS) pending.delete(id);
    }
    for (const id of pending.keys()) {
      if (pending.size <= PENDING_IMAGE_RECOVERY_MAX) break;
      pending.delete(id);
    }
  }

  function rememberPendingImageDownload(data: unknown, parameters: ImageParameters): string {
    const id = randomUUID();
    pending.set(id, { data, parameters, createdAt: now() });
    prunePendingImageDownloads();
    storePending();
    return id;
  }

  async function saveEntry(entry: Fields, signal?: AbortSignal): Promise<MiraboImageFile | undefined> {
    if (entry.b64_json)
      return media.saveMedia(Buffer.from(String(entry.b64_json), "base64"), "image", ".png");
    if (!entry.url) return undefined;
    const file = await media.downloadToMedia(String(entry.url), "image", ".png", undefined, signal);
    return {
      ...file,
      ...(!!entry.name && { layerName: String(entry.name) }),
      ...(entry.z_index !== undefined && entry.z_index !== null && { zIndex: Number(entry.z_index) }),
      ...(!!entry.bounding_box && { boundingBox: entry.bounding_box }),
    };
  }

  async function parseAndDownloadImages(
    answer: unknown,
    parameters: ImageParameters,
    signal?: AbortSignal,
    { withoutGone = false } = {},
  ): Promise<MiraboImageResult> {
    const { layerDecomposition, ...sent } = parameters;
    const files: MiraboImageFile[] = [];
    let gone: unknown;
    for (const entry of entriesOf(answer)) {
      try {
        const file = await saveEntry(entry, signal);
        if (file) files.push(file);
      } catch (error) {
        if (!withoutGone || !GONE.includes(failureOf(error).status ?? 0)) throw error;
        gone = error;
      }
    }
    if (files.length === 0) throw gone ?? emptyResult();
    return {
      files,
      revisedPrompt: textOrNull(at(answer, "data", 0, "revised_prompt")),
      credits: billingOf(answer).credits,
      budget: billingOf(answer).budget,
      layerCount: layerDecomposition ? files.length : null,
      ...sent,
    };
  }

  const notSaved = (error: unknown, recoveryId: string) =>
    new MiraboError("图片已生成，但未能保存到本地", {
      code: "IMAGE_RESULT_SAVE_FAILED",
      noRetrySameRequest: true,
      hint: failureOf(error).message ?? "",
      recoveryId,
    });

  const logFailure = (stage: string, answer: unknown, error: unknown) =>
    media.logMediaDownloadError(stage, asText(entriesOf(answer)[0]?.url), failureOf(error).message ?? "");

  /** The images exist and are paid for: whatever goes wrong from here on must never submit them again. */
  async function savePaidImages(answer: unknown, parameters: ImageParameters) {
    try {
      return await parseAndDownloadImages(answer, parameters);
    } catch (error) {
      if (failureOf(error).code === "EMPTY_RESULT") throw error;
      logFailure("image-save", answer, error);
      throw notSaved(error, rememberPendingImageDownload(answer, parameters));
    }
  }

  async function buildBody(request: MiraboImageRequest, parameters: ImageParameters) {
    const { layerDecomposition, ...sent } = parameters;
    const images = await references.resolveReferenceImages(request.refImages, REFERENCE_LIMITS);
    const body: Record<string, unknown> = {
      prompt: String(request.prompt).trim(),
      ...sent,
      n: clamp(request.n),
    };
    if (request.background && request.background !== "auto") body.background = String(request.background);
    if (layerDecomposition) {
      if (images.length === 0) {
        throw new MiraboError("图层拆分需要一张源图", {
          code: "BAD_REQUEST",
          hint: "选中一张已有图片再点「图层拆分」",
        });
      }
      Object.assign(body, { layer_decomposition: true, image: images[0] });
    } else if (images.length > 0) {
      body.ref_images = images.slice(0, MAX_REFERENCES);
    }
    return body;
  }

  async function generateImage(
    request: MiraboImageRequest,
    scope?: BillingScope | null,
  ): Promise<MiraboImageResult> {
    const credential = await requests.captureMcpCredential(scope);
    if (!credential) await requests.requireModelLogin();
    // Taken now: the account may change while the request is put together, and its successor must not pay.
    const keys = credential ? [credential.key] : config.orderedKeysForGeneration();
    if (!String(request.prompt ?? "").trim()) {
      throw new MiraboError("提示词不能为空", { code: "BAD_REQUEST", hint: "在生成面板里写下画面描述" });
    }
    const parameters: ImageParameters = {
      model: request.model || DEFAULT_IMAGE_MODEL,
      size: request.size || "1024x1024",
      quality: request.quality || "medium",
      layerDecomposition: Boolean(request.layerDecomposition),
    };
    const body = await buildBody(request, parameters);
    const { signal } = request;

    async function submit(key: string) {
      await pace(signal);
      if (signal?.aborted) throw cancelled();
      try {
        return await requests.apiRequest("/v1/images/generations", {
          method: "POST",
          body,
          key,
          // What has left is paid for, so nothing stops it any more.
          timeout: request.timeout || options.timeout,
          ...credential,
        });
      } catch (error) {
        if (failureOf(error).status !== 408 && failureOf(error).status !== 504) throw error;
        const { status, hint, upstream } = failureOf(error);
        throw new MiraboError("生图网关请求超时", { status, code: "TIMEOUT", hint, upstream });
      }
    }

    const run = { config, scoped: Boolean(credential), busyKeyMovesOn: true };
    underWay += 1;
    try {
      return await withGenerationKeys({ ...run, keys }, async (key) => {
        const answer = await withModelRetry(() => submit(key), {
          attempts: request.singleAttempt ? 1 : 3,
          // Once a reply has begun the images exist and are charged; the request core marks that error.
          shouldRetry: ({ error }) =>
            error.code === "TIMEOUT" && !error.noRetrySameRequest && !signal?.aborted,
          wait,
        });
        config.markKeyOk(key);
        return savePaidImages(answer, parameters);
      });
    } catch (error) {
      if (parameters.model !== SEEDREAM_MODEL || !isUnknownModelError(error)) throw error;
      const { message, status, code } = error as MiraboError;
      const hint = `网关模型表还没注册 ${SEEDREAM_MODEL}：在网关后台用同一把 Ark Key 加上这个模型即可`;
      throw new MiraboError(message, { status, code, hint });
    } finally {
      underWay -= 1;
    }
  }

  /** Fetches a paid result again, without submitting anything. */
  async function recoverImageDownload(recoveryId: string, signal?: AbortSignal): Promise<MiraboImageResult> {
    const id = String(recoveryId ?? "").trim();
    prunePendingImageDownloads();
    const kept = pending.get(id);
    if (!kept) throw new MiraboError("该次生图结果缓存已过期，请重新生成", { code: "RECOVERY_EXPIRED" });
    try {
      // One picture that has gone must not take the others with it.
      const result = await parseAndDownloadImages(kept.data, kept.parameters, signal, { withoutGone: true });
      forgetPending(id);
      return result;
    } catch (error) {
      if (failureOf(error).code === "CANCELLED") throw error;
      logFailure("image-recover", kept.data, error);
      if (!GONE.includes(failureOf(error).status ?? 0)) throw notSaved(error, id);
      forgetPending(id);
      const { status, message: hint } = failureOf(error);
      throw new MiraboError("原结果链接已失效，请重新生成", { code: "RECOVERY_EXPIRED", status, hint });
    }
  }

  return {
    generateImage,
    recoverImageDownload,
    parseAndDownloadImages,
    prunePendingImageDownloads,
    /** How many requests are on their way or being saved. */
    imagesUnderWay: () => underWay,
  };
}
