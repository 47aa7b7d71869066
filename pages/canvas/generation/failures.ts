/** What the gateway's failures mean for a run. Some arrive with nothing but their message, so the words count too. */

/** "429" inside a port or an id says nothing: taken for a busy gateway, a paid request would be sent again. */
const RATE_LIMIT =
  /(?<![\da-f])429(?![\da-f])|速率限制|过于频繁|并发出片任务已满|并发上限|并发配额已满|并发队列排太久|同时最多\s*\d+\s*个出片任务|(?<![a-z])rate[\s_-]*limit|too many requests|请\s*\d+(?:\.\d+)?\s*s\s*后重试/i;
const PASSING =
  /服务端没有返回图片|请求超时|读取响应超时|读取响应失败|结果文件下载|无法连接|网络中断|网络波动|ECONNRESET|ETIMEDOUT|ECONNABORTED|socket hang up|fetch failed|network error|temporarily unavailable|bad gateway|service unavailable|gateway timeout|HTTP\s*5\d\d/i;

const PASSING_CODES = [
  "EMPTY_RESULT",
  "EMPTY_CONTENT",
  "TIMEOUT",
  "NETWORK",
  "UPSTREAM",
  "DOWNLOAD_FAILED",
  "RATE_LIMITED",
  "SLOT_TIMEOUT",
];
const LASTING_CODES = ["CANCELLED", "ABORT_ERR", "NO_KEY", "BAD_REQUEST", "AUTH"];

const codeOf = (error: any) => String(error?.code ?? "").toUpperCase();
const wordsOf = (error: any) =>
  [error?.message, error?.upstream, error?.hint, error?.code].filter(Boolean).join(" ");

/** Everybody is busy: waiting helps, and nothing was charged. */
export const isVideoRateLimitError = (error: any): boolean =>
  !error?.noRetrySameRequest &&
  (error?.status === 429 ||
    ["RATE_LIMITED", "SLOT_TIMEOUT"].includes(codeOf(error)) ||
    RATE_LIMIT.test(wordsOf(error)));

/**
 * The failure of a run that can no longer ask about its task. Unless the gateway refused, the task is paid for and the
 * ledger goes on asking, so nobody should buy it again.
 */
export function unansweredTask(error: any): unknown {
  if (error?.status >= 400 && error.status < 500) return error;
  const hint = [error?.hint, "任务已经提交，恢复后会自动接回，不用重新生成"].filter(Boolean).join("；");
  return { ...error, message: error?.message, hint };
}

/** How long the failure asks to wait. */
export function rateLimitRetryDelayMs(
  error: any,
  { fallback = 15_000, min = 1500, max = 30_000 } = {},
): number {
  const words = [error?.message, error?.upstream, error?.hint].filter(Boolean).join(" ");
  const [, seconds] =
    words.match(/请\s*(\d+(?:\.\d+)?)\s*s\s*后重试/i) ??
    words.match(/retry[\s_-]*after[\s:=]+(\d+(?:\.\d+)?)/i) ??
    [];
  const wanted = seconds === undefined ? fallback : Math.ceil(Number(seconds) * 1000) + 500;
  return Math.min(max, Math.max(min, wanted));
}

/** Sending an image request again would be refused again, or be charged again. */
export function isFinalImageError(error: any): boolean {
  const status = Number(error?.status) || 0;
  return (
    Boolean(error?.noRetrySameRequest) ||
    ["IMAGE_RESULT_SAVE_FAILED", ...LASTING_CODES].includes(codeOf(error)) ||
    (status >= 400 && status < 500 && status !== 408 && status !== 429)
  );
}

/** A passing failure of an image request. */
export function isTransientImageError(error: any): boolean {
  if (!error) return false;
  const status = Number(error.status) || 0;
  if ([...LASTING_CODES, "CONTEXT_LENGTH_EXCEEDED"].includes(codeOf(error))) return false;
  if ([400, 401, 402, 403, 413, 422].includes(status)) return false;
  return (
    status === 429 ||
    (status >= 500 && status < 600) ||
    PASSING_CODES.includes(codeOf(error)) ||
    PASSING.test(wordsOf(error))
  );
}
