import { cancelled } from "./errors";

export interface PacingConfig {
  /** 0 turns pacing off. */
  intervalMs: number;
  batchSize: number;
}

/** Waits until the caller may send its request; an aborted caller stops waiting and uses up no turn. */
export type Pace = (signal?: AbortSignal) => Promise<void>;

const IMAGE_REQUEST_INTERVAL_MS = 4000;
const GENERATION_BATCH_SIZE = 2;

function numberFrom(text: string | undefined, least: number, fallback: number): number {
  const value = text === undefined || text.trim() === "" ? Number.NaN : Number(text);
  return Number.isFinite(value) && value >= least ? value : fallback;
}

/** A defined first variable hides the older second one, even when it is empty. */
export function configuredGenerationPacing(env: NodeJS.ProcessEnv = process.env): PacingConfig {
  const interval = env.KELVO_GENERATION_INTERVAL_MS ?? env.KELVO_IMAGE_INTERVAL_MS;
  return {
    intervalMs: numberFrom(interval, 0, IMAGE_REQUEST_INTERVAL_MS),
    batchSize: Math.floor(numberFrom(env.KELVO_GENERATION_BATCH_SIZE, 1, GENERATION_BATCH_SIZE)),
  };
}

/** For what comes before a request: whoever stops learns at once that nothing has left. */
export function untilStopped<T>(work: Promise<T>, signal?: AbortSignal): Promise<T> {
  if (!signal) return work;
  return new Promise((resolve, reject) => {
    const stop = () => reject(cancelled());
    signal.addEventListener("abort", stop, { once: true });
    if (signal.aborted) stop();
    work.then(resolve, reject).finally(() => signal.removeEventListener("abort", stop));
  });
}

const timer = (ms: number) => new Promise<unknown>((resolve) => setTimeout(resolve, ms));

/** At most one batch of requests leaves in each interval, however many are submitted at once. */
export function createBatchIntervalWaiter(
  getConfig: () => PacingConfig,
  { now = () => performance.now(), wait = timer } = {},
): Pace {
  let turns: Promise<void> = Promise.resolve();
  let batch: { start: number; passes: number } | undefined;

  async function turn(signal?: AbortSignal) {
    const { intervalMs, batchSize } = getConfig();
    if (signal?.aborted || !(intervalMs > 0)) return;
    if (!batch || (batch.passes > 0 && now() - batch.start >= intervalMs))
      batch = { start: now(), passes: 0 };
    if (batch.passes >= Math.max(1, Math.floor(batchSize))) {
      await wait(Math.max(0, batch.start + intervalMs - now()));
      batch = { start: now(), passes: 0 };
      if (signal?.aborted) return;
    }
    batch.passes += 1;
  }

  return (signal) => {
    const mine = turns.then(() => turn(signal));
    turns = mine.catch(() => {});
    return untilStopped(mine, signal);
  };
}
