/*
 * Runs a real HTTP server on this machine for a test, and a temporary folder to hold media. Each
 * request except the one for credits is parsed, recorded and then passed to the test's answer
 * function, whose reply may also be a broken connection. The list of requests is shared with the
 * test and grows while the server runs. The server is closed when the test finishes.
 */
import { mkdtempSync, readdirSync } from "node:fs";
import { createServer, type IncomingMessage } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";

export interface Asked {
  method: string;
  path: string;
  key: string;
  body: any;
}

/** A status with a body; "hang up" breaks the connection, before the reply or in the middle of it. */
export type Answer =
  | { status?: number; body?: unknown; type?: string }
  | "hang up"
  | "hang up while answering";

/**
 * An empty body gives undefined, as with a GET; anything else has to be JSON, or the parse throws.
 */
async function read(request: IncomingMessage) {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk);
  const text = Buffer.concat(chunks).toString();
  return text ? JSON.parse(text) : undefined;
}

/** A small gateway that remembers everything it was asked; credits are always there. */
export async function startGateway(answer: (asked: Asked, origin: string) => Answer | Promise<Answer>) {
  const asked: Asked[] = [];
  let origin = "";
  const server = createServer(async (request, response) => {
    const { method = "", url = "", headers } = request;
    // Answered before the recording, so credit checks never show up in what was asked.
    if (url === "/v1/credits") {
      const cell = { left: 100, total: 100 };
      const quota = { images: cell, videoSeconds: cell, tokens: cell };
      response.end(JSON.stringify({ quota, billingMode: "quota-only" }));
      return;
    }
    const key = String(headers.authorization ?? "").replace("Bearer ", "");
    const entry = { method, path: url, key, body: await read(request) };
    // Recorded before the answer is awaited, so a request whose connection is then broken still
    // counts as submitted.
    asked.push(entry);
    const reply = await answer(entry, origin);
    if (reply === "hang up") return void request.socket.destroy();
    if (reply === "hang up while answering") {
      // Promises 1000 bytes and sends 10, so the client sees a reply that has begun and is cut
      // short. The socket is destroyed in the write's callback, once the fragment has been handed
      // on.
      response.writeHead(200, { "content-length": 1000 });
      response.write('{"data": [', () => request.socket.destroy());
      return;
    }
    const { status = 200, body = {}, type = "application/json" } = reply;
    response.writeHead(status, { "content-type": type });
    response.end(typeof body === "string" || body instanceof Uint8Array ? body : JSON.stringify(body));
  });
  await new Promise<void>((resolve) => server.listen(0, "127.0.0.1", resolve));
  // Connections kept alive would hold the server open, so they are closed as well.
  onTestFinished(() => {
    server.closeAllConnections();
    server.close();
  });
  // The port is chosen by the system and known only after listening; answers get the origin to
  // build links back to this server.
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
  return { origin, asked, submitted: () => asked.filter(({ method }) => method === "POST") };
}

export function mediaFolder() {
  const dir = mkdtempSync(join(tmpdir(), "kelvo-media-"));
  return { dir, files: () => readdirSync(dir).sort() };
}
