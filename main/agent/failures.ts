import { failureOf } from "../../common/values";
import type { ToolResult } from "../base/tools/record";
import type { Gateway } from "../gateway";
import { normalizeState } from "../stores/ledger-jobs";
import { failure } from "./hand";

/** The failure of a paid request. */
export const failed = (error: unknown, usual: string): ToolResult => ({
  ...failure(error, usual),
  ...(isUnclear(error) && { noRetrySameRequest: true }),
});

/** The request may have been carried out, and charged: only the user can decide to send it again. */
export const isUnclear = (error: unknown) => {
  const { code, noRetrySameRequest } = failureOf(error);
  return noRetrySameRequest === true || code === "TIMEOUT" || code === "EMPTY_RESULT";
};

/** Whether the gateway says so. */
export const hasFailed = (gateway: Pick<Gateway, "getTask">, taskId: string): Promise<boolean> =>
  gateway.getTask(taskId, { source: "watch" }).then(
    ({ state }) => normalizeState(state) === "failed",
    () => false,
  );

/** Of a task that has failed. Only one that the gateway itself has given up is surely free: others may have been made for nobody. */
export const mayBeCharged = async (
  gateway: Pick<Gateway, "getTask">,
  taskId: string,
): Promise<Partial<ToolResult>> => ((await hasFailed(gateway, taskId)) ? {} : { noRetrySameRequest: true });

/** What has been bought arrives by itself, so nobody should buy it again. */
export const underWay = (error: string, fields: object = {}): ToolResult => ({
  ok: false,
  error,
  code: "UNDER_WAY",
  noRetrySameRequest: true,
  ...fields,
});

/** For the last moment before a paid request leaves: what a run does before that may take long. */
export function unlessAborted(signal: AbortSignal | undefined) {
  if (signal?.aborted) throw new Error("已停止，没有提交");
}

/** A request that had not left yet when its run was stopped says so at once. */
const LEAVE_MS = 200;

/** Whoever stops a run does not wait for what it has bought; the work goes on and lands. */
export function unlessStopped(
  work: Promise<ToolResult>,
  signal: AbortSignal | undefined,
  what: string,
  where = "放上画布",
): Promise<ToolResult> {
  return new Promise((resolve, reject) => {
    const leave = () =>
      setTimeout(
        () => resolve(underWay(`已停止等待。已经发出的${what}完成后会自动${where}，费用照常，不要重新生成`)),
        LEAVE_MS,
      );
    work.then(resolve, reject).finally(() => signal?.removeEventListener("abort", leave));
    if (signal?.aborted) leave();
    else signal?.addEventListener("abort", leave, { once: true });
  });
}
