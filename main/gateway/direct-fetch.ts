import { lookup } from "node:dns";
import http from "node:http";
import https from "node:https";
import type { LookupFunction } from "node:net";
import { addAbortSignal, Readable } from "node:stream";

const CONNECT_TIMEOUT = 15_000;
const KEEP_ALIVE = 30_000;
const MAX_REDIRECTS = 5;
const PART = 256 * 1024;

export interface DirectInit extends RequestInit {
  /** Hears each time that a part of a large body has left. */
  onSent?(): void;
}

/**
 * Until there is a connection nothing was sent, so the wait for one is short whatever the request may take. Answers
 * whether there was one.
 */
function limitConnecting(request: http.ClientRequest): () => boolean {
  const late = Object.assign(new Error("连接超时"), { code: "ETIMEDOUT" });
  const timer = setTimeout(() => request.destroy(late), CONNECT_TIMEOUT);
  let connected = false;
  const connect = () => {
    connected = true;
    clearTimeout(timer);
  };
  request.once("close", () => clearTimeout(timer));
  request.once("socket", (socket) => {
    // A render is silent for minutes; routers forget silent connections, and its answer with them.
    socket.setKeepAlive(true, KEEP_ALIVE);
    if (socket.connecting) socket.once(request.protocol === "https:" ? "secureConnect" : "connect", connect);
    else connect();
  });
  return () => connected;
}

/** Browsers know every name below `localhost` as this computer; not every system does. */
const loopback: LookupFunction = (_, options, found) => lookup("127.0.0.1", options, found);

async function bytesOf(body: RequestInit["body"]): Promise<Uint8Array<ArrayBuffer> | undefined> {
  if (body === undefined || body === null) return undefined;
  // The general way stops everything for seconds when a text holds films.
  return typeof body === "string"
    ? Buffer.from(body)
    : new Uint8Array(await new Response(body).arrayBuffer());
}

/** Part by part, so that whoever waits can tell a slow line from a dead one. */
function upload(request: http.ClientRequest, body: Uint8Array, onSent: () => void) {
  if (body.length <= PART) return request.end(body);
  return request.write(body.subarray(0, PART), (error) => {
    // The request itself tells of it.
    if (error) return;
    onSent();
    upload(request, body.subarray(PART), onSent);
  });
}

function send(
  url: URL,
  init: DirectInit,
  headers: Headers,
  body?: Uint8Array,
): Promise<http.IncomingMessage> {
  const client = url.protocol === "https:" ? https : http;
  // Newer versions of Node.js take the proxy from the environment; older ones ignore the option.
  const agent = new client.Agent({ proxyEnv: process.env } as https.AgentOptions);
  return new Promise((resolve, reject) => {
    const request = client.request(url, {
      method: init.method ?? "GET",
      headers: Object.fromEntries(headers),
      agent,
      ...(url.hostname.endsWith(".localhost") && { lookup: loopback }),
      signal: init.signal ?? undefined,
    });
    const wasConnected = limitConnecting(request);
    request.on("response", resolve);
    request.on("error", (error) =>
      reject(Object.assign(error, { wasSent: wasConnected() && request.writableEnded })),
    );
    if (!body || !init.onSent) return request.end(body);
    request.setHeader("Content-Length", body.length);
    return upload(request, body, init.onSent);
  });
}

function toResponse(reply: http.IncomingMessage, init: RequestInit): Response {
  const status = reply.statusCode ?? 500;
  const headers = new Headers();
  for (let at = 0; at < reply.rawHeaders.length; at += 2) {
    headers.append(reply.rawHeaders[at], reply.rawHeaders[at + 1]);
  }
  // An answer in parts that breaks off fails here, also when its connection was to close; see `tellsLength`.
  headers.delete("connection");
  if (init.signal) addAbortSignal(init.signal, reply);
  const empty = [204, 205, 304].includes(status) || init.method?.toUpperCase() === "HEAD";
  if (empty) reply.resume();
  const body = empty ? null : (Readable.toWeb(reply) as ReadableStream);
  return new Response(body, { status, statusText: reply.statusMessage, headers });
}

/**
 * The platform's `fetch` over a connection of its own. Nothing half-dead is taken from a pool, a reply may take
 * as long as the caller allows, and the proxy that the environment names is used where Node.js can.
 */
export async function directFetch(address: string | URL, init: DirectInit = {}, hops = 0): Promise<Response> {
  init.signal?.throwIfAborted();
  const url = new URL(address);
  const headers = new Headers(init.headers);
  const failed = (cause: unknown) => new TypeError("fetch failed", { cause });
  const body = await bytesOf(init.body);

  const reply = await send(url, init, headers, body).catch((error) => {
    init.signal?.throwIfAborted();
    throw failed(error);
  });
  const status = reply.statusCode ?? 500;
  const { location } = reply.headers;
  if (!location || ![301, 302, 303, 307, 308].includes(status) || init.redirect === "manual") {
    return toResponse(reply, init);
  }

  reply.destroy();
  if (init.redirect === "error" || hops === MAX_REDIRECTS) throw failed(new Error("unexpected redirect"));
  const target = new URL(location, url);
  if (target.origin !== url.origin) {
    headers.delete("authorization");
    headers.delete("cookie");
  }
  const same = status >= 307 || /^(?:GET|HEAD)$/i.test(init.method ?? "GET");
  const next = same ? { ...init, body } : { ...init, method: "GET", body: undefined };
  return directFetch(target, { ...next, headers }, hops + 1);
}
