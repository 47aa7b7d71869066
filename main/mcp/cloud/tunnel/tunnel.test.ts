/*
 * Exercises the tunnel from its public function down, with a small Node script in place of the
 * real program and a local HTTP server as the service. The script prints what the test puts into a
 * file and records its process id, arguments and environment, which gives the tests the proxy's
 * port and a process to look for. The download is tested apart, with a mocked `fetch` and no
 * network.
 */
import { createHash } from "node:crypto";
import { once } from "node:events";
import { existsSync, mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { runProgram } from "../../../base/run-program";
import { settings } from "../../../settings";
import { type Asked, ask } from "../../service.fixture";
import { startKelvoQuickTunnel } from "./index";
import { prepareCloudflared } from "./program";

const ORIGIN = `https://calm-lake.${settings.tunnel.domain}`;
/**
 * Upper case between bars checks that the origin is found whatever its case and reported in lower
 * case.
 */
const ANNOUNCED = `|  ${ORIGIN.toUpperCase()}  |`;
const REGISTERED = "INF Registered tunnel connection";
const { signal } = new AbortController();

function newFolder() {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-tunnel-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** Notes how it was started, and prints what the test writes into the file "say". */
const STAND_IN = `const fs = require("node:fs");
fs.writeFileSync("started.tmp", JSON.stringify({ pid: process.pid, args: process.argv.slice(1), env: process.env }));
fs.renameSync("started.tmp", "started");
setInterval(() => {
  const text = fs.existsSync("say") && fs.readFileSync("say", "utf8");
  if (text) process.stderr.write(text + "\\n", () => fs.rmSync("say", { force: true }));
}, 20);`;

async function startTunnel(startupTimeoutMs = 120_000) {
  const folder = newFolder();
  // Echoes the request headers as its body, so a test can see exactly what reached the service;
  // the cookie it sets must not come back.
  const service = createServer((request, response) => {
    response
      .writeHead(202, { "set-cookie": "a=b", "mcp-session-id": "7" })
      .end(JSON.stringify(request.headers));
  });
  await once(service.listen(0, "127.0.0.1"), "listening");
  const { port } = service.address() as AddressInfo;
  const onExit = vi.fn();
  const leave = new AbortController();
  const starting = startKelvoQuickTunnel(
    { userDataDir: folder, port, onExit, signal: leave.signal },
    {
      startupTimeoutMs,
      prepareBinary: async () => process.execPath,
      spawnProcess: (program, args, options) =>
        runProgram(program, ["-e", STAND_IN, ...args], { ...options, cwd: folder }),
    },
  );
  onTestFinished(async () => {
    // An abort ends a start that is still waiting; a tunnel that is ready no longer listens to the
    // signal and needs `stop`.
    leave.abort();
    await starting.then(
      ({ stop }) => stop(),
      () => undefined,
    );
    service.close();
  });
  // Returns once the script has removed the file, which it does after printing; by then `started`
  // exists too.
  async function say(line: string) {
    writeFileSync(join(folder, "say"), line);
    await expect.poll(() => existsSync(join(folder, "say"))).toBe(false);
  }
  const started = () => JSON.parse(readFileSync(join(folder, "started"), "utf8"));
  return { starting, say, started, service, port, onExit };
}

test("is ready after both lines, lets only the cloud's requests through, and leaves nothing behind", async () => {
  vi.stubEnv("Tunnel_Token", "the user's own");
  const { starting, say, started, service, port } = await startTunnel();
  await say(REGISTERED);
  // A longer host that merely begins with the right one must not count as the announcement.
  await say(`${ORIGIN}.elsewhere.example`);
  const { pid, args, env } = started();
  // The last argument is the proxy's address, as host and port, so the order of arguments in
  // `startKelvoQuickTunnel` matters here.
  const proxy = Number(args.at(-1).split(":")[1]);
  const path = "/mcp/cloud";
  expect(env).not.toHaveProperty("Tunnel_Token");
  expect((await ask(proxy, { path })).status).toBe(404);
  // `waits` wins the race only while the start is still pending: the connection is registered, but
  // no origin has been accepted.
  expect(await Promise.race([starting, "waits"])).toBe("waits");
  await say(ANNOUNCED);
  const tunnel = await starting;
  expect(tunnel).toMatchObject({ url: ORIGIN + path, localUrl: `http://127.0.0.1:${proxy}${path}` });

  const table: [Asked, number][] = [
    [{ path: "/mcp" }, 404],
    [{ path: `${path}?a` }, 404],
    [{ path, method: "GET" }, 405],
    [{ path, headers: { origin: "https://elsewhere.example" } }, 403],
    [{ path, body: Buffer.alloc(524_289) }, 413],
    [{ path, body: Buffer.alloc(524_289), headers: { "transfer-encoding": "chunked" } }, 413],
    [{ path, headers: { origin: ORIGIN } }, 202],
  ];
  // The two large bodies are 512 KiB plus one byte, the second of them sent chunked.
  for (const [asked, status] of table) expect((await ask(proxy, asked)).status).toBe(status);
  // `Connection` names `Mcp-Name`, so it must vanish along with the cookie; the exact comparison
  // shows that nothing else was let through.
  const headers = { authorization: "Bearer a", cookie: "b", "mcp-name": "c", connection: "close, Mcp-Name" };
  const passed = await ask(proxy, { path, headers, body: "{}" });
  expect(passed.body).toEqual({
    authorization: "Bearer a",
    host: `127.0.0.1:${port}`,
    "content-length": "2",
    connection: "close",
  });
  expect(passed.headers).toMatchObject({ "mcp-session-id": "7", "cache-control": "no-store" });
  expect(passed.headers).not.toHaveProperty("set-cookie");
  service.close();
  expect((await ask(proxy, { path })).body.error).toEqual({
    code: -32_600,
    message: "无法连接本机 MCP 服务",
  });

  await tunnel.stop();
  // Signal 0 only asks whether the process exists, and `ESRCH` says that it does not.
  expect(() => process.kill(pid, 0)).toThrow("ESRCH");
  await expect(ask(proxy, { path })).rejects.toThrow("ECONNREFUSED");
});

test("tells of a program that stays silent, and of one that ends later", async () => {
  await expect((await startTunnel(50)).starting).rejects.toThrow("启动自动中转超时");
  const { starting, say, started, onExit } = await startTunnel();
  await say(`${ANNOUNCED}\n${REGISTERED}`);
  await starting;
  process.kill(started().pid);
  await expect.poll(() => onExit.mock.calls[0]?.[0].message).toBe("自动中转已退出，请重新生成接入指令。");
});

test("takes only the program that the digest names, from the hosts that publish it", async () => {
  const folder = newFolder();
  const fetch = vi.fn();
  // A constructed response has an empty, read-only `url`, so it is shadowed to play the address
  // that served it.
  const serves = (text: string, url = "https://files.example/a") =>
    fetch.mockResolvedValueOnce(Object.defineProperty(new Response(text), "url", { value: url }));
  const sha256 = createHash("sha256").update("program").digest("hex");
  const prepare = (more = {}) =>
    prepareCloudflared(folder, signal, {
      system: "win32 x64",
      downloadHosts: ["files.example"],
      sha256,
      fetch,
      ...more,
    });
  await expect(prepare({ system: "linux x64" })).rejects.toThrow("当前支持 Windows x64");
  await expect(prepare({ sha256: "" })).rejects.toThrow("没有设置中转组件的校验值");
  expect(fetch).not.toHaveBeenCalled();
  serves("program", "https://elsewhere.example/a");
  await expect(prepare()).rejects.toThrow("中转组件下载失败");
  serves("something else");
  await expect(prepare()).rejects.toThrow("校验失败");
  expect(readdirSync(folder)).toEqual([]);

  serves("program");
  // Spoils the stored file, so the next call downloads again and the one after that reuses it:
  // with the two refused downloads that makes four fetches.
  writeFileSync(await prepare(), "changed");
  serves("program");
  await prepare();
  expect(readFileSync(await prepare(), "utf8")).toBe("program");
  expect(fetch).toHaveBeenCalledTimes(4);
});
