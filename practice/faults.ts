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
  /** Milliseconds before the work begins; it is done and charged even when the caller gave up meanwhile. */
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

export function createFaults() {
  let faults: Fault[] = [];
  return {
    add: (fault: Fault) => void faults.push({ ...fault }),
    clear: () => void (faults = []),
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
