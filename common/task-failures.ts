import { failureOf } from "./values";

/** What the gateway answered about a task; 0 for anything else. A finished task's file has a status of its own. */
export function taskStatusOf(error: unknown): number {
  const { code, status = 0 } = failureOf(error);
  return code === "DOWNLOAD_FAILED" ? 0 : status;
}

/** The gateway was there and knows nothing of the task; a key or an account may be in order again tomorrow. */
export const isUnknownTask = (error: unknown): boolean => [400, 404, 410].includes(taskStatusOf(error));
