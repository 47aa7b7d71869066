import { at, failureOf, textOrNull } from "../../common/values";
import type { ChatQuota } from "./chat-quota";
import { startDeadline } from "./deadline";
import {
  cancelled,
  checkFirstHint,
  isAbortLikeError,
  leavesFateOpen,
  MiraboError,
  noKey,
  withHint,
} from "./errors";
import type { FriendlyError } from "./friendly-error";
import type { KeyPool } from "./key-pool";
import { networkReason, type ResilientFetch } from "./network";
import type { RequireQuota } from "./quota";
import type { MediaFolder, MiraboConfig, MiraboRequestOptions, QuotaBucket } from "./types";

export interface RequestsOptions {
  readConfig: () => MiraboConfig;
  pool: Pick<KeyPool, "pickKeyForGeneration" | "markKeyOk" | "markKeyFailed">;
  requireQuota: RequireQuota;
  chatQuota: ChatQuota;
  requireRoom: MediaFolder["requireRoom"];
  resilientFetch: ResilientFetch;
  friendlyError: FriendlyError;
  /** The host where the user finds keys and task results. */
  site: string;
  timeout: number;
}

export const CHAT_PATH = "/v1/chat/completions";

/** A transcription is a text, and a cloned voice stays with the gateway. */
const MAKES_FILES = /^\/v1\/(?:images|videos|audio\/speech)\b/;

/** What a request draws on. */
function bucketOf(pathname: string): QuotaBucket {
  if (pathname.startsWith("/v1/images/")) return "images";
  if (pathname.startsWith("/v1/videos/")) return "videoSeconds";
  return "tokens";
}

export function parsed(text: string): unknown {
  if (!text) return null;
  try {
    return JSON.parse(text);
  } catch {
    return text;
  }
}

/** Every JSON request to the gateway: the right key, enough quota, a time limit, and one kind of failure. */
export function createApiRequest(options: RequestsOptions) {
  const { readConfig, pool, requireQuota, chatQuota, resilientFetch, friendlyError, site } = options;

  const checkFirst = checkFirstHint(site);

  /** A generation that left and got no answer may have been carried out and charged, so nobody may repeat it. */
  function networkFailure(baseUrl: string, error: unknown, charging: boolean) {
    const charged = charging && at(error, "cause", "wasSent") === true;
    return new MiraboError(`无法连接 ${baseUrl}`, {
      code: "NETWORK",
      hint: `检查网络或代理设置${networkReason(error)}${charged ? `；${checkFirst}` : ""}`,
      noRetrySameRequest: charged,
    });
  }

  /** The reply had begun: unless it began with a refusal, the generation may exist and be charged. */
  function brokenReply(error: unknown, late: boolean, charged: boolean) {
    const message = late
      ? "读取响应超时，连接已中断"
      : `读取响应失败（${failureOf(error).message || "网络中断"}）`;
    return new MiraboError(message, {
      code: late ? "TIMEOUT" : "NETWORK",
      hint: charged ? checkFirst : "上游连接中断，已支持自动重试",
      noRetrySameRequest: charged,
    });
  }

  const notSent = (error: MiraboError) => {
    throw new MiraboError(`没有提交：${error.message}`, error);
  };

  return async function apiRequest(pathname: string, request: MiraboRequestOptions = {}): Promise<unknown> {
    const { endpoint, billingScope, signal, timing, body } = request;
    const method = (request.method ?? "GET").toUpperCase();
    const { baseUrl, apiKeys } = endpoint ?? readConfig();
    // A task is still asked for with the key that paid for it, even when that was the last one and has been removed.
    if (!apiKeys.length && !request.key) throw noKey();
    const key = request.key || (endpoint ? apiKeys[0] : pool.pickKeyForGeneration());
    const path = pathname.split("?")[0];
    const quotaScope = billingScope ? undefined : request.quotaScope;

    // What "/recover" fetches was paid for when it was made.
    const paid = method === "POST" && !path.endsWith("/recover");
    const charging = paid && path !== CHAT_PATH;
    if (paid && path === CHAT_PATH) {
      if (!request.chargeId) await chatQuota.requireChatQuota(baseUrl, key, signal, quotaScope);
    } else if (paid) {
      await requireQuota({ baseUrl, key, bucket: bucketOf(path), signal, fetchImpl: resilientFetch });
    }
    // With a full disk a result is lost as soon as the program ends.
    if (charging && MAKES_FILES.test(path)) await options.requireRoom().catch(notSent);
    if (billingScope) {
      if ((await billingScope.verify()) === false) {
        throw new MiraboError("该外部生成会话已失效", { code: "MCP_ACCESS_REVOKED" });
      }
      billingScope.assertCurrent();
    }
    if (signal?.aborted) throw cancelled();

    const deadline = startDeadline(request.timeout ?? options.timeout, signal);
    let response: Response | undefined;
    let text: string;
    try {
      timing?.start?.(body?.model);
      response = await resilientFetch(baseUrl + pathname.replace(/^\/v1(?=\/)/, ""), {
        method,
        headers: {
          Authorization: `Bearer ${key}`,
          "Content-Type": "application/json",
          Accept: "application/json",
          ...(request.chargeId && { "X-Kelvo-Optimize-Charge": request.chargeId }),
        },
        body: body === undefined ? undefined : JSON.stringify(body),
        signal: deadline.signal,
        // The limit is for the answer: reference films take their time to leave.
        onSent: deadline.renew,
      });
      timing?.headers?.(response);
      text = await response.text();
    } catch (error) {
      if (signal?.aborted) throw cancelled();
      const late = isAbortLikeError(error, deadline.signal);
      if (late) timing?.timeout?.(deadline.signal.aborted ? "nonstream_total" : "transport_timeout");
      if (response) {
        const isOpen = response.ok || leavesFateOpen(response.status);
        throw brokenReply(error, late, isOpen && charging);
      }
      if (!late) throw networkFailure(baseUrl, error, charging);
      throw new MiraboError("请求超时，服务端没有在预期时间内返回", {
        code: "TIMEOUT",
        hint: charging ? checkFirst : `生图和出片耗时较长，可稍后到 ${site} 查看任务结果`,
        noRetrySameRequest: charging,
      });
    } finally {
      deadline.stop();
    }

    const reply = parsed(text);
    if (response.ok) {
      pool.markKeyOk(key);
      return reply;
    }
    const { status } = response;
    timing?.packet?.({
      requestId: textOrNull(at(reply, "request_id") ?? at(reply, "error", "request_id")) ?? undefined,
    });
    if (status === 408 || status === 504) timing?.timeout?.("upstream_http");
    const failure = friendlyError(status, reply);
    if ([401, 402, 403].includes(status) || failure.code === "ACCOUNT_QUOTA_REQUIRED") {
      chatQuota.invalidateChatQuotaCache(baseUrl, key, quotaScope);
    }
    pool.markKeyFailed(key, status);
    if (!charging || !leavesFateOpen(status, reply)) throw failure;
    const hint = withHint(failure, checkFirst);
    throw new MiraboError(failure.message, { ...failure, hint, noRetrySameRequest: true });
  };
}
