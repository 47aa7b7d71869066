import { timingSafeEqual } from "node:crypto";
import { createServer, type IncomingMessage, type Server, type ServerResponse } from "node:http";

export const HOST = "127.0.0.1";
const MAX_BODY = 524_288;
const HEADERS_LIMIT = 8000;
const REQUEST_LIMIT = 15_000;

const INVALID = -32_600;
const NOT_FOUND = -32_601;
const INTERNAL = -32_603;
const PARSE = -32_700;

/** What a request is measured against, as things stood when it arrived. */
export interface Route {
  token: string;
  /** The web pages that may ask; others never do. */
  allowedOrigin: string;
  wrongOrigin: string;
  /** Whether the token still counts. */
  isCurrent(): boolean;
  /** What remains to be asked elsewhere. */
  confirm?(): Promise<boolean>;
}

export interface EndpointOptions<One extends Route> {
  port: number;
  /** Undefined for an address that nobody answers. */
  route(target: string | undefined): One | undefined;
  /** Answers a request that may pass. */
  serve(request: IncomingMessage, response: ServerResponse, body: unknown, route: One): Promise<void>;
  log(line: string): void;
}

/** Refuses a request before anything is done for it. */
class HttpRefusal extends Error {
  constructor(
    readonly status: number,
    readonly code: number,
    message: string,
    readonly headers: Record<string, string> = {},
  ) {
    super(message);
  }
}

export const revoked = () => new HttpRefusal(401, INVALID, "连接已失效，请重新配置");

const tooLarge = (code: number) => new HttpRefusal(413, code, "MCP 请求体过大");

function matchesToken(header: string | undefined, token: string): boolean {
  const given = header?.match(/^bearer ([\w-]{43})$/i)?.[1];
  return !!given && token.length === given.length && timingSafeEqual(Buffer.from(given), Buffer.from(token));
}

/** Stops at the limit; the rest still flows past, so that the sender gets to read the answer. */
function readBody(request: IncomingMessage): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const chunks: Buffer[] = [];
    let size = 0;
    request.on("data", (chunk: Buffer) => {
      size += chunk.length;
      if (size <= MAX_BODY) chunks.push(chunk);
      else reject(tooLarge(PARSE));
    });
    request.on("end", () => resolve(Buffer.concat(chunks)));
    request.on("error", reject);
  });
}

async function bodyOf(request: IncomingMessage): Promise<unknown> {
  const { "content-type": type = "", "content-length": length } = request.headers;
  if (request.method !== "POST") {
    throw new HttpRefusal(405, INVALID, "此 MCP 端点接受 POST 请求", { Allow: "POST" });
  }
  if (type.split(";")[0].trim().toLowerCase() !== "application/json") {
    throw new HttpRefusal(415, INVALID, "请求必须为 application/json");
  }
  if (Number(length) > MAX_BODY) throw tooLarge(INVALID);
  const bytes = await readBody(request);
  try {
    return JSON.parse(new TextDecoder("utf-8", { fatal: true }).decode(bytes));
  } catch {
    throw new HttpRefusal(400, PARSE, "无效的 JSON 请求");
  }
}

function refuse(response: ServerResponse, { status, code, message, headers }: HttpRefusal) {
  response.writeHead(status, {
    "Content-Type": "application/json; charset=utf-8",
    "Cache-Control": "no-store",
    ...headers,
  });
  response.end(JSON.stringify({ jsonrpc: "2.0", id: null, error: { code, message } }));
}

/** The door for agents: only requests that prove themselves get through it. */
export function createEndpoint<One extends Route>(options: EndpointOptions<One>): Server {
  const { port, serve, log } = options;

  async function handle(request: IncomingMessage, response: ServerResponse) {
    const route = options.route(request.url);
    if (!route) throw new HttpRefusal(404, NOT_FOUND, "MCP 地址为 /mcp");
    const { host, origin, authorization } = request.headers;
    if (host !== `${HOST}:${port}` || (origin !== undefined && origin !== route.allowedOrigin)) {
      throw new HttpRefusal(403, INVALID, route.wrongOrigin);
    }
    if (!route.isCurrent() || !matchesToken(authorization, route.token)) {
      throw new HttpRefusal(401, INVALID, "访问令牌无效，请从 Kelvo Design 复制最新连接配置");
    }
    if (route.confirm && !((await route.confirm().catch(() => false)) && route.isCurrent())) {
      throw new HttpRefusal(401, INVALID, "Kelvo Design 账号或设备授权已失效");
    }
    await serve(request, response, await bodyOf(request), route);
  }

  const limits = {
    headersTimeout: HEADERS_LIMIT,
    requestTimeout: REQUEST_LIMIT,
    // How often those two are looked at.
    connectionsCheckingInterval: 1000,
  };
  return createServer(limits, (request, response) => {
    handle(request, response).catch((error) => {
      if (!(error instanceof HttpRefusal)) log(`[kelvo:mcp] 请求处理失败 ${error?.code ?? error?.name}`);
      if (response.headersSent) response.destroy();
      else {
        const known = error instanceof HttpRefusal;
        refuse(response, known ? error : new HttpRefusal(500, INTERNAL, "Kelvo Design MCP 请求处理失败"));
        request.resume();
      }
    });
  });
}
