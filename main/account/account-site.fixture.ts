/*
 * Plays the account site over loopback HTTP for tests, and builds auth services that talk to it. A
 * request is recorded in `seen`, then answered from the `routes` table, which a test may change at
 * any time. The session cookie is just the phone number, so handlers know the account without
 * storing sessions. Holding an answer and going offline both take effect while a request is being
 * served. The server and temporary folders are removed through `onTestFinished`, so these helpers
 * must be called from a running test.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { onTestFinished } from "vitest";
import { createSecretStore } from "../base/secret-store";
import { createAuthService } from "./auth-service";

export interface Seen {
  route: string;
  headers: Record<string, string | string[] | undefined>;
  query: URLSearchParams;
  body: any;
  /** The phone number whose session cookie came along. */
  phone: string;
}
interface Reply {
  status?: number;
  json?: unknown;
  text?: string;
  headers?: Record<string, string | string[]>;
  /** The connection breaks off in the middle of the body. */
  broken?: boolean;
}
type Route = (request: Seen) => Reply;

export const ANNA = "13800000001";
export const BERT = "13900000002";
/**
 * The phone must stay the last part after a dash: the credits route turns `Bearer
 * sk-desktop-13800000001` into `id-13800000001`, the id that the desktop key route gives out.
 */
export const desktopKeyOf = (phone: string) => `sk-desktop-${phone}`;

const refused: Reply = { status: 401, json: { error: "请先登录" } };
const signedIn = (answer: (request: Seen) => unknown) => (request: Seen) =>
  request.phone ? { json: answer(request) } : refused;

/** A small account site on the loopback address; a test replaces routes, holds answers back, or takes it off the net. */
export async function startAccountSite() {
  const seen: Seen[] = [];
  // One hold for each route: holding a route again before a request arrives replaces the earlier
  // hold.
  const held = new Map<string, { reached: () => void; released: Promise<void> }>();
  let online = true;
  const keyReply = ({ phone }: Seen) => ({
    secret: desktopKeyOf(phone),
    key: { id: `id-${phone}`, budget: 5 },
    created: true,
    movedCredits: 2,
    mergedKeys: ["old"],
  });
  const routes: Record<string, Route> = {
    "POST /api/image/auth/sms/verify": ({ body }) => ({
      headers: { "set-cookie": [`sid=${body.phone}; Path=/; HttpOnly; Max-Age=600000`, "lang=zh"] },
      json: { user: { username: body.phone, phone: body.phone }, credits: 3 },
    }),
    "POST /api/image/auth/logout": () => ({ headers: { "set-cookie": "sid=; Max-Age=0" }, json: {} }),
    "GET /api/image/me": signedIn(({ phone }) => ({ user: { username: phone, phone }, credits: 7 })),
    "GET /api/image/mcp/identity": signedIn(({ phone }) => ({ tenant: "kelvo", uid: `u${phone}` })),
    "DELETE /api/image/mcp/session": () => ({ json: {} }),
    "POST /api/image/keys/desktop": signedIn(keyReply),
    "GET /v1/credits": ({ headers }) => ({
      json: { keyId: `id-${String(headers.authorization).split("-").at(-1)}` },
    }),
  };

  const server = createServer(async (request, response) => {
    const url = new URL(request.url!, "http://site");
    let text = "";
    for await (const part of request) text += part;
    const entry: Seen = {
      route: `${request.method} ${url.pathname}`,
      headers: request.headers,
      query: url.searchParams,
      body: text ? JSON.parse(text) : null,
      phone: /sid=(\d+)/.exec(request.headers.cookie ?? "")?.[1] ?? "",
    };
    seen.push(entry);
    // The request is already in `seen`, so tests can count attempts made offline too. The client
    // gets a broken connection, not a status.
    if (!online) return request.socket.destroy();
    // The answer is worked out before any wait, so replacing the route during a hold does not
    // change it.
    const reply = routes[entry.route]?.(entry) ?? { status: 404, json: {} };
    const wait = held.get(entry.route);
    // Removed before waiting, so a hold stops a single request and the next one to the same route
    // passes.
    held.delete(entry.route);
    wait?.reached();
    await wait?.released;
    response.writeHead(reply.status ?? 200, reply.headers);
    // The head and one byte are sent first, so the client sees a status and then fails while
    // reading the body.
    if (reply.broken) return response.write("{", () => request.socket.destroy());
    response.end(reply.text ?? (reply.json === undefined ? "" : JSON.stringify(reply.json)));
  });
  await new Promise<void>((ready) => server.listen(0, "127.0.0.1", ready));
  onTestFinished(() => {
    // Held or kept-alive connections would otherwise keep the server from closing.
    server.closeAllConnections();
    server.close();
  });

  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    seen,
    routes,
    count: (route: string) => seen.filter((entry) => entry.route === route).length,
    goOffline: () => void (online = false),
    goOnline: () => void (online = true),
    /** Holds the next answer of a route: `reached` once the site has it ready, `release` sends it. */
    hold(route: string) {
      // Promise executors run at once, so both functions are set before `hold` returns.
      let release!: () => void;
      let reached!: () => void;
      const arrived = new Promise<void>((resolve) => (reached = resolve));
      held.set(route, { reached, released: new Promise((resolve) => (release = resolve)) });
      return { reached: arrived, release };
    },
  };
}

export type AccountSite = Awaited<ReturnType<typeof startAccountSite>>;

export const sealedSecrets = (machine = "here") =>
  createSecretStore({
    available: () => true,
    // The machine name stands in for a system key: text sealed as `here:abc` opens only where the
    // name is `here`, and throws elsewhere.
    encrypt: (text) => Buffer.from(`${machine}:${text}`),
    decrypt(bytes) {
      const text = Buffer.from(bytes).toString();
      if (!text.startsWith(`${machine}:`)) throw new Error("sealed elsewhere");
      return text.slice(machine.length + 1);
    },
  });

export function temporaryFolder() {
  const folder = mkdtempSync(join(tmpdir(), "kelvo-account-"));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

export const startAuth = (
  site: AccountSite,
  { dataDir = temporaryFolder(), baseUrl = `${site.url}/v1`, timeout = 5000 } = {},
) =>
  createAuthService({
    dataDir,
    secrets: sealedSecrets(),
    baseUrl: () => baseUrl,
    defaultBaseUrl: `${site.url}/v1`,
    timeout,
  });
