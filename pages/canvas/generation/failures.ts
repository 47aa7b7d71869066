import { taskStatusOf } from "../../../common/task-failures";
import { at, failureOf } from "../../../common/values";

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

const codeOf = (error: unknown) => String(failureOf(error).code ?? "").toUpperCase();
function wordsOf(error: unknown) {
  const { message, upstream, hint, code } = failureOf(error);
  return [message, upstream, hint, code].filter(Boolean).join(" ");
}

const STILL_COMES = "任务已经提交，恢复后会自动接回，不用重新生成";

/** Whether a failed node tells its user to wait. */
export const promisesResult = ({ status, error }: { status?: string; error?: string }) =>
  status === "error" && error?.includes(STILL_COMES) === true;

/** The gateway takes neither the key nor the account now. That says nothing of the task. */
const SHUT_OUT = [401, 402, 403];

/**
 * The failure of a run that can no longer ask about its task. Unless the gateway refused the task itself, it is paid for
 * and the ledger goes on asking, so nobody should buy it again.
 */
export function unansweredTask(error: unknown): unknown {
  const { message = "", hint: own = "" } = failureOf(error);
  const status = taskStatusOf(error);
  if (status >= 400 && status < 500 && !SHUT_OUT.includes(status)) return error;
  // First: a card shows three lines.
  const hint = [STILL_COMES, message.includes(own) ? "" : own].filter(Boolean).join("；");
  return { ...failureOf(error), message, hint };
}

/** The way to the program broke off. What it was asked for goes on there, and is paid for. */
export const isCutOff = (error: unknown): boolean => at(error, "isCutOff") === true;

/** It is tried again as often as this. */
export const RECONNECT_MS = 1000;

/** Sending an image request again would be refused again, or be charged again. */
export function isFinalImageError(error: unknown): boolean {
  const status = Number(failureOf(error).status) || 0;
  return (
    Boolean(failureOf(error).noRetrySameRequest) ||
    ["IMAGE_RESULT_SAVE_FAILED", ...LASTING_CODES].includes(codeOf(error)) ||
    (status >= 400 && status < 500 && status !== 408 && status !== 429)
  );
}

/** A passing failure of an image request. */
export function isTransientImageError(error: unknown): boolean {
  if (!error) return false;
  const status = Number(failureOf(error).status) || 0;
  if ([...LASTING_CODES, "CONTEXT_LENGTH_EXCEEDED"].includes(codeOf(error))) return false;
  if ([400, 401, 402, 403, 413, 422].includes(status)) return false;
  return (
    status === 429 ||
    (status >= 500 && status < 600) ||
    PASSING_CODES.includes(codeOf(error)) ||
    PASSING.test(wordsOf(error))
  );
}
