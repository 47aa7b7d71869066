/*
 * Runs a chat request from login check to timed result, whole or streamed. Both ways share the
 * same preparation: messages are built first, the limits are computed from them, and the timing
 * starts last. The sender then gets the built request, the limits and the timing, which is closed
 * on success and on failure alike.
 */
import type { ChatResult } from "../../common/chat";
import { resolveModelAlias } from "../gateway/chat-model-names";
import { cancelled } from "../gateway/errors";
import type { GatewayRequests } from "../gateway/types";
import { createPlainChat, type PlainChatOptions } from "./plain";
import { buildChatMessages } from "./requests";
import { createStreamedChat, type StreamedChatOptions } from "./stream";
import type { OnPiece } from "./stream-reply";
import { computeDynamicChatTimeouts } from "./timeouts";
import { createChatTiming } from "./timing";
import type { ChatCall } from "./types";

export interface ChatCoreOptions extends Omit<StreamedChatOptions, "requests"> {
  requests: PlainChatOptions["requests"] &
    StreamedChatOptions["requests"] &
    Pick<GatewayRequests, "requireModelLogin">;
  /** One folder a skill, each with its SKILL.md. */
  skillsDirs: readonly string[];
}

/** Conversations with the gateway's language models. */
export function createChatCore(options: ChatCoreOptions) {
  const sendChat = createPlainChat(options);
  const sendChatStream = createStreamedChat(options);

  async function runChatRequest(
    request: ChatCall,
    streamed: boolean,
    onDelta?: OnPiece,
    onReasoning?: OnPiece,
  ): Promise<ChatResult> {
    // Comes first, so a refused login ends the request before its messages are built. Failures up
    // to the `try` reach the caller without a timing entry.
    await options.requests.requireModelLogin();
    const built = await buildChatMessages(request, options.skillsDirs);
    // The resolved name serves the limits and the timing; the senders receive `built` with the
    // name it already had.
    const model = resolveModelAlias(built.model);
    const limits = computeDynamicChatTimeouts(request, model, built.messages, built.maxTokens);
    const timing = createChatTiming(request, model, streamed, limits, options.clock.now);
    try {
      const result = streamed
        ? await sendChatStream(request, built, limits, timing, onDelta, onReasoning)
        : await sendChat(request, built, limits, timing);
      // A cancelled chat returns normally, but its timing must not count as a success, so it is
      // closed with a cancellation error. Otherwise `finish` receives the falsy flag.
      timing?.finish(result.cancelled && cancelled());
      return result;
    } catch (error) {
      timing?.finish(error);
      throw error;
    }
  }

  return {
    // A call without a request still goes through the whole preparation, with an empty one.
    chat: (request: ChatCall = {}) => runChatRequest(request, false),
    /** The listeners hear each new piece and all that has come so far. */
    chatStream: (request: ChatCall = {}, onDelta?: OnPiece, onReasoning?: OnPiece) =>
      runChatRequest(request, true, onDelta, onReasoning),
  };
}
