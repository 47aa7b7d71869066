/*
 * Runs one streamed chat from the choice of keys to the finished result. One watch spans all
 * attempts: its signal goes into every request, and its limits end the reading as well. Events
 * flow from the response into the reply, which hands pieces to the guarded listeners and keeps the
 * whole. Once reading ends, the outcome is settled in a fixed order: the caller's stop, a struck
 * limit, a broken connection, an error reported in the stream, and then the answer itself.
 */
import type { ChatResult } from "../../common/chat";
import { asText, type Fields, failureOf } from "../../common/values";
import { isFirstTokenTimeoutMessage } from "../base/model-retry";
import {
  isAbortLikeError,
  isKeyLevelError,
  MiraboError,
  noKey,
  throwIfUpstreamSoftError,
} from "../gateway/errors";
import type { GatewayConfig } from "../gateway/types";
import { emptyAnswer, listening, tryKeys } from "./attempts";
import type { Clock } from "./clock";
import { brokenStream, readEventStream } from "./event-stream";
import { buildChatCompletionBody } from "./requests";
import { createStreamReply, type OnPiece } from "./stream-reply";
import { createStreamSender, type StreamSenderOptions } from "./stream-send";
import { createStreamWatch } from "./stream-watch";
import { givenLimit, isStoryboardStep } from "./timeouts";
import type { ChatTiming } from "./timing";
import type { BuiltRequest, ChatCall, ChatLimits } from "./types";

export interface StreamedChatOptions extends StreamSenderOptions {
  config: StreamSenderOptions["config"] & Pick<GatewayConfig, "readConfig" | "orderedKeysForGeneration">;
  /** Hear of callbacks that failed, and of what a model calls its reasoning. */
  debugStream?: (line: string) => void;
  debugReasoning?: (line: string) => void;
  clock: Clock;
}

/** An answer that is handed on while it is written. */
export function createStreamedChat(options: StreamedChatOptions) {
  const { config, friendlyError, debugStream, debugReasoning, clock } = options;
  const sendForStream = createStreamSender(options);

  /** A listener that fails must not end the answer that somebody pays for. */
  const guarded =
    (listener?: OnPiece): OnPiece =>
    (piece, whole) => {
      try {
        listener?.(piece, whole);
      } catch (error) {
        debugStream?.(`[kelvo] stream onDelta error ${failureOf(error).message}`);
      }
    };

  /** An error that came as part of the stream. */
  function reportedFailure(failure: Fields, key: string, timing?: ChatTiming) {
    const message = asText(failure.message || failure.detail).trim();
    // A timeout is told by its words, whatever status came with it: "等待首字超过 135s" becomes TIMEOUT
    // and keeps the upstream's message.
    if (/等待.*超过|超时|time(?:d? )?out/is.test(message)) {
      timing?.timeout(isFirstTokenTimeoutMessage(message) ? "upstream_first_token" : "upstream_timeout");
      return new MiraboError(message, {
        code: "TIMEOUT",
        upstream: message,
        hint: "上游推理耗时过长，已自动支持重试",
      });
    }
    // A missing, zero or unreadable status counts as 502.
    const status = Number(failure.status) || 502;
    const error = friendlyError(status, { error: failure });
    const general = /^(?:upstream_error$|http_)/i.test(error.code);
    // Only a general code is replaced. "busy" with status 429 ends as RATE_LIMITED, and an error
    // without a status ends as UPSTREAM through the 502 above; a more specific code from
    // friendlyError stays.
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
    const storyboard = isStoryboardStep(request);
    const caller = listening(request.signal);
    const watch = createStreamWatch({ limits, limitsThinking: storyboard, caller, timing, clock });
    const { quotaScope } = request;
    // The body is built for each attempt, since the model is handed in anew each time, while the
    // watch stays the same.
    const send = (key: string, model: string) => {
      const body = buildChatCompletionBody(request, built, model, true);
      return sendForStream({ baseUrl, key, body, quotaScope, watch, timing });
    };

    try {
      // Outside the storyboard step the limits also cover the quota check. In that step they start
      // with the first request, after its quota check.
      if (!storyboard) watch.start();
      const ordered = config.orderedKeysForGeneration();
      const keys = ordered.length > 0 ? ordered : [apiKey];
      // The key is taken out here because the rest is spread into the result for the caller.
      const { reply: response, key, ...sent } = await tryKeys({ keys, requestedModel: built.model, send });
      if (!response.body) throw new MiraboError("模型没有返回正文", { code: "EMPTY_RESULT" });

      // A long input allows more thinking, 40,000 characters in place of 24,000, unless the
      // request sets its own limit.
      const longInput = !storyboard && limits.inputChars > 24_000;
      const reply = createStreamReply({
        watch,
        storyboard,
        takesCalls: request.takesCalls,
        thinkingMs: limits.noContentTimeoutMs,
        thinkingChars: givenLimit(request.maxReasoningOnlyChars) ?? (longInput ? 40_000 : 24_000),
        timing,
        onDelta: guarded(onDelta),
        onReasoning: guarded(onReasoning),
        clock,
      });
      // The head has arrived, so the wait for the first word starts over from here.
      if (!storyboard) watch.heard();
      const broken = await readEventStream(response.body, {
        endsAtDone: true,
        // Reading stops when the reply wants no more, and also when a listener has just stopped
        // the chat or a limit has struck.
        onEvent: (event) => reply.add(event) && !watch.signal.aborted,
      }).then(
        () => undefined,
        (error) => error,
      );
      if (!watch.stoppedByCaller()) {
        // A struck limit aborts the read, which may then look like a broken connection, so it has
        // to be ruled out first.
        if (isAbortLikeError(broken, watch.signal)) throw watch.failure("未开始吐字");
        if (broken) throw brokenStream(broken);
      }

      const { content, reasoning, credits, cutOff } = reply.soFar();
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
      // After a stop, what has come is returned as it is, without the checks for errors or an
      // empty answer below.
      if (watch.stoppedByCaller()) return { ...result, content, cancelled: true };

      const failure = reply.failure();
      if (failure) throw reportedFailure(failure, key, timing);
      const answer = reply.answer();
      throwIfUpstreamSoftError(answer);
      // Held text is released only after the check above; the other way round, a listener would be
      // shown an upstream's error page.
      reply.releaseRest();
      if (!answer.trim()) throw emptyAnswer((reasoning + content).trim() !== "");
      return { ...result, content: answer, ...(cutOff && { cutOff }) };
    } finally {
      // Timers and the listener on the caller's signal are removed on every way out, also when no
      // key worked.
      watch.end();
    }
  };
}
