import { at, failureOf, textOrNull } from "../../common/values";
import type { ChatQuota } from "./chat-quota";
import { startDeadline } from "./deadline";
import { cancelled, checkFirstHint, isAbortLikeError, MiraboError, mayBePaid, noKey, unsure } from "./errors";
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

  const notSent = (error: MiraboError) => {
    throw new MiraboError(`没有提交：${error.message}`, error);
  };

  /** Who pays for a request, and whether it makes something that is charged; fails where it may not leave. */
  async function allow(pathname: string, request: MiraboRequestOptions) {
    const { endpoint, billingScope, signal } = request;
    const { baseUrl, apiKeys } = endpoint ?? readConfig();
    // A task is still asked for with the key that paid for it, even when that was the last one and has been removed.
    if (!apiKeys.length && !request.key) throw noKey();
    const key = request.key || (endpoint ? apiKeys[0] : pool.pickKeyForGeneration());
    const path = pathname.split("?")[0];
    const quotaScope = billingScope ? undefined : request.quotaScope;

    const isPost = request.method?.toUpperCase() === "POST";
    // What "/recover" fetches was paid for when it was made.
    const isGeneration = isPost && path !== CHAT_PATH && !path.endsWith("/recover");
    if (isGeneration) {
      await requireQuota({ baseUrl, key, bucket: bucketOf(path), signal, fetchImpl: resilientFetch });
      // With a full disk a result is lost as soon as the program ends.
      if (MAKES_FILES.test(path)) await options.requireRoom().catch(notSent);
    } else if (isPost && path === CHAT_PATH && !request.chargeId) {
      await chatQuota.requireChatQuota(baseUrl, key, signal, quotaScope);
    }
    if (billingScope) {
      if ((await billingScope.verify()) === false) {
        throw new MiraboError("该外部生成会话已失效", { code: "MCP_ACCESS_REVOKED" });
      }
      billingScope.assertCurrent();
    }
    if (signal?.aborted) throw cancelled();
    return { baseUrl, key, quotaScope, isGeneration };
  }

  /** Without a whole answer: whoever may have paid looks first, others may try again. */
  function lost(error: unknown, isLate: boolean, isOpen: boolean, baseUrl: string, response?: Response) {
    const hintOr = (hint: string) => (isOpen ? checkFirst : hint);
    const told = { code: isLate ? "TIMEOUT" : "NETWORK", noRetrySameRequest: isOpen };
    if (response) {
      const why = isLate
        ? "读取响应超时，连接已中断"
        : `读取响应失败（${failureOf(error).message || "网络中断"}）`;
      return new MiraboError(why, { ...told, hint: hintOr("上游连接中断，已支持自动重试") });
    }
    if (isLate) {
      const hint = hintOr(`生图和出片耗时较长，可稍后到 ${site} 查看任务结果`);
      return new MiraboError("请求超时，服务端没有在预期时间内返回", { ...told, hint });
    }
    const hint = `检查网络或代理设置${networkReason(error)}${isOpen ? `；${checkFirst}` : ""}`;
    return new MiraboError(`无法连接 ${baseUrl}`, { ...told, hint });
  }

  return async function apiRequest(pathname: string, request: MiraboRequestOptions = {}): Promise<unknown> {
    const { baseUrl, key, quotaScope, isGeneration } = await allow(pathname, request);
    const { signal, timing, body } = request;
    const deadline = startDeadline(request.timeout ?? options.timeout, signal);
    let response: Response | undefined;
    let text: string;
    try {
      timing?.start?.(body?.model);
      response = await resilientFetch(baseUrl + pathname.replace(/^\/v1(?=\/)/, ""), {
        method: (request.method ?? "GET").toUpperCase(),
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
      const isLate = isAbortLikeError(error, deadline.signal);
      if (isLate) timing?.timeout?.(deadline.signal.aborted ? "nonstream_total" : "transport_timeout");
      const wasSent = Boolean(response) || isLate || at(error, "cause", "wasSent") === true;
      const isOpen = isGeneration && mayBePaid({ wasSent, status: response?.status });
      throw lost(error, isLate, isOpen, baseUrl, response);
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
    throw isGeneration && mayBePaid(failure) ? unsure(failure, checkFirst) : failure;
  };
}
