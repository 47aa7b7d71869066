import { MiraboError } from "./errors";

export interface KeyPoolOptions {
  /** The keys of the pool, in order. */
  keys: () => string[];
  /** How many requests one key carries at once; 0 is any number. */
  concurrency: number;
  /** How long a request waits for a slot before it gives up, in milliseconds. */
  slotWaitTimeout: number;
}

interface Slot {
  active: number;
  waiters: (() => void)[];
}

const HEALTHY = 0;
export const DEAD = 1;

export type KeyPool = ReturnType<typeof createKeyPool>;

/** Which key the next request uses: health and load of every key, kept for the life of the process. */
export function createKeyPool({ keys, concurrency, slotWaitTimeout }: KeyPoolOptions) {
  const ranks = new Map<string, number>();
  const slots = new Map<string, Slot>();

  const keyRank = (key: string) => ranks.get(key) ?? HEALTHY;
  const activeOf = (key: string) => slots.get(key)?.active ?? 0;

  function slotOf(key: string): Slot {
    const slot = slots.get(key) ?? { active: 0, waiters: [] };
    slots.set(key, slot);
    return slot;
  }

  const orderedKeysForGeneration = () =>
    [...keys()].sort(
      (a, b) => keyRank(a) - keyRank(b) || (keyRank(a) === HEALTHY ? activeOf(a) - activeOf(b) : 0),
    );

  function releaseOf(slot: Slot) {
    let released = false;
    return () => {
      if (released) return;
      released = true;
      slot.active -= 1;
      slot.waiters.shift()?.();
    };
  }

  /** A turn of this key; the answer gives it back. */
  function acquireSlot(key: string, waitTimeoutMs = slotWaitTimeout): Promise<() => void> {
    if (concurrency <= 0) return Promise.resolve(() => undefined);
    const slot = slotOf(key);
    return new Promise((resolve, reject) => {
      let timer: ReturnType<typeof setTimeout> | undefined;
      const start = () => {
        clearTimeout(timer);
        slot.active += 1;
        resolve(releaseOf(slot));
      };
      if (slot.active < concurrency) return start();
      slot.waiters.push(start);
      if (waitTimeoutMs <= 0) return;
      timer = setTimeout(() => {
        slot.waiters.splice(slot.waiters.indexOf(start), 1);
        reject(
          new MiraboError("并发队列排太久，这次没等到槽位（请求还没发出去，不扣费）", {
            code: "SLOT_TIMEOUT",
            hint: `同一把 Key 最多 ${concurrency} 路并发；等前面的任务出完再试，或再加一把 Key`,
          }),
        );
      }, waitTimeoutMs);
    });
  }

  return {
    keyRank,
    markKeyOk: (key: string) => void ranks.delete(key),
    /** Only a failure of the key itself counts against it. */
    markKeyFailed(key: string, status?: number) {
      if (status === 401 || status === 403 || status === 429) ranks.set(key, DEAD);
    },
    orderedKeysForGeneration,
    pickKeyForGeneration: () => orderedKeysForGeneration()[0] ?? "",
    acquireSlot,
  };
}
