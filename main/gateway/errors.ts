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
}

/** The gateway client's error: a message for the user, a code for programs, a hint what to do. */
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

  constructor(message: string, options: MiraboErrorOptions = {}) {
    super(message);
    this.status = options.status ?? 0;
    this.code = options.code || "ERROR";
    this.hint = options.hint ?? "";
    this.upstream = options.upstream ?? "";
    const { noRetrySameRequest, oversizedPrompt, requestId, upstreamStatus, recoveryId } = options;
    Object.assign(
      this,
      noRetrySameRequest && { noRetrySameRequest: true },
      oversizedPrompt && { oversizedPrompt: true },
      requestId && { requestId },
      upstreamStatus && { upstreamStatus },
      recoveryId !== undefined && recoveryId !== "" && { recoveryId: String(recoveryId) },
    );
  }
}

export const cancelled = () => new MiraboError("已停止生成", { code: "CANCELLED" });
