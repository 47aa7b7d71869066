import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";
import { unlessAborted } from "../failures";

const MAX_WAITS = 24;

const untilStopped = (signal: AbortSignal | undefined) =>
  new Promise<void>((resolve) => signal?.addEventListener("abort", () => resolve(), { once: true }));

/**
 * Asks a busy gateway again: it has carried out nothing, so that costs nothing. Once the run is stopped nothing leaves
 * any more.
 */
export async function whenFree<T>(
  submit: () => Promise<T>,
  options: { wait(ms: number): Promise<unknown>; signal?: AbortSignal; busy(): void },
): Promise<T> {
  const { wait, signal, busy } = options;
  const stopped = untilStopped(signal);
  for (let waits = 0; ; waits += 1) {
    unlessAborted(signal);
    try {
      return await submit();
    } catch (error) {
      if (!isVideoRateLimitError(error) || waits >= MAX_WAITS) throw error;
      if (waits === 0) busy();
      await Promise.race([wait(rateLimitRetryDelayMs(error, { max: 20_000 })), stopped]);
    }
  }
}
