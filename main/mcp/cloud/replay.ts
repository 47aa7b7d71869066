/*
 * Replays request frames from the relay as HTTP posts to the local service and hands the outcome
 * back as a response frame. A frame is checked and its headers rebuilt, the request is sent, and
 * the whole answer is collected before it goes back in base64. Refusals become JSON-RPC errors
 * with an HTTP status. The map of pending requests ties it together: it limits how many run at
 * once, and removing an entry withdraws the right to answer.
 */
import { type ClientRequest, type IncomingMessage, request as startRequest } from "node:http";
import { isRecord } from "../../../common/values";
import { HOST } from "../endpoint";
import {
  base64Length,
  CLOUD_PATH,
  MAX_REQUEST_BYTES,
  MAX_RESPONSE_BYTES,
  type RequestFrame,
  type ResponseFrame,
} from "./frames";
import { pickHeaders, REQUEST_HEADERS, RESPONSE_HEADERS } from "./headers";

export interface ReplayOptions {
  port: number;
  /** The only web pages that may ask are those of the relay itself. */
  publicOrigin: string;
  answer(frame: ResponseFrame): void;
  /** How long the local service may stay silent. */
  timeoutMs?: number;
}

const MAX_PENDING_REQUESTS = 16;
const UUID = /^[\da-f]{8}(?:-[\da-f]{4}){3}-[\da-f]{12}$/i;

class ReplayRefusal extends Error {
  constructor(
    readonly status: number,
    message: string,
  ) {
    super(message);
  }
}

function bodyOf(text: unknown): Buffer {
  if (typeof text !== "string" || text.length > base64Length(MAX_REQUEST_BYTES)) {
    throw new ReplayRefusal(413, "MCP 请求体过大。");
  }
  // Base64 grows in steps of four characters for up to three bytes, so the text's length alone
  // cannot settle the byte count and the decoded length is checked too. Encoding it again catches
  // loose spellings: `YR==` decodes to `a`, which encodes as `YQ==`, so it is refused with 400.
  const body = Buffer.from(text, "base64");
  if (body.length > MAX_REQUEST_BYTES) throw new ReplayRefusal(413, "MCP 请求体过大。");
  // Whatever is decoded leniently could be read in two ways.
  if (body.toString("base64") !== text) throw new ReplayRefusal(400, "MCP 请求编码无效。");
  return body;
}

/** Puts the requests that come through the relay to the service on this computer. */
export function createReplay({ port, publicOrigin, answer, timeoutMs = 125_000 }: ReplayOptions) {
  const pending = new Map<string, ClientRequest>();

  function prepare(frame: RequestFrame) {
    if (pending.size >= MAX_PENDING_REQUESTS) throw new ReplayRefusal(429, "本机 MCP 请求过多，请稍后重试。");
    const body = bodyOf(frame.body);
    const given = isRecord(frame.headers) ? frame.headers : {};
    const headers = pickHeaders(REQUEST_HEADERS, given);
    // A request without an origin passes; one that names an origin must match the relay's exactly.
    if (Object.hasOwn(given, "origin") && headers.origin !== publicOrigin) {
      throw new ReplayRefusal(403, "云端 MCP 请求来源无效。");
    }
    return { body, headers: { ...headers, host: `${HOST}:${port}`, "content-length": String(body.length) } };
  }

  /** The local service's whole answer. */
  function send({ body, headers }: ReturnType<typeof prepare>, hold: (request: ClientRequest) => void) {
    // Only the first outcome settles the promise. A timeout or an oversized answer rejects without
    // stopping the request, so `handle` destroys it afterwards.
    return new Promise<{ response: IncomingMessage; answered: Buffer }>((resolve, reject) => {
      const fail = (status: number, message: string) => () => reject(new ReplayRefusal(status, message));
      const target = { host: HOST, port, path: CLOUD_PATH, method: "POST", agent: false } as const;
      const request = startRequest({ ...target, headers, timeout: timeoutMs }, (response) => {
        const chunks: Buffer[] = [];
        let size = 0;
        response.on("data", (chunk: Buffer) => {
          size += chunk.length;
          if (size > MAX_RESPONSE_BYTES) fail(502, "本机 MCP 响应过大。")();
          else chunks.push(chunk);
        });
        response.on("end", () => resolve({ response, answered: Buffer.concat(chunks) }));
        response.on("error", fail(502, "读取本机 MCP 响应失败。"));
      });
      hold(request);
      request.on("timeout", fail(504, "本机 MCP 请求超时。"));
      request.on("error", fail(502, "无法连接本机 MCP 服务。"));
      request.end(body);
    });
  }

  async function handle(frame: RequestFrame) {
    const { id } = frame;
    // Dropped without an answer, as a reply to a repeated id would be confused with that of the
    // request still running.
    if (typeof id !== "string" || !UUID.test(id) || pending.has(id)) return;
    let own: ClientRequest | undefined;
    let reply: Omit<ResponseFrame, "type" | "id">;
    try {
      const { response, answered } = await send(prepare(frame), (request) => {
        own = request;
        pending.set(id, request);
      });
      const headers = pickHeaders([...RESPONSE_HEADERS, "retry-after"], response.headers);
      reply = { status: response.statusCode ?? 502, headers, body: answered.toString("base64") };
    } catch (error) {
      const { status, message } = error as ReplayRefusal;
      const body = JSON.stringify({ jsonrpc: "2.0", id: null, error: { code: -32_603, message } });
      const headers = { "content-type": "application/json" };
      reply = { status, headers, body: Buffer.from(body).toString("base64") };
    }
    // Called off meanwhile.
    if (own && pending.get(id) !== own) return;
    pending.delete(id);
    own?.destroy();
    answer({ type: "response", id, ...reply });
  }

  // Removing the entry first is what silences `handle`: it compares the entry with its own
  // request, so it stays quiet even if a newer request has taken the id.
  function cancel(id: string) {
    const request = pending.get(id);
    pending.delete(id);
    request?.destroy();
  }

  return {
    handle,
    cancel,
    cancelAll: () => [...pending.keys()].forEach(cancel),
  };
}
