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
