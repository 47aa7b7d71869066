import { setTimeout as sleep } from "node:timers/promises";
import { startLimit } from "../base/limit";

/**
 * One signal for a caller's cancellation and a time limit; `renew` begins the limit anew, `stop` lets go of both when
 * the work is done.
 */
export function startDeadline(limit: number, signal?: AbortSignal | null) {
  const controller = new AbortController();
  const cancel = () => controller.abort(signal?.reason);
  const { renew, stop } = startLimit(limit, () =>
    controller.abort(new DOMException("The time limit has passed", "TimeoutError")),
  );
  if (signal?.aborted) cancel();
  else signal?.addEventListener("abort", cancel, { once: true });
  return {
    signal: controller.signal,
    renew,
    stop() {
      stop();
      signal?.removeEventListener("abort", cancel);
    },
  };
}

/** A pause that a signal ends at once, by a rejection. */
export type Delay = (ms: number, signal?: AbortSignal | null) => Promise<unknown>;

export const sleepUnlessAborted: Delay = (ms, signal) =>
  sleep(ms, undefined, { signal: signal ?? undefined });
