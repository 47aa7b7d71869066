/*
 * Sends a chat as one non-streamed request and turns the reply into a `ChatResult`. `tryKeys`
 * picks the key and model for each attempt and calls back to send it; what it returns about the
 * successful attempt flows into the result. The reply is then read in a fixed order: reasoning and
 * text first, next the checks that turn a seeming answer into an error, and last the result.
 */
import type { ChatResult } from "../../common/chat";
import { asText, at } from "../../common/values";
import { isFirstTokenTimeoutMessage } from "../base/model-retry";
import { billingOf } from "../gateway/billing";
import { MiraboError, throwIfUpstreamSoftError } from "../gateway/errors";
import { CHAT_PATH } from "../gateway/requests";
import type { GatewayConfig, GatewayRequests } from "../gateway/types";
import { emptyAnswer, listening, tryKeys } from "./attempts";
import { contentOf, creditsOf, isCutOff, packetOf, reasoningOf } from "./reply-fields";
import { buildChatCompletionBody } from "./requests";
import { isStoryboardStep } from "./timeouts";
import type { ChatTiming } from "./timing";
import { answerOf } from "./tool-calls";
import type { BuiltRequest, ChatCall, ChatLimits } from "./types";

export interface PlainChatOptions {
  config: Pick<GatewayConfig, "orderedKeysForGeneration">;
  requests: Pick<GatewayRequests, "apiRequest">;
}

/** One request, one whole answer. */
export function createPlainChat({ config, requests }: PlainChatOptions) {
  return async function sendChat(
    request: ChatCall,
    built: BuiltRequest,
    limits: ChatLimits,
    timing?: ChatTiming,
  ): Promise<ChatResult> {
    const keys: (string | undefined)[] = config.orderedKeysForGeneration();
    // The key is taken out here so that the rest, spread into the result below, does not carry it.
    const {
      reply,
      key: _,
      ...sent
    } = await tryKeys({
      // Without a key the request itself says what is missing.
      keys: keys.length > 0 ? keys : [undefined],
      requestedModel: built.model,
      // The body is built anew for each attempt because the model may have been replaced, and the
      // effort field depends on it. A time limit of 0 is passed on as undefined.
      send: (key, model) =>
        requests.apiRequest(CHAT_PATH, {
          method: "POST",
          body: buildChatCompletionBody(request, built, model, false),
          key,
          timeout: limits.nonStreamTimeoutMs || undefined,
          timing,
          signal: listening(request.signal),
          quotaScope: request.quotaScope,
        }),
    });

    timing?.packet(packetOf(reply));
    const message = at(reply, "choices", 0, "message");
    const reasoning = reasoningOf(message).trim();
    const written = contentOf(reply).trim();
    const content = answerOf(written, at(message, "tool_calls"), request.takesCalls).trim();
    // Without an answer, the words are looked for in a reply that is plain text, or in its error
    // message.
    const said = content || (typeof reply === "string" ? reply : at(reply, "error", "message"));
    if (isStoryboardStep(request) && isFirstTokenTimeoutMessage(said)) {
      timing?.timeout("upstream_first_token");
      throw new MiraboError("上游等待首字超时", { code: "TIMEOUT" });
    }
    throwIfUpstreamSoftError(content);
    timing?.progress(reasoning.length, content.length);
    // Tells a reply with nothing in it from one that had reasoning or raw text but no answer:
    // "<think>想到一半" leaves `written` filled and `content` empty, so the argument is true.
    if (!content) throw emptyAnswer(reasoning + written !== "");

    // `sent` comes first so that the model named by the reply replaces the one asked for; a reply
    // that names none keeps the latter. `cutOff` is absent, not false, when the answer is
    // complete.
    return {
      ...sent,
      content,
      reasoning,
      model: asText(at(reply, "model")) || sent.model,
      skillName: built.skill?.name ?? "",
      credits: creditsOf(reply),
      budget: billingOf(reply).budget,
      ...(isCutOff(reply) && { cutOff: true }),
    };
  };
}
