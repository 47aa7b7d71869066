import { installBoxes } from "./box";
import { createCaller } from "./caller";
import { type Carried, decode, encode, isBytes } from "./codec";
import { createPickedFiles } from "./files";
import { installGuards } from "./guards";
import { keepKey } from "./key";
import { FILE_PATH } from "./questions";

/**
 * The page's end of the channels. The host serves this script before every other script of a page, so that
 * requests can be made at once; they wait here until the connection stands.
 */
export interface HostWire {
  call(channel: string, request?: unknown): Promise<Carried>;
  notify(channel: string, payload?: unknown): void;
  listen(channel: string, listener: (payload: Carried) => void): () => void;
  /** A path that messages to the main process may carry; the page itself cannot read it. */
  pathForFile(file: File): string;
  /** For the host, which asks the browser for the file's own path. */
  pickedFile(token: string): File | undefined;
  /** More scripts that listen: no event is told before they have run. */
  scriptsFollow(run: Promise<unknown>): void;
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
  key?: string;
};

const halves = keepKey(config.key);

/** An address that only pages of ours may ask for. */
function keyed(path: string): URL {
  const address = new URL(path, location.href);
  if (config.window) address.searchParams.set("window", config.window);
  else address.searchParams.set("half", halves()[0]);
  return address;
}
const waiting = new Map<number, Waiting>();
const listeners = new Map<string, Set<(payload: Carried) => void>>();
const closing: (() => unknown)[] = [];
const following: Promise<unknown>[] = [];
const files = createPickedFiles({
  picked: config.picked ?? "",
  realPath: (token) => call(FILE_PATH, { token }),
  keyed,
});

let socket: WebSocket;
/** The program is at the other end. Once it has ended, its port may be anybody's. */
let isOurs = false;
const isOpen = () => isOurs && socket.readyState === WebSocket.OPEN;
let queue: Carried[] = [];
/** Events for a page whose own scripts have not run yet, and which nobody could hear. */
let early: Carried[] | null = [];
let counter = 0;
let hasBeenOpen = false;
const caller = createCaller((watched) => {
  // A later connection begins with the state of its own time.
  if (isOpen()) send({ watched });
});

function connect() {
  const address = keyed("/__host/socket");
  address.protocol = "ws:";
  const [, answer] = halves();
  socket = new WebSocket(address);
  socket.binaryType = "arraybuffer";
  isOurs = false;
  function begin() {
    isOurs = true;
    const held = queue;
    queue = [];
    caller.report();
    for (const message of held) socket.send(encode(message, files.truePaths));
    // No event of the time between has arrived.
    if (hasBeenOpen) tell({ event: "host:reconnected" });
    hasBeenOpen = true;
  }
  // A window of the host has no other end: its browser leads there alone, and ends with the program.
  if (config.window) socket.onopen = begin;
  socket.onmessage = ({ data }) => {
    if (isOurs) void receive(decode(data));
    else if (data === answer) begin();
    else socket.close();
  };
  socket.onclose = () => {
    for (const one of waiting.values()) {
      // No answer, so no code either. What has arrived there goes on; its caller may ask what became of it.
      const error = new Error("与主程序的连接已断开，请重新打开应用");
      one.reject(Object.assign(error, { isCutOff: true }));
    }
    waiting.clear();
    // Their callers have just been told that they failed, so they must not run later.
    queue = queue.filter((message) => message.id === undefined);
    setTimeout(connect, 1000);
  };
}

function tell({ event, payload }: Carried) {
  for (const listener of listeners.get(event) ?? []) {
    try {
      listener(payload);
    } catch (error) {
      console.error(error);
    }
  }
}
document.addEventListener("DOMContentLoaded", async () => {
  await Promise.all(following);
  const held = early ?? [];
  early = null;
  held.forEach(tell);
});

async function receive(message: Carried) {
  if (message.event) {
    if (early) early.push(message);
    else tell(message);
    return;
  }
  if (message.closing) {
    await Promise.allSettled(closing.map(async (work) => work()));
    send({ closed: message.closing });
    return;
  }
  if (message.calls !== undefined) {
    caller.mark(message.calls);
    return;
  }
  const one = waiting.get(message.id);
  if (!one) return;
  waiting.delete(message.id);
  if (message.error === undefined) one.resolve(message.reply);
  else one.reject(Object.assign(new Error(message.error.message), message.error));
}

function send(message: Carried) {
  const text = () => JSON.stringify(message, (_, value) => (isBytes(value) ? null : value));
  const missing = files.missing(text);
  if (missing) void missing.then(() => send(message));
  else if (isOpen()) socket.send(encode(message, files.truePaths));
  else queue.push(message);
}

function call(channel: string, request?: unknown): Promise<Carried> {
  counter += 1;
  const id = counter;
  return new Promise((resolve, reject) => {
    waiting.set(id, { resolve, reject });
    send({ id, channel, request });
  });
}

const wire: HostWire = {
  call,
  notify: (channel, payload) => send({ channel, request: payload }),
  listen(channel, listener) {
    const set = listeners.get(channel) ?? new Set();
    listeners.set(channel, set);
    set.add(listener);
    return () => set.delete(listener);
  },
  pathForFile: files.pathForFile,
  pickedFile: files.pickedFile,
  scriptsFollow: (run) => void following.push(run),
  beforeClose: (work) => closing.push(work),
};

connect();
installBoxes(wire);
installGuards(config.window !== "" && config.window !== undefined);
Object.defineProperty(window, "hostWire", { value: wire });
