import { installBoxes } from "./box";
import { decode, encode, isBytes } from "./codec";

/**
 * The page's end of the channels. The host serves this script before every other script of a page, so that
 * requests can be made at once; they wait here until the connection stands.
 */
export interface HostWire {
  call(channel: string, request?: unknown): Promise<any>;
  notify(channel: string, payload?: unknown): void;
  listen(channel: string, listener: (payload: any) => void): () => void;
  pathForFile(file: File): string;
  /** Work that must reach the main process before the window closes. */
  beforeClose(work: () => unknown): void;
}

interface Waiting {
  resolve(value: unknown): void;
  reject(error: unknown): void;
}

const config = JSON.parse(document.currentScript?.dataset.host ?? "{}") as {
  picked?: string;
  window?: string;
};
const waiting = new Map<number, Waiting>();
const listeners = new Map<string, Set<(payload: any) => void>>();
const closing: (() => unknown)[] = [];
const uploads = new Map<string, Promise<unknown>>();
const paths = new WeakMap<File, string>();

let socket: WebSocket;
let queue: unknown[] = [];
let counter = 0;

function connect() {
  const address = new URL("/__host/socket", location.href);
  address.protocol = "ws:";
  address.search = config.window ? `?window=${config.window}` : "";
  socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";
  socket.onopen = () => {
    const held = queue;
    queue = [];
    for (const message of held) socket.send(encode(message));
  };
  socket.onmessage = ({ data }) => receive(decode(data));
  socket.onclose = () => {
    for (const one of waiting.values()) one.reject(new Error("与主程序的连接已断开，请重新打开应用"));
    waiting.clear();
    setTimeout(connect, 1000);
  };
}

async function receive(message: any) {
  if (message.event) {
    for (const listener of listeners.get(message.event) ?? []) {
      try {
        listener(message.payload);
      } catch (error) {
        console.error(error);
      }
    }
    return;
  }
  if (message.closing) {
    await Promise.allSettled(closing.map(async (work) => work()));
    send({ closed: message.closing });
    return;
  }
  const one = waiting.get(message.id);
  if (!one) return;
  waiting.delete(message.id);
  if (message.error === undefined) one.resolve(message.reply);
  else one.reject(Object.assign(new Error(message.error.message), message.error));
}

function send(message: any) {
  if (uploads.size > 0) {
    const text = JSON.stringify(message, (_, value) => (isBytes(value) ? null : value));
    const needed = [...uploads].filter(([token]) => text.includes(token)).map(([, done]) => done);
    if (needed.length > 0) {
      void Promise.allSettled(needed).then(() => send(message));
      return;
    }
  }
  if (socket.readyState === WebSocket.OPEN) socket.send(encode(message));
  else queue.push(message);
}

function pathForFile(file: File): string {
  const known = paths.get(file);
  if (known) return known;
  if (!config.picked) return "";
  const token = crypto.randomUUID();
  const name = file.name.replace(/[\\/:*?"<>|\u0000-\u001f]/g, "_") || "file";
  const done = fetch(`/__host/file/${token}/${encodeURIComponent(name)}`, {
    method: "PUT",
    body: file,
  }).finally(() => uploads.delete(token));
  done.catch(() => undefined);
  uploads.set(token, done);
  const path = `${config.picked}/${token}/${name}`;
  paths.set(file, path);
  return path;
}

const wire: HostWire = {
  call(channel, request) {
    counter += 1;
    const id = counter;
    return new Promise((resolve, reject) => {
      waiting.set(id, { resolve, reject });
      send({ id, channel, request });
    });
  },
  notify: (channel, payload) => send({ channel, request: payload }),
  listen(channel, listener) {
    const set = listeners.get(channel) ?? new Set();
    listeners.set(channel, set);
    set.add(listener);
    return () => set.delete(listener);
  },
  pathForFile,
  beforeClose: (work) => closing.push(work),
};

connect();
installBoxes(wire);
Object.defineProperty(window, "hostWire", { value: wire });
