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
