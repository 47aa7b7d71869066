import type { WebSocket } from "ws";
import { type Carried, decode, encode } from "./page/codec";
import type { HostServer } from "./server";

/** One connected page. */
export interface Page {
  readonly id: number;
  readonly origin: string;
  /** The window that shows the page; empty for a browser that the host does not drive. */
  readonly window: string;
  readonly gone: boolean;
  /** The user is at this page, and not in another window. */
  readonly watched: boolean;
  /** Marks the page's title until the user has come, or it is taken back. */
  callUser(on: boolean): void;
  send(channel: string, payload: unknown): void;
  /** Lets the page finish what must not be lost; answers when it has, or after the limit. */
  settle(limit: number): Promise<void>;
  onGone(listener: () => void): void;
}

export type Handler = (request: Carried, page: Page) => unknown;

export interface Channels {
  /** Answers a channel for the pages of one origin; the last word is the newest handler's. */
  handle(origin: string, channel: string, handler: Handler): void;
  /** Answers a channel for every page; for the host's own questions only. */
  handleAll(channel: string, handler: Handler): void;
  /** The connected pages, of one origin or all. */
  pages(origin?: string): Page[];
  onPage(listener: (page: Page) => void): void;
}

/** A failure as it travels: its message, and what else its type tells in plain values. */
function plainError(error: unknown): Record<string, unknown> {
  if (!(error instanceof Error)) return { message: String(error) };
  const plain = Object.entries(error).filter(([, value]) => /^(?:string|number|boolean)$/.test(typeof value));
  return { ...Object.fromEntries(plain), message: error.message };
}

export function createChannels(server: HostServer): Channels {
  const handlers = new Map<string, Handler>();
  const pages = new Set<Page>();
  const pageListeners: ((page: Page) => void)[] = [];
  let counter = 0;

  function open(socket: WebSocket, origin: string, window: string) {
    counter += 1;
    const goneListeners: (() => void)[] = [];
    const settling = new Map<number, () => void>();
    let settleCounter = 0;
    const send = (message: unknown) => {
      if (socket.readyState === socket.OPEN) socket.send(encode(message));
    };
    let watched = false;
    const page: Page = {
      id: counter,
      origin,
      window,
      get gone() {
        return socket.readyState !== socket.OPEN;
      },
      get watched() {
        return watched && !page.gone;
      },
      callUser: (on) => send({ calls: on }),
      send: (channel, payload) => send({ event: channel, payload }),
      settle(limit) {
        if (socket.readyState !== socket.OPEN) return Promise.resolve();
        settleCounter += 1;
        const id = settleCounter;
        return new Promise((resolve) => {
          const done = () => {
            clearTimeout(timer);
            settling.delete(id);
            resolve();
          };
          const timer = setTimeout(done, limit);
          settling.set(id, done);
          send({ closing: id });
        });
      },
      onGone: (listener) => void goneListeners.push(listener),
    };
    pages.add(page);

    async function receive(message: Carried) {
      if (message.closed) {
        settling.get(message.closed)?.();
        return;
      }
      if (message.watched !== undefined) {
        watched = message.watched === true;
        return;
      }
      const handler = handlers.get(`${origin} ${message.channel}`) ?? handlers.get(`* ${message.channel}`);
      if (message.id === undefined) {
        await handler?.(message.request, page);
        return;
      }
      try {
        if (!handler) throw new Error(`没有 ${message.channel} 这项服务`);
        send({ id: message.id, reply: await handler(message.request, page) });
      } catch (error) {
        send({ id: message.id, error: plainError(error) });
      }
    }

    socket.on("message", (data, binary) => {
      const frame = binary ? new Uint8Array(data as Buffer) : String(data);
      receive(decode(frame)).catch((error) => console.error("[host]", error));
    });
    socket.on("close", () => {
      pages.delete(page);
      for (const done of settling.values()) done();
      for (const listener of goneListeners) listener();
    });
    for (const listener of pageListeners) listener(page);
  }

  server.onSocket(open);
  return {
    handle: (origin, channel, handler) => void handlers.set(`${origin} ${channel}`, handler),
    handleAll: (channel, handler) => void handlers.set(`* ${channel}`, handler),
    pages: (origin) => [...pages].filter((page) => origin === undefined || page.origin === origin),
    onPage: (listener) => void pageListeners.push(listener),
  };
}
