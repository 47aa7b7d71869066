import { setTimeout as sleep } from "node:timers/promises";
import type { BotRuntime } from "../../common/records/chat-bots";
import { type Fields, failureOf, isRecord } from "../../common/values";
import { wasNeverConnected } from "../gateway/network";
import { isWholeFile, tellsLength } from "../gateway/whole-file";

export interface InboundMessage {
  id: string;
  senderId: string;
  /** The conversation; in a group it is not the sender's own. */
  targetKey: string;
  text: string;
  contextToken: string;
  /** Fetched only for a sender who is approved. */
  pictures: ((signal: AbortSignal) => Promise<Buffer>)[];
  /** It carries something that is neither text nor picture. */
  hasOther: boolean;
}

export interface Recipient {
  targetKey: string;
  contextToken?: string;
  /** The id of the message that is answered. */
  replyTo?: string;
}

export interface OutboundFile {
  path: string;
  name: string;
  kind: "image" | "video" | "file";
  bytes: number;
}

/** The connection to one platform. A send is tried once, and answers the id of its message. */
export interface BotClient {
  start(): void;
  /** Ends what is waiting at once; never rejects. */
  stop(): Promise<void>;
  runtime(): BotRuntime;
  sendText(to: Recipient, text: string): Promise<string>;
  sendFile?(to: Recipient, file: OutboundFile): Promise<string>;
}

export interface ClientListener {
  onMessage(message: InboundMessage): void;
  /** `isStatus`: more has changed than the time of the last message. */
  onChanged(isStatus: boolean): void;
}

/** The platform has answered, and said no. */
export class BotRefusal extends Error {}
/** Nothing of a message has left yet, and nobody said no: it can be sent later. */
export class NotSent extends Error {}
/** A message has left and no answer came: it may have arrived, and is not sent again. */
export class AnswerLost extends Error {}

const MAX_PICTURE_BYTES = 30 * 1024 * 1024;
export const REQUEST_MS = 20_000;

export const DISCONNECTED: BotRuntime = {
  state: "disconnected",
  lastError: "",
  lastInboundAt: "",
  lastOutboundAt: "",
};

export function createRuntime({ onChanged }: ClientListener) {
  let runtime = DISCONNECTED;
  return {
    read: () => runtime,
    set(change: Partial<BotRuntime>) {
      const next = { ...runtime, ...change };
      if (JSON.stringify(next) === JSON.stringify(runtime)) return;
      runtime = next;
      onChanged(true);
    },
    stamp(field: "lastInboundAt" | "lastOutboundAt") {
      runtime = { ...runtime, [field]: new Date().toISOString() };
      onChanged(false);
    },
  };
}

/** Read strictly: a message's text may hold anything that looks like a record. */
export function recordIn(text: string): Fields | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return isRecord(value) ? value : undefined;
  } catch {
    return undefined;
  }
}

/** Waits, unless the client stops. */
export const pause = (ms: number, signal: AbortSignal) =>
  sleep(ms, undefined, { signal }).catch(() => undefined);

/** Before the next try after so many failures in a row. */
export const backoff = (failures: number) => Math.min(60_000, 1000 * 2 ** failures);

/** Runs a request that ends with `stop`, or by itself after `ms`. */
export async function within<Result>(
  ms: number,
  stop: AbortSignal | undefined,
  request: (signal: AbortSignal) => Promise<Result>,
): Promise<Result> {
  stop?.throwIfAborted();
  const own = new AbortController();
  const end = () => own.abort(stop?.reason);
  const timer = setTimeout(() => own.abort(new DOMException("请求超时", "TimeoutError")), ms);
  stop?.addEventListener("abort", end);
  try {
    return await request(own.signal);
  } finally {
    clearTimeout(timer);
    stop?.removeEventListener("abort", end);
  }
}

export function troubleOf(error: unknown): string {
  const { message = "", cause } = failureOf(error);
  return cause ? `网络连接失败（${failureOf(cause).code ?? message}）` : message;
}

/** For the request that carries a message. */
export function asLost(error: unknown): never {
  if (error instanceof BotRefusal || wasNeverConnected(error)) throw error;
  throw new AnswerLost(`没有收到平台的回应，消息可能已经送达，不会再发一次：${troubleOf(error)}`);
}

/** `slack`: what a cipher may have added. */
export const downloadPicture = (url: string, stop: AbortSignal, slack = 0) =>
  within(120_000, stop, async (signal) => {
    const response = await fetch(url, { signal });
    if (!response.ok || !response.body) throw new Error(`下载失败（HTTP ${response.status}）`);
    const chunks: Uint8Array[] = [];
    let size = 0;
    for await (const chunk of response.body as unknown as AsyncIterable<Uint8Array>) {
      size += chunk.length;
      if (size > MAX_PICTURE_BYTES + slack) throw new Error("图片超过 30 MB");
      chunks.push(chunk);
    }
    const picture = Buffer.concat(chunks);
    if (!tellsLength(response) && isWholeFile(picture) === false) throw new Error("下载不完整");
    return picture;
  });
