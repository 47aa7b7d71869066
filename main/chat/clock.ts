import { startLimit } from "../base/limit";

/** Time as the limits of a chat see it; tests need not sit through it. */
export interface Clock {
  /** Milliseconds since any fixed moment. */
  now(): number;
  /** Answers how to call it off. */
  after(ms: number, ring: () => void): () => void;
}

export const systemClock: Clock = {
  now: () => performance.now(),
  after: (ms, ring) => startLimit(ms, ring).stop,
};
