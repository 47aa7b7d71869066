import type { IncomingHttpHeaders } from "node:http";

/** One thing that goes wrong on purpose, for as many matching requests as `times` says (0: until it is cleared). */
export interface Fault {
  /** Matches every path that begins so. */
  path: string;
  method?: string;
  /** Only requests with this gateway key. */
  key?: string;
  /** Only requests with this text in their body. */
  containing?: string;
  times?: number;
  /** Let so many matching requests pass first. */
  after?: number;
  /**
   * Milliseconds before the work begins, or until the faults are cleared; it is done and charged even when the caller
   * gave up meanwhile.
   */
  delay?: number;
  /** Answered in place of the work: nothing is done or charged. */
  status?: number;
  code?: string;
  message?: string;
  body?: unknown;
  /** The connection is lost before the work is done, or after it was done and charged. */
  lose?: "request" | "reply";
  /** The reply breaks off after so many bytes. */
  cut?: number;
}

export type Faults = ReturnType<typeof createFaults>;

export function createFaults() {
  let faults: Fault[] = [];
  const waiting = new Set<() => void>();
  return {
    add: (fault: Fault) => void faults.push({ ...fault }),
    clear() {
      faults = [];
      for (const goOn of waiting) goOn();
    },
    /** How many requests a delay holds back at this moment. */
    delayed: () => waiting.size,
    /** Settles when the delay is over, the caller has gone or the faults are cleared. */
    wait: (delay: number, gone: AbortSignal) =>
      new Promise<void>((resolve) => {
        const goOn = () => {
          clearTimeout(timer);
          waiting.delete(goOn);
          resolve();
        };
        const timer = setTimeout(goOn, delay);
        waiting.add(goOn);
        if (gone.aborted) goOn();
        else gone.addEventListener("abort", goOn, { once: true });
      }),
    take(method: string, path: string, headers: IncomingHttpHeaders, body: Buffer): Fault | undefined {
      const fault = faults.find(
        (one) =>
          path.startsWith(one.path) &&
          !path.startsWith("/practice/") &&
          (!one.method || one.method === method) &&
          body.includes(one.containing ?? "") &&
          (!one.key || headers.authorization === `Bearer ${one.key}`),
      );
      if (!fault) return undefined;
      if (fault.after) {
        fault.after -= 1;
        return undefined;
      }
      if (fault.times !== 0) {
        fault.times = (fault.times ?? 1) - 1;
        if (fault.times === 0) faults = faults.filter((one) => one !== fault);
      }
      return fault;
    },
  };
}
