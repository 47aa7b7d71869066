import { lookup } from "node:dns";
import http from "node:http";
import https from "node:https";
import { isIP, type LookupFunction, type Socket } from "node:net";
import { addAbortSignal, Readable } from "node:stream";
import { connect as startTls } from "node:tls";
import { systemProxy } from "../../host/system/proxy";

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

/** How a request reaches a proxy, and what it says of whoever uses it. */
function proxyRequest({ protocol, hostname, port, username, password }: URL) {
  const client = protocol === "https:" ? https : http;
  const login = Buffer.from(`${decodeURIComponent(username)}:${decodeURIComponent(password)}`);
  const headers = username ? { "Proxy-Authorization": `Basic ${login.toString("base64")}` } : undefined;
  return { client, headers, to: { hostname: hostname.replace(/^\[|\]$/g, ""), port: port || undefined } };
}

/** A line through the proxy to the host itself. */
function tunnel(proxy: URL, url: URL, signal?: AbortSignal | null): Promise<Socket> {
  const { client, headers, to } = proxyRequest(proxy);
  const path = `${url.hostname}:${url.port || 443}`;
  return new Promise((resolve, reject) => {
    const request = client.request({
      ...to,
      method: "CONNECT",
      path,
      headers: { Host: path, ...headers },
      agent: false,
      signal: signal ?? undefined,
    });
    request.setTimeout(CONNECT_TIMEOUT, () => request.destroy(new Error("代理没有应答")));
    request.on("connect", ({ statusCode }, socket) => {
      socket.setTimeout(0);
      if (statusCode === 200) return resolve(socket);
      socket.destroy();
      return reject(new Error(`代理拒绝了连接（HTTP ${statusCode}）`));
    });
    request.on("error", reject);
    request.end();
  });
}

async function startRequest(
  url: URL,
  options: https.RequestOptions,
  proxy?: URL,
): Promise<http.ClientRequest> {
  if (!proxy) {
    const client = url.protocol === "https:" ? https : http;
    // Newer versions of Node.js take the proxy from the environment; older ones ignore the option. A read has tried it.
    const proxyEnv = isRead(options) ? undefined : process.env;
    const agent = new client.Agent({ proxyEnv } as https.AgentOptions);
    const lookup = url.hostname.endsWith(".localhost") && { lookup: loopback };
    return client.request(url, { ...options, agent, ...lookup });
  }
  if (url.protocol === "https:") {
    const socket = await tunnel(proxy, url, options.signal);
    const host = url.hostname.replace(/^\[|\]$/g, "");
    const secure = () => startTls({ socket, host, ...(!isIP(host) && { servername: host }) });
    return https.request(url, { ...options, defaultPort: 443, createConnection: secure });
  }
  const { client, headers, to } = proxyRequest(proxy);
  const all = { Host: url.host, ...(options.headers as http.OutgoingHttpHeaders), ...headers };
  return client.request({
    ...options,
    ...to,
    path: url.href.replace(/#.*$/, ""),
    headers: all,
    agent: false,
  });
}

async function send(
  url: URL,
  init: DirectInit,
  headers: Headers,
  body?: Uint8Array,
  proxy?: URL,
): Promise<http.IncomingMessage> {
  const options = {
    method: init.method ?? "GET",
    headers: Object.fromEntries(headers),
    signal: init.signal ?? undefined,
  };
  const request = await startRequest(url, options, proxy);
  return new Promise((resolve, reject) => {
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

const isRead = ({ method = "GET" }: { method?: string }) => /^(?:GET|HEAD)$/i.test(method);

/** By the proxy that the computer is set to use, and without it where that fails. */
async function read(url: URL, init: DirectInit, headers: Headers): Promise<http.IncomingMessage> {
  const proxy = await systemProxy(url);
  if (proxy) {
    try {
      return await send(url, init, headers, undefined, proxy);
    } catch {
      init.signal?.throwIfAborted();
    }
  }
  return send(url, init, headers);
}

/**
 * The platform's `fetch` over a connection of its own. Nothing half-dead is taken from a pool, a reply may take
 * as long as the caller allows, and reads follow the system's proxy.
 */
export async function directFetch(address: string | URL, init: DirectInit = {}, hops = 0): Promise<Response> {
  init.signal?.throwIfAborted();
  const url = new URL(address);
  const headers = new Headers(init.headers);
  // As `fetch` says it: there are firewalls that refuse whoever does not. Nothing is unpacked here.
  if (!headers.has("user-agent")) headers.set("user-agent", "node");
  if (!headers.has("accept-encoding")) headers.set("accept-encoding", "identity");
  const failed = (cause: unknown) => new TypeError("fetch failed", { cause });
  const body = await bytesOf(init.body);

  const reply = await (isRead(init) ? read(url, init, headers) : send(url, init, headers, body)).catch(
    (error) => {
      init.signal?.throwIfAborted();
      throw failed(error);
    },
  );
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
  const same = status >= 307 || isRead(init);
  const next = same ? { ...init, body } : { ...init, method: "GET", body: undefined };
  return directFetch(target, { ...next, headers }, hops + 1);
}
