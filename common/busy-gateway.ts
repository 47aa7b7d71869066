import { failureOf } from "./values";

/** "429" inside a port or an id says nothing: taken for a busy gateway, a paid request would be sent again. */
const RATE_LIMIT =
  /(?<![\da-f])429(?![\da-f])|速率限制|过于频繁|并发出片任务已满|并发上限|并发配额已满|并发队列排太久|同时最多\s*\d+\s*个出片任务|(?<![a-z])rate[\s_-]*limit|too many requests|请\s*\d+(?:\.\d+)?\s*s\s*后重试/i;

/** Everybody is busy: waiting helps, and nothing was charged. */
export const isVideoRateLimitError = (error: unknown): boolean =>
  !failureOf(error).noRetrySameRequest &&
  (failureOf(error).status === 429 ||
    ["RATE_LIMITED", "SLOT_TIMEOUT"].includes(String(failureOf(error).code ?? "").toUpperCase()) ||
    RATE_LIMIT.test(
      [failureOf(error).message, failureOf(error).upstream, failureOf(error).hint, failureOf(error).code]
        .filter(Boolean)
        .join(" "),
    ));

/** How long the failure asks to wait. */
export function rateLimitRetryDelayMs(
  error: unknown,
  { fallback = 15_000, min = 1500, max = 30_000 } = {},
): number {
  const { message, upstream, hint } = failureOf(error);
  const words = [message, upstream, hint].filter(Boolean).join(" ");
  const [, seconds] =
    words.match(/请\s*(\d+(?:\.\d+)?)\s*s\s*后重试/i) ??
    words.match(/retry[\s_-]*after[\s:=]+(\d+(?:\.\d+)?)/i) ??
    [];
  const wanted = seconds === undefined ? fallback : Math.ceil(Number(seconds) * 1000) + 500;
  return Math.min(max, Math.max(min, wanted));
}
