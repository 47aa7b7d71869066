/*
 * Posts each outgoing RPC message to one address and feeds whatever comes back to the RPC layer. A
 * body may be a single JSON message, an array of them or an event stream, and all three end up as
 * lines for the same handler. The session id from the latest response that named one goes out with
 * later posts. One abort controller holds the closed state: it ends open requests, stops readers
 * and makes a second close do nothing.
 */
import { redactedOutput } from "../base/redact";
import { createLineReader } from "./lines";
import { createRpc } from "./rpc";
import { FLOODED, STOPPED, type Transport, type TransportEvents, UNREACHED } from "./transport";

const MAX_BODY = 8 * 1024 * 1024;
const ERROR_CHARS = 300;

interface HttpOptions extends TransportEvents {
  url: string;
  headers?: Record<string, string>;
}

/** A server behind an address: each message is posted, and its answer comes back on the same request. */
export function createHttpTransport({ url, headers = {}, onClose, log }: HttpOptions): Transport {
  if (!url) throw new Error("http 传输需要 url");
  const ending = new AbortController();
  let session = "";
  // Settles when the latest message without an id has been posted and its response dealt with,
  // whether that went well or not.
  let heard: Promise<unknown> = Promise.resolve();

  const rpc = createRpc({
    send(text, id) {
      // Nobody waits for a request in vain that has failed already.
      const answered = post(text.trim()).then(
        () => rpc.fail(id, () => new Error("服务器没有回答这次请求")),
        (error) => {
          // When the network fails, fetch throws a general error and keeps the real reason in its
          // cause.
          const message = `${error.cause?.message ?? error.message}`;
          log(`[mcp:http] 请求失败 ${message}`);
          rpc.fail(id, () => Object.assign(new Error(`请求失败：${message}`), { code: UNREACHED }));
        },
      );
      if (id === undefined) heard = answered;
    },
  });

  function close(reason: string) {
    if (ending.signal.aborted) return;
    // The flag is set first, so a close called from within onClose returns at once. Waiting
    // requests are then failed with the reason before the aborted fetches report their own errors.
    ending.abort();
    rpc.close(reason);
    onClose(reason);
  }

  /** The text as it comes, up to a limit. */
  async function read(response: Response, take: (text: string) => boolean | void) {
    const decoder = new TextDecoder();
    for await (const chunk of response.body ?? []) {
      // Stream mode holds back a character whose bytes are split between two chunks. Leaving the
      // loop also cancels the rest of the body.
      if (ending.signal.aborted || take(decoder.decode(chunk as Uint8Array, { stream: true })) === false)
        break;
    }
  }

  // Stops after the chunk that passes the limit, so the result can be longer than `most` and
  // callers must check or cut it.
  async function readWhole(response: Response, most: number): Promise<string> {
    let whole = "";
    await read(response, (text) => {
      whole += text;
      return whole.length <= most;
    });
    return whole;
  }

  async function post(body: string) {
    const response = await fetch(url, {
      method: "POST",
      body,
      signal: ending.signal,
      headers: {
        "content-type": "application/json",
        accept: "application/json, text/event-stream",
        ...headers,
        ...(session && { "mcp-session-id": session }),
      },
    });
    // A response without the header leaves the known session in place.
    session = response.headers.get("mcp-session-id") || session;
    const { status } = response;
    if (status === 202 || status === 204) return void response.body?.cancel();
    if (!response.ok) {
      const text = (await readWhole(response, ERROR_CHARS)).slice(0, ERROR_CHARS).trim();
      throw new Error(`HTTP ${status}${text && ` ${redactedOutput(text)}`}`);
    }
    if (response.headers.get("content-type")?.includes("text/event-stream")) {
      // Each data line is handed on as one message; other lines of the stream, such as event
      // names, are passed over.
      const take = createLineReader({
        onLine: (line) => line.startsWith("data:") && rpc.handleLine(line.slice(5)),
        onFlood: () => close(FLOODED),
      });
      return read(response, take);
    }
    const text = await readWhole(response, MAX_BODY);
    if (text.length > MAX_BODY) throw new Error("响应过长");
    // An empty body is no error here; `send` then fails the request as unanswered.
    if (!text.trim()) return;
    let answer: unknown;
    try {
      answer = JSON.parse(text);
    } catch {
      throw new Error("响应不是 JSON");
    }
    for (const message of Array.isArray(answer) ? answer : [answer]) rpc.handleLine(JSON.stringify(message));
  }

  return {
    kind: "http",
    rpc,
    start: async () => ({ ok: true }),
    heard: () => heard,
    async stop() {
      close(STOPPED);
    },
    get closed() {
      return ending.signal.aborted;
    },
  };
}
