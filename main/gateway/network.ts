import { failureOf, trimmedText } from "../../common/values";
import type { Delay } from "./deadline";
import { type DirectInit, directFetch } from "./direct-fetch";
import { isAbortLikeError } from "./errors";

/** What went wrong on the way: the cause says it better than the failure around it. */
export function describeNetworkError(error: unknown): { netCode: string; detail: string } {
  const source = failureOf(error).cause ?? error;
  return { netCode: trimmedText(failureOf(source).code), detail: trimmedText(failureOf(source).message) };
}

const NEVER_CONNECTED = /^(?:ECONNREFUSED|ENOTFOUND|EAI_AGAIN|E(?:HOST|NET)UNREACH|UND_ERR_CONNECT_TIMEOUT)$/;

/** Nothing has left: what was to be sent can be sent again. */
export const wasNeverConnected = (error: unknown) =>
  NEVER_CONNECTED.test(describeNetworkError(error).netCode);

/** The same for the user, short and in brackets; empty when nothing is known. */
export function networkReason(error: unknown): string {
  const { netCode, detail } = describeNetworkError(error);
  const reason = [netCode, detail].filter(Boolean).join(": ").slice(0, 140);
  return reason && `（${reason}）`;
}

/** An address for the log: signed links carry their signature in the query. */
export function loggedAddress(address: string): string {
  return address.replace(/[?#].*$/s, "").replace(/\/\/[^/@]*@/, "//");
}

/** The date by the clock of whoever answered; NaN when the answer has none. */
export const answeredAt = ({ headers }: Response) => Date.parse(headers.get("date") ?? "");

export type ResilientFetch = (address: string, init?: DirectInit) => Promise<Response>;

/**
 * The platform's `fetch`; a read that the network broke is tried again over fresh connections. Anything else is
 * sent once: it may have been carried out, and paid for, although no answer came.
 */
export function createResilientFetch(delay: Delay, warn: (line: string) => void): ResilientFetch {
  const report = (address: string, error: unknown) => {
    const { netCode, detail } = describeNetworkError(error);
    warn(`[mirabo][network] fetch failed (${loggedAddress(address)}): ${netCode || "ERR"} ${detail}`);
  };

  return async function resilientFetch(address, init = {}) {
    if (!/^(?:GET|HEAD)$/i.test(init.method ?? "GET")) return directFetch(address, init);
    let first: unknown;
    for (const attempt of [fetch, directFetch]) {
      try {
        return await attempt(address, init);
      } catch (error) {
        if (isAbortLikeError(error, init.signal)) throw error;
        report(address, error);
        first ??= error;
      }
    }
    await delay(600, init.signal).catch(() => {
      throw first;
    });
    return directFetch(address, init);
  };
}
