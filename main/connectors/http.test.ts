/*
 * Runs the HTTP transport against a real server on the loopback address, where each test supplies
 * the function that answers a posted message. The first test covers the forms an answer may take
 * and the session header that later requests must carry. The second covers requests that get no
 * usable answer and what stopping does to one still open. The server's shutdown is kept in a
 * shared variable that runs after each test.
 */
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { afterEach, expect, test } from "vitest";
import { createHttpTransport } from "./http";

let close = () => {};
afterEach(() => close());

/** A real server; `answer` gets each message. */
async function connect(answer: (message: any, response: ServerResponse, request: IncomingMessage) => void) {
  const server = createServer(async (request, response) => {
    let body = "";
    for await (const chunk of request) body += chunk;
    answer(JSON.parse(body), response, request);
  });
  // Port 0 lets the system pick a free port, which is read back from the server's address.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  const { port } = server.address() as AddressInfo;
  const closings: string[] = [];
  const transport = createHttpTransport({
    url: `http://127.0.0.1:${port}/mcp`,
    headers: { "x-key": "k" },
    onClose: (reason) => void closings.push(reason),
    log: () => undefined,
  });
  close = () => {
    server.closeAllConnections();
    server.close();
  };
  return { transport, closings, server };
}
const json = (response: ServerResponse, value: unknown, headers = {}) =>
  response.writeHead(200, { "content-type": "application/json", ...headers }).end(JSON.stringify(value));

test("answers come as JSON, as a batch or as a stream, in one session", async () => {
  const sessions: unknown[] = [];
  const { transport } = await connect(({ id, method }, response, { headers }) => {
    // Noted before answering, so the first entry shows the request that had no session yet.
    sessions.push([headers["mcp-session-id"], headers["x-key"]]);
    if (method === "one") return json(response, { id, result: 1 }, { "mcp-session-id": "s1" });
    if (method === "batch") return json(response, [{ method: "news" }, { id, result: 2 }]);
    response.writeHead(200, { "content-type": "text/event-stream" });
    // The data line breaks off inside the key "result" and goes on 20 ms later, so the reader has
    // to hold the half line.
    response.write(`: hi\r\nevent: message\r\ndata: {"id":${id},"res`);
    setTimeout(() => response.end('ult":3}\r\n\r\n'), 20);
  });
  const { rpc } = transport;
  expect(await rpc.request("one")).toBe(1);
  // The batch is answered while the stream is still open, yet each caller gets the result for its
  // own id.
  expect(await Promise.all([rpc.request("stream"), rpc.request("batch")])).toEqual([3, 2]);
  expect(sessions).toEqual([
    [undefined, "k"],
    ["s1", "k"],
    ["s1", "k"],
  ]);
});

test("a request that cannot be answered any more fails at once, and a stopped connection leaves nothing waiting", async () => {
  const { transport, closings, server } = await connect(({ method }, response) => {
    if (method === "refused") response.writeHead(401).end("no key");
    else if (method === "html") response.writeHead(200).end("<html>");
    else if (method === "silent") response.writeHead(202).end();
  });
  const { rpc } = transport;
  await expect(rpc.request("refused")).rejects.toThrow("请求失败：HTTP 401 no key");
  await expect(rpc.request("html")).rejects.toThrow("响应不是 JSON");
  await expect(rpc.request("silent")).rejects.toThrow("没有回答");
  // No branch matches this method, so the request stays open until the transport stops.
  const hanging = rpc.request("hangs");
  await transport.stop();
  await expect(hanging).rejects.toThrow("连接已关闭：主动停止");
  expect(closings).toEqual(["主动停止"]);
  // The server sees its connections end, too.
  await new Promise((resolve) => server.close(resolve));
});
