/*
 * Spares a chat the question for its text quota while an earlier answer still holds. A request
 * first looks in the cache, then joins a check already running for the same address, key and
 * scope, and starts a new one only when there is neither. Each waiter can leave by its own signal,
 * and the shared request is aborted once the last of them has left that way. A balance below
 * `minLeft` never enters the cache, so the next chat asks again.
 */
import { steadyNow } from "../../common/steady-time";
import { directFetch } from "./direct-fetch";
import { quotaCheckCancelled, type RequireQuota } from "./quota";
import type { QuotaBuckets } from "./types";

const MAX_ENTRIES = 64;

export interface ChatQuotaOptions {
  requireQuota: RequireQuota;
  /** How long a comfortable balance is believed. */
  ttl: number;
  /** A balance below this is asked for anew each time. */
  minLeft: number;
  now?: () => number;
}

interface SharedCheck {
  controller: AbortController;
  waiters: Set<unknown>;
  promise: Promise<QuotaBuckets>;
}

/** Without a scope nothing ties two requests together, so each is checked on its own. */
const cacheKeyOf = (baseUrl: string, key: string, scope?: string) =>
  key && scope ? JSON.stringify([baseUrl, key, scope]) : "";

export type ChatQuota = ReturnType<typeof createChatQuota>;

/** An agent run sends many chats in a row; while the text quota is comfortable only the first asks for it. */
export function createChatQuota({ requireQuota, ttl, minLeft, now = steadyNow }: ChatQuotaOptions) {
  const cache = new Map<string, { quota: QuotaBuckets; at: number }>();
  const checks = new Map<string, SharedCheck>();

  async function check(baseUrl: string, key: string, cacheKey: string, signal?: AbortSignal | null) {
    let reads = 0;
    const quota = await requireQuota({
      baseUrl,
      key,
      bucket: "tokens",
      signal,
      retryTransient: true,
      // The second read of a check goes by `directFetch`, the first and any after the second by
      // the global `fetch`.
      fetchImpl: (address, init) => ((reads += 1) === 2 ? directFetch : fetch)(address, init),
    });
    if (cacheKey && quota.tokens.left >= minLeft) {
      // A Map keeps the order of insertion, so its first key is the oldest. An outdated entry is
      // deleted before its check starts, and therefore comes back at the end.
      if (cache.size >= MAX_ENTRIES) cache.delete(cache.keys().next().value!);
      cache.set(cacheKey, { quota, at: now() });
    }
    return quota;
  }

  function shareCheck(baseUrl: string, key: string, cacheKey: string): SharedCheck {
    const running = checks.get(cacheKey);
    if (running) return running;
    const controller = new AbortController();
    const promise = check(baseUrl, key, cacheKey, controller.signal);
    const shared: SharedCheck = { controller, waiters: new Set(), promise };
    checks.set(cacheKey, shared);
    const forget = () => drop(cacheKey, shared);
    // Handling both outcomes also keeps a failed check from raising an unhandled rejection here;
    // the waiters get the failure from `promise` itself.
    promise.then(forget, forget);
    return shared;
  }

  function drop(cacheKey: string, shared: SharedCheck) {
    // An abandoned check may settle after a newer one has taken its key; the comparison keeps it
    // from removing that one.
    if (checks.get(cacheKey) === shared) checks.delete(cacheKey);
  }

  async function requireChatQuota(
    baseUrl: string,
    key: string,
    signal?: AbortSignal | null,
    scope?: string,
  ): Promise<QuotaBuckets> {
    if (signal?.aborted) throw quotaCheckCancelled();
    const cacheKey = cacheKeyOf(baseUrl, key, scope);
    if (!cacheKey) return check(baseUrl, key, "", signal);
    const known = cache.get(cacheKey);
    // With a `ttl` of 1000, an entry made at 5000 is still served at 5999 and asked for anew at
    // 6000.
    if (known && now() - known.at < ttl) return known.quota;
    cache.delete(cacheKey);

    const shared = shareCheck(baseUrl, key, cacheKey);
    const waiter = {};
    shared.waiters.add(waiter);
    let stop = () => {};
    try {
      return await Promise.race([
        shared.promise,
        new Promise<never>((_, reject) => {
          stop = () => {
            shared.waiters.delete(waiter);
            if (!shared.waiters.size) {
              // Whoever comes now needs a check that is still alive.
              drop(cacheKey, shared);
              shared.controller.abort();
            }
            reject(quotaCheckCancelled());
          };
          signal?.addEventListener("abort", stop, { once: true });
        }),
      ]);
    } finally {
      // A caller's signal may outlive this request by many chats, so the listener must not stay on
      // it.
      signal?.removeEventListener("abort", stop);
      shared.waiters.delete(waiter);
    }
  }

  return {
    requireChatQuota,
    invalidateChatQuotaCache: (baseUrl: string, key: string, scope?: string) =>
      void cache.delete(cacheKeyOf(baseUrl, key, scope)),
  };
}
