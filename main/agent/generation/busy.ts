import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";

const MAX_WAITS = 24;

/** Asks a busy gateway again: it has carried out nothing, so that costs nothing. */
export async function whenFree<T>(
  submit: () => Promise<T>,
  options: { wait(ms: number): Promise<unknown>; signal?: AbortSignal; busy(): void },
): Promise<T> {
  for (let waits = 0; ; waits += 1) {
    try {
      return await submit();
    } catch (error) {
      if (!isVideoRateLimitError(error) || waits >= MAX_WAITS || options.signal?.aborted) throw error;
      if (waits === 0) options.busy();
      await options.wait(rateLimitRetryDelayMs(error, { max: 20_000 }));
    }
  }
}
