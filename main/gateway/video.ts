/*
 * Checks, submits and quotes videos. A submission goes to another provider when the request names
 * a `vendor` and is no character transfer; otherwise the gateway's body is built, weighed and
 * posted with the keys that were taken beforehand. A billing scope stands for an outside agent:
 * its own credential pays, and its tasks are neither bound to a key nor reported to `onSubmitted`.
 * Both ways answer in the same form, so a caller need not know which one was taken.
 */
import type { MiraboVideoRequest, MiraboVideoSubmission } from "../../common/gateway";
import { CHARACTER_TRANSFER_VIDEO_MODEL, KELVO_VIDEO_CAPS } from "../../common/models/catalogue";
import { quoteVideoCredits } from "../../common/models/prices";
import { asText, at, fieldsOf, textOrNull, trimmedText } from "../../common/values";
import { billingOf } from "./billing";
import { cancelled, MiraboError, missingId } from "./errors";
import { withGenerationKeys } from "./generation-keys";
import type { Providers } from "./providers";
import type { References } from "./references";
import type {
  BillingScope,
  GatewayConfig,
  GatewayRequests,
  GenerationSubmission,
  MiraboModelCatalog,
} from "./types";
import { resolveVideoModelId, secondsRange } from "./video-models";
import { createVideoRequests, requirePrompt, transferOf, VIDEO_IMAGE_LIMITS } from "./video-requests";

export interface VideoOptions {
  config: GatewayConfig;
  requests: GatewayRequests;
  references: References;
  providers: Pick<Providers, "submit">;
  listModels(force?: boolean, scope?: BillingScope | null): Promise<MiraboModelCatalog>;
  /** Hears of every task that the gateway accepted; must not throw. */
  onSubmitted(submission: GenerationSubmission): void;
  maxImageBytes: number;
  /**
   * Bounds the whole body as it is sent, so inline media count with their base64 length and not
   * their decoded size.
   */
  maxRequestBytes: number;
}

const SUBMIT_TIMEOUT = 300_000;

/** The size of a body as it will be sent; inline media are counted without being written out. */
function jsonBytes(body: object): number {
  // Inline media are swapped for empty strings and counted by length, which equals their bytes as
  // long as they are plain ASCII. The rest is measured in UTF-8, where a Chinese character takes
  // three bytes.
  let inline = 0;
  const rest = JSON.stringify(body, (_, value) => {
    if (typeof value !== "string" || !value.startsWith("data:")) return value;
    inline += value.length;
    return "";
  });
  return inline + Buffer.byteLength(rest);
}

/** Videos are made by tasks: a submission answers with the task, which is followed by its id. */
export function createVideo(options: VideoOptions) {
  const { config, requests, references, providers, listModels, onSubmitted } = options;
  const { buildVideoRequest, buildCharacterTransferVideoRequest } = createVideoRequests(options);

  /** The user's own requests do without a list that cannot be read; an outside agent's price depends on it. */
  const catalogueFor = (scope?: BillingScope | null) =>
    scope ? listModels(false, scope) : listModels().catch(() => undefined);

  // `apiModel` decides when it is given, as it does in the lookup of the other models.
  const isTransfer = ({ apiModel, model }: MiraboVideoRequest) =>
    trimmedText(apiModel || model) === CHARACTER_TRANSFER_VIDEO_MODEL;

  /** Throws what the user's own request would be refused for as it stands: nobody is asked to pay for that. */
  async function checkVideo(request: MiraboVideoRequest): Promise<void> {
    // A transfer has a fixed model and needs no list. A request for another provider is left
    // alone, since the gateway's model names say nothing about it.
    if (isTransfer(request)) transferOf(request);
    else if (!request.vendor) resolveVideoModelId(request, (await catalogueFor())?.video);
  }

  // Whatever can be refused here is refused before the post: first the way and who pays, then the
  // media, then the total size.
  async function submitVideo(
    request: MiraboVideoRequest,
    scope?: BillingScope | null,
  ): Promise<MiraboVideoSubmission> {
    const transfer = isTransfer(request);
    // A transfer is made by the gateway alone, so a `vendor` in its request is passed over. The
    // provider's way uses the key from the user's settings, which is why a scope may not take it.
    if (request.vendor && !transfer) {
      if (!scope) return submitVideoViaProvider(request);
      throw new MiraboError("外部生成必须使用当前 Kelvo 账号额度", { code: "MCP_BILLING_UNVERIFIED" });
    }
    const credential = await requests.captureMcpCredential(scope);
    if (!credential) await requests.requireModelLogin();
    // Taken now: the account may change while the request is put together, and its successor must not pay.
    const keys = credential ? [credential.key] : config.orderedKeysForGeneration();

    const body = transfer
      ? await buildCharacterTransferVideoRequest(request)
      : await buildVideoRequest(request, await catalogueFor(scope));
    // Possible only now, as the media have their final size once they are resolved.
    if (jsonBytes(body) > options.maxRequestBytes) {
      throw new MiraboError("视频参考素材总量超过接口限制", {
        code: "VIDEO_REQUEST_TOO_LARGE",
        hint: "减少参考图 / 参考视频，或压缩素材后重试",
      });
    }

    // The callback runs once for each key that is tried, and what it throws decides whether
    // another one follows.
    return withGenerationKeys({ config, keys, scoped: Boolean(credential) }, async (key) => {
      // Asked again for every key, so that a cancelled request is not sent with the next one.
      if (request.signal?.aborted) throw cancelled();
      // An agent's credential is spread in last, so its fields win over the ones above.
      const answer = await requests.apiRequest("/v1/videos/generations", {
        method: "POST",
        body,
        key,
        timeout: SUBMIT_TIMEOUT,
        ...credential,
      });
      const said = fieldsOf(answer);
      const taskId = trimmedText(said.id || said.task_id);
      // The gateway has accepted something but named no task. The error forbids repeating the same
      // request, which could be paid for twice.
      if (!taskId) throw missingId(answer, requests.checkFirst);
      config.markKeyOk(key);
      const { model, seconds } = body;
      if (!credential) {
        // Bound before it is reported, so whoever hears of the task can already find its key.
        config.bindTaskKey(taskId, key);
        const client = request.client ?? null;
        onSubmitted({ kind: "video", taskKey: taskId, vendor: "gateway", model, seconds, client });
      }
      const billing = billingOf(answer);
      return {
        taskId,
        state: asText(said.state) || "queued",
        model,
        seconds,
        reserved: billing.reserved,
        budget: billing.budget,
        quoteReason: textOrNull(at(said.mirabo, "quote_reason")),
      };
    });
  }

  async function submitVideoViaProvider(request: MiraboVideoRequest): Promise<MiraboVideoSubmission> {
    requests.refuseForeignKey();
    // A "motion" request is the one kind that may come without a prompt.
    if (request.kind !== "motion") requirePrompt(request.prompt);
    // The resolved media replace the request's own. Nothing is cut to a gateway model's limits
    // here, and each video stays an object instead of its bare `src`.
    const resolved = {
      ...request,
      refImages: await references.resolveReferenceImages(request.refImages, VIDEO_IMAGE_LIMITS),
      refAudios: await references.resolveReferenceAudios(request.refAudios),
      refVideos: await references.resolveReferenceVideos(request.refVideos),
    };
    const { baseUrl, apiKey: token } = config.readConfig();
    // The provider gets the base address without a closing `/v1`, with or without a slash after
    // it.
    const answer = await providers.submit(resolved, { baseUrl: baseUrl.replace(/\/v1\/?$/, ""), token });
    const { taskKey, model, seconds, credits } = answer;
    config.bindTaskKey(taskKey, token);
    const client = request.client ?? null;
    onSubmitted({ kind: "video", taskKey, vendor: answer.vendor, model, seconds, client });
    return {
      taskId: taskKey,
      state: answer.state,
      model,
      seconds,
      reserved: credits,
      budget: null,
      quoteReason: null,
    };
  }

  /** The points of a render before it is submitted; `model` is the gateway's own id. */
  async function quoteVideo(
    { model, resolution, seconds }: { model: string; resolution?: string; seconds?: number | string },
    scope?: BillingScope | null,
  ): Promise<{ secondsRange: [number, number]; credits: number | null }> {
    // Only the exact id matches: a name such as `video-fast` finds no entry and gets the default
    // range and no credits.
    const entry = (await catalogueFor(scope))?.video.find(({ id }) => id === model);
    const { min, max, default: usual } = KELVO_VIDEO_CAPS[CHARACTER_TRANSFER_VIDEO_MODEL].duration;
    const transfer = model === CHARACTER_TRANSFER_VIDEO_MODEL;
    const range: [number, number] = transfer ? [min, max] : secondsRange(entry);
    // Without a usable length a transfer is priced at its usual one, any other model at its
    // shortest.
    const length = Number(seconds) || (transfer ? usual : range[0]);
    return { secondsRange: range, credits: quoteVideoCredits(entry, resolution, length) };
  }

  return { submitVideo, checkVideo, quoteVideo };
}
