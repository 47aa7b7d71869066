/*
 * Connects the frame with its parent window by messages. Each call gets a number and a waiting
 * promise, and the answer with the same number settles it. Messages that carry an event go to the
 * subscribed handlers instead.
 */
import type { FrameCall, HolderMessage, HubEvent } from "../../common/plugins/records";
import type { Fields } from "../../common/values";

export type Bridge = ReturnType<typeof createBridge>;

/** A panel's only way out: messages to the page that holds its frame. */
export function createBridge(holder: string) {
  const query = new URLSearchParams(location.search);
  const instance = query.get("__instance") ?? "";
  const waiting = new Map<number, { resolve(data: unknown): void; reject(error: Error): void }>();
  const handlers = new Set<(event: HubEvent) => void>();
  let counter = 0;

  window.addEventListener("message", ({ source, data }: MessageEvent<HolderMessage>) => {
    // Other windows can post messages here as well; those that do not come from the parent are
    // ignored.
    if (source !== parent) return;
    if ("event" in data) {
      // Goes through a copy, so handlers may unsubscribe or subscribe during the round without
      // changing who is called in it.
      for (const handler of [...handlers]) {
        try {
          handler(data);
        } catch (error) {
          console.error("[hub]", data.event, error);
        }
      }
      return;
    }
    const call = waiting.get(data.answer);
    waiting.delete(data.answer);
    // Compared with undefined, so an empty error text still rejects.
    if (data.error === undefined) call?.resolve(data.data);
    else call?.reject(new Error(data.error));
  });

  return {
    meta: {
      pluginId: location.hostname.split(".")[0],
      instance,
      nodeId: instance,
      theme: query.get("__theme") ?? "dark",
      locale: query.get("__locale") ?? "zh",
    },
    call: <Answer = unknown>(op: string, payload: Fields = {}) =>
      new Promise((resolve, reject) => {
        counter += 1;
        // Posting comes first: if the payload cannot be cloned, this throws, the promise rejects
        // and no entry is left waiting. The answer cannot overtake the next line, as messages
        // arrive in a later task.
        parent.postMessage({ call: counter, op, payload } satisfies FrameCall, holder);
        waiting.set(counter, { resolve, reject });
      }) as Promise<Answer>,
    on(handler: (event: HubEvent) => void) {
      handlers.add(handler);
      return () => void handlers.delete(handler);
    },
  };
}
