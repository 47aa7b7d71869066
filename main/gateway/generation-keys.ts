import { failureOf } from "../../common/values";
import { MiraboError } from "./errors";
import type { GatewayConfig } from "./types";

interface KeyRun {
  config: Pick<GatewayConfig, "acquireSlot" | "isKeyLevelError">;
  keys: string[];
  /** An outside agent's job has one key, and its failure is the job's. */
  scoped?: boolean;
  /** Whether the next key is tried when this one has no free slot. */
  busyKeyMovesOn?: boolean;
}

/**
 * Sends a paid request with one key after another. Only a refusal that belongs to the key lets the next one try:
 * after anything else the request may have been charged already.
 */
export async function withGenerationKeys<T>(
  { config, keys, scoped, busyKeyMovesOn }: KeyRun,
  submit: (key: string) => Promise<T>,
): Promise<T> {
  let kept: unknown;
  for (const key of keys) {
    let release: () => void;
    try {
      release = await config.acquireSlot(key);
    } catch (error) {
      if (!busyKeyMovesOn) throw error;
      kept ??= error;
      continue;
    }
    try {
      return await submit(key);
    } catch (error) {
      const { noRetrySameRequest, status } = failureOf(error);
      if (scoped || noRetrySameRequest || !config.isKeyLevelError(error)) throw error;
      // A rate limit says more than the spare keys that were refused after it.
      if (!kept || status === 429) kept = error;
    } finally {
      release();
    }
  }
  throw kept ?? new MiraboError("所有密钥并发配额已满", { code: "RATE_LIMITED", hint: "稍后重试" });
}
