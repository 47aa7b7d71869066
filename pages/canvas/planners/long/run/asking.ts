import { LONGFORM_PLANNER_MODEL } from "../../../../../common/models/catalogue";
import type { Canvas } from "../../../core/canvas";

/* What a film asks its planner's model before something is ordered. Without an answer it goes on. */

/** An agent that orders a clip waits no longer than 20 seconds. */
const LONGEST_MS = 10_000;

/** What shows where it was ordered, until there is an answer. */
export const ASKING = "正在看换了谁…";

/** The questions that are under way: whoever orders two segments one after the other asks once about both. */
const asked = new Map<string, Promise<string>>();

export function answerTo(canvas: Canvas, system: string, message: string): Promise<string> {
  const running = asked.get(message);
  if (running) return running;
  const wish = { system, model: LONGFORM_PLANNER_MODEL, maxTokens: 1500, timeout: LONGEST_MS, message };
  const request = canvas.bridge?.mirabo.planChat(wish);
  // The limit of a request begins only when it leaves, after the account was asked.
  const late = new Promise<undefined>((resolve) => setTimeout(resolve, LONGEST_MS));
  const answer = Promise.race([request, late])
    .then((reply) => reply?.content ?? "")
    .catch(() => "")
    .finally(() => {
      asked.delete(message);
      void canvas.ui.refreshAccountSession();
    });
  asked.set(message, answer);
  return answer;
}
