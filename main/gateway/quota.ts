/*
 * Asks a gateway's credits address what a key has left and either returns the three buckets or
 * throws a `QuotaError`. `requireQuota` refuses bad input without a request, then lets `readQuota`
 * do a single read and repeats it while the error is marked as passing and the caller asked for
 * that. The answer is judged after the loop: its cells must be sound, the gateway must settle by
 * quota, and the wanted bucket must not be empty. A cancelled caller gets the `CANCELLED` error
 * instead of a quota error, which is why the signal is checked again after the waits.
 */
import { at, failureOf, fieldsOf } from "../../common/values";
import type { Delay } from "./deadline";
import { startDeadline } from "./deadline";
import { isAbortLikeError, isWebPage, QuotaError } from "./errors";
import type { QuotaBucket, QuotaBuckets } from "./types";

/**
 * The keys also make up `BUCKETS`, so a bucket added here becomes one that every credits answer
 * must contain.
 */
const LABELS: Record<QuotaBucket, string> = {
  images: "图片额度",
  videoSeconds: "视频额度",
  tokens: "文本额度",
};
export const BUCKETS = Object.keys(LABELS) as QuotaBucket[];

const READ_TIMEOUT = 15_000;
/**
 * The length sets the number of repeats: two pauses make three reads.
 */
const RETRY_DELAYS = [350, 900];
const CONNECTION_ERRORS = new Set([
  "ECONNRESET",
  "ECONNREFUSED",
  "ECONNABORTED",
  "ETIMEDOUT",
  "EPIPE",
  "EAI_AGAIN",
  "ENETUNREACH",
  "EHOSTUNREACH",
  "UND_ERR_SOCKET",
  "UND_ERR_CONNECT_TIMEOUT",
  "UND_ERR_HEADERS_TIMEOUT",
  "UND_ERR_BODY_TIMEOUT",
]);

export const quotaCheckCancelled = () => Object.assign(new Error("已停止额度核验"), { code: "CANCELLED" });

const isAmount = (value: unknown): value is number =>
  typeof value === "number" && Number.isFinite(value) && value >= 0;

/** The quota cells of a credits answer; null unless all three are sound. */
export function accountQuota(answer: unknown): QuotaBuckets | null {
  const cells = BUCKETS.map((bucket) => fieldsOf(at(answer, "quota", bucket)));
  if (!cells.every((cell) => isAmount(cell.left) && isAmount(cell.total))) return null;
  return Object.fromEntries(
    cells.map(({ left, total }, index) => [BUCKETS[index], { left, total }]),
  ) as QuotaBuckets;
}

/**
 * The cause goes first, because `fetch` wraps the network's error in a general one. The bare
 * message counts only when there is neither a cause nor a code to go by.
 */
function isTransient(error: unknown): boolean {
  const { cause, code, message = "" } = failureOf(error);
  const source = cause ?? error;
  if (CONNECTION_ERRORS.has(failureOf(source).code ?? "")) return true;
  return !cause && !code && /^(?:fetch failed|failed to fetch)$/i.test(message);
}

export interface QuotaRequest {
  baseUrl: string;
  key: string;
  bucket: QuotaBucket;
  fetchImpl?: (address: string, init: RequestInit) => Promise<Response>;
  signal?: AbortSignal | null;
  /** Passing failures are read again, up to three reads in all. */
  retryTransient?: boolean;
}

export type RequireQuota = (request: QuotaRequest) => Promise<QuotaBuckets>;

/** What a header cannot carry was never a key; the failure to send it would read as a broken network. */
const canBeSent = (key: string) => /^[\t\x20-\x7e]+$/.test(key.trim());

/**
 * Asks, before a paid request, whether the key still has what the request will draw on. A refused key is reported,
 * so that the next request starts with another one.
 */
export function createRequireQuota(
  defaultOrigin: string,
  delay: Delay,
  markKeyFailed: (key: string, status: number) => void = () => undefined,
): RequireQuota {
  // Marks the key and returns the error, so the caller has to throw it.
  function refusedKey(key: string) {
    markKeyFailed(key, 401);
    return new QuotaError("账户密钥无效，请重新登录", 401);
  }

  async function readQuota(
    route: string,
    { key, fetchImpl = fetch, signal }: QuotaRequest,
  ): Promise<unknown> {
    const deadline = startDeadline(READ_TIMEOUT, signal);
    let response: Response | undefined;
    let refusal = "";
    try {
      response = await fetchImpl(route, {
        headers: { Authorization: `Bearer ${key}`, Accept: "application/json" },
        redirect: "error",
        signal: deadline.signal,
      });
      if (response.ok) return await response.json();
      // A body that cannot be read is replaced by `<`, and `isWebPage` below judges that like any
      // other text.
      if (response.status === 401) refusal = await response.text().catch(() => "<");
    } catch (error) {
      // Must come before the sorting of errors: the caller's abort also ends the deadline's signal
      // and could pass for a timeout worth repeating.
      if (signal?.aborted) throw quotaCheckCancelled();
      const transient = isAbortLikeError(error, deadline.signal) || isTransient(error);
      // With a response at hand, a lasting failure means that the body was no JSON. Without one,
      // as with a redirect, it is a 503 that is not repeated.
      if (response && !transient) throw new QuotaError("当前网关未提供可核验的账户额度", 402);
      throw new QuotaError("暂时无法核对账户额度，请稍后重试", 503, transient);
    } finally {
      deadline.stop();
    }
    // An abort while the 401 body was being read is swallowed by the `catch` there and shows up
    // only here.
    if (signal?.aborted) throw quotaCheckCancelled();
    response.body?.cancel().catch(() => undefined);
    const { status } = response;
    // Stands before the 401 check, so that a login page of some network does not mark a good key
    // as failed.
    if (isWebPage(refusal)) throw new QuotaError("暂时无法核对账户额度", 503, true);
    if (status === 401) throw refusedKey(key);
    throw new QuotaError("暂时无法核对账户额度", status, status === 408 || (status >= 500 && status <= 599));
  }

  return async function requireQuota(request) {
    const { key, bucket, signal, retryTransient } = request;
    const stopIfCancelled = () => {
      if (signal?.aborted) throw quotaCheckCancelled();
    };
    stopIfCancelled();
    if (!key) throw new QuotaError("请先登录并连接账户额度", 401);
    if (!canBeSent(key)) throw refusedKey(key);
    if (!BUCKETS.includes(bucket)) throw new QuotaError("无法核对未识别的额度类型", 400);
    const route = `${request.baseUrl.replace(/\/+$/, "").replace(/\/v1$/i, "")}/v1/credits`;

    let answer: unknown;
    for (let attempt = 0; ; attempt += 1) {
      try {
        answer = await readQuota(route, request);
        break;
      } catch (error) {
        stopIfCancelled();
        const again = retryTransient && error instanceof QuotaError && error.retryableQuotaRead;
        // Attempts 0 and 1 wait 350 and 900 ms; attempt 2 equals the length of the list and
        // throws.
        if (!again || attempt === RETRY_DELAYS.length) throw error;
        // A wait that is broken off rejects. That is ignored here, and the next line reports it as
        // a cancellation.
        await delay(RETRY_DELAYS[attempt], signal).catch(() => undefined);
        stopIfCancelled();
      }
    }
    stopIfCancelled();

    const quota = accountQuota(answer);
    // The default gateway is recognised by its origin, without regard to the path; another one
    // must say `quota-only` in its answer.
    const metered = new URL(route).origin === defaultOrigin || fieldsOf(answer).billingMode === "quota-only";
    if (!quota || !metered) {
      throw new QuotaError("当前网关未提供可核验的账户额度，请连接支持额度结算的网关", 402);
    }
    if (quota[bucket].left <= 0) throw new QuotaError(`${LABELS[bucket]}已用完，请补充后再试`, 402);
    return quota;
  };
}
