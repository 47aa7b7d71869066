/*
 * Gives gateway tests a real HTTP server on the loopback address and a core that can be pointed at
 * it. The server notes each parsed request, then lets the test's own callback choose the reply;
 * its address goes to the core as `gatewayUrl`. Start the server inside a running test, because
 * its shutdown is registered with that test.
 */
import { mkdtempSync } from "node:fs";
import { createServer, type IncomingMessage, type ServerResponse } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { createSecretStore, type SecretBox } from "../base/secret-store";
import { settings } from "../settings";
import { createGatewayCore, type GatewayCoreOptions } from "./core";

export interface Received {
  method: string;
  path: string;
  key: string;
  body: any;
  headers: IncomingMessage["headers"];
}

type Reply = { status?: number; body?: unknown; headers?: Record<string, string> };
export type Answer = (
  request: Received,
  response: ServerResponse,
) => Reply | undefined | Promise<Reply | undefined>;

/** A small gateway on the loopback address; an answer of undefined leaves the reply to the handler. */
export async function startGateway(answer: Answer) {
  const received: Received[] = [];
  const server = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk);
    const text = Buffer.concat(chunks).toString();
    const { headers, method = "", url = "" } = request;
    const key = (headers.authorization ?? "").replace("Bearer ", "");
    const entry = { method, path: url, key, body: text ? JSON.parse(text) : undefined, headers };
    // Noted before the callback runs, so the first request already finds one entry in the list.
    received.push(entry);
    const reply = await answer(entry, response);
    if (!reply) return;
    const { status = 200, body = "", headers: sent } = reply;
    // Text and bytes leave unchanged; anything else becomes JSON, so `{ id: 1 }` is sent as
    // `{"id":1}`.
    const raw = typeof body === "string" || body instanceof Uint8Array;
    response.writeHead(status, sent).end(raw ? body : JSON.stringify(body));
  });
  // Port 0 lets the system pick a free one, which is known only once listening has begun.
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  onTestFinished(() => {
    // `close` alone waits for open requests, such as a reply that a callback left hanging.
    server.closeAllConnections();
    server.close();
  });
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    received,
    paths: () => received.map(({ method, path }) => `${method} ${path}`),
  };
}

const cell = (left = 1_000_000) => ({ left, total: 2_000_000 });
export const fullQuota = { quota: { images: cell(), videoSeconds: cell(), tokens: cell() } };

/** Stands in for the system's sealing. */
export const testBox: SecretBox = {
  available: () => true,
  encrypt: (text) => Buffer.from(text).reverse(),
  // `reverse` works in place, so it runs on a copy and the sealed bytes can be read again.
  decrypt: (bytes) => Buffer.from(bytes).reverse().toString(),
};

/** A core over a folder of its own, whose pauses take no time but are written down. */
export function createTestCore(gatewayUrl: string, options: Partial<GatewayCoreOptions> = {}) {
  const pauses: number[] = [];
  const core = createGatewayCore({
    userData: mkdtempSync(join(tmpdir(), "kelvo-gateway-")),
    settings,
    secrets: createSecretStore(testBox),
    gatewayUrl,
    env: {},
    account: () => ({ requireSignedIn: async () => ({ user: null }), _readState: () => ({ user: null }) }),
    points: () => ({ ensureKey: async () => ({ ownsKey: false }) }),
    warn: () => undefined,
    // The pause is noted before the abort check, so an aborted one counts too. A `delay` passed in
    // `options` replaces this one and leaves `pauses` empty.
    delay: async (ms, signal) => {
      pauses.push(ms);
      signal?.throwIfAborted();
    },
    ...options,
  });
  return { ...core, pauses };
}
