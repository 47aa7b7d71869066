import { setTimeout as sleep } from "node:timers/promises";
import type { Refusal } from "../../common/records/browser";
import { steadyNow } from "../../common/steady-time";
import { reasonOf } from "../../common/values";

export const refused = (error: unknown): Refusal => ({ ok: false, error: reasonOf(error) });

/** The same operation, with a failure as its answer. */
export const refusing =
  <Args extends unknown[], Result>(operation: (...args: Args) => Result | Promise<Result>) =>
  async (...args: Args): Promise<Result | Refusal> => {
    try {
      return await operation(...args);
    } catch (error) {
      return refused(error);
    }
  };

export const ignore = () => undefined;

/** Asks again and again until there is an answer; undefined when the time is up. */
export async function until<Answer>(
  limit: number,
  ask: () => Answer | Promise<Answer>,
  pause = 200,
): Promise<NonNullable<Exclude<Answer, false | "">> | undefined> {
  for (const end = steadyNow() + limit; ; await sleep(pause)) {
    const answer = await ask();
    if (answer) return answer as NonNullable<Exclude<Answer, false | "">>;
    if (steadyNow() >= end) return undefined;
  }
}

/**
 * Runs one piece of work after the other. Who is stopped while waiting for its turn hears it at once; work that has
 * begun sees to its signal itself.
 */
export function createQueue() {
  let last: Promise<unknown> = Promise.resolve();
  return <Result>(work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> => {
    let begun = false;
    const stopped = new Promise<never>((_, reject) => {
      const stop = () => !begun && reject(new Error("操作已取消"));
      if (signal?.aborted) stop();
      signal?.addEventListener("abort", stop, { once: true });
    });
    const turn = last.then(() => {
      if (signal?.aborted) return stopped;
      begun = true;
      return work();
    });
    last = turn.catch(ignore);
    return Promise.race([turn, stopped]);
  };
}
