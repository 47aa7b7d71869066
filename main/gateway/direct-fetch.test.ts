/*
 * Tests `directFetch` against real servers on the local machine: redirects, headers, proxies,
 * aborts and large bodies. Most tests start a gateway or proxy that records what reaches it, send
 * one request and compare both ends. Names under "files.invalid" never resolve, so an answer from
 * there must have come through the proxy. The file also covers the trust in the system's
 * certificates and the recognition of error pages that arrive as answers.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync } from "node:fs";
import { writeFile } from "node:fs/promises";
import { createServer } from "node:http";
import { createServer as createSecureServer } from "node:https";
import { type AddressInfo, connect } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import tls from "node:tls";
import { expect, onTestFinished, test, vi } from "vitest";
import { trustSystemCertificates } from "../base/certificates";
import { directFetch } from "./direct-fetch";
import { isAbortLikeError, throwIfUpstreamSoftError } from "./errors";
import { createTestCore, startGateway } from "./gateway.fixture";

test("a redirect is followed, and the key stays with the gateway that it is for", async () => {
  const storage = await startGateway(() => ({ body: "film", headers: { "x-kind": "video" } }));
  const gateway = await startGateway(({ path }) => ({
    status: 302,
    headers: { location: path === "/far" ? `${storage.url}/film` : "/far" },
  }));
  const headers = { Authorization: "Bearer k" };
  const response = await directFetch(`${gateway.url}/near`, { headers });
  expect([await response.text(), response.headers.get("x-kind")]).toEqual(["film", "video"]);
  // "/near" leads to "/far" on the same origin, so both requests carry the key. The storage
  // listens on another port and is thus another origin, which must not receive it.
  expect(gateway.received.map(({ key }) => key)).toEqual(["k", "k"]);
  expect(storage.received[0].headers.authorization).toBeUndefined();
  await expect(directFetch(gateway.url, { headers, redirect: "error" })).rejects.toThrow("fetch failed");
});

test("a paid request says who sends it, as a read does", async () => {
  const { url, received } = await startGateway(() => ({ body: "" }));
  await directFetch(url, { method: "POST", body: "{}" });
  await directFetch(url, { method: "POST", body: "{}", headers: { "User-Agent": "own" } });
  const said = received.map(({ headers }) => [headers["user-agent"], headers["accept-encoding"]]);
  expect(said).toEqual([
    ["node", "identity"],
    ["own", "identity"],
  ]);
});

const PNG = Buffer.from(
  "iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==",
  "base64",
);

test("a result that only the system's proxy reaches is saved; a paid request never goes by it", async () => {
  const proxy = await startGateway(() => ({ body: PNG }));
  // Both spellings are set, so a proxy from the tester's own environment cannot take over.
  for (const name of ["HTTP_PROXY", "http_proxy"]) vi.stubEnv(name, proxy.url);
  onTestFinished(() => void vi.unstubAllEnvs());
  const { media } = createTestCore("http://127.0.0.1:9");
  const saved = await media.downloadToMedia("http://files.invalid/a.png?k=1", "image", ".png");
  expect(readFileSync(saved.filePath)).toEqual(PNG);
  // A proxy is asked with the whole address in the request line, while the Host header still names
  // the site.
  expect(proxy.paths()).toEqual(["GET http://files.invalid/a.png?k=1"]);
  expect(proxy.received[0].headers.host).toBe("files.invalid");
});

/** Of "files.invalid", for these tests alone. */
const pem = (kind: string, text: string) => `-----BEGIN ${kind}-----\n${text}\n-----END ${kind}-----\n`;
/**
 * The certificate signs itself, so it can serve both as a server's identity and, further below, as
 * the authority that the system knows.
 */
const IDENTITY = {
  key: pem(
    "PRIVATE KEY",
    "MIGHAgEAMBMGByqGSM49AgEGCCqGSM49AwEHBG0wawIBAQQgasgC7uAzZWmbaj+CsSHCMKIGe+HUMnolR/syg5RJC22hRANCAAQdz2GdJd/Gr3awNJfexP07lM9pojxCHkzEmHIO4ug4LCz4amLqnLMxcjizsWwc9nrjgjNVemEWl72KTzKcczLU",
  ),
  cert: pem(
    "CERTIFICATE",
    "MIIBhzCCAS2gAwIBAgIUSCLFs79DyzEUgsSX/NzrSEwjvR4wCgYIKoZIzj0EAwIwGDEWMBQGA1UEAwwNZmlsZXMuaW52YWxpZDAgFw0yNjEyMjkwMTUzMTFaGA8yMTI2MTIwNTAxNTMxMVowGDEWMBQGA1UEAwwNZmlsZXMuaW52YWxpZDBZMBMGByqGSM49AgEGCCqGSM49AwEHA0IABB3PYZ0l38avdrA0l97E/TuUz2miPEIeTMSYcg7i6DgsLPhqYuqcszFyOLOxbBz2euOCM1V6YRaXvYpPMpxzMtSjUzBRMB0GA1UdDgQWBBSdE12lCQ/UIxZEzPMXswnvTmWDXDAfBgNVHSMEGDAWgBSdE12lCQ/UIxZEzPMXswnvTmWDXDAPBgNVHRMBAf8EBTADAQH/MAoGCCqGSM49BAMCA0gAMEUCIQCm3gfm9iUIV7TMXm9Y3gdM1ERf8uivge3vH2WQkZlbxwIgW2Ue0CAMOKwJDiJNsrqSTg/Gbigdhk1M1gaPE3G0LRw=",
  ),
};

test("a secure address is read through the proxy's line to it", async () => {
  const site = createSecureServer(IDENTITY, ({ url, headers }, response) => {
    // The site repeats what it was sent, so the test can see whether the proxy's credentials went
    // further than the proxy.
    response.end(`${url} ${headers.host} ${headers["proxy-authorization"]}`);
  });
  const asked: unknown[] = [];
  const proxy = createServer().on("connect", ({ url, headers }, client) => {
    asked.push([url, headers["proxy-authorization"]]);
    // Whatever name was asked for, the line ends at the local site, as "files.invalid" has no
    // address.
    const line = connect((site.address() as AddressInfo).port, "127.0.0.1");
    // After this answer the proxy only passes bytes on, so the encryption runs between the client
    // and the site.
    client.write("HTTP/1.1 200 OK\r\n\r\n");
    client.pipe(line).pipe(client);
    // A socket error without a listener would be thrown and end the test run.
    line.on("error", () => undefined);
    client.on("error", () => undefined);
  });
  onTestFinished(() => void [site, proxy].map((server) => server.close()));
  for (const server of [site, proxy]) {
    await new Promise<void>((listens) => server.listen(0, "127.0.0.1", listens));
  }
  // The site's certificate is signed by itself and would otherwise be refused.
  vi.stubEnv("NODE_TLS_REJECT_UNAUTHORIZED", "0");
  vi.stubEnv("https_proxy", `http://u:p@127.0.0.1:${(proxy.address() as AddressInfo).port}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  const response = await directFetch("https://files.invalid/a?b=1");
  // The last word is the text of a missing header: the credentials stayed with the proxy.
  expect(await response.text()).toBe("/a?b=1 files.invalid undefined");
  // "dTpw" is "u:p" in Base64, taken from the proxy's address.
  expect(asked).toEqual([["files.invalid:443", "Basic dTpw"]]);
});

// Older versions of Node.js cannot be told, and Linux alone reads what a test writes.
test.skipIf(!("setDefaultCACertificates" in tls) || process.platform !== "linux")(
  "a site is trusted whose certificate only the system knows; a Mac that is slow to tell it does not hold up the start",
  async () => {
    const site = createSecureServer(IDENTITY);
    const folder = mkdtempSync(join(tmpdir(), "kelvo-"));
    onTestFinished(() => {
      site.close();
      rmSync(folder, { recursive: true });
      vi.unstubAllEnvs();
    });
    await new Promise<void>((listens) => site.listen(0, "127.0.0.1", listens));
    const { port } = site.address() as AddressInfo;
    // Resolves with the error's code instead of rejecting, so that `expect.poll` can call it until
    // the answer changes. The connection goes to an IP address, so `servername` supplies the name
    // that the certificate is checked against.
    const reach = () =>
      new Promise((resolve) => {
        const line = tls.connect({ port, host: "127.0.0.1", servername: "files.invalid" }, () =>
          resolve("trusted"),
        );
        line.on("error", ({ code }: any) => resolve(code)).end();
      });
    const { getCACertificates: known, setDefaultCACertificates: trust } = tls as any;
    // The default list belongs to the whole process; this copy lets the second half start without
    // the added certificate.
    const before = known("default");
    // Only the "system" list is replaced. `known` was taken before the spy, so calling it does not
    // lead back here.
    const told = vi
      .spyOn(tls as any, "getCACertificates")
      .mockImplementation((kind) => (kind === "system" ? [IDENTITY.cert] : known(kind)));
    // Only the next call sees the year 9999, so the first run takes the certificate for expired
    // and the second judges it by the real date.
    vi.spyOn(Date, "now").mockReturnValueOnce(Date.parse("9999-01-01"));
    await trustSystemCertificates(console.log);
    // An expired one would hide its successor.
    expect(await reach()).toBe("DEPTH_ZERO_SELF_SIGNED_CERT");
    await trustSystemCertificates(console.log);
    expect(await reach()).toBe("trusted");
    // The system's certificates must be added to the built-in ones, not take their place.
    expect(known("default").length).toBeGreaterThan(tls.rootCertificates.length);

    told.mockRestore();
    trust(before);
    const system = join(folder, "system.pem");
    // Reading a named pipe waits until somebody writes to it, which stands for a system that is
    // slow to answer.
    execFileSync("mkfifo", [system]);
    vi.stubEnv("SSL_CERT_FILE", system);
    vi.spyOn(process, "platform", "get").mockReturnValue("darwin");
    await trustSystemCertificates(console.log);
    // The call above has returned although the pipe is still unwritten, so the start does not wait
    // for the certificates.
    expect(await reach()).toBe("DEPTH_ZERO_SELF_SIGNED_CERT");
    await writeFile(system, IDENTITY.cert);
    // The writing lets the pending read finish, and the trust follows in the background at no
    // fixed moment, hence the polling.
    await expect.poll(reach).toBe("trusted");
  },
);

test("a proxy that fails is left out", async () => {
  const asked: string[] = [];
  const proxy = createServer().on("connect", ({ url = "" }, socket) => {
    asked.push(url);
    socket.end("HTTP/1.1 502 Bad Gateway\r\n\r\n");
  });
  onTestFinished(() => void proxy.close());
  await new Promise<void>((listens) => proxy.listen(0, "127.0.0.1", listens));
  const { port } = proxy.address() as AddressInfo;
  for (const name of ["HTTPS_PROXY", "https_proxy"]) vi.stubEnv(name, `http://127.0.0.1:${port}`);
  onTestFinished(() => void vi.unstubAllEnvs());
  // The code of a failed name lookup proves that the direct way was tried after the proxy's 502.
  await expect(directFetch("https://files.invalid/a.png")).rejects.toMatchObject({
    cause: { code: expect.stringMatching(/ENOTFOUND|EAI_AGAIN/) },
  });
  expect(asked).toEqual(["files.invalid:443"]);
});

test("an abort ends a reply in the middle", async () => {
  const stop = new AbortController();
  const { url } = await startGateway((_, response) => {
    // The reply is begun but never ended, so only the abort can finish the second read.
    response.writeHead(200).write("first");
    return undefined;
  });
  const response = await directFetch(url, { method: "POST", body: "{}", signal: stop.signal });
  const reader = response.body!.getReader();
  expect(new TextDecoder().decode((await reader.read()).value)).toBe("first");
  stop.abort();
  const failure = await reader.read().catch((error) => error);
  expect(isAbortLikeError(failure)).toBe(true);
});

test("a large body arrives whole, and whoever waits hears that it is on its way", async () => {
  const { url } = await startGateway(({ body, headers }) => ({
    body: [body.film.length, headers["content-length"]],
  }));
  // Each character takes three bytes in UTF-8, so the body has 1,500,011 bytes, and a length
  // counted in characters would cut it short.
  const body = JSON.stringify({ film: "影".repeat(500_000) });
  let parts = 0;
  const response = await directFetch(url, { method: "POST", body, onSent: () => void (parts += 1) });
  expect(await response.json()).toEqual([500_000, String(Buffer.byteLength(body))]);
  expect(parts).toBeGreaterThan(3);
});

test("of a body that broke off on its way nothing can have been carried out", async () => {
  // The connection is cut at the first piece of the body, without any reply.
  const gateway = createServer((request) => void request.once("data", () => request.destroy()));
  onTestFinished(() => void gateway.close());
  await new Promise<void>((listens) => gateway.listen(0, "127.0.0.1", listens));
  const { port } = gateway.address() as AddressInfo;
  const send = (length: number) =>
    directFetch(`http://127.0.0.1:${port}`, { method: "POST", body: "x".repeat(length), onSent() {} });
  // So large a body cannot have left in full when the line breaks, so the request may be sent
  // again. Ten bytes are gone at once, and the gateway may have acted on them.
  await expect(send(30_000_000)).rejects.toMatchObject({ cause: { wasSent: false } });
  await expect(send(10)).rejects.toMatchObject({ cause: { wasSent: true } });
});

test("an upstream's error page does not pass for an answer", () => {
  // An ordinary answer must pass without an error; a throw here would fail the test.
  throwIfUpstreamSoftError("一段正常的回答");
  const page = "### AI provider temporarily unavailable\nUpstreamResponseCode: 503\nRequest ID: r1";
  // The status and the request's id are read from the page's own lines, "UpstreamResponseCode:
  // 503" and "Request ID: r1".
  expect(() => throwIfUpstreamSoftError(page)).toThrow(
    expect.objectContaining({
      code: "UPSTREAM_SOFT_ERROR",
      status: 503,
      requestId: "r1",
      noRetrySameRequest: true,
    }),
  );
});
