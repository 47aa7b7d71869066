/*
 * Numbers each command, writes it as JSON with a closing zero byte, and settles its promise when a
 * message with the same id comes back. Messages without an id are events and go to the listeners.
 * Once the output closes or either stream fails, open commands are rejected and later ones
 * refused.
 */
import type { Readable, Writable } from "node:stream";

// biome-ignore lint/suspicious/noExplicitAny: the browser's protocol has another shape for each of its methods
export type DevtoolsData = any;

export interface DevtoolsEvent {
  method: string;
  params: DevtoolsData;
  /** The page that it comes from; absent for the browser itself. */
  sessionId?: string;
}

export interface Devtools {
  send(method: string, params?: object, sessionId?: string): Promise<DevtoolsData>;
  onEvent(listener: (event: DevtoolsEvent) => void): void;
}

/** Speaks the browser's debugging protocol over its pipe: JSON messages that end with a zero byte. */
export function connectDevtools(input: Writable, output: Readable): Devtools {
  const waiting = new Map<number, { resolve(value: DevtoolsData): void; reject(error: Error): void }>();
  const listeners: ((event: DevtoolsEvent) => void)[] = [];
  let pieces: Buffer[] = [];
  let counter = 0;
  let ended = false;

  function receive(text: string) {
    const message = JSON.parse(text);
    if (message.id === undefined) {
      for (const listener of listeners) listener(message);
      return;
    }
    const one = waiting.get(message.id);
    waiting.delete(message.id);
    if (message.error) one?.reject(new Error(message.error.message));
    else one?.resolve(message.result);
  }

  output.on("data", (chunk: Buffer) => {
    // A chunk may hold several messages or stop within one. Of `A2\0B1` the first part completes
    // the `A1` kept from before, and `B1` waits in `pieces`. Bytes are decoded only when joined,
    // so a character split between two chunks stays whole.
    let from = 0;
    for (let end = chunk.indexOf(0); end >= 0; end = chunk.indexOf(0, from)) {
      pieces.push(chunk.subarray(from, end));
      const text = Buffer.concat(pieces).toString("utf8");
      pieces = [];
      from = end + 1;
      receive(text);
    }
    if (from < chunk.length) pieces.push(chunk.subarray(from));
  });
  // May run twice, for an error and the close after it; by then the map is empty.
  const end = () => {
    ended = true;
    for (const one of waiting.values()) one.reject(new Error("The browser has ended"));
    waiting.clear();
  };
  output.on("close", end);
  output.on("error", end);
  input.on("error", end);

  return {
    send(method, params = {}, sessionId) {
      if (ended) return Promise.reject(new Error("The browser has ended"));
      counter += 1;
      const id = counter;
      return new Promise((resolve, reject) => {
        // Entered before the write, so that an answer finds its promise.
        waiting.set(id, { resolve, reject });
        input.write(`${JSON.stringify({ id, method, params, sessionId })}\0`);
      });
    },
    onEvent: (listener) => void listeners.push(listener),
  };
}
