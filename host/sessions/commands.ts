import type { Devtools } from "../browser/devtools";

export type Send = <Result = unknown>(method: string, params?: object, timeoutMs?: number) => Promise<Result>;

/** The events of one debugger session, by their names. */
export type Listeners = Record<string, (params: never) => unknown>;

export class CommandTimeout extends Error {}

/** A page that hangs must not hang its caller; the command itself cannot be taken back. */
export function cdpSendWithTimeout(devtools: Devtools, sessionId?: string): Send {
  return <Result>(method: string, params?: object, timeoutMs = 10_000) =>
    new Promise<Result>((resolve, reject) => {
      const timer = setTimeout(() => reject(new CommandTimeout(`浏览器指令超时（${method}）`)), timeoutMs);
      devtools
        .send(method, params, sessionId)
        .then((result) => resolve(result as Result), reject)
        .finally(() => clearTimeout(timer));
    });
}

/** A busy computer takes its time over a new window. */
export const WINDOW_LIMIT = 30_000;

export const ignore = () => undefined;

/** What the browser tells of a target that it has attached us to. */
export interface Attached {
  sessionId: string;
  targetInfo: { targetId: string; type: string; url: string; openerId?: string };
}

/** Every new target waits for us before its first request. */
export const AUTO_ATTACH = { autoAttach: true, waitForDebuggerOnStart: true, flatten: true };
