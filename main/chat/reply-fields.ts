/** What both a whole reply and a piece of a streamed one carry, wherever a gateway puts it. */

const REASONING = ["reasoning_content", "reasoning", "thinking", "reasoning_text"];

/** Upstreams name a model's reasoning differently. */
export const reasoningOf = (message: any): string =>
  REASONING.map((field) => message?.[field]).find((text) => typeof text === "string" && text !== "") ?? "";

export const packetOf = (reply: any) => ({
  finishReason: reply?.choices?.[0]?.finish_reason,
  requestId: reply?.request_id ?? reply?.mirabo?.request_id ?? reply?.error?.request_id,
});

export const creditsOf = (reply: any): number | null => reply?.mirabo?.cost_credits ?? null;

const textOf = (content: unknown) => (typeof content === "string" ? content : "");

export const contentOf = (reply: any): string => textOf(reply?.choices?.[0]?.message?.content);

export const pieceOf = (event: any): string => textOf(event?.choices?.[0]?.delta?.content);
