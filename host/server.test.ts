/*
 * Starts one real server on a free port and speaks to it over plain HTTP, WebSocket and raw
 * sockets, setting by hand the headers that a browser would write. Most tests share this server,
 * its cookie and its data folder, so uploads must leave nothing behind for the later checks of
 * `picked`. The test that closes a server starts its own.
 */
import { execFile } from "node:child_process";
import { mkdirSync, mkdtempSync, readdirSync, utimesSync } from "node:fs";
import { type IncomingMessage, request as send } from "node:http";
import { connect, createServer } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { promisify } from "node:util";
import { afterAll, beforeAll, expect, test, vi } from "vitest";
import { WebSocket } from "ws";
import { createChannels } from "./channels";
import { type HostServer, serveFolder, startServer } from "./server";

let server: HostServer;
let cookie: string;
const dataDir = mkdtempSync(join(tmpdir(), "kelvo-"));
beforeAll(async () => {
  for (const copy of ["old", "new"]) mkdirSync(join(dataDir, "picked", copy), { recursive: true });
  // 90,000 seconds are 25 hours, so this copy is more than a day old when the server starts; `new`
  // keeps its present time.
  utimesSync(join(dataDir, "picked/old"), 0, Date.now() / 1000 - 90_000);
  server = await startServer({
    domain: "kelvo.localhost",
    dataDir,
    wireDir: "",
  });
  // The port is left open here, because it is not known before the start; a later test expects the
  // real one in its place.
  const headers = { "content-security-policy": "img-src http://*.kelvo-media.kelvo.localhost:* https:" };
  for (const origin of ["main", "panel"])
    server.handleOrigin(origin, () => new Response(origin, { headers }));
  server.handleOrigin("files", (asked) => serveFolder(dataDir, asked));
  // Only `main` gets this channel; `panel` has a page but no handler, which the test of origins
  // relies on.
  createChannels(server).handle("main", "spend", () => "spent");
  // The host's own cookie, which also opens channels. The one that a browser gets through a keyed
  // address does not.
  const { name, value } = server.cookie();
  cookie = `${name}=${value}`;
});
afterAll(() => server.close());

const named = (name: string) => `${name}.kelvo.localhost:${server.port}`;
/**
 * Connects by number and names the origin in the Host header alone, so no test depends on how the
 * system resolves these names.
 */
const request = (host: string, headers = {}, path = "/", method = "GET") =>
  new Promise<IncomingMessage>((resolve, reject) => {
    const where = { host: "127.0.0.1", port: server.port, path, method, headers: { host, ...headers } };
    // The body is thrown away unread, since the callers look only at status and headers; left
    // unread, it would hold the connection.
    send(where, (response) => resolve(response.resume()))
      .on("error", reject)
      .end();
  });

/** Calls a channel as a page of `from` would; answers its reply, its error or "refused". */
const call = (host: string, from: string, headers = { cookie }) =>
  new Promise<string>((resolve) => {
    const address = `ws://127.0.0.1:${server.port}/__host/socket`;
    const socket = new WebSocket(address, { origin: `http://${from}`, headers: { host, ...headers } });
    // A handshake answered with a plain HTTP status ends here too, so "refused" means that no
    // channel was ever reached.
    socket.on("error", () => resolve("refused"));
    socket.on("open", () => socket.send(JSON.stringify({ id: 1, channel: "spend" })));
    socket.on("message", (data) => {
      const { reply, error } = JSON.parse(String(data));
      resolve(reply ?? error?.message ?? error);
      socket.close();
    });
  });

test("only who carries the key gets an answer, and only under our own names", async () => {
  expect((await request(named("main"))).statusCode).toBe(403);
  expect((await request(named("main"), { cookie: `${cookie}x` })).statusCode).toBe(403);
  // The right cookie does not help under a foreign host name.
  expect((await request("evil.example", { cookie })).statusCode).toBe(403);
  expect((await request(named("main"), { cookie })).statusCode).toBe(200);

  // The key in the address admits a request without a cookie, and the answer sets one for those
  // that follow.
  const { pathname, search } = new URL(server.keyedAddress("main"));
  const admitted = await request(named("main"), {}, pathname + search);
  expect(admitted.headers["set-cookie"]?.[0]).toMatch(/HttpOnly; SameSite=Strict/);
});

test("the cookie of a user's own browser, which any port of ours gets to see, opens pages but no channel", async () => {
  const { pathname, search, searchParams } = new URL(server.keyedAddress("main"));
  const { headers } = await request(named("main"), {}, pathname + search);
  // Keeps only the name and value, as a browser sends them back, without attributes such as
  // HttpOnly.
  const stolen = { cookie: headers["set-cookie"]![0].split(";")[0] };
  const upload = "/__host/file/00000000-0000-4000-8000-000000000002/film.mp4";
  expect((await request(named("main"), stolen)).statusCode).toBe(200);
  // The cookie that has just opened the page opens neither a socket nor an upload.
  expect(await call(named("main"), named("main"), stolen)).toBe("refused");
  expect((await request(named("main"), stolen, upload, "PUT")).statusCode).toBe(403);

  // The same exchange as in the page's wire: the first half goes out in the address, and the
  // server must prove itself with the second as its first message. No cookie is sent here.
  const [shown, answered] = searchParams.get("key")!.split(".");
  const socket = new WebSocket(`ws://127.0.0.1:${server.port}/__host/socket?half=${shown}`, {
    origin: `http://${named("main")}`,
    headers: { host: named("main") },
  });
  expect(await new Promise((resolve) => socket.once("message", (data) => resolve(String(data))))).toBe(
    answered,
  );
  socket.close();
});

// Only root on Linux can start a process as another user, so the test is left out elsewhere.
test.runIf(process.platform === "linux" && process.getuid?.() === 0)(
  "another user of the computer, who reads the tab's address before the browser has opened it, cannot use it up",
  async () => {
    const { pathname, search } = new URL(server.addressForOnce("main"));
    const where = { host: "127.0.0.1", port: server.port, path: pathname + search };
    const asked = JSON.stringify({ ...where, headers: { host: named("main") } });
    // Runs a script in a second Node process under another user id, from a folder that this user
    // can enter.
    const other = (script: string) =>
      promisify(execFile)(process.execPath, ["-e", script], { uid: 65534, cwd: "/" });
    const told = await other(
      `require("http").get(${asked}, (reply) => { console.log(reply.resume().statusCode); })`,
    );
    expect(told.stdout.trim()).toBe("403");
    // The system names no user for an end that is closed.
    await other(
      `const sent = require("http").get(${asked}).on("error", () => {}); sent.on("finish", () => sent.destroy())`,
    );
    // The address works once, so this success shows that neither of the two earlier requests has
    // spent it.
    expect((await request(named("main"), {}, pathname + search)).statusCode).toBe(200);
  },
);

test("what no browser writes is refused like every other wrong key and address, and ends nothing", async () => {
  const log = vi.spyOn(console, "error");
  // As many characters as the true cookie, but é takes two bytes in UTF-8: equal length in
  // characters does not mean equal length in bytes.
  const foreign = { cookie: `${cookie.slice(0, -1)}é` };
  expect((await request(named("main"), foreign)).statusCode).toBe(403);
  expect((await request(named("main"), {}, `/?key=${"%C3%A9".repeat(43)}`)).statusCode).toBe(403);
  expect(await call(named("main"), named("main"), foreign)).toBe("refused");
  // A lone percent sign cannot be decoded. The cookie is right, so the answer is 400 for the
  // address and not 403.
  expect((await request(named("main"), { cookie }, "/%")).statusCode).toBe(400);
  // Refusals are ordinary answers; a line in the log would mean that one had surfaced as an
  // unexpected error.
  expect(log).not.toHaveBeenCalled();
});

test("a path or name that no file can have is not found or refused, as is an unknown method", async () => {
  const log = vi.spyOn(console, "error");
  const status = async (path: string, method?: string) =>
    (await request(named("files"), { cookie }, path, method)).statusCode;
  const upload = "/__host/file/00000000-0000-4000-8000-000000000001/";
  const long = "x".repeat(5000);
  // A zero byte, a name longer than file systems take, and the folder itself: none is a file that
  // can be served.
  expect(await Promise.all(["/%00", `/${long}`, "/"].map((path) => status(path)))).toEqual([404, 404, 404]);
  expect([await status(`${upload}%00`, "PUT"), await status(upload + long, "PUT")]).toEqual([400, 400]);
  // The fetch standard forbids TRACE in a `Request`, so such a request cannot be passed on in that
  // form.
  expect(await status("/", "TRACE")).toBe(400);
  expect(log).not.toHaveBeenCalled();
  // The upload's token begins with 0, so this finds what a refused upload left and passes over the
  // folders made at the start.
  expect(readdirSync(join(dataDir, "picked")).filter((name) => name.startsWith("0"))).toEqual([]);
});

test("a page in any browser loads from our own port alone: the cookie would go to whoever listens at another", async () => {
  const { headers } = await request(named("main"), { cookie });
  // Only the `*` of the port has been replaced; the one in the host name and the `https:` source
  // stay.
  const policy = `img-src http://*.kelvo-media.kelvo.localhost:${server.port} https:`;
  expect(headers["content-security-policy"]).toBe(policy);
});

test("a page reaches the channels of its own origin alone", async () => {
  const main = named("main");
  expect(await call(main, main)).toBe("spent");
  // The socket opens, but the error names the channel as one that `panel` lacks. A reply of
  // "spent" would not contain "spend".
  expect(await call(named("panel"), named("panel"))).toContain("spend");
  // Host and origin must agree: each is known by itself, but a page of `panel` may not connect to
  // `main`.
  expect(await call(main, named("panel"))).toBe("refused");
  // Here they agree, and the cookie is right, yet a media origin gets no channels.
  expect(await call(named("media.kelvo-media"), named("media.kelvo-media"))).toBe("refused");
  expect(await call(main, "evil.example")).toBe("refused");
  expect(await call(main, main, { cookie: "" })).toBe("refused");
});

// Waits, because the old copies may still be on their way out when the server already answers. It
// also needs the uploads of the tests above to have left nothing.
test("copies of files that were picked on earlier days are gone after a start", () =>
  vi.waitFor(() => expect(readdirSync(join(dataDir, "picked"))).toEqual(["new"])));

test("nobody else can stand at our port under the other loopback address, where browsers ask first", async () => {
  const other = createServer();
  const outcome = new Promise((resolve) => {
    other.on("error", () => resolve("refused"));
    // The same port number under IPv6: the attempt has to fail although the requests above all use
    // 127.0.0.1.
    other.listen(server.port, "::1", () => resolve("taken"));
  });
  expect(await outcome).toBe("refused");
});

test("a refused connection never keeps the program from ending", async () => {
  const own = await startServer({
    domain: "kelvo.localhost",
    dataDir: mkdtempSync(join(tmpdir(), "kelvo-")),
    wireDir: "",
  });
  const socket = connect(own.port, "127.0.0.1").on("error", () => undefined);
  // Asks for an unknown upgrade and sends 200,000 bytes after it, so that much may still be unread
  // when the refusal comes.
  socket.write(
    `GET / HTTP/1.1\r\nHost: a\r\nConnection: Upgrade\r\nUpgrade: x\r\n\r\n${"x".repeat(200_000)}`,
  );
  await new Promise((resolve) => socket.once("data", resolve));
  // Must settle while the client still holds its end open; destroying the socket first would prove
  // nothing.
  await own.close();
  socket.destroy();
});

test("a picked file that broke off on its way leaves no half of it", async () => {
  const socket = connect(server.port, "127.0.0.1");
  const token = "00000000-0000-4000-8000-000000000000";
  const head = `PUT /__host/file/${token}/film.mp4 HTTP/1.1\r\nHost: ${named("main")}\r\nCookie: ${cookie}`;
  // Promises 9 bytes and sends 4, so the server goes on waiting for the rest.
  socket.write(`${head}\r\nContent-Length: 9\r\n\r\nhalf`);
  const picked = () => readdirSync(join(dataDir, "picked"));
  // The upload must have begun before the connection is cut, or the last check would pass without
  // testing anything.
  await vi.waitFor(() => expect(picked()).toContain(token));
  socket.destroy();
  await vi.waitFor(() => expect(picked()).not.toContain(token));
});
