import { createHash, randomBytes, timingSafeEqual } from "node:crypto";
import { createReadStream, statSync } from "node:fs";
import { mkdir, open, readFile, rm, writeFile } from "node:fs/promises";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import { basename, extname, join, resolve, sep } from "node:path";
import { Readable } from "node:stream";
import { pipeline } from "node:stream/promises";
import type { ReadableStream as WebStream } from "node:stream/web";
import type { WebSocket, WebSocketServer } from "ws";
import { isFromUser, listenOnLoopback } from "./loopback";
import { removeOldFiles } from "./old-files";

export type SchemeHandler = (request: Request) => Promise<Response> | Response;

export interface ServerOptions {
  /** All origins are names below this one; browsers treat it as a secure context. */
  domain: string;
  /** The port and picked files are kept here. */
  dataDir: string;
  /** The folder that holds the page's end of the channels. */
  wireDir: string;
}

export interface HostServer {
  readonly port: number;
  readonly domain: string;
  /** Serves `scheme://host/path`, each host an origin of its own. */
  handleScheme(scheme: string, handler: SchemeHandler): void;
  /** Serves the pages of a window at `name.<domain>`; they alone have channels. */
  handleOrigin(name: string, handler: SchemeHandler): void;
  /** The address that opens an origin in a browser which the host does not drive. */
  keyedAddress(origin: string, path?: string): string;
  /** One that holds for its first use: others can read the command line on which it stands. */
  addressForOnce(origin: string, path?: string): string;
  /** What a browser that the host drives is given, so that no key stands on its command line. */
  cookie(): { name: string; value: string; domain: string; path: string; httpOnly: true; sameSite: "Strict" };
  /** Asked when a page of a window comes without the key: a promise holds the request until it has one. */
  onStranger(wait: (window: string) => Promise<void> | undefined): void;
  /** Whether a page has sent this file: nobody writes to such a copy any more. */
  isSentCopy(path: string): boolean;
  onSocket(listener: (socket: WebSocket, origin: string, window: string) => void): void;
  close(): Promise<void>;
}

const TYPES: Record<string, string> = {
  ".html": "text/html; charset=utf-8",
  ".js": "text/javascript",
  ".css": "text/css",
  ".json": "application/json",
  ".map": "application/json",
  ".svg": "image/svg+xml",
  ".png": "image/png",
  ".woff2": "font/woff2",
};

const forbidden = () => new Response("Forbidden", { status: 403 });
const badRequest = () => new Response("Bad request", { status: 400 });
/** The system's words for what cannot be the name of a file. */
const NO_NAME = ["ERR_INVALID_ARG_VALUE", "ENAMETOOLONG", "EINVAL", "ENOENT"];

/** In windows of the host no page can open another window; the browser tells the host of the wish. */
const OWN_WINDOW =
  "sandbox allow-scripts allow-same-origin allow-forms allow-modals allow-downloads allow-pointer-lock";

/** Nothing also for a path that no file can have. */
function statsOf(path: string) {
  try {
    return statSync(path, { throwIfNoEntry: false });
  } catch {
    return undefined;
  }
}

/** Answers with a file of a folder; a path that leaves the folder finds nothing. */
export async function serveFolder(folder: string, request: Request): Promise<Response> {
  const path = decodeURIComponent(new URL(request.url).pathname);
  const file = join(folder, path.endsWith("/") ? `${path}index.html` : path);
  const inside = file.startsWith(folder + sep);
  const stats = inside ? statsOf(file) : undefined;
  if (!stats?.isFile()) return new Response("Not found", { status: 404 });
  return new Response(Readable.toWeb(createReadStream(file)) as ReadableStream, {
    headers: {
      "content-type": TYPES[extname(file).toLowerCase()] ?? "application/octet-stream",
      "content-length": String(stats.size),
      "cache-control": "no-cache",
    },
  });
}

export async function startServer(options: ServerOptions): Promise<HostServer> {
  const { domain, dataDir, wireDir } = options;
  const newKey = () => randomBytes(32).toString("base64url");
  // A page shows the first half, and talks only to who answers with the other.
  const halves = [newKey(), newKey()];
  const key = halves.join(".");
  // The cookie of a browser that the host does not drive. Cookies know no ports, so whoever listens at another one may
  // be handed it: it opens pages and media, and no channels.
  const pass = newKey();
  const keysForOnce = new Set<string>();
  const schemes = new Map<string, SchemeHandler>();
  const origins = new Map<string, SchemeHandler>();
  const socketListeners: ((socket: WebSocket, origin: string, window: string) => void)[] = [];
  let stranger: (window: string) => Promise<void> | undefined = () => undefined;
  const picked = join(dataDir, "picked");
  const portFile = join(dataDir, "port");
  // Copies of picked files serve the page that sent them; those of earlier days belong to nobody.
  void removeOldFiles(picked);

  const server = createServer();
  let sockets: Promise<WebSocketServer> | undefined;
  /** Read on first use: that takes longer than all the rest of the start, and a page needs its window first. */
  async function openSockets() {
    const { WebSocketServer } = await import("ws");
    return new WebSocketServer({ noServer: true, maxPayload: 512 * 1024 * 1024 });
  }
  // The page's storage hangs on its origin, so the ports of earlier starts are tried first, in their order.
  const kept = (await readFile(portFile, "utf8").catch(() => "")).split(/\s+/).map(Number);
  const known = kept.filter((port) => Number.isInteger(port) && port > 0 && port < 65536);
  const port = await listenOnLoopback(server, known);
  await mkdir(dataDir, { recursive: true });
  if (!known.includes(port)) {
    if (known.length > 0) {
      console.log(
        `[host] 端口 ${known.join("、")} 被别的程序占用，这次改用 ${port}；其他浏览器里的页面设置会重新开始`,
      );
    }
    await writeFile(portFile, [...known, port].join(" ")).catch(() => undefined);
  }

  const cookieName = `host-${port}`;
  function matches(given: string, secret: string): boolean {
    const [bytes, wanted] = [Buffer.from(given), Buffer.from(secret)];
    return bytes.length === wanted.length && timingSafeEqual(bytes, wanted);
  }

  /** `a.kelvo-media` for `a.kelvo-media.<domain>`; undefined for a name that is not ours. */
  function nameOf(host: string): string | undefined {
    const [, name, given] = /^([\w.-]+)(?::(\d+))?$/.exec(host.toLowerCase()) ?? [];
    if (given !== undefined && given !== String(port)) return undefined;
    return name?.endsWith(`.${domain}`) ? name.slice(0, -domain.length - 1) : undefined;
  }
  const originOf = (request: IncomingMessage) => nameOf(request.headers.host ?? "");

  /** Undefined for what no browser asks for. */
  function addressOf({ headers, url = "" }: IncomingMessage): URL | undefined {
    const address = `http://${headers.host}${url}`;
    if (!url.startsWith("/") || !URL.canParse(address)) return undefined;
    const parsed = new URL(address);
    try {
      decodeURIComponent(parsed.pathname);
      return parsed;
    } catch {
      return undefined;
    }
  }

  /**
   * Pages prove themselves by their cookie, and a browser shows them a reply to such a request only when it names
   * their origin: "everybody" becomes "this page of ours".
   */
  function nameAsker(headers: Headers, from = "") {
    if (headers.get("access-control-allow-origin") !== "*") return;
    if (!from.startsWith("http://") || nameOf(from.slice("http://".length)) === undefined) return;
    headers.set("access-control-allow-origin", from);
    headers.set("access-control-allow-credentials", "true");
    headers.append("vary", "Origin");
  }

  /**
   * Our pages may name all ports of the domain, because in our own windows they all lead here. In another browser a
   * picture "from" another port would hand the cookie, which knows no ports, to whoever listens there.
   */
  function keepToPort(headers: Headers, host = "") {
    const policy = headers.get("content-security-policy");
    if (!policy || !host.endsWith(`:${port}`)) return;
    headers.set("content-security-policy", policy.replaceAll(`.${domain}:*`, `.${domain}:${port}`));
  }

  function carries(request: IncomingMessage, secret: string): boolean {
    const cookies = (request.headers.cookie ?? "").split(/;\s*/);
    return cookies.some(
      (cookie) => cookie.startsWith(`${cookieName}=`) && matches(cookie.slice(cookieName.length + 1), secret),
    );
  }
  const showsHalf = (url: URL) => matches(url.searchParams.get("half") ?? "", halves[0]);
  /** Whether it comes from a page of ours, and not only from a browser that has shown one. */
  const isFromPage = (request: IncomingMessage, url: URL) => carries(request, key) || showsHalf(url);

  /** Whoever reads the command line may be faster than the browser. */
  const usesUp = async (given: string, { socket }: IncomingMessage) =>
    keysForOnce.has(given) && (await isFromUser(socket)) && keysForOnce.delete(given);

  function addressWith(key: string, origin: string, path = "/") {
    const url = new URL(path, `http://${origin}.${domain}:${port}`);
    url.searchParams.set("key", key);
    return url.href;
  }

  async function receiveFile(path: string, request: IncomingMessage): Promise<Response> {
    const [token, name] = path.split("/").map(decodeURIComponent);
    if (!/^[0-9a-f-]{36}$/.test(token ?? "") || !name || basename(name) !== name) return badRequest();
    const folder = join(picked, token);
    await mkdir(folder, { recursive: true });
    try {
      const file = await open(join(folder, name), "w");
      await pipeline(request, file.createWriteStream());
    } catch (error) {
      // Half a film must not pass for a whole one.
      await rm(folder, { recursive: true, force: true });
      if (NO_NAME.includes((error as NodeJS.ErrnoException).code ?? "")) return badRequest();
      throw error;
    }
    return new Response(null, { status: 204 });
  }

  /** By its content, so that the browser may keep the script, compiled as well. */
  let wireVersion: Promise<string> | undefined;
  async function readVersion() {
    const bytes = await readFile(join(wireDir, "wire.js"));
    return createHash("sha256").update(bytes).digest("hex").slice(0, 12);
  }

  /** Every page of a window gets its end of the channels before its own scripts. */
  async function withWire(response: Response, url: URL, toKeep?: string): Promise<Response> {
    if (!response.headers.get("content-type")?.startsWith("text/html")) return response;
    wireVersion ??= readVersion();
    const config = JSON.stringify({ picked, window: url.searchParams.get("window") ?? "", key: toKeep })
      .replace(/&/g, "&amp;")
      .replace(/'/g, "&#39;");
    // Browsers offer to translate a page that is not in their own language.
    const script = `<meta name="google" content="notranslate"><script src="/__host/wire.js?${await wireVersion}" data-host='${config}'></script>`;
    const html = (await response.text()).replace(/<head>/i, (head) => head + script);
    const headers = new Headers(response.headers);
    headers.delete("content-length");
    if (url.searchParams.has("window")) headers.append("content-security-policy", OWN_WINDOW);
    return new Response(html, { status: response.status, headers });
  }

  /** The page for whoever shows the key in its address: the page itself keeps the key, its browser gets the pass. */
  async function admit(page: SchemeHandler, url: URL, given: string, request: IncomingMessage) {
    url.searchParams.delete("key");
    const reply = await withWire(await page(new Request(url)), url, key);
    // Only now: whoever reloads a page that is long in coming shows the same address again.
    if (!matches(given, key) && !(await usesUp(given, request))) {
      await reply.body?.cancel();
      return forbidden();
    }
    reply.headers.set(
      "set-cookie",
      `${cookieName}=${pass}; Domain=${domain}; Path=/; HttpOnly; SameSite=Strict`,
    );
    reply.headers.set("cache-control", "no-store");
    return reply;
  }

  async function answer(request: IncomingMessage): Promise<Response> {
    const origin = originOf(request);
    if (origin === undefined) return forbidden();
    const url = addressOf(request);
    if (!url) return badRequest();
    const here = () => url.pathname.replace(/^\/+/, "/") + url.search;
    const page = origins.get(origin);
    const given = url.searchParams.get("key") ?? "";
    if (page && (matches(given, key) || keysForOnce.has(given))) return admit(page, url, given, request);
    if (!carries(request, pass) && !carries(request, key)) {
      const wait = stranger(url.searchParams.get("window") ?? "");
      if (!wait) return forbidden();
      await wait;
      return new Response(null, { status: 303, headers: { location: here() } });
    }

    const [, script] = url.pathname.match(/^\/__host(\/(?:wire|frame)\.js)$/) ?? [];
    if (script) {
      const file = await serveFolder(wireDir, new Request(new URL(script, url)));
      if (url.search) file.headers.set("cache-control", "private, max-age=31536000, immutable");
      return file;
    }
    if (url.pathname.startsWith("/__host/file/") && request.method === "PUT" && page) {
      if (!isFromPage(request, url)) return forbidden();
      return receiveFile(url.pathname.slice("/__host/file/".length), request);
    }
    const bodyless = request.method === "GET" || request.method === "HEAD";
    const init = {
      method: request.method,
      headers: request.headers as Record<string, string>,
      body: bodyless ? undefined : (Readable.toWeb(request) as ReadableStream),
      duplex: "half",
    } as RequestInit;
    let asked: Request;
    try {
      asked = new Request(url, init);
    } catch {
      // A method that no browser sends.
      return badRequest();
    }
    if (page) return withWire(await page(asked), url);

    const dot = origin.lastIndexOf(".");
    const handler = schemes.get(origin.slice(dot + 1));
    if (!handler) return new Response("Not found", { status: 404 });
    const address = `${origin.slice(dot + 1)}://${origin.slice(0, dot)}${request.url}`;
    Object.defineProperty(asked, "url", { value: address });
    return handler(asked);
  }

  async function respond(request: IncomingMessage, response: ServerResponse) {
    try {
      const reply = await answer(request);
      const headers = new Headers(reply.headers);
      nameAsker(headers, request.headers.origin);
      keepToPort(headers, request.headers.host);
      response.writeHead(reply.status, Object.fromEntries(headers));
      if (request.method === "HEAD" || !reply.body) {
        response.end();
        // Else the file behind it stays open.
        await reply.body?.cancel();
      } else await pipeline(Readable.fromWeb(reply.body as WebStream), response);
    } catch (error) {
      if (!response.headersSent) response.writeHead(500).end("Internal error");
      else response.destroy();
      if ((error as NodeJS.ErrnoException).code !== "ERR_STREAM_PREMATURE_CLOSE")
        console.error("[host]", error);
    }
  }

  server.on("request", (request, response) => void respond(request, response));
  // The runtime reads its own part of this on first use, and a window's first request should not wait for that.
  setImmediate(() => new Response());
  server.on("upgrade", (request, socket, head) => {
    const origin = originOf(request);
    const from = request.headers.origin;
    const sameOrigin = from !== undefined && from === `http://${request.headers.host}`;
    const url = addressOf(request);
    // A picture that holds a script is a page too when somebody opens it.
    const isPage = origin !== undefined && origins.has(origin);
    if (!isPage || !sameOrigin || !url || !isFromPage(request, url)) {
      // Nobody else looks after this connection any more, and one that stays open keeps the program from ending.
      socket.on("error", () => undefined);
      socket.end("HTTP/1.1 403 Forbidden\r\n\r\n", () => socket.destroy());
      return;
    }
    const window = url.searchParams.get("window") ?? "";
    socket.on("error", () => undefined);
    sockets ??= openSockets();
    void sockets.then((ready) =>
      ready.handleUpgrade(request, socket, head, (opened) => {
        if (showsHalf(url)) opened.send(halves[1]);
        for (const listener of socketListeners) listener(opened, origin, window);
      }),
    );
  });

  return {
    port,
    domain,
    cookie: () => ({
      name: cookieName,
      value: key,
      domain: `.${domain}`,
      path: "/",
      httpOnly: true,
      sameSite: "Strict",
    }),
    onStranger: (wait) => void (stranger = wait),
    handleScheme: (scheme, handler) => void schemes.set(scheme.toLowerCase(), handler),
    handleOrigin: (name, handler) => void origins.set(name.toLowerCase(), handler),
    keyedAddress: (origin, path) => addressWith(key, origin, path),
    addressForOnce(origin, path) {
      const own = newKey();
      keysForOnce.add(own);
      return addressWith(own, origin, path);
    },
    isSentCopy: (path) => resolve(path).startsWith(picked + sep),
    onSocket: (listener) => void socketListeners.push(listener),
    async close() {
      for (const socket of (await sockets)?.clients ?? []) socket.terminate();
      const closed = new Promise((resolve) => server.close(resolve));
      server.closeAllConnections();
      await closed;
    },
  };
}
