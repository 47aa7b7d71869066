import { createHash, randomUUID } from "node:crypto";
import type { IncomingMessage } from "node:http";
import type { Duplex } from "node:stream";
import { WebSocket, WebSocketServer } from "ws";
import { type Call, Refusal, type Reply, type Routes } from "./http";
import { newTicket } from "./ids";

const TICKET_MS = 10 * 60_000;
const PING_MS = 25_000;
const ANSWER_MS = 130_000;
const PASSED_ON = /^(?:accept|authorization|content-type|origin|mcp-[a-z-]+)$/;

/** One program that has a public address here. */
interface Line {
  uid: string;
  socket: WebSocket;
  /** The digest of the token that its callers must bring. */
  tokenHash: string;
  waiting: Map<string, (reply: Reply) => void>;
}

const digest = (text: string) => createHash("sha256").update(text).digest("base64url");
/** Every account has one address, which stays the same. */
const nameOf = (uid: string) => digest(`address of ${uid}`).slice(0, 32);

/**
 * The relay by which agents in the cloud reach the program: it keeps a connection open, and what is asked at its
 * public address goes down that. Here "public" is the loopback address.
 */
export function createRelay() {
  const tickets = new Map<string, { uid: string; expires: number }>();
  const lines = new Map<string, Line>();
  const sockets = new WebSocketServer({ noServer: true, perMessageDeflate: false });

  function hear(line: Line, data: string) {
    const frame = JSON.parse(data);
    if (frame.type === "rotate") {
      line.tokenHash = String(frame.tokenHash);
      line.socket.send(JSON.stringify({ type: "rotated", id: frame.id }));
    } else if (frame.type === "response") {
      const { status, headers, body } = frame;
      const { "content-type": type, ...others } = headers;
      line.waiting.get(frame.id)?.({ status, type, headers: others, bytes: Buffer.from(body, "base64") });
    }
  }

  function connect(uid: string, tokenHash: string, socket: WebSocket, origin: string) {
    const name = nameOf(uid);
    const line: Line = { uid, socket, tokenHash, waiting: new Map() };
    lines.set(name, line);
    const pings = setInterval(() => socket.ping(), PING_MS);
    socket.on("message", (data) => hear(line, String(data)));
    socket.on("error", () => socket.terminate());
    socket.on("close", () => {
      clearInterval(pings);
      if (lines.get(name) === line) lines.delete(name);
      for (const answer of line.waiting.values()) answer(gone());
    });
    socket.send(JSON.stringify({ type: "ready", url: `${origin}/mcp/cloud/${name}` }));
  }

  const gone = (): Reply => ({ status: 502, json: { error: { message: "这台电脑没有连接到中转" } } });

  function passOn(call: Call): Promise<Reply> {
    const line = lines.get(call.params.name);
    if (!line) throw new Refusal(404, "not_found", "没有电脑使用这个地址");
    const token = call.headers.authorization?.replace(/^Bearer /i, "") ?? "";
    if (digest(token) !== line.tokenHash) throw new Refusal(401, "unauthorized", "云端令牌无效");
    const id = randomUUID();
    const headers = Object.fromEntries(Object.entries(call.headers).filter(([name]) => PASSED_ON.test(name)));
    return new Promise<Reply>((resolve) => {
      line.waiting.set(id, resolve);
      line.socket.send(JSON.stringify({ type: "request", id, headers, body: call.bytes.toString("base64") }));
      const late = setTimeout(
        () => resolve({ status: 504, json: { error: { message: "超时" } } }),
        ANSWER_MS,
      );
      late.unref();
      call.signal.addEventListener("abort", () => {
        if (line.waiting.has(id)) line.socket.send(JSON.stringify({ type: "cancel", id }));
        resolve(gone());
      });
    }).finally(() => line.waiting.delete(id));
  }

  const routes: Routes = {
    "POST /mcp/cloud/:name": passOn,
    "GET /mcp/cloud/:name": () => ({ status: 405, headers: { allow: "POST" }, json: null }),
  };

  return {
    routes,

    /** Proves to the relay whose program it is. */
    ticketFor(uid: string) {
      const ticket = { uid, expires: Date.now() + TICKET_MS };
      const text = newTicket();
      tickets.set(text, ticket);
      return { ticket: text, expiresAt: ticket.expires };
    },

    /** The account was left on that computer. */
    drop(uid: string) {
      for (const [text, ticket] of tickets) if (ticket.uid === uid) tickets.delete(text);
      lines.get(nameOf(uid))?.socket.close();
    },

    close() {
      for (const { socket } of lines.values()) socket.terminate();
    },

    upgrade(request: IncomingMessage, socket: Duplex, head: Buffer, origin: string) {
      const refuse = (status: string) => socket.end(`HTTP/1.1 ${status}\r\nConnection: close\r\n\r\n`);
      const { authorization = "", "x-kelvo-mcp-token-sha256": hash } = request.headers;
      const ticket = tickets.get(authorization.replace(/^Bearer /i, ""));
      if (request.url !== "/kelvo-mcp/v2/connect") return refuse("404 Not Found");
      if (!ticket || ticket.expires < Date.now() || typeof hash !== "string") {
        return refuse("401 Unauthorized");
      }
      if (lines.get(nameOf(ticket.uid))?.socket.readyState === WebSocket.OPEN) return refuse("409 Conflict");
      sockets.handleUpgrade(request, socket, head, (one) => connect(ticket.uid, hash, one, origin));
    },
  };
}

export type Relay = ReturnType<typeof createRelay>;
