/*
 * Turns a video request into a gateway submission and a task key into a progress report. Both go
 * through one request helper, which treats the presence of a body as the mark of a submission:
 * that decides the method, the quota check and how a failure is worded. A submission returns a key
 * made of a fixed prefix and the gateway's id, and polling takes that key apart again. The gateway
 * comes from the caller or, failing that, from the stored settings, whose methods are handed out
 * alongside.
 */
import type { MiraboVideoRequest } from "../../common/gateway";
import { asText, at, fieldsOf, isGiven, numberOrNull, textOrNull } from "../../common/values";
import { redacted } from "../base/redact";
import type { SecretStore } from "../base/secret-store";
import { billingOf } from "./billing";
import {
  answerStart,
  checkFirstHint,
  isAbortLikeError,
  isGatewaysWord,
  MiraboError,
  mayBePaid,
  missingId,
  unsure,
} from "./errors";
import { wasNeverConnected } from "./network";
import { createProviderSettings, type VideoProviderSettings } from "./provider-settings";
import type { RequireQuota } from "./quota";
import { parsed } from "./requests";
import { MOST_AUDIOS } from "./video-models";
import { sharedFields } from "./video-requests";

/** The gateway's origin, without "/v1", and the bearer token. */
export interface ProviderGateway {
  baseUrl: string;
  /**
   * When empty, requests go out without an Authorization header.
   */
  token: string;
}

export interface ProviderSubmission {
  vendor: "gateway";
  taskKey: string;
  remoteId: string;
  state: string;
  model: string;
  /**
   * The length the caller asked for, or null if none was usable; the default of 5 or 6 seconds
   * sent to the server does not show up here.
   */
  seconds: number | null;
  /**
   * What the gateway reserved at submission, not the final cost.
   */
  credits: number | null;
  budget: number | null;
}

export interface ProviderTaskOutcome {
  /**
   * Any state other than succeeded or failed is reported as running.
   */
  state: "succeeded" | "failed" | "running";
  urls: string[];
  durationSec: number | null;
  credits: number | null;
  error?: { message: string; code: "UPSTREAM" };
}

export interface ProvidersOptions {
  userData: string;
  secrets: SecretStore;
  requireQuota: RequireQuota;
  /** Named where a user is told to set one. */
  defaultBaseUrl: string;
}

export type { VideoProviderSettings };
export type Providers = ReturnType<typeof createProviders>;

const PREFIX = "gateway|";
/**
 * In milliseconds, so three minutes for the request and the reading of its answer together.
 */
const TIMEOUT = 180_000;
const SPEC_REJECTION =
  "上游没有这一档清晰度/画幅：换一档清晰度（例如 720p 或 2K）或换回 9:16 / 16:9 再试；这不是网络问题，也不是模型不可用。";

/** The upstream's own wording carries nothing but a request id. */
const withoutSpecJargon = (message: string) =>
  /video_spec_not_offered|不提供所请求的视频规格|规格组合不在平台价目表/.test(message)
    ? SPEC_REJECTION
    : message;

/**
 * For these statuses the code and hint here replace whatever the gateway sent. Others keep the
 * gateway's own code or fall back to one built from the status, such as HTTP_500.
 */
const HTTP_FAILURES: Record<number, { code: string; hint: string }> = {
  401: { code: "GATEWAY_UNAUTHORIZED", hint: "网关令牌无效：到模型中心把正确的一把填进「网关」那一栏" },
  402: { code: "INSUFFICIENT_CREDITS", hint: "请在账户中查看剩余视频额度" },
  403: { code: "GATEWAY_FORBIDDEN", hint: "这把 Key 没有 video 权限" },
  429: { code: "RATE_LIMITED", hint: "同一账号同时跑的任务太多，等一个跑完再提交" },
};

function httpFailure(status: number, reply: unknown): MiraboError {
  const error = fieldsOf(at(reply, "error"));
  // The first non-empty text wins. A plain text reply is redacted before it is cut to 200
  // characters, so a key lying across the cut is still seen whole.
  const said = [error.message, error.msg, typeof reply === "string" && redacted(reply).slice(0, 200)];
  const raw =
    redacted(asText(said.find((text) => typeof text === "string" && text))) || `网关返回 HTTP ${status}`;
  const message = status === 402 && raw.includes("积分") ? "视频额度结算未获批准" : raw;
  return new MiraboError(withoutSpecJargon(message), {
    ...(HTTP_FAILURES[status] ?? {
      code: asText(error.code) || `HTTP_${status}`,
      hint: textOrNull(error.hint) ?? undefined,
    }),
    status,
    upstream: answerStart(reply),
    isGatewaysWord: isGatewaysWord(reply),
  });
}

/** A request that names a provider, in the server's words. */
export function toServerBody(request: MiraboVideoRequest): Record<string, unknown> {
  const { refImages = [], refAudios = [], refVideos = [], seed } = request;
  // Videos come either as plain addresses or as objects with a src; the server gets addresses.
  const videos = refVideos.map((video) => (typeof video === "string" ? video : video.src));
  if (request.kind === "motion") {
    // The motion endpoint takes one image and one video. Prompt, model and ratio are not passed
    // on.
    return {
      ref_image: refImages[0] ?? "",
      ref_video: videos[0] ?? "",
      resolution: request.orientation === "landscape" ? "landscape" : "portrait",
      seconds: Number(request.seconds) || 6,
      ...(isGiven(seed) && { seed: Number(seed) }),
    };
  }
  // Zero, empty or unreadable seconds become 5. A tier such as "1080p" wins over the plain
  // resolution and is sent as "1080P". Empty references are removed before the cut, so they use up
  // none of the places.
  return {
    model: request.apiModel || request.model,
    prompt: request.prompt,
    seconds: Number(request.seconds) || 5,
    resolution: String(request.resolutionTier || request.resolution || "768P").toUpperCase(),
    ratio: request.ratio || "9:16",
    ...sharedFields(request, {
      images: refImages.filter(Boolean).slice(0, 9),
      audios: refAudios.filter(Boolean).slice(0, MOST_AUDIOS),
      videos: videos.filter(Boolean).slice(0, 1),
    }),
  };
}

/** Video tasks that name a provider: all of them run over the gateway since the direct channels were closed. */
export function createProviders(options: ProvidersOptions) {
  const { requireQuota, defaultBaseUrl } = options;
  const settings = createProviderSettings(options);
  // The default address must be a complete URL, or creating the providers throws here.
  const checkFirst = checkFirstHint(new URL(defaultBaseUrl).host);

  async function gatewayRequest({ baseUrl, token }: ProviderGateway, path: string, body?: unknown) {
    // Awaited before the timeout starts and before anything is sent, so a rejection here leaves no
    // task behind.
    if (body) await requireQuota({ baseUrl, key: token, bucket: "videoSeconds" });
    const signal = AbortSignal.timeout(TIMEOUT);
    let response: Response | undefined;
    let text: string;
    try {
      response = await fetch(baseUrl + path, {
        method: body ? "POST" : "GET",
        headers: { "Content-Type": "application/json", ...(token && { Authorization: `Bearer ${token}` }) },
        body: body ? JSON.stringify(body) : undefined,
        signal,
      });
      // Read inside the try, so a connection that breaks in the middle of the answer is handled
      // like one that broke earlier.
      text = await response.text();
    } catch (error) {
      const late = isAbortLikeError(error, signal);
      // Unless the connection was never made, a submission may stand for a task that exists and is charged.
      const isOpen = Boolean(body) && !wasNeverConnected(error);
      throw new MiraboError(late ? "网关没有在预期时间内返回" : `连不上视频网关 ${baseUrl}`, {
        code: late ? "GATEWAY_TIMEOUT" : "GATEWAY_NETWORK",
        hint: isOpen ? checkFirst : "检查网关是否在跑、域名是否解析到服务器",
        noRetrySameRequest: isOpen,
      });
    }
    const reply = parsed(text);
    if (response.ok) return reply;
    const failure = httpFailure(response.status, reply);
    // A refused submission that may still have been charged is marked as uncertain. A failed poll
    // has no body and is thrown as it is, since asking again costs nothing new.
    throw body && mayBePaid(failure) ? unsure(failure, checkFirst) : failure;
  }

  // The default is evaluated on each call, so an address saved meanwhile applies to the next
  // submission.
  async function submit(
    request: MiraboVideoRequest,
    gateway: ProviderGateway | undefined = settings.gatewayConfig(),
  ): Promise<ProviderSubmission> {
    if (!gateway) {
      throw new MiraboError("视频已统一走 mirabo 网关，但本机没有配置网关地址", {
        code: "GATEWAY_REQUIRED",
        hint: `到「模型」→ 网关那一栏填 ${defaultBaseUrl} 和一把 Key；三家厂商的直连通道已于 2026-11-09 下线`,
      });
    }
    const path = request.kind === "motion" ? "/v1/videos/motion" : "/v1/videos/generations";
    const reply = await gatewayRequest(gateway, path, toServerBody(request));
    const { id, state } = fieldsOf(reply);
    // The gateway accepted the request but gave nothing to follow it by, so this error also warns
    // against sending the same request again.
    if (!id) throw missingId(reply, checkFirst);
    return {
      vendor: "gateway",
      taskKey: PREFIX + id,
      remoteId: String(id),
      state: asText(state) || "queued",
      model: request.model ?? "",
      seconds: Number(request.seconds) || null,
      credits: billingOf(reply).reserved,
      budget: billingOf(reply).budget,
    };
  }

  async function query(
    taskKey: string,
    gateway: ProviderGateway | undefined = settings.gatewayConfig(),
  ): Promise<ProviderTaskOutcome> {
    // "gateway|7/a" splits into "gateway" and "7/a"; a key without a bar leaves the second part
    // undefined.
    const [vendor, remoteId] = taskKey.split("|");
    if (remoteId === undefined) throw new MiraboError("任务 ID 格式不对", { code: "BAD_TASK_KEY" });
    // Checked before the gateway setting, so an old task is told that its channel is gone rather
    // than that an address is needed.
    if (!taskKey.startsWith(PREFIX)) {
      throw new MiraboError(`这个任务属于已下线的直连通道（${vendor}），查不到进度`, {
        code: "DIRECT_CHANNEL_RETIRED",
        hint: "直连通道已于 2026-11-09 下线，当时的厂商 Key 也不在这台机器上了；需要重新提交一次",
      });
    }
    if (!gateway) {
      throw new MiraboError("这个任务走的是网关，但网关现在被关掉了，查不到进度", { code: "GATEWAY_OFF" });
    }
    // Without a body this is a GET and skips the quota check. Encoding turns "7/a" into "7%2Fa",
    // which keeps the id within one path segment.
    const reply = await gatewayRequest(gateway, `/v1/tasks/${encodeURIComponent(remoteId)}`);
    const state = String(fieldsOf(reply).state ?? "").toLowerCase();
    const { video_url: address, duration_sec: durationSec } = fieldsOf(at(reply, "output"));
    const outcome = { durationSec: numberOrNull(durationSec), credits: numberOrNull(at(reply, "cost")) };
    // A finished task without an address still counts as succeeded, with an empty list of urls.
    if (state === "succeeded") return { state, urls: address ? [String(address)] : [], ...outcome };
    // An empty reply or an unfamiliar state lands here too, so the caller goes on polling.
    if (state !== "failed") return { state: "running", urls: [], ...outcome };
    const { error } = fieldsOf(reply);
    // The error may be plain text or an object with message or msg; a general sentence stands in
    // when none of them says anything.
    const message =
      asText(typeof error === "string" ? error : at(error, "message") || at(error, "msg")) || "网关判定失败";
    return {
      state,
      urls: [],
      ...outcome,
      error: { message: withoutSpecJargon(redacted(message)), code: "UPSTREAM" },
    };
  }

  return { ...settings, submit, query };
}
