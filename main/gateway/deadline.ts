import { setTimeout as sleep } from "node:timers/promises";

/** A timer that comes later than this found the computer asleep. */
const ASLEEP = 5000;

/**
 * One signal for a caller's cancellation and a time limit; `renew` begins the limit anew, `stop` lets go of both when
 * the work is done.
 */
export function startDeadline(limit: number, signal?: AbortSignal | null) {
  const controller = new AbortController();
  const cancel = () => controller.abort(signal?.reason);
  let begun = performance.now();
  const timer = setTimeout(() => {
    // What was answered meanwhile is read only after this, and it may be paid for.
    if (performance.now() - begun > limit + ASLEEP) renew();
    else controller.abort(new DOMException("The time limit has passed", "TimeoutError"));
  }, limit);
  function renew() {
    begun = performance.now();
    timer.refresh();
  }
  if (signal?.aborted) cancel();
  else signal?.addEventListener("abort", cancel, { once: true });
  return {
    signal: controller.signal,
    renew,
    stop() {
      clearTimeout(timer);
      signal?.removeEventListener("abort", cancel);
    },
  };
}

/** A pause that a signal ends at once, by a rejection. */
export type Delay = (ms: number, signal?: AbortSignal | null) => Promise<unknown>;

export const sleepUnlessAborted: Delay = (ms, signal) =>
  sleep(ms, undefined, { signal: signal ?? undefined });
