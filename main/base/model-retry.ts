import { asText } from "../../common/values";

/** What is read of a failed model call; anything thrown may be asked. */
export interface ModelError {
  code?: unknown;
  status?: unknown;
  message?: unknown;
  /** The upstream's own words. */
  upstream?: unknown;
  noRetrySameRequest?: unknown;
  retryableQuotaRead?: unknown;
}

export interface ModelRetryOptions {
  /** Tries in all, the first one included. */
  attempts?: number;
  /** The token limit of the first try; a reasoning model that used it up gets more at the next one. */
  baseBudget?: number;
  /** Asked for every passing failure, the last one included. */
  shouldRetry?(failure: { attempt: number; error: ModelError }): boolean;
  onRetry?(failure: { attempt: number; error: ModelError; budget?: number; nextAttempt: number }): void;
  wait?(ms: number): Promise<unknown>;
}

const FINAL_CODES = new Set([
  "UPSTREAM_SOFT_ERROR",
  "CANCELLED",
  "ABORT_ERR",
  "NO_KEY",
  "BAD_REQUEST",
  "AUTH",
]);
const EMPTY_CODES = new Set(["EMPTY_RESULT", "EMPTY_CONTENT"]);
const TIMEOUT_CODES = new Set(["TIMEOUT", "ETIMEDOUT", "UND_ERR_HEADERS_TIMEOUT", "UND_ERR_BODY_TIMEOUT"]);
const TRANSIENT_CODES = new Set([
  "EMPTY_RESULT",
  "EMPTY_CONTENT",
  "TIMEOUT",
  "NETWORK",
  "UPSTREAM",
  "RATE_LIMITED",
  "DOWNLOAD_FAILED",
]);

const FIRST_TOKEN_TIMEOUT =
  /^(?:上游调用失败\s*[：:]\s*)?等待首[字包]超过\s*\d+(?:\.\d+)?\s*(?:s|秒)[。.!！]?$/i;
const TIMEOUT_MESSAGE = /超时|无新数据返回|无首包返回|\bETIMEDOUT\b|timed?[- ]?out/i;
const EMPTY_MESSAGE =
  /没有返回正文|没有返回内容|只返回了思考|返回空|无.*数据返回|\bempty\s+(?:response|content)/i;
const TRANSIENT_MESSAGE_RE =
  /等待首字|首字超|没有返回正文|没有返回内容|返回空|空字符串|ECONNRESET|ETIMEDOUT|ECONNABORTED|terminated|socket hang up|fetch failed|network error|temporarily unavailable/i;

const codeOf = (error: ModelError) => asText(error.code).toUpperCase();

/** The gateway sends this as an error, or as a short plain answer in place of the body. */
export const isFirstTokenTimeoutMessage = (message: unknown) =>
  FIRST_TOKEN_TIMEOUT.test(asText(message).trim());

export function isModelTimeout(error: ModelError | null | undefined): boolean {
  if (!error) return false;
  const status = Number(error.status);
  return (
    status === 408 ||
    status === 504 ||
    TIMEOUT_CODES.has(codeOf(error)) ||
    isFirstTokenTimeoutMessage(error.message) ||
    isFirstTokenTimeoutMessage(error.upstream) ||
    TIMEOUT_MESSAGE.test(asText(error.message))
  );
}

export function isEmptyOrTimeoutError(error: ModelError | null | undefined): boolean {
  if (!error) return false;
  return isModelTimeout(error) || EMPTY_CODES.has(codeOf(error)) || EMPTY_MESSAGE.test(asText(error.message));
}

/** Whether the upstream merely hiccupped; a request that is wrong, refused or already billed is final. */
export function isTransientModelError(error: ModelError | null | undefined): boolean {
  if (!error || error.noRetrySameRequest) return false;
  const code = codeOf(error);
  if (FINAL_CODES.has(code)) return false;
  const status = Number(error.status);
  return (
    isEmptyOrTimeoutError(error) ||
    TRANSIENT_CODES.has(code) ||
    status === 429 ||
    (status >= 500 && status <= 599) ||
    TRANSIENT_MESSAGE_RE.test(asText(error.message))
  );
}

export function growBudget(current: unknown, { min = 6000, max = 65536, factor = 1.6 } = {}) {
  const budget = Number(current);
  if (!Number.isFinite(budget) || budget <= 0) return undefined;
  return Math.min(max, Math.max(min, Math.round(budget * factor)));
}

function backOff(error: ModelError, attempt: number): number {
  const slow = codeOf(error) === "NETWORK" || error.retryableQuotaRead;
  return slow ? Math.min(4000, 1200 * attempt) : 400 * attempt;
}

const timer = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms));

/** Calls again after a passing failure only; the last failure is thrown as it came. */
export async function withModelRetry<T>(
  call: (attempt: { attempt: number; budget?: number }) => Promise<T>,
  options: ModelRetryOptions = {},
): Promise<T> {
  const { shouldRetry, onRetry, wait = timer } = options;
  const attempts = Math.max(1, Number(options.attempts) || 3);
  const baseBudget = Math.floor(Number(options.baseBudget));
  let budget = baseBudget > 0 ? baseBudget : undefined;

  for (let attempt = 1; ; attempt += 1) {
    try {
      return await call({ attempt, budget });
    } catch (thrown) {
      const error = thrown as ModelError;
      const retriable = isTransientModelError(error) && (!shouldRetry || shouldRetry({ attempt, error }));
      if (!retriable || attempt >= attempts) throw thrown;
      if (budget !== undefined) budget = growBudget(budget);
      try {
        onRetry?.({ attempt, error, budget, nextAttempt: attempt + 1 });
      } catch {
        // Whoever listens cannot stop the retry.
      }
      await wait(backOff(error, attempt));
    }
  }
}
