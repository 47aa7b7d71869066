/** What the gateway's failures mean for a run. Some arrive with nothing but their message, so the words count too. */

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

/**
 * The failure of a run that can no longer ask about its task. Unless the gateway refused, the task is paid for and the
 * ledger goes on asking, so nobody should buy it again.
 */
export function unansweredTask(error: any): unknown {
  if (error?.status >= 400 && error.status < 500) return error;
  const hint = [error?.hint, "任务已经提交，恢复后会自动接回，不用重新生成"].filter(Boolean).join("；");
  return { ...error, message: error?.message, hint };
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
