import type { ErrorRecord } from "../../common/channels/define";
import { redacted, redactedWithin } from "../base/redact";

interface AuthErrorOptions {
  status?: number;
  code?: string;
  hint?: string;
  details?: object | null;
}

/** The account's error type; `details` is what the site said with a refusal. Neither repeats a key of ours. */
export class MiraboAuthError extends Error {
  override readonly name = "MiraboAuthError";
  readonly status: number;
  readonly code: string;
  readonly hint: string;
  readonly details: object | null;

  constructor(
    message: string,
    { status = 0, code = "ERROR", hint = "", details = null }: AuthErrorOptions = {},
  ) {
    super(redacted(message));
    this.status = status;
    this.code = code;
    this.hint = hint;
    this.details = redactedWithin(details);
  }
}

export const accountChanged = (message = "Kelvo Design 账号已切换") =>
  new MiraboAuthError(message, { status: 401, code: "ACCOUNT_CHANGED" });

export const statusOf = (error: unknown) => Number((error as { status?: unknown } | null)?.status) || 0;
export const codeOf = (error: unknown) => String((error as { code?: unknown } | null)?.code ?? "");
export const messageOf = (error: unknown) => String((error as { message?: unknown } | null)?.message ?? "");

/** The site gave no HTTP answer, or its answer broke off. */
export const isNetworkFailure = (error: unknown) => statusOf(error) === 0;

/** An error as the account's pages receive it. */
export const errorRecord = (error: unknown, fallback: string): ErrorRecord => ({
  message: messageOf(error) || fallback,
  code: codeOf(error) || "ERROR",
  status: statusOf(error),
});
