/*
 * Passes news of submissions on to one installed set of listeners, and turns an exception from a
 * listener into a warning line.
 */
import { reasonOf } from "../../common/values";
import type { GenerationClient, GenerationHooks, GenerationSubmission } from "./types";

export type GatewayHooks = ReturnType<typeof createHooks>;

/** Tells whoever follows submissions about them; the gateway has accepted the task, whatever a listener does. */
export function createHooks(warn: (line: string) => void) {
  let hooks: GenerationHooks = {};
  const guarded = (call: () => void) => {
    try {
      call();
    } catch (error) {
      warn(`[mirabo] 生成登记失败：${reasonOf(error)}`);
    }
  };
  return {
    // Replaces the earlier listeners as a whole; a missing value removes them. The functions below
    // look the listeners up at each call, so copies spread into the services before the
    // installation still reach the new ones.
    setGenerationHooks: (installed: GenerationHooks) => void (hooks = installed ?? {}),
    onSubmitting: (client?: GenerationClient) => guarded(() => hooks.onSubmitting?.(client)),
    onSubmitEnd: (client?: GenerationClient) => guarded(() => hooks.onSubmitEnd?.(client)),
    onSubmitted: (submission: GenerationSubmission) => guarded(() => hooks.onSubmitted?.(submission)),
  };
}
