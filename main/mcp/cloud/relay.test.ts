/*
 * Tests the relay client from both sides: a WebSocket server plays the relay, an HTTP server the
 * local MCP service. Frames go in through `send` or `ask`, what the client sends back gathers in
 * `heard`, and the ends it reports by itself gather in `exits`. The limits are tried at their last
 * allowed value and one beyond it.
 */
import { randomUUID } from "node:crypto";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { type WebSocket, WebSocketServer } from "ws";
import { createToken } from "../preferences";
import { type RelayOptions, startRelay } from "./relay";

/**
 * As long as a name may be: with one more letter the client refuses the address, as a case below
 * shows.
 */
const name = "a".repeat(32);

async function listen(answer?: (request: IncomingMessage, response: ServerResponse) => void) {
  const server = createServer(answer);
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  const { port } = server.address() as AddressInfo;
  return { server, port, origin: `http://127.0.0.1:${port}` };
}

/** The program's end of the relay, with the relay and the local service in the test's hands. */
async function setUp(
  local: (body: Buffer, response: ServerResponse, request: IncomingMessage) => void,
  options: Partial<RelayOptions> & { greeting?: (origin: string) => string; refusal?: number } = {},
) {
  // What remains in `rest` goes to `startRelay` and overrides the defaults there, so a case can
  // spoil a single option.
  const { greeting = (origin) => `${origin}/mcp/cloud/${name}`, refusal, ...rest } = options;
  const service = await listen(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    local(Buffer.concat(chunks), response, request);
  });
  const { server, origin } = await listen();
  // Without a server of its own, so the upgrade handler can turn a connection down with a plain
  // HTTP status first.
  const sockets = new WebSocketServer({ noServer: true });
  let line = undefined as unknown as WebSocket;
  const heard: any[] = [];
  server.on("upgrade", (request, socket, head) => {
    if (refusal) return socket.end(`HTTP/1.1 ${refusal} No\r\nConnection: close\r\n\r\n`);
    sockets.handleUpgrade(request, socket, head, (one) => {
      line = one;
      line.on("message", (data) => heard.push(JSON.parse(String(data))));
      line.send(JSON.stringify({ type: "ready", url: greeting(origin) }));
    });
  });
  const exits: string[] = [];
  const starting = startRelay({
    relayUrl: `${origin}/v1`,
    port: service.port,
    ticket: createToken(),
    cloudToken: createToken(),
    signal: new AbortController().signal,
    onExit: (error) => exits.push(error.message),
    ...rest,
  });
  // A failed start has nothing to stop; the empty second handler keeps this branch from becoming
  // an unhandled rejection. Tests still see the failure through `starting`.
  starting.then(
    (relay) => onTestFinished(() => void relay.stop()),
    () => undefined,
  );
  const send = (frame: object) => line.send(JSON.stringify(frame));
  // `starting` is wrapped in an object: returned bare, it would be awaited along with `setUp`, and
  // a failed start would reject there.
  return {
    starting,
    origin,
    service,
    heard,
    exits,
    send,
    // A function, because the socket does not exist yet when `setUp` returns.
    line: () => line,
    /** Puts a request into the relay and answers what comes back. */
    async ask(frame: { id?: string; headers?: object; body?: unknown }) {
      const id = randomUUID();
      // The given fields come last and replace the defaults, the id included, which is why the
      // answer is looked up by `frame.id` first.
      send({ type: "request", id, headers: {}, body: "", ...frame });
      const answer = () => heard.find((one) => one.id === (frame.id ?? id));
      await expect.poll(answer).toBeTruthy();
      const { status, headers, body } = answer();
      return { status, headers, text: Buffer.from(body, "base64").toString() };
    },
  };
}

test("a request reaches the local service whole and with nothing that it must not carry", async () => {
  const seen: any[] = [];
  const relay = await setUp((body, response, { headers, url }) => {
    seen.push({ size: body.length, headers, url });
    // `set-cookie` is not on the list of response headers and must be missing from the answer
    // below.
    response.writeHead(202, { "content-type": "application/json", "set-cookie": "a=b" }).end("好");
  });
  await relay.starting;
  const body = (size: number) => Buffer.alloc(size, "x").toString("base64");
  const most = 524_288;
  // `authorization` and `origin` are the two that may pass. `host`, `cookie` and the two about
  // length and encoding are not on the list; `mcp-name` has a character beyond \xff, and `accept`
  // holds a line break.
  const headers = {
    authorization: "Bearer t",
    origin: relay.origin,
    host: "evil",
    cookie: "c",
    "mcp-name": "一",
    "content-length": "5",
    "transfer-encoding": "chunked",
    accept: "a\r\nx: y",
  };
  expect(await relay.ask({ headers, body: body(most) })).toEqual({
    status: 202,
    headers: { "content-type": "application/json" },
    text: "好",
  });
  // The length and the host are set anew for the local request: the real size instead of the "5"
  // that was sent, and the service's own port.
  expect(seen).toEqual([
    {
      size: most,
      url: "/mcp/cloud",
      headers: {
        authorization: "Bearer t",
        origin: relay.origin,
        host: `127.0.0.1:${relay.service.port}`,
        "content-length": String(most),
        connection: "close",
      },
    },
  ]);

  // A body one byte over the limit and one that is no text get the same answer; "eHg" lacks the
  // padding to four characters. The last origin has a character that would get an ordinary header
  // dropped, yet the request must be refused, not passed on as if it had no origin.
  const refused: [object, number, string][] = [
    [{ body: body(most + 1) }, 413, "MCP 请求体过大。"],
    [{ body: 5 }, 413, "MCP 请求体过大。"],
    [{ body: "eHg" }, 400, "MCP 请求编码无效。"],
    [{ headers: { origin: "https://evil.example" } }, 403, "云端 MCP 请求来源无效。"],
    [{ headers: { origin: `${relay.origin}一` } }, 403, "云端 MCP 请求来源无效。"],
  ];
  for (const [frame, status, message] of refused) {
    const answer = await relay.ask(frame);
    expect([answer.status, JSON.parse(answer.text).error.message]).toEqual([status, message]);
  }
  // None of these three gets an answer or ends the line, as the ordinary request after them shows.
  relay.line().send("no json");
  relay.send({ type: "request", id: "no uuid", body: "" });
  relay.send({ type: "cancel", id: "nobody" });
  expect((await relay.ask({})).status).toBe(202);
  // Two requests arrived, the first and the last; the refused ones never got to the service.
  expect([seen.length, relay.exits]).toEqual([2, []]);
});

test("only so many requests wait at once, and one that is called off frees its place", async () => {
  const held: ServerResponse[] = [];
  const relay = await setUp((_, response) => void held.push(response));
  await relay.starting;
  const ids = Array.from({ length: 16 }, () => randomUUID());
  for (const id of ids) relay.send({ type: "request", id, headers: {}, body: "" });
  // The refusal does not wait for the service, which has answered nothing so far.
  expect((await relay.ask({})).status).toBe(429);
  await expect.poll(() => held.length).toBe(16);
  relay.send({ type: "cancel", id: ids[0] });
  const last = relay.ask({});
  // 16 from before and the new one, which could get through because the cancelled request gave up
  // its place.
  await expect.poll(() => held.length).toBe(17);
  for (const response of held) response.end("{}");
  expect((await last).status).toBe(200);
  // One refusal, 15 of the first 16 and the last request make 17; the service's answer to the
  // cancelled one is not passed on.
  await expect.poll(() => relay.heard.length).toBe(17);
  expect(relay.heard.some(({ id }) => id === ids[0])).toBe(false);
});

test("an answer that is too large or cut off is an error of its own and ends nothing else", async () => {
  // One byte more than may be sent back.
  let answer = (response: ServerResponse) => void response.end(Buffer.alloc(8_388_609));
  const relay = await setUp((_, response) => answer(response));
  await relay.starting;
  const message = async () => JSON.parse((await relay.ask({})).text).error.message;
  expect(await message()).toBe("本机 MCP 响应过大。");
  // Cut off after the first byte has gone out, so the headers have arrived and the reading fails.
  // Without any byte, as in the next case, it counts as no connection.
  answer = (response) => void response.write("{", () => response.destroy());
  expect(await message()).toBe("读取本机 MCP 响应失败。");
  answer = (response) => void response.destroy();
  expect(await message()).toBe("无法连接本机 MCP 服务。");
  // Exactly the limit still passes, over the same line that has carried three failures.
  answer = (response) => void response.end(Buffer.alloc(8_388_608));
  expect((await relay.ask({})).text).toHaveLength(8_388_608);
  expect(relay.exits).toEqual([]);
});

test("a start that fails says why, and leaves nothing running", async () => {
  const nothing = () => undefined;
  const wrong = "Mirabo MCP 中转返回的接入地址无效。";
  // The first three are turned down at the upgrade, the two greetings after the line is open. The
  // plain HTTP address fails for its scheme, while the loopback one is allowed to and fails for
  // want of a listener. An aborted signal brings its own reason.
  const cases: [Parameters<typeof setUp>[1], string][] = [
    [{ refusal: 401 }, "Mirabo MCP 中转拒绝了此设备的凭据。"],
    [{ refusal: 409 }, "已有 Kelvo Design 设备连接到 Mirabo MCP 中转。"],
    [{ refusal: 503 }, "Mirabo MCP 中转暂不可用，请稍后重试。"],
    [{ greeting: (origin) => `${origin}/mcp/cloud/${name}a` }, wrong],
    [{ greeting: () => `https://evil.example/mcp/cloud/${name}` }, wrong],
    [{ ticket: "short" }, "Kelvo Design 账号中转凭据无效，请重新登录。"],
    [{ relayUrl: "http://relay.example" }, "Mirabo MCP 中转地址必须使用 HTTPS。"],
    [{ relayUrl: "http://127.0.0.1:1" }, "无法连接 Mirabo MCP 中转，请检查网络后重试。"],
    [{ signal: AbortSignal.abort(new Error("不用了")) }, "不用了"],
  ];
  for (const [options, message] of cases) {
    const relay = await setUp(nothing, options);
    await expect(relay.starting).rejects.toThrow(message);
    // A failed start is told through its promise alone, never through `onExit` as well.
    expect(relay.exits).toEqual([]);
  }
});

test("a relay that falls silent or goes away is reported once; one that is stopped is not", async () => {
  const nothing = () => undefined;
  const silent = await setUp(nothing, { heartbeatMs: 300 });
  // Started while the line is about to time out: the rotation must fail with the line instead of
  // waiting on, and its message differs from the one that `onExit` gets.
  const rotation = (await silent.starting).rotateToken(createToken());
  await expect(rotation).rejects.toThrow("Mirabo MCP 中转已断开。");
  await expect.poll(() => silent.exits).toEqual(["Mirabo MCP 中转连接超时。"]);

  const gone = await setUp(nothing, { rotationTimeoutMs: 50 });
  const relay = await gone.starting;
  // The test's relay never confirms the token, so 50 ms pass. This fails the rotation but leaves
  // the line open: the one exit comes from closing it below.
  await expect(relay.rotateToken(createToken())).rejects.toThrow("更新云端 MCP 凭据超时。");
  gone.line().close();
  await expect.poll(() => gone.exits).toEqual(["Mirabo MCP 中转已断开。"]);

  const stopped = await setUp(nothing);
  await (await stopped.starting).stop();
  // Time for a wrong report to arrive before its absence is checked.
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(stopped.exits).toEqual([]);
});
