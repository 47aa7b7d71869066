import { failureOf } from "../../../common/values";
import type { Run } from "./state";

/**
 * Waits for the user. Who fails to ask, a stopped run and, where a limit is given, the clock all answer with
 * `nobody`; the time does not count as the run's own.
 */
export async function pausedFor<Answer>(
  run: Run,
  ask: () => Promise<Answer>,
  nobody: Answer,
  limit = 0,
): Promise<Answer> {
  const { signal } = run.input;
  if (signal?.aborted) return nobody;
  const since = Date.now();
  let timer: NodeJS.Timeout | undefined;
  let stop: (() => void) | undefined;
  try {
    return await new Promise<Answer>((resolve, reject) => {
      stop = () => resolve(nobody);
      signal?.addEventListener("abort", stop, { once: true });
      if (limit > 0) timer = setTimeout(stop, limit);
      ask().then(resolve, reject);
    });
  } catch (error) {
    run.services.log(`[agent] 无法询问用户：${failureOf(error).message}`);
    return nobody;
  } finally {
    clearTimeout(timer);
    signal?.removeEventListener("abort", stop!);
    run.state.pausedMs += Date.now() - since;
  }
}

/** Returns early when the run is stopped. */
export function restFor(ms: number, signal?: AbortSignal): Promise<void> {
  return new Promise((resolve) => {
    const end = () => {
      clearTimeout(timer);
      signal?.removeEventListener("abort", end);
      resolve();
    };
    const timer = setTimeout(end, ms);
    signal?.addEventListener("abort", end, { once: true });
    if (signal?.aborted) end();
  });
}
