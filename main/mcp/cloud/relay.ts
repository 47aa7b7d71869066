/*
 * Keeps one outgoing WebSocket to a relay and serves what arrives on it. The caller's proof is
 * turned into a path, headers and an address check before the socket exists; the first frame must
 * then announce an acceptable address, which resolves the start. From then on request and cancel
 * frames go to the replay, whose answers return through the same socket. One state variable moves
 * from connecting to ready to ended, or straight to ended, and a failure, timeout or stop goes
 * through a single ending function that acts once.
 */
import { createHash, randomUUID } from "node:crypto";
import { readFile } from "node:fs/promises";
import type { IncomingMessage } from "node:http";
import { join } from "node:path";
import { WebSocket } from "ws";
import { isRecord } from "../../../common/values";
import { HOST } from "../endpoint";
import {
  CLOUD_PATH,
  type IncomingFrame,
  isSecret,
  MAX_INCOMING_FRAME,
  MAX_WAITING_TO_BE_SENT,
  type OutgoingFrame,
} from "./frames";
import { checkPort, type PublicAddress, type PublicAddressOrder } from "./provider";
import { createReplay } from "./replay";

/** Whose computer this is: an account's by its ticket, or a device's by the key in its user-data folder. */
type Proof =
  | {
      ticket: string;
      /** What the relay asks of those who use the address; it only learns the digest. */
      cloudToken: string;
    }
  | { userDataDir: string };

export type RelayOptions = RelayLine & Proof;

/** Its signal also ends a ready relay, quietly. */
interface RelayLine extends Omit<PublicAddressOrder, "userDataDir"> {
  /** Any address at the relay's host. */
  relayUrl: string;
  startupTimeoutMs?: number;
  /** The relay gives a sign of life more often than this. */
  heartbeatMs?: number;
  rotationTimeoutMs?: number;
}

export type Relay = Required<PublicAddress>;

const LOST = "Mirabo MCP 中转已断开。";
const REFUSALS: Record<number, string> = {
  401: "Mirabo MCP 中转拒绝了此设备的凭据。",
  403: "Mirabo MCP 中转拒绝了此设备的凭据。",
  409: "已有 Kelvo Design 设备连接到 Mirabo MCP 中转。",
};

const digest = (token: string) => createHash("sha256").update(token).digest("base64url");

/** Tickets and tokens travel in the open over http, so only a relay on this computer may speak it. */
function originOf(relayUrl: string): string {
  const { protocol = "", hostname = "", origin = "" } = URL.canParse(relayUrl) ? new URL(relayUrl) : {};
  const isHere = protocol === "http:" && ["127.0.0.1", "localhost", "[::1]"].includes(hostname);
  if (protocol !== "https:" && !isHere) throw new Error("Mirabo MCP 中转地址必须使用 HTTPS。");
  return origin;
}

function asAccount({ ticket, cloudToken }: { ticket: string; cloudToken: string }) {
  if (!isSecret(ticket) || !isSecret(cloudToken)) {
    throw new Error("Kelvo Design 账号中转凭据无效，请重新登录。");
  }
  return {
    path: "/kelvo-mcp/v2/connect",
    headers: { authorization: `Bearer ${ticket}`, "x-kelvo-mcp-token-sha256": digest(cloudToken) },
    // The address has to be the base, a slash and exactly 32 word characters or hyphens; a
    // 31-character tail or a further path segment is refused.
    isAddress: (url: string, base: string) =>
      url.startsWith(base) && /^\/[\w-]{32}$/.test(url.slice(base.length)),
  };
}

async function asDevice({ userDataDir, signal }: { userDataDir: string; signal: AbortSignal }) {
  const text = await readFile(join(userDataDir, "mcp-mirabo-relay", "device.key"), "utf8").catch(() => null);
  signal.throwIfAborted();
  if (text === null) throw new Error("此电脑尚未配置 Mirabo MCP 中转设备凭据。");
  if (!isSecret(text.trim())) throw new Error("Mirabo MCP 中转设备凭据的格式无效。");
  return {
    path: "/kelvo-mcp/connect",
    headers: { authorization: `Bearer ${text.trim()}` },
    isAddress: (url: string, base: string) => url === base,
  };
}

/**
 * Only the outer shape is checked, and the cast promises more than that: fields may still be of
 * any type, which is why `welcome` tests `url` and the replay tests `id`.
 */
function frameOf(data: unknown): IncomingFrame | undefined {
  try {
    const frame = JSON.parse(String(data));
    return isRecord(frame) ? (frame as IncomingFrame) : undefined;
  } catch {
    return undefined;
  }
}

/**
 * Gives this computer a public address without opening a port on it: one connection goes out to the relay, and what
 * is asked at the address comes down it.
 */
export async function startRelay(options: RelayOptions): Promise<Relay> {
  const { relayUrl, port, signal, onExit } = options;
  const { startupTimeoutMs = 12_000, heartbeatMs = 75_000, rotationTimeoutMs = 5000 } = options;
  signal.throwIfAborted();
  checkPort(port);
  const { path, headers, isAddress } = "ticket" in options ? asAccount(options) : await asDevice(options);
  const origin = originOf(relayUrl);

  const rotations = new Map<string, { resolve(): void; reject(error: Error): void }>();
  const replay = createReplay({ port, publicOrigin: origin, answer: send });
  // Turns https into wss and http into ws, as only the leading `http` is replaced. Redirects are
  // not followed, so the credential in the headers goes to this origin alone.
  const socket = new WebSocket(`${origin.replace(/^http/, "ws")}${path}`, {
    headers,
    handshakeTimeout: startupTimeoutMs,
    followRedirects: false,
    perMessageDeflate: false,
    maxPayload: MAX_INCOMING_FRAME,
  });
  const closed = new Promise<void>((resolve) => socket.once("close", () => resolve()));
  let state: "connecting" | "ready" | "ended" = "connecting";
  let started = (_relay: Relay) => {};
  let failed = (_error: unknown) => {};
  const start = new Promise<Relay>((resolve, reject) => {
    started = resolve;
    failed = reject;
  });

  // Covers the handshake and the wait for the ready frame together, whereas `handshakeTimeout`
  // covers the handshake alone.
  let watchdog = setTimeout(
    () => end(new Error("连接 Mirabo MCP 中转超时，请检查网络后重试。")),
    startupTimeoutMs,
  );
  // Re-armed by the ready frame and by pings; request frames do not count. With the default, 75
  // seconds without a ping end the relay.
  function expectSignOfLife() {
    clearTimeout(watchdog);
    watchdog = setTimeout(() => end(new Error("Mirabo MCP 中转连接超时。")), heartbeatMs).unref();
  }
  const calledOff = () => end(signal.reason ?? new Error("已取消启动 Mirabo 中转。"), true);
  signal.addEventListener("abort", calledOff);

  // The first cause wins. The state changes before anything else because terminating the socket
  // emits further events that come back here, and cancelled requests must find `send` shut. Before
  // readiness the start is rejected, even when quiet; afterwards `onExit` hears of it unless
  // quiet.
  function end(error: unknown, quiet = false) {
    if (state === "ended") return;
    const wasReady = state === "ready";
    state = "ended";
    clearTimeout(watchdog);
    signal.removeEventListener("abort", calledOff);
    replay.cancelAll();
    for (const { reject } of rotations.values()) reject(new Error(LOST));
    rotations.clear();
    socket.terminate();
    if (!wasReady) failed(error);
    else if (!quiet) setImmediate(onExit, error as Error);
  }

  function send(frame: OutgoingFrame) {
    if (state !== "ready" || socket.readyState !== WebSocket.OPEN) return;
    const text = JSON.stringify(frame);
    // Counts this frame along with what already waits, so a relay that reads too slowly ends the
    // connection before the queue passes the limit.
    if (socket.bufferedAmount + text.length > MAX_WAITING_TO_BE_SENT) {
      return end(new Error("Mirabo MCP 中转发送缓冲区已满。"));
    }
    socket.send(text, (error) => error && end(new Error("向 Mirabo MCP 中转发送响应失败。")));
  }

  // Resolves when a rotated frame brings back the same id, and rejects on timeout or when the
  // relay ends. Devices have no token to rotate. Only the digest of the new token is sent.
  function rotateToken(next: string): Promise<void> {
    if (state !== "ready" || !("ticket" in options) || !isSecret(next)) {
      return Promise.reject(new Error("无法更新已断开的 MCP 凭据。"));
    }
    const id = randomUUID();
    let timer: NodeJS.Timeout;
    return new Promise<void>((resolve, reject) => {
      timer = setTimeout(() => reject(new Error("更新云端 MCP 凭据超时。")), rotationTimeoutMs);
      // Registered before sending, since a full buffer makes `send` end the relay at once, and
      // that has to reject this entry too.
      rotations.set(id, { resolve, reject });
      send({ type: "rotate", id, tokenHash: digest(next) });
    }).finally(() => {
      clearTimeout(timer);
      rotations.delete(id);
    });
  }

  function welcome(frame: IncomingFrame | undefined) {
    if (
      frame?.type !== "ready" ||
      typeof frame.url !== "string" ||
      !isAddress(frame.url, origin + CLOUD_PATH)
    ) {
      return end(new Error("Mirabo MCP 中转返回的接入地址无效。"));
    }
    state = "ready";
    expectSignOfLife();
    started({
      url: frame.url,
      localUrl: `http://${HOST}:${port}${CLOUD_PATH}`,
      rotateToken,
      stop() {
        // Quiet, so `onExit` is not called for a stop that was asked for; the promise returned
        // next resolves once the socket has closed.
        end(undefined, true);
        return closed;
      },
    });
  }

  socket.on("message", (data, isBinary) => {
    if (state === "ended") return;
    const frame = isBinary ? undefined : frameOf(data);
    if (state === "connecting") return welcome(frame);
    if (frame?.type === "request") void replay.handle(frame);
    else if (frame?.type === "cancel") replay.cancel(frame.id);
    else if (frame?.type === "rotated") rotations.get(frame.id)?.resolve();
  });
  socket.on("ping", () => state === "ready" && expectSignOfLife());
  socket.on("unexpected-response", (_request, response: IncomingMessage) => {
    end(new Error(REFUSALS[response.statusCode ?? 0] ?? "Mirabo MCP 中转暂不可用，请稍后重试。"));
  });
  // Must stay attached after the end as well: terminating a socket that is still connecting emits
  // an error, which would be thrown if nobody listened.
  socket.on("error", () => end(new Error("无法连接 Mirabo MCP 中转，请检查网络后重试。")));
  socket.on("close", () => end(new Error(LOST)));
  return start;
}
