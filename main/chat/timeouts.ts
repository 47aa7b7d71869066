/*
 * Works out how long a chat may take from its request, model name, messages and token limit. A
 * usable limit from the caller wins over a computed one. The wait for the first token is settled
 * first, because the total is built on it, and the limits for mere thinking and for answers that
 * are not streamed are derived from the total in turn. The storyboard step replaces several of
 * these with values that grow by text length.
 */
import type { ChatMessage, ChatPart } from "../../common/chat";
import { asText } from "../../common/values";
import type { ChatCall, ChatLimits } from "./types";

/**
 * Timers keep their delay in 32 signed bits; a longer one would fire almost at once instead of
 * late.
 */
const LONGEST_TIMER = 2 ** 31 - 1;

/** What the caller set; 0 counts, what is no number does not. */
export function givenLimit(value: unknown): number | undefined {
  // `Number("")` is 0, which would mean no limit at all, so blank text is made NaN first.
  const limit = asText(value).trim() === "" ? Number.NaN : Number(value);
  return limit >= 0 ? Math.min(limit, LONGEST_TIMER) : undefined;
}

const between = (least: number, value: number, most: number) => Math.min(most, Math.max(least, value));

/** Thinking models, pictures and long contexts take far longer before their first word than small talk. */
export function computeDynamicChatTimeouts(
  request: ChatCall,
  model: string,
  messages: ChatMessage[],
  maxTokens?: number,
): ChatLimits {
  const parts = messages.flatMap(({ content }): ChatPart[] =>
    typeof content === "string" ? [{ type: "text", text: content }] : content,
  );
  const inputChars = parts.reduce((sum, part) => sum + (part.type === "text" ? part.text.length : 0), 0);
  const images = parts.filter(({ type }) => type === "image_url").length;

  const storyboard = isStoryboardStep(request);
  // Effort is ignored for Gemini: "high" gives it 30 s of thinking time like its default, not 45.
  const effort = /^gemini/i.test(model) ? "" : asText(request.reasoningEffort).toLowerCase();
  const high = effort === "high";
  const slow = /^(?:gemini|claude-opus|grok-4\.7|kimi-k3)/i.test(model);

  const thinking = slow && effort === "none" ? 10_000 : slow ? (high ? 45_000 : 30_000) : high ? 30_000 : 0;
  const looking = Math.min(30_000, images * 10_000);
  const reading = Math.min(40_000, Math.floor(inputChars / 20_000) * 10_000);
  // Without high effort the parts can add up to 190 s and are cut to 180. With it they reach 205
  // at most, below the cap of 210.
  const wait = between(95_000, 90_000 + thinking + looking + reading, high ? 210_000 : 180_000);
  // One unit for each threshold passed and one for high effort: 30,000 characters at low effort
  // make 3.
  const units = [6000, 12_000, 24_000].filter((chars) => inputChars > chars).length + (high ? 1 : 0);

  const idle = givenLimit(request.idleTimeout);
  const streamIdleMs = idle ?? (maxTokens && maxTokens < 12_288 ? 60_000 : 75_000);
  const firstTokenTimeoutMs =
    givenLimit(request.firstTokenTimeout) ?? idle ?? (storyboard ? 55_000 + units * 10_000 : wait);

  // The storyboard's first-token limit can be shorter than the general wait, 85 s against 130 for
  // instance. The total then starts from the longer one: 130 + 180 = 310 s.
  const answerFrom = storyboard ? Math.max(wait, firstTokenTimeoutMs) : firstTokenTimeoutMs;
  const total = givenLimit(request.timeout);
  const totalTimeoutMs = total ?? Math.max(300_000, answerFrom + (high ? 210_000 : 180_000));

  const [cap, ratio] = !storyboard && inputChars > 24_000 ? [260_000, 0.8] : [180_000, 0.6];
  // A total of 0 means no limit, so the cap is used; a share of 0 would cancel it.
  const share = totalTimeoutMs ? Math.round(totalTimeoutMs * ratio) : cap;
  // The `&&` lets a first-token limit of 0 carry over as 0. Otherwise thinking may last at least
  // as long as the wait for the first token.
  const thinkingOnly = firstTokenTimeoutMs && Math.max(firstTokenTimeoutMs, Math.min(cap, share));
  const noContentTimeoutMs =
    givenLimit(request.reasoningOnlyTimeout) ?? (storyboard ? 135_000 + units * 15_000 : thinkingOnly);

  let nonStreamTimeoutMs = totalTimeoutMs;
  // A total set by the caller, 0 included, also holds for answers that are not streamed.
  if (total === undefined) {
    if (storyboard) nonStreamTimeoutMs = 120_000 + units * 15_000;
    else if (effort === "low" || effort === "none") nonStreamTimeoutMs = Math.min(totalTimeoutMs, 150_000);
    else if (/^kimi-k3/i.test(model) && !high) nonStreamTimeoutMs = Math.min(totalTimeoutMs, 210_000);
  }
  return {
    inputChars,
    firstTokenTimeoutMs,
    noContentTimeoutMs,
    streamIdleMs,
    totalTimeoutMs,
    nonStreamTimeoutMs,
  };
}

export const computeNonStreamChatTimeoutMs = (...call: Parameters<typeof computeDynamicChatTimeouts>) =>
  computeDynamicChatTimeouts(...call).nonStreamTimeoutMs;

/** The drama storyboard step waits by rules of its own. */
export const isStoryboardStep = (request: ChatCall) => request.textPhase === "duanju-storyboard";
