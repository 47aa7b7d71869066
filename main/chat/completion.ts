import type { ChatPart } from "../../common/chat";
import { withoutThoughts } from "../../common/thoughts";
import { asText, at } from "../../common/values";
import { throwIfUpstreamSoftError } from "../gateway/errors";
import { CHAT_PATH } from "../gateway/requests";
import type { GatewayRequests, RequestEndpoint } from "../gateway/types";
import { contentOf, creditsOf } from "./reply-fields";

export interface CompletionRequest {
  model: string;
  system?: string;
  /** What the user says, one message each. */
  user: (string | ChatPart[])[];
  maxTokens: number;
  timeout: number;
  /** Asks another configuration than today's, with its first key. */
  endpoint?: RequestEndpoint;
  /** The fee that covers this call. */
  chargeId?: string | null;
}

export interface CompletionOptions {
  requests: Pick<GatewayRequests, "apiRequest" | "refuseForeignKey">;
}

export type Complete = ReturnType<typeof createCompletion>;

/** One question and one answer, for services that need a key but nobody signed in. */
export function createCompletion({ requests }: CompletionOptions) {
  return async function complete(request: CompletionRequest) {
    const { model, system, user, maxTokens, timeout, endpoint, chargeId } = request;
    requests.refuseForeignKey();
    const messages = [
      ...(system ? [{ role: "system", content: system }] : []),
      ...user.map((content) => ({ role: "user", content })),
    ];
    const body = { model, messages, max_tokens: maxTokens, stream: false };
    const reply = await requests.apiRequest(CHAT_PATH, { method: "POST", body, timeout, endpoint, chargeId });
    const text = withoutThoughts(contentOf(reply)).trim();
    throwIfUpstreamSoftError(text);
    return {
      text,
      /** As the reply names it. */
      model: asText(at(reply, "model")) || model,
      credits: creditsOf(reply),
      /** The provider's content filter ended it. */
      filtered: at(reply, "choices", 0, "finish_reason") === "content_filter",
    };
  };
}

export const imagePart = (url: string): ChatPart => ({ type: "image_url", image_url: { url } });
