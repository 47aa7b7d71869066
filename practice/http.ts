/*
 * Serves a table of routes on the loopback address. A request passes through `answer` in a fixed
 * order: other sites, the check of host and origin, the body, a matching fault, the route's
 * handler, then `send`. Handlers return a `Reply` or throw a `Refusal`, which becomes an error
 * reply. A fault can strike before the handler, so that no work is done, or after it, when the
 * work already counts. `origin` and `hosts` are shared by the requests and can be filled in only
 * once the port is known.
 */
import { createReadStream, existsSync, readFileSync, statSync } from "node:fs";
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo, Socket } from "node:net";
import type { Duplex } from "node:stream";
import type { Faults } from "./faults";

export interface Call {
  method: string;
  path: string;
  /** The named pieces of the route's path. */
  params: Record<string, string>;
  query: URLSearchParams;
  headers: IncomingHttpHeaders;
  /** The parsed JSON or form fields; an empty record when there was no body. */
  body: Record<string, unknown>;
  /** The body as it came. */
  bytes: Buffer;
  /** This server's own address, for links in answers. */
  origin: string;
  /** Fires when the caller went away. */
  signal: AbortSignal;
}

/** Exactly one of `json`, `text`, `bytes`, `file` and `events` is the body. */
export interface Reply {
  status?: number;
  headers?: Record<string, string>;
  /**
   * Used for `file`, `bytes` and `text`. JSON and events bring their own type, which only
   * `headers` can replace.
   */
  type?: string;
  json?: unknown;
  text?: string;
  bytes?: Uint8Array;
  file?: string;
  /**
   * Each string is written as it stands, so it must already have the form of a server-sent event,
   * closing blank line included.
   */
  events?: AsyncIterable<string>;
}

export type Handler = (call: Call) => Reply | Promise<Reply>;
/** "POST /v1/tasks/:id/recover" → what answers it. */
export type Routes = Record<string, Handler>;

/** A request that is answered with an error; the caller reads `code`, a person reads `message`. */
export class Refusal extends Error {
  constructor(
    readonly status: number,
    readonly code: string,
    message: string,
  ) {
    super(message);
  }
}

const MAX_BODY = 160 * 1024 * 1024;

export interface HttpServer {
  origin: string;
  port: number;
  /** Serves a connection that somebody else accepted. */
  take(socket: Socket): void;
  close(): Promise<void>;
}

interface ServerOptions {
  /** Taken when it is free. */
  port: number;
  /**
   * A port that is already listened on elsewhere. The server then does not listen itself and gets
   * its connections through `take`.
   */
  heldPort?: number;
  routes: Routes;
  faults: Faults;
  /** Answers true for a request that is another site's, which it then serves. */
  otherSites(request: IncomingMessage, response: ServerResponse): boolean;
  /** A connection that is to become a web socket. */
  upgrade(request: IncomingMessage, socket: Duplex, head: Buffer, origin: string): void;
}

export async function startHttp({
  port,
  heldPort,
  routes,
  faults: { take: takeFault, wait },
  upgrade,
  otherSites,
}: ServerOptions): Promise<HttpServer> {
  const match = compile(routes);
  let origin = "";
  let hosts: string[] = [];

  async function answer(request: IncomingMessage, response: ServerResponse) {
    const { pathname, searchParams } = new URL(request.url ?? "/", origin);
    const method = request.method ?? "GET";
    // A kept connection would fail the caller's next request after a restart of this server.
    response.shouldKeepAlive = false;
    // Has to come before the host check, which would refuse other host names.
    if (otherSites(request, response)) return;
    const refuse = (refusal: Refusal) =>
      send(response, { status: refusal.status, json: errorBody(pathname, refusal) });

    // Another site's page must not reach this server through the user's browser. Results are links for anybody.
    const { host = "", origin: page } = request.headers;
    const known = hosts.includes(host) && (page === undefined || page === `http://${host}`);
    if (!known && !pathname.startsWith("/files/"))
      return refuse(new Refusal(403, "forbidden", "来源不被允许"));

    const gone = new AbortController();
    // This event also follows a reply that was sent in full, so an aborted signal alone does not
    // prove that the caller left early.
    response.on("close", () => gone.abort());
    try {
      // Read before a fault is looked for, because a fault may match on text in the body.
      const { bytes, body } = await readBody(request);
      const fault = takeFault(method, pathname, request.headers, bytes);
      // The other parts of the fault still apply after the wait, and the handler runs even if the
      // caller has gone.
      if (fault?.delay) await wait(fault.delay, gone.signal);
      if (fault?.lose === "request") return void request.socket.destroy();
      if (fault?.status) {
        const refusal = new Refusal(
          fault.status,
          fault.code ?? "",
          fault.message ?? `练习故障 ${fault.status}`,
        );
        // A `body` in the fault replaces the usual error record; a string is sent as plain text.
        const json = fault.body ?? errorBody(pathname, refusal);
        return send(
          response,
          typeof json === "string" ? { status: fault.status, text: json } : { status: fault.status, json },
        );
      }
      const route = match(method, pathname);
      if (!route) throw new Refusal(404, "not_found", `没有这个接口：${method} ${pathname}`);
      const call: Call = {
        method,
        path: pathname,
        params: route.params,
        query: searchParams,
        headers: request.headers,
        body,
        bytes,
        origin,
        signal: gone.signal,
      };
      const reply = await route.handler(call);
      if (fault?.lose === "reply") return void request.socket.destroy();
      // Awaited so that a failure in `send`, such as a missing file, reaches the catch below and
      // becomes a proper error reply.
      await send(response, reply, fault?.cut);
    } catch (failure) {
      // The caller left while still sending the body: there is nobody to answer and nothing worth
      // logging.
      if (gone.signal.aborted && !request.complete) return;
      if (failure instanceof Refusal) return refuse(failure);
      console.error("[practice]", failure);
      // The status can no longer change, so the connection is broken to keep the caller from
      // taking half a reply for a whole one.
      if (response.headersSent) return void request.socket.destroy();
      refuse(new Refusal(500, "internal_error", "练习网关内部出错，请查看终端"));
    }
  }

  const server = createServer((request, response) => void answer(request, response));
  server.on("upgrade", (request, socket, head) => upgrade(request, socket, head, origin));
  // Zero lifts Node's limit on the time a whole request may take, so slow, large uploads get
  // through; the headers still have 60 seconds.
  server.requestTimeout = 0;
  server.headersTimeout = 60_000;
  if (!heldPort) await listen(server, port);
  // The real port can differ from the wanted one, which may have been 0 or in use.
  const taken = heldPort || (server.address() as AddressInfo).port;
  origin = `http://127.0.0.1:${taken}`;
  hosts = [`127.0.0.1:${taken}`, `localhost:${taken}`];
  return {
    origin,
    port: taken,
    take(socket) {
      // As a server of its own would have it.
      socket.allowHalfOpen = true;
      socket.setNoDelay();
      // Node's HTTP server treats a socket handed over by this event like one it accepted. Reading
      // resumes only afterwards, when its listeners are in place.
      server.emit("connection", socket);
      socket.resume();
    },
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        // Without this, `close` would wait for open connections, such as a long event stream, to
        // end by themselves.
        server.closeAllConnections();
      }),
  };
}

async function listen(server: ReturnType<typeof createServer>, port: number) {
  const attempt = (wanted: number) =>
    new Promise<boolean>((resolve, reject) => {
      const failed = (error: NodeJS.ErrnoException) => {
        // `listen` registers its callback for the "listening" event. Left in place after a
        // failure, it would fire during the next attempt.
        server.removeAllListeners("listening");
        if (error.code === "EADDRINUSE" || error.code === "EACCES") resolve(false);
        else reject(error);
      };
      server.once("error", failed);
      server.listen(wanted, "127.0.0.1", () => {
        server.off("error", failed);
        resolve(true);
      });
    });
  // Port 0 lets the system choose a free port, both when asked for and when the wanted port cannot
  // be had.
  if (port === 0 || !(await attempt(port))) await attempt(0);
}

/** The gateway's errors are records, the account site's are texts: its callers read them so. */
function errorBody(path: string, { code, message }: Refusal) {
  // An empty `code`, as from a fault that gives only a status, is left out of the answer.
  if (!path.startsWith("/v1/")) return { error: message, ...(code && { code }) };
  return { error: { message, ...(code && { code }) } };
}

function compile(routes: Routes) {
  const table = Object.entries(routes).map(([route, handler]) => {
    const [method, path] = route.split(" ");
    // "/v1/tasks/:id/recover" becomes `^/v1/tasks/(?<id>[^/]+)/recover$`, so a named piece is
    // never empty and never spans a slash. The first route in the table that matches wins.
    const pattern = new RegExp(`^${path.replace(/:(\w+)/g, "(?<$1>[^/]+)")}$`);
    return { method, pattern, handler };
  });
  return (method: string, path: string) => {
    for (const route of table) {
      const found = route.method === method ? path.match(route.pattern) : null;
      if (!found) continue;
      const params: Record<string, string> = {};
      // Decoding comes after matching: `a%2Fb` counts as one piece and reaches the handler as
      // `a/b`.
      for (const [name, value] of Object.entries(found.groups ?? {})) params[name] = decode(value);
      return { handler: route.handler, params };
    }
    return undefined;
  };
}

function decode(piece: string): string {
  try {
    return decodeURIComponent(piece);
  } catch {
    // Broken escapes such as `%zz` make the decoding throw; as a refusal this is a 400 and not an
    // internal error.
    throw new Refusal(400, "bad_request", "地址写法有误");
  }
}

async function readBody(request: IncomingMessage): Promise<Pick<Call, "bytes" | "body">> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // Counted while the data arrives, so an oversized body is given up before it is all in memory.
    if (size > MAX_BODY) throw new Refusal(413, "payload_too_large", "请求内容过大");
    chunks.push(chunk);
  }
  const bytes = Buffer.concat(chunks);
  if (request.headers["content-type"] === "application/octet-stream") return { bytes, body: {} };
  const text = bytes.toString("utf8");
  if (!text) return { bytes, body: {} };
  if (request.headers["content-type"]?.startsWith("application/x-www-form-urlencoded"))
    return { bytes, body: Object.fromEntries(new URLSearchParams(text)) };
  try {
    // A body of plain `null` counts as an empty record.
    return { bytes, body: JSON.parse(text) ?? {} };
  } catch {
    throw new Refusal(400, "bad_request", "请求内容不是有效的 JSON");
  }
}

/** `cut`: the connection breaks after so many bytes of the body. */
async function send(response: ServerResponse, reply: Reply, cut?: number) {
  const { status = 200, headers = {} } = reply;
  if (reply.events) {
    response.writeHead(status, {
      "content-type": "text/event-stream; charset=utf-8",
      "cache-control": "no-store",
      ...headers,
    });
    let sent = 0;
    for await (const event of reply.events) {
      // Leaving the loop also ends the source of events, so a generator behind it gets to run its
      // `finally`.
      if (response.destroyed) return;
      response.write(event);
      sent += Buffer.byteLength(event);
      // Checked after a whole event, so the break falls between events: a cut of 10 still lets a
      // first event of 30 bytes through.
      if (cut !== undefined && sent >= cut) return breakOff(response);
    }
    response.end();
    return;
  }
  if (reply.file && cut === undefined) {
    // Checked before the headers go out, while a 404 can still be sent.
    if (!existsSync(reply.file)) throw new Refusal(404, "not_found", "文件已过期");
    response.writeHead(status, {
      "content-type": reply.type ?? "application/octet-stream",
      "content-length": String(statSync(reply.file).size),
      ...headers,
    });
    createReadStream(reply.file)
      .on("error", () => response.destroy())
      .pipe(response);
    return;
  }
  const [bytes, type] = bodyOf(reply);
  // The full length is announced even with a cut: of 500 bytes only 10 may follow, and the caller
  // can tell that the rest is missing.
  response.writeHead(status, { "content-type": type, "content-length": String(bytes.length), ...headers });
  if (cut === undefined) response.end(bytes);
  else response.write(bytes.subarray(0, cut), () => breakOff(response));
}

function bodyOf(reply: Reply): [Uint8Array, string] {
  if (reply.file) return [readFileSync(reply.file), reply.type ?? "application/octet-stream"];
  if (reply.bytes) return [reply.bytes, reply.type ?? "application/octet-stream"];
  // Compared with undefined so that an empty text is sent as such and does not fall through to
  // JSON.
  if (reply.text !== undefined) return [Buffer.from(reply.text), reply.type ?? "text/plain; charset=utf-8"];
  return [Buffer.from(JSON.stringify(reply.json ?? null)), "application/json; charset=utf-8"];
}

/** What was written still reaches the caller before the connection ends. */
function breakOff(response: ServerResponse) {
  setTimeout(() => response.socket?.destroy(), 20);
}
