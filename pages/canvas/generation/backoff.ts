import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";
import { isFinalImageError, isTransientImageError } from "./failures";
import { sleepCancellableSlice } from "./runs";

export interface Pause {
  /** The gateway is busy, or the request failed on its way. */
  kind: "rate" | "transient";
  /** The how manieth pause of its kind. */
  count: number;
  max: number;
}

export interface BackoffOptions {
  maxRateAttempts?: number;
  maxTransientAttempts?: number;
  isCancelled?(): boolean;
  /** Waits; answers false when cancelled. */
  waitSlice?(ms: number): Promise<boolean>;
  onWait?(pause: Pause): void;
  /** Before every attempt but the first. */
  onResume?(): void;
}

/** Sends an image request until it is answered; nothing when it was cancelled in between. */
export async function runWithImageBackoff<Reply>(
  attempt: () => Promise<Reply>,
  options: BackoffOptions = {},
): Promise<Reply | undefined> {
  const { maxRateAttempts = 16, maxTransientAttempts = 3, isCancelled = () => false } = options;
  const waitSlice = options.waitSlice ?? ((ms) => sleepCancellableSlice(ms, isCancelled));
  const pauses = { rate: 0, transient: 0 };

  async function pause(kind: Pause["kind"], error: unknown) {
    const max = kind === "rate" ? maxRateAttempts : maxTransientAttempts;
    if (pauses[kind] >= max) throw error;
    pauses[kind] += 1;
    const count = pauses[kind];
    options.onWait?.({ kind, count, max });
    return waitSlice(
      kind === "rate"
        ? rateLimitRetryDelayMs(error, { fallback: 6000, max: 20_000 })
        : Math.min(8000, 1500 * 2 ** (count - 1)),
    );
  }

  for (let first = true; !isCancelled(); first = false) {
    if (!first) {
      options.onResume?.();
      if (isCancelled()) return undefined;
    }
    try {
      return await attempt();
    } catch (error) {
      if (isCancelled()) return undefined;
      if (isFinalImageError(error)) throw error;
      const isBusy = isVideoRateLimitError(error);
      if (!isBusy && !isTransientImageError(error)) throw error;
      if (!(await pause(isBusy ? "rate" : "transient", error))) return undefined;
    }
  }
  return undefined;
}
