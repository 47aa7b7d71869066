import type { TaskError } from "../../common/gateway";
import { MAY_BE_PAID } from "../../common/task-failures";
import { at, type Fields, failureOf, isRecord, trimmedText } from "../../common/values";
import { redacted } from "../base/redact";
import { detectUpstreamSoftError } from "./upstream-soft-error";

export interface MiraboErrorOptions {
  status?: number;
  code?: string;
  hint?: string;
  upstream?: string;
  /** Sending the same request again would charge again. */
  noRetrySameRequest?: boolean;
  oversizedPrompt?: boolean;
  requestId?: string;
  upstreamStatus?: number;
  /** Names a paid result that can be fetched again. */
  recoveryId?: string | number;
  isGatewaysWord?: boolean;
  /** The date by the clock of whoever refused; this computer's may be set at any time. */
  answeredAt?: number;
}

/** The gateway client's error: a message for the user, a code for programs, a hint what to do; and never a key. */
export class MiraboError extends Error {
  override readonly name = "MiraboError";
  readonly status: number;
  readonly code: string;
  readonly hint: string;
  readonly upstream: string;
  declare readonly noRetrySameRequest?: true;
  declare readonly oversizedPrompt?: true;
  declare readonly requestId?: string;
  declare readonly upstreamStatus?: number;
  declare readonly recoveryId?: string;
  declare readonly isGatewaysWord?: true;
  declare readonly answeredAt?: number;

  constructor(message: string, options: MiraboErrorOptions = {}) {
    super(redacted(message));
    this.status = options.status ?? 0;
    this.code = options.code || "ERROR";
    this.hint = redacted(options.hint ?? "");
    this.upstream = redacted(options.upstream ?? "");
    const { noRetrySameRequest, oversizedPrompt, requestId, upstreamStatus, recoveryId } = options;
    const { isGatewaysWord, answeredAt } = options;
    Object.assign(
      this,
      noRetrySameRequest && { noRetrySameRequest: true },
      oversizedPrompt && { oversizedPrompt: true },
      requestId && { requestId },
      upstreamStatus && { upstreamStatus },
      isGatewaysWord && { isGatewaysWord: true },
      answeredAt && { answeredAt },
      recoveryId !== undefined && recoveryId !== "" && { recoveryId: String(recoveryId) },
    );
  }
}

export const cancelled = () => new MiraboError("已停止生成", { code: "CANCELLED" });
export const noKey = () =>
  new MiraboError("尚未配置 mirabo API Key", { code: "NO_KEY", hint: "点「模型」→ 填入 sk- 开头的 Key" });

/**
 * Whether a failure belongs to the key, so that another key may do better. An account without quota has none for its
 * other keys either, but a key that may not even ask for the quota says nothing about them.
 */
export function isKeyLevelError(error: unknown): boolean {
  const { status = 0, code = "" } = failureOf(error);
  if (status === 402) return false;
  if (code === "ACCOUNT_QUOTA_REQUIRED" && status !== 401) return false;
  return (
    [401, 403, 429].includes(status) || ["NO_KEY", "invalid_api_key", "insufficient_quota"].includes(code)
  );
}

export const UNKNOWN_MODEL = /未知.{0,6}模型|unknown model|model not found|does not exist/is;

/** Whether the gateway says that it does not know the model that was asked for. */
export const isUnknownModelError = (error: unknown): boolean =>
  /^(?:unknown_model|model_not_found)$/i.test(trimmedText(failureOf(error).code)) ||
  UNKNOWN_MODEL.test(`${trimmedText(failureOf(error).upstream)}\n${trimmedText(failureOf(error).message)}`);

/** Whether a request ended by an abort or a time-out rather than by the network. */
export function isAbortLikeError(error: unknown, signal?: AbortSignal | null): boolean {
  const timedOut = /^(?:ABORT_ERR|UND_ERR_(?:HEADERS|BODY)_TIMEOUT)$/;
  return (
    signal?.aborted === true ||
    [error, failureOf(error).cause]
      .map(failureOf)
      .some(({ name, code = "" }) => name === "AbortError" || name === "TimeoutError" || timedOut.test(code))
  );
}

/** A failed task's error in one form; what is neither a text nor a record stays as it is. */
function normalizeTaskError(error: unknown, fallback: string): TaskError {
  if (typeof error === "string" && error.trim()) return { message: redacted(error.trim()), code: null };
  if (!isRecord(error)) return error as TaskError;
  const message = error.message || error.msg || fallback;
  const told = typeof message === "string" ? redacted(message) : message;
  return { message: told, code: error.code || null } as TaskError;
}

/** What a task says beside another state than a failure is passed on as it came. */
export const taskErrorOf = ({ error }: Fields, failed: boolean, fallback: string) =>
  failed && error ? normalizeTaskError(error, fallback) : ((error ?? null) as TaskError | null);

/** What the user is told of every paid request whose fate is unknown. */
export const checkFirstHint = (site: string) =>
  `服务端${MAY_BE_PAID}，请先到 ${site} 核对结果，再决定是否重新提交`;

/** Whether a failed reply is the gateway's own. What stands in front of it answers with pages and forms of its own. */
export const isGatewaysWord = (reply: unknown) => isRecord(at(reply, "error"));

/** A proxy's or a network's page, which knows nothing of keys, quotas and requests. */
export const isWebPage = (reply: unknown) => typeof reply === "string" && reply.trimStart().startsWith("<");

/**
 * Whether a paid request that failed may have been carried out: it has left, and nobody has refused it. Whoever stands
 * between gives up waiting, or breaks down, while the work goes on; only the gateway's own word says that it does not.
 */
export function mayBePaid({ wasSent = true, status = 0, isGatewaysWord = false }) {
  const isRefused = status >= 300 && status < 500 && status !== 408;
  return wasSent && !isRefused && !(isGatewaysWord && [500, 501, 503].includes(status));
}

/** The failure of such a request: nobody may repeat it before they have looked. */
export function unsure(failure: MiraboError, checkFirst: string) {
  const { message, hint: own } = failure;
  const hint = own && !message.includes(own) ? `${own}；${checkFirst}` : checkFirst;
  return new MiraboError(message, { ...failure, hint, noRetrySameRequest: true });
}

/** What came, for whoever looks into a failure. Half a key would not be known as one. */
export const answerStart = (answer: unknown) =>
  redacted(typeof answer === "string" ? answer : JSON.stringify(answer ?? null)).slice(0, 300);

/** A success without an id leads nowhere, and it may have been charged: nobody may send it again. */
export const missingId = (answer: unknown, checkFirst: string, message = "网关没有返回任务 ID") =>
  new MiraboError(message, {
    code: "GATEWAY_BAD_RESPONSE",
    hint: checkFirst,
    noRetrySameRequest: true,
    upstream: answerStart(answer),
  });

/**
 * A list or record of the gateway. A success that is neither came from whoever stands in front of it, or broke off, and
 * must not pass for an empty list.
 */
export function requireAnswer(reply: unknown): object {
  if (typeof reply === "object" && reply !== null) return reply;
  throw new MiraboError("网关的回复不完整", { code: "GATEWAY_BAD_RESPONSE", hint: "检查网络后重试" });
}

/** A provider's error page that came as a normal reply must not pass for the model's answer. */
export function throwIfUpstreamSoftError(text: unknown) {
  const page = detectUpstreamSoftError(text);
  if (page) throw new MiraboError(page.message, page);
}

/** Why a paid request was not sent: the account's quota is used up or cannot be confirmed. */
export class QuotaError extends Error {
  override readonly name = "QuotaError";
  readonly code = "ACCOUNT_QUOTA_REQUIRED";
  constructor(
    message: string,
    readonly status: number,
    /** A passing failure of the read; a later attempt may do better. */
    readonly retryableQuotaRead = false,
  ) {
    super(redacted(message));
  }
}
