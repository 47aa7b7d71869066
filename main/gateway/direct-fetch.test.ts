import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { expect, onTestFinished, test } from "vitest";
import { directFetch } from "./direct-fetch";
import { isAbortLikeError, throwIfUpstreamSoftError } from "./errors";
import { startGateway } from "./gateway.fixture";

test("a redirect is followed, and the key stays with the gateway that it is for", async () => {
  const storage = await startGateway(() => ({ body: "film", headers: { "x-kind": "video" } }));
  const gateway = await startGateway(({ path }) => ({
    status: 302,
    headers: { location: path === "/far" ? `${storage.url}/film` : "/far" },
  }));
  const headers = { Authorization: "Bearer k" };
  const response = await directFetch(`${gateway.url}/near`, { headers });
  expect([await response.text(), response.headers.get("x-kind")]).toEqual(["film", "video"]);
  expect(gateway.received.map(({ key }) => key)).toEqual(["k", "k"]);
  expect(storage.received[0].headers.authorization).toBeUndefined();
  await expect(directFetch(gateway.url, { headers, redirect: "error" })).rejects.toThrow("fetch failed");
});

test("an abort ends a reply in the middle", async () => {
  const stop = new AbortController();
  const { url } = await startGateway((_, response) => {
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
  const body = JSON.stringify({ film: "影".repeat(500_000) });
  let parts = 0;
  const response = await directFetch(url, { method: "POST", body, onSent: () => void (parts += 1) });
  expect(await response.json()).toEqual([500_000, String(Buffer.byteLength(body))]);
  expect(parts).toBeGreaterThan(3);
});

test("of a body that broke off on its way nothing can have been carried out", async () => {
  const gateway = createServer((request) => void request.once("data", () => request.destroy()));
  onTestFinished(() => void gateway.close());
  await new Promise<void>((listens) => gateway.listen(0, "127.0.0.1", listens));
  const { port } = gateway.address() as AddressInfo;
  const send = (length: number) =>
    directFetch(`http://127.0.0.1:${port}`, { method: "POST", body: "x".repeat(length), onSent() {} });
  await expect(send(30_000_000)).rejects.toMatchObject({ cause: { wasSent: false } });
  await expect(send(10)).rejects.toMatchObject({ cause: { wasSent: true } });
});

test("an upstream's error page does not pass for an answer", () => {
  throwIfUpstreamSoftError("一段正常的回答");
  const page = "### AI provider temporarily unavailable\nUpstreamResponseCode: 503\nRequest ID: r1";
  expect(() => throwIfUpstreamSoftError(page)).toThrow(
    expect.objectContaining({
      code: "UPSTREAM_SOFT_ERROR",
      status: 503,
      requestId: "r1",
      noRetrySameRequest: true,
    }),
  );
});
