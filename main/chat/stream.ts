import type { ChatResult } from "../../common/chat";
import { isFirstTokenTimeoutMessage } from "../agent/model-retry";
import {
  cancelled,
  isAbortLikeError,
  isKeyLevelError,
  MiraboError,
  noKey,
  throwIfUpstreamSoftError,
} from "../gateway/errors";
import type { FriendlyError } from "../gateway/friendly-error";
import { networkReason } from "../gateway/network";
import { parsed } from "../gateway/requests";
import type { GatewayConfig, GatewayRequests } from "../gateway/types";
import { emptyAnswer, tryKeys } from "./attempts";
import type { Clock } from "./clock";
import { brokenStream, readEventStream } from "./event-stream";
import { packetOf } from "./reply-fields";
import { buildChatCompletionBody } from "./requests";
import { createStreamReply, type OnPiece } from "./stream-reply";
import { createStreamWatch, type StreamWatch } from "./stream-watch";
import { type ChatLimits, givenLimit } from "./timeouts";
import type { ChatTiming } from "./timing";
import { asText, type BuiltRequest, type ChatCall, isStoryboardStep, listening } from "./types";

export interface StreamedChatOptions {
  config: Pick<GatewayConfig, "readConfig" | "orderedKeysForGeneration" | "markKeyOk" | "markKeyFailed">;
  requests: Pick<GatewayRequests, "resilientFetch" | "requireChatQuota" | "invalidateChatQuotaCache">;
  friendlyError: FriendlyError;
  /** Hear of callbacks that failed, and of what a model calls its reasoning. */
  debugStream?: (line: string) => void;
  debugReasoning?: (line: string) => void;
  clock: Clock;
}

const seconds = (limit: number) => Math.max(1, Math.round(limit / 1000));

/** What a limit that struck means to the user; `waiting` is how the wait for the first word is called. */
function limitFailure(watch: StreamWatch, limits: ChatLimits, waiting: string) {
  const late = (message: string) => new MiraboError(message, { code: "TIMEOUT" });
  switch (watch.struck()) {
    case "reasoning_loop":
      return new MiraboError("在等待期限内未收到正文，已自动重试", {
        code: "EMPTY_CONTENT",
        hint: "重试沿用已选思考档位",
      });
    case "first":
      return late(`流式响应超过 ${seconds(limits.firstTokenTimeoutMs)} 秒${waiting}`);
    case "idle":
      return late(`流式响应超过 ${seconds(limits.streamIdleMs)} 秒无新数据返回`);
    default:
      return late(`单步思考与生成总耗时超过 ${seconds(limits.totalTimeoutMs)} 秒，流式请求超时`);
  }
}

/** An answer that is handed on while it is written. */
export function createStreamedChat(options: StreamedChatOptions) {
  const { config, requests, friendlyError, debugStream, debugReasoning, clock } = options;

  /** A listener that fails must not end the answer that somebody pays for. */
  const guarded =
    (listener?: OnPiece): OnPiece =>
    (piece, whole) => {
      try {
        listener?.(piece, whole);
      } catch (error: any) {
        debugStream?.(`[kelvo] stream onDelta error ${error?.message}`);
      }
    };

  /** An error that came as part of the stream. */
  function reportedFailure(failure: Record<string, any>, key: string, timing?: ChatTiming) {
    const message = asText(failure.message || failure.detail).trim();
    if (/等待.*超过|超时|time(?:d? )?out/is.test(message)) {
      timing?.timeout(isFirstTokenTimeoutMessage(message) ? "upstream_first_token" : "upstream_timeout");
      return new MiraboError(message || "流式请求超时", {
        code: "TIMEOUT",
        upstream: message,
        hint: "上游推理耗时过长，已自动支持重试",
      });
    }
    const status = Number(failure.status) || 502;
    const error = friendlyError(status, { error: failure });
    const general = /^(?:upstream_error$|http_)/i.test(error.code);
    const code = general && status === 429 ? "RATE_LIMITED" : general && status >= 500 ? "UPSTREAM" : "";
    if (isKeyLevelError(error)) config.markKeyFailed(key, status);
    return code ? new MiraboError(error.message, { ...error, code }) : error;
  }

  return async function sendChatStream(
    request: ChatCall,
    built: BuiltRequest,
    limits: ChatLimits,
    timing?: ChatTiming,
    onDelta?: OnPiece,
    onReasoning?: OnPiece,
  ): Promise<ChatResult> {
    const { apiKey, baseUrl } = config.readConfig();
    if (!apiKey) throw noKey();
    const { quotaScope } = request;
    const storyboard = isStoryboardStep(request);
    const caller = listening(request.signal);
    const watch = createStreamWatch({ limits, limitsThinking: storyboard, caller, timing, clock });

    function sendFailure(error: any, key: string) {
      if (watch.stoppedByCaller()) return cancelled();
      if (error?.code === "ACCOUNT_QUOTA_REQUIRED") {
        requests.invalidateChatQuotaCache(baseUrl, key, quotaScope);
        return error;
      }
      if (isAbortLikeError(error, watch.signal)) return limitFailure(watch, limits, "无首包返回");
      return new MiraboError(`无法连接 ${baseUrl}`, {
        code: "NETWORK",
        hint: `检查网络或代理设置${networkReason(error)}`,
      });
    }

    /** The reply's text when it is a refusal. */
    async function post(key: string, model: string): Promise<{ response: Response; refusal?: string }> {
      await requests.requireChatQuota(baseUrl, key, watch.signal, quotaScope);
      watch.start();
      timing?.start(model);
      const response = await requests.resilientFetch(`${baseUrl}/chat/completions`, {
        method: "POST",
        headers: {
          Authorization: `Bearer ${key}`,
          "Content-Type": "application/json",
          Accept: "text/event-stream",
        },
        body: JSON.stringify(buildChatCompletionBody(request, built, model, true)),
        signal: watch.signal,
      });
      timing?.headers(response);
      return response.ok ? { response } : { response, refusal: await response.text() };
    }

    async function send(key: string, model: string): Promise<Response> {
      const { response, refusal } = await post(key, model).catch((error) => {
        throw sendFailure(error, key);
      });
      if (refusal === undefined) {
        config.markKeyOk(key);
        return response;
      }
      const { status } = response;
      const body = parsed(refusal);
      timing?.packet({ requestId: packetOf(body).requestId });
      if (status === 408 || status === 504) timing?.timeout("upstream_http");
      const error = friendlyError(status, body);
      if ([401, 402, 403].includes(status) || error.code === "ACCOUNT_QUOTA_REQUIRED") {
        requests.invalidateChatQuotaCache(baseUrl, key, quotaScope);
      }
      if (isKeyLevelError(error)) config.markKeyFailed(key, status);
      throw error;
    }

    try {
      if (!storyboard) watch.start();
      const ordered = config.orderedKeysForGeneration();
      const keys = ordered.length > 0 ? ordered : [apiKey];
      const { reply: response, key, ...sent } = await tryKeys({ keys, requestedModel: built.model, send });
      if (!response.body) throw new MiraboError("模型没有返回正文", { code: "EMPTY_RESULT" });

      const longInput = !storyboard && limits.inputChars > 24_000;
      const reply = createStreamReply({
        watch,
        storyboard,
        thinkingMs: limits.noContentTimeoutMs,
        thinkingChars: givenLimit(request.maxReasoningOnlyChars) ?? (longInput ? 40_000 : 24_000),
        timing,
        onDelta: guarded(onDelta),
        onReasoning: guarded(onReasoning),
        clock,
      });
      if (!storyboard) watch.heard();
      const broken = await readEventStream(response.body, {
        endsAtDone: true,
        onEvent: (event) => reply.add(event) && !watch.signal.aborted,
      }).then(
        () => undefined,
        (error) => error,
      );
      if (!watch.stoppedByCaller()) {
        if (isAbortLikeError(broken, watch.signal)) throw limitFailure(watch, limits, "未开始吐字");
        if (broken) throw brokenStream(broken);
      }

      const { content, reasoning, credits } = reply.soFar();
      debugReasoning?.(
        `[kelvo][reasoning] model=${sent.model} deltaKeys=${reply.fields().join(",") || "(none)"} ` +
          `reasoningChars=${reasoning.length} contentChars=${content.length}`,
      );
      const result = {
        ...sent,
        reasoning,
        skillName: built.skill?.name ?? "",
        credits,
        streamed: true,
      } as const;
      if (watch.stoppedByCaller()) return { ...result, content, cancelled: true };

      const failure = reply.failure();
      if (failure) throw reportedFailure(failure, key, timing);
      const answer = reply.answer();
      throwIfUpstreamSoftError(answer);
      reply.releaseRest();
      if (!answer.trim()) throw emptyAnswer(reasoning.trim() !== "");
      return { ...result, content: answer };
    } finally {
      watch.end();
    }
  };
}
