import type { MiraboPublicConfig } from "../../../common/channels/mirabo";
import { isMossModelId } from "../../../common/models/catalogue-rules";
import { type Canvas, extend } from "../core/canvas";
import { inner } from "./inner";

/** The most generations that ever talk to the gateway at once; planners start as many submissions. */
export const GENERATION_LIMIT_MAX = 20;

export interface PoolPlace {
  /** The place in the line; 0 when nobody needs to wait. */
  place: number;
  /** Answers when it is this job's turn; the function gives the slot back. */
  slot: Promise<() => void>;
}

/** Generations beyond what the gateway's keys carry wait here, in the order in which they came. */
export function createGenerationPool() {
  const waiting: { isMoss: boolean; start(): void }[] = [];
  let active = 0;
  let activeMoss = 0;
  // Until the configuration has been read nobody needs to wait.
  let limit = Number.POSITIVE_INFINITY;
  let mossLimit = 0;

  /** Speech over its own keys has a count of its own. */
  const isFull = (isMoss: boolean) =>
    isMoss ? activeMoss >= limit + mossLimit : active - activeMoss >= limit;

  function pump() {
    for (let job = next(); job; job = next()) job.start();
  }
  function next() {
    const place = waiting.findIndex(({ isMoss }) => !isFull(isMoss));
    return place < 0 ? undefined : waiting.splice(place, 1)[0];
  }

  function acquire(isMoss: boolean): Promise<() => void> {
    return new Promise((resolve) => {
      const start = () => {
        active += 1;
        if (isMoss) activeMoss += 1;
        let held = true;
        resolve(() => {
          if (!held) return;
          held = false;
          active -= 1;
          if (isMoss) activeMoss -= 1;
          pump();
        });
      };
      waiting.push({ isMoss, start });
      pump();
    });
  }

  return {
    enter(isMoss = false): PoolPlace {
      const place = isFull(isMoss) ? waiting.length + 1 : 0;
      return { place, slot: acquire(isMoss) };
    },
    setLimits(general: number, moss: number) {
      limit = general;
      mossLimit = moss;
      pump();
    },
  };
}

declare module "../core/canvas" {
  interface Canvas {
    /** Reads the gateway's configuration, and from it how much its keys carry. Nothing when it cannot be read. */
    syncGenerationLimit(): Promise<MiraboPublicConfig | undefined>;
  }
}

/** What so many keys carry; none given is any number. */
const capacity = (keys: number, perKey: number, otherwise: number) =>
  perKey > 0 ? Math.min(GENERATION_LIMIT_MAX, keys * perKey) : otherwise;

export function installPool(canvas: Canvas) {
  const pool = createGenerationPool();
  extend(canvas, {
    async syncGenerationLimit() {
      const config = await canvas.bridge?.mirabo.config().catch(() => undefined);
      if (!config) return undefined;
      const { keyCount, keyConcurrency, mossKeyCount, mossKeyConcurrency } = config;
      const isDirect = (config.mossRoute as string) === "direct";
      pool.setLimits(
        capacity(Math.max(1, keyCount || 0), keyConcurrency, Number.POSITIVE_INFINITY),
        isDirect ? capacity(mossKeyCount, mossKeyConcurrency, 0) : 0,
      );
      return config;
    },
  });
  extend(inner(canvas), {
    enterGenerationPool: (node) => pool.enter(isMossModelId(node?.modelId)),
    async inPool(run, { slot }, work) {
      const release = await slot;
      try {
        if (!run.isCurrent()) return;
        run.show({ queuedFor: 0 });
        await work();
      } finally {
        release();
      }
    },
  });
}

/** Works through items with so many workers, which begin one after the other. */
export async function runConcurrentPool<Item>(
  items: readonly Item[] | undefined,
  concurrency: number,
  worker: (item: Item, index: number) => unknown,
  staggerMs = 900,
): Promise<void> {
  const list = Array.isArray(items) ? items : [];
  const workers = Math.max(1, Math.min(Number(concurrency) || 3, list.length));
  let cursor = 0;
  async function work(place: number) {
    if (place > 0 && staggerMs > 0) await new Promise((resolve) => setTimeout(resolve, place * staggerMs));
    while (cursor < list.length) {
      const index = cursor;
      cursor += 1;
      await worker(list[index], index);
    }
  }
  if (list.length > 0) await Promise.all(Array.from({ length: workers }, (_, place) => work(place)));
}
