import { randomUUID } from "node:crypto";
import type { MiraboImageFile, MiraboImageRequest, MiraboImageResult } from "../../common/gateway";
import { DEFAULT_IMAGE_MODEL } from "../../common/models/catalogue";
import { steadyNow } from "../../common/steady-time";
import { asText, at, type Fields, failureOf, textOrNull, trimmedText } from "../../common/values";
import { billingOf } from "./billing";
import { cancelled, isUnknownModelError, MiraboError } from "./errors";
import { withGenerationKeys } from "./generation-keys";
import { answeredAt } from "./network";
import { type Pace, untilStopped } from "./pacing";
import { createPaidAnswers, entriesOf, type ImageParameters, type PaidAnswer } from "./paid-answers";
import type { References } from "./references";
import type { BillingScope, GatewayConfig, GatewayRequests, MediaFolder } from "./types";

const SEEDREAM_MODEL = "doubao-seedream-5-5-261028";

/** References only guide the model, which scales them down to this itself. */
const REFERENCE_LIMITS = { compressLarge: true, maxBytes: 800 * 1024, maxSide: 1536 };
const MAX_REFERENCES = 16;

const REFUSALS_KEPT = 200;

const GONE = [403, 404, 410];
const LINK_MIN_AGE_MS = 3600_000;

/**
 * Whether a link will never lead to its picture again; a younger one leads nowhere yet. Where they are known, both dates
 * are those of whoever answered: this computer's clock may have been set in between.
 */
function hasExpired(error: unknown, { madeAt, createdAt }: PaidAnswer, now: number): boolean {
  if (!(error instanceof MiraboError) || !GONE.includes(error.status)) return false;
  const age = madeAt && error.answeredAt ? error.answeredAt - madeAt : now - createdAt;
  return age > LINK_MIN_AGE_MS;
}

export interface ImagesOptions {
  config: GatewayConfig;
  requests: GatewayRequests;
  media: MediaFolder;
  /** Where paid pictures that have not landed outlive the program. */
  pendingFile: string;
  references: Pick<References, "resolveReferenceImages">;
  /** Spaces the submissions. */
  pace: Pace;
  /** The deadline of one request. */
  timeout: number;
  now?: () => number;
}

export type Images = ReturnType<typeof createImages>;

const clamp = (value: unknown) => Math.min(4, Math.max(1, Math.trunc(Number(value)) || 1));

export function createImages(options: ImagesOptions) {
  const { config, requests, media, references, pace, now = steadyNow } = options;

  let underWay = 0;
  const paid = createPaidAnswers(options.pendingFile, now);
  /** Purchases and downloads that have not ended, by ticket. */
  const running = new Map<string, Promise<MiraboImageResult>>();
  /** Why the last purchases brought nothing, for a buyer who was away when they ended. */
  const refusals = new Map<string, unknown>();

  const emptyResult = () =>
    new MiraboError("服务端没有返回图片", {
      code: "EMPTY_RESULT",
      hint: requests.checkFirst,
      noRetrySameRequest: true,
    });

  function track(id: string, work: Promise<MiraboImageResult>) {
    running.set(id, work);
    return work.finally(() => running.delete(id));
  }

  /** Without a ticket nobody could ask for it again. */
  function fetched(id: string, answer: PaidAnswer, result: MiraboImageResult) {
    if (answer.hasTicket) paid.note(id, { ...answer, data: null, isFetching: false, result });
    else paid.forget(id);
    return result;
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
    mayBeMissing: (error: unknown) => boolean = () => false,
  ): Promise<MiraboImageResult> {
    const { layerDecomposition, ...sent } = parameters;
    const files: MiraboImageFile[] = [];
    let gone: unknown;
    for (const entry of entriesOf(answer)) {
      try {
        const file = await saveEntry(entry, signal);
        if (file) files.push(file);
      } catch (error) {
        if (!mayBeMissing(error)) throw error;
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
  async function savePaidImages(id: string, answer: PaidAnswer) {
    if (!entriesOf(answer.data).some((entry) => entry.url || entry.b64_json)) throw emptyResult();
    // Before the first download: on a slow line that takes minutes, and the program may end meanwhile.
    paid.note(id, { ...answer, isFetching: true });
    try {
      return fetched(id, answer, await parseAndDownloadImages(answer.data, answer.parameters));
    } catch (error) {
      logFailure("image-save", answer.data, error);
      paid.note(id, answer);
      throw notSaved(error, id);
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

  async function buy(
    id: string,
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
    const { signal } = request;
    const body = await untilStopped(buildBody(request, parameters), signal);
    let madeAt: number | undefined;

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
          timing: { headers: (reply) => void (madeAt = answeredAt(reply) || undefined) },
          ...credential,
        });
      } catch (error) {
        if (failureOf(error).status !== 408 && failureOf(error).status !== 504) throw error;
        throw new MiraboError("生图网关请求超时", { ...failureOf(error), code: "TIMEOUT" });
      }
    }

    const run = { config, scoped: Boolean(credential), busyKeyMovesOn: true };
    underWay += 1;
    try {
      return await withGenerationKeys({ ...run, keys }, async (key) => {
        const data = await submit(key);
        config.markKeyOk(key);
        const hasTicket = Boolean(request.ticket);
        return savePaidImages(id, { data, parameters, createdAt: now(), madeAt, hasTicket });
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

  /**
   * The one way by which a picture is bought. A request that has left is never sent again, and a ticket that is paid
   * for or on its way answers that purchase.
   */
  function generateImage(
    request: MiraboImageRequest,
    scope?: BillingScope | null,
  ): Promise<MiraboImageResult> {
    const id = trimmedText(request.ticket) || randomUUID();
    if (running.has(id) || paid.get(id)) return recoverImageDownload(id);
    refusals.delete(id);
    const purchase = buy(id, request, scope).catch((error) => {
      if (request.ticket && !paid.get(id)) refusals.set(id, error);
      for (const old of [...refusals.keys()].slice(0, -REFUSALS_KEPT)) refusals.delete(old);
      throw error;
    });
    return track(id, purchase);
  }

  async function fetchAgain(id: string, kept: PaidAnswer, signal?: AbortSignal) {
    const isGone = (error: unknown) => hasExpired(error, kept, now());
    try {
      // One picture that has gone must not take the others with it.
      return fetched(id, kept, await parseAndDownloadImages(kept.data, kept.parameters, signal, isGone));
    } catch (error) {
      const { code, status, message: hint } = failureOf(error);
      if (code === "CANCELLED") throw error;
      logFailure("image-recover", kept.data, error);
      if (!isGone(error)) {
        paid.note(id, { ...kept, isFetching: false });
        throw notSaved(error, id);
      }
      paid.forget(id);
      throw new MiraboError("原结果链接已失效，请重新生成", { code: "RECOVERY_EXPIRED", status, hint });
    }
  }

  /** What became of a purchase, by its ticket or recovery id: it is waited for or fetched again, never submitted. */
  async function recoverImageDownload(recoveryId: string, signal?: AbortSignal): Promise<MiraboImageResult> {
    const id = trimmedText(recoveryId);
    const work = running.get(id);
    if (work) return work;
    const kept = paid.get(id);
    if (kept) return kept.result ?? track(id, fetchAgain(id, kept, signal));
    throw (
      refusals.get(id) ??
      new MiraboError("该次生图结果缓存已过期，请重新生成", {
        code: "RECOVERY_EXPIRED",
        hint: requests.checkFirst,
      })
    );
  }

  return {
    generateImage,
    recoverImageDownload,
    parseAndDownloadImages,
    prunePendingImageDownloads: paid.prune,
    /** Whether pictures are paid for under this ticket and have not landed. */
    holdsImages: (ticket: string) => paid.get(ticket) !== undefined,
    /** The buyer has them on disk. */
    imagesLanded: (ticket: string) => paid.forget(trimmedText(ticket)),
    /** Goes on with the downloads that the program's end cut short, while their links are good. */
    resumeImageDownloads() {
      // A failure is logged, and its buyer is offered the download again.
      for (const id of paid.interrupted()) recoverImageDownload(id).catch(() => undefined);
    },
    /** How many requests are on their way or being saved. */
    imagesUnderWay: () => underWay,
  };
}
