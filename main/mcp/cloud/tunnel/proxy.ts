/*
 * Listens on a free local port and forwards acceptable posts to the service on this computer. A
 * request is checked by route, method, origin and size before a connection to the service is
 * opened; its headers are then picked anew and the answer is streamed back. Nothing passes until
 * the caller's function returns a public origin. Losing either side of a forwarded request ends
 * the other.
 */
import { once } from "node:events";
import {
  createServer,
  type IncomingHttpHeaders,
  type IncomingMessage,
  type ServerResponse,
  request as startRequest,
} from "node:http";
import type { AddressInfo } from "node:net";
import { pipeline } from "node:stream";
import { HOST } from "../../endpoint";
import { CLOUD_PATH, MAX_REQUEST_BYTES } from "../frames";
import { pickHeaders, REQUEST_HEADERS, RESPONSE_HEADERS } from "../headers";

const SILENCE_MS = 125_000;

/**
 * Depends on how far the response has got: a finished one is left alone, one whose headers are out
 * can only be cut off, and otherwise a JSON-RPC error is written.
 */
function refuse(response: ServerResponse, status: number, message: string, headers = {}) {
  if (response.writableEnded) return;
  if (response.headersSent) return void response.destroy();
  response.writeHead(status, { "cache-control": "no-store", "content-type": "application/json", ...headers });
  response.end(JSON.stringify({ jsonrpc: "2.0", id: null, error: { code: -32_600, message } }));
}

/** What `Connection` names is meant for one hop alone. */
function passed(names: string[], headers: IncomingHttpHeaders) {
  // `close, Mcp-Name` gives `close` and `mcp-name`, so `mcp-name` is not forwarded even when it is
  // listed.
  const ofThisHop = (headers.connection ?? "").toLowerCase().split(/\s*,\s*/);
  return pickHeaders(
    names.filter((name) => !ofThisHop.includes(name)),
    headers,
  );
}

/** Nothing when it is too large; it is read to its end all the same, so that the refusal arrives. */
async function bodyOf(request: IncomingMessage): Promise<Buffer | undefined> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request) {
    size += chunk.length;
    // Later chunks are counted but not kept, so memory stays within the limit.
    if (size <= MAX_REQUEST_BYTES) chunks.push(chunk);
  }
  return size > MAX_REQUEST_BYTES ? undefined : Buffer.concat(chunks);
}

/** Stands between the tunnel and the service, and lets nothing through but requests for the cloud's route. */
export async function startProxy(port: number, publicOrigin: () => string) {
  async function serve(request: IncomingMessage, response: ServerResponse) {
    const { url, method, headers: given } = request;
    if (!publicOrigin() || url !== CLOUD_PATH) return refuse(response, 404, "中转仅接受云端 MCP 请求");
    if (method !== "POST") return refuse(response, 405, "云端 MCP 请求需要 POST", { allow: "POST" });
    if (given.origin !== undefined && given.origin !== publicOrigin())
      return refuse(response, 403, "云端 MCP 请求来源无效");
    const body = await bodyOf(request);
    // An empty body is an empty buffer, which is truthy and goes on.
    if (!body) return refuse(response, 413, "MCP 请求体过大");
    if (response.destroyed) return;

    const headers = {
      ...passed(REQUEST_HEADERS, given),
      host: `${HOST}:${port}`,
      "content-length": body.length,
    };
    const target = { host: HOST, port, path: CLOUD_PATH, method, headers, agent: false, timeout: SILENCE_MS };
    const local = startRequest(target, (answer) => {
      const kept = passed([...RESPONSE_HEADERS, "content-length"], answer.headers);
      response.writeHead(answer.statusCode ?? 502, { ...kept, "cache-control": "no-store" });
      pipeline(answer, response, () => {});
    });
    local.on("timeout", () => refuse(response, 504, "本机 MCP 请求超时"));
    local.on("error", () => refuse(response, 502, "无法连接本机 MCP 服务"));
    // The timeout event does not stop the request by itself; refusing closes the response, and
    // that destroys the request here.
    response.on("close", () => local.destroy());
    local.end(body);
  }

  const limits = { headersTimeout: 8000, requestTimeout: 15_000, connectionsCheckingInterval: 1000 };
  const server = createServer(limits, (request, response) => {
    serve(request, response).catch(() => refuse(response, 502, "云端 MCP 转发失败"));
  });
  await once(server.listen(0, HOST), "listening");
  return {
    address: `${HOST}:${(server.address() as AddressInfo).port}`,
    close: () =>
      new Promise<void>((resolve) => {
        server.close(() => resolve());
        // Without this, `close` would wait for open connections to finish.
        server.closeAllConnections();
      }),
  };
}
