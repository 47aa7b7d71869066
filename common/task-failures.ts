import { failureOf } from "./values";

/**
 * What the gateway answered about a task; 0 for anything else. Who stands in front of it has a status for everything
 * too, and so has a finished task's file, but neither knows the task.
 */
export function taskStatusOf(error: unknown): number {
  const { isGatewaysWord, status = 0 } = failureOf(error);
  return isGatewaysWord ? status : 0;
}

/** The gateway was there and knows nothing of the task; a key or an account may be in order again tomorrow. */
export const isUnknownTask = (error: unknown): boolean => [400, 404, 410].includes(taskStatusOf(error));

/** In these words a card says that nobody knows whether its order was carried out. */
export const MAY_BE_PAID = "可能已经生成并计费";
export const NO_TASK = "提交一直没有返回任务号";
export const isFateOpen = ({ status, error }: { status?: string; error?: string }): boolean =>
  status === "error" && [MAY_BE_PAID, NO_TASK].some((words) => error?.includes(words));

/** Of cutting voices out of a film: it holds none, however often somebody listens. */
export const isNobodyHeard = (error: unknown): boolean =>
  ["NO_AUDIO", "TOO_SHORT", "NO_DIALOGUE", "NO_VALID_CLIPS"].includes(failureOf(error).code ?? "");
