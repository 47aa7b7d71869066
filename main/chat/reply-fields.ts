import { asText, at, textOrNull } from "../../common/values";
import { billingOf } from "../gateway/billing";

/** What both a whole reply and a piece of a streamed one carry, wherever a gateway puts it. */

const REASONING = ["reasoning_content", "reasoning", "thinking", "reasoning_text"];

/** Upstreams name a model's reasoning differently. */
export const reasoningOf = (message: unknown): string =>
  REASONING.map((field) => textOf(at(message, field))).find(Boolean) ?? "";

export const packetOf = (reply: unknown) => ({
  finishReason: textOrNull(at(reply, "choices", 0, "finish_reason")) ?? undefined,
  requestId:
    textOrNull(
      at(reply, "request_id") ?? at(reply, "mirabo", "request_id") ?? at(reply, "error", "request_id"),
    ) ?? undefined,
});

/** The answer was too long. */
export const isCutOff = (reply: unknown): boolean => packetOf(reply).finishReason === "length";

export const creditsOf = (reply: unknown): number | null => billingOf(reply).credits;

/** Some gateways send it in parts. */
const textOf = (content: unknown) =>
  typeof content === "string" || Array.isArray(content) ? asText(content) : "";

export const contentOf = (reply: unknown): string => textOf(at(reply, "choices", 0, "message", "content"));

export const pieceOf = (event: unknown): string => textOf(at(event, "choices", 0, "delta", "content"));
