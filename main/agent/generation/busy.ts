import { isVideoRateLimitError, rateLimitRetryDelayMs } from "../../../common/busy-gateway";
import type { ToolResult } from "../../base/tools/record";
import { unlessAborted } from "../failures";
import type { AgentContext } from "../types";
import { AFTER_NEWS } from "../unattended";

const MAX_WAITS = 24;
const HAS_NEWS = "HAS_NEWS";

const untilStopped = (signal: AbortSignal | undefined) =>
  new Promise<void>((resolve) => signal?.addEventListener("abort", () => resolve(), { once: true }));

/** The card says only why nothing was sent; the model also learns what to make of it. */
export const withAdvice = (answer: ToolResult): ToolResult =>
  answer.code === HAS_NEWS ? { ...answer, error: `${answer.error}。${AFTER_NEWS}` } : answer;

/**
 * Asks a busy gateway again: it has carried out nothing, so that costs nothing. Once the run is stopped nothing leaves
 * any more, nor before it knows what its sender has written meanwhile.
 */
export async function whenFree<T>(
  submit: () => Promise<T>,
  { signal, callId, hearNews }: Pick<AgentContext, "signal" | "callId" | "hearNews">,
  { wait, busy }: { wait(ms: number): Promise<unknown>; busy(): void },
): Promise<T> {
  const stopped = untilStopped(signal);
  for (let waits = 0; ; waits += 1) {
    unlessAborted(signal);
    const news = waits > 0 && hearNews?.(callId);
    if (news) throw Object.assign(new Error(`没有提交，也没有扣费：${news}`), { code: HAS_NEWS });
    try {
      return await submit();
    } catch (error) {
      if (!isVideoRateLimitError(error) || waits >= MAX_WAITS) throw error;
      if (waits === 0) busy();
      await Promise.race([wait(rateLimitRetryDelayMs(error, { max: 20_000 })), stopped]);
    }
  }
}
